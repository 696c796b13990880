// preference/checkpoint     a value, stored as it was given
// preference/rollout_state  a proto.rollouts.RolloutState

#include "syncer/core/preferences.h"

#include <google/protobuf/message.h>

#include "rollouts.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/changes.h"
#include "syncer/core/db.h"

namespace syncer {
namespace {

using proto::rollouts::RolloutState;

constexpr char kPrefix[] = "preference/";
constexpr char kRolloutState[] = "rollout_state";

}  // namespace

Preferences::Preferences(db::DB* db) : db_(db) {}
Preferences::~Preferences() = default;

std::string Preferences::Key(const std::string& name) { return kPrefix + name; }

std::string Preferences::Get(const std::string& name) const {
  std::string value;
  db_->Get(Key(name), &value);
  return value;
}

bool Preferences::Set(const std::string& name, const std::string& value) {
  return db_->Put(Key(name), value).ok();
}

void Preferences::GetAll(
    std::map<std::string, std::string>* preferences) const {
  // Everything under the prefix is read, so the rollout state comes along as its serialized bytes.
  // Names already in the map are overwritten and the rest stay.
  for (db::Scan scan(db_, kPrefix); scan.Valid(); scan.Next()) {
    (*preferences)[scan.rest().ToString()] = scan.value().ToString();
  }
}

void Preferences::GetRolloutState(RolloutState* state) {
  Lock lock(&mutex_);
  *state = *LoadRolloutState();
}

void Preferences::SetRolloutState(const RolloutState& state, Changes* changes) {
  Lock lock(&mutex_);
  // Holds for this run even when the store does not take it.
  Set(kRolloutState, ToBytes(state));
  changes->SetRolloutState(state);
  *LoadRolloutState() = state;
}

bool Preferences::SetRolloutFlag(const std::string& name) {
  const google::protobuf::FieldDescriptor* field =
      RolloutState::descriptor()->FindFieldByName(name);
  // Reflection ends the program when GetBool is called on a field that is not a single bool, so
  // such names are turned away first.
  if (!field || field->type() != field->TYPE_BOOL || field->is_repeated()) {
    return false;
  }
  Lock lock(&mutex_);
  // SetRolloutState takes the same lock again, so the mutex must let the thread that holds it
  // enter twice. Holding it from here on keeps another thread from changing the flags between the
  // read and the write.
  RolloutState state = *LoadRolloutState();
  if (state.GetReflection()->GetBool(state, field)) return false;
  state.GetReflection()->SetBool(&state, field, true);
  Changes untold(Changes::EDITOR);
  SetRolloutState(state, &untold);
  return true;
}

RolloutState* Preferences::LoadRolloutState() {
  // Later calls skip the store, so a Set of "rollout_state" by name does not reach a state that is
  // already loaded.
  if (!rollout_state_) {
    rollout_state_ = std::make_unique<RolloutState>();
    // No stored value reads as empty bytes, which parse as a state without flags. A failed parse
    // may leave some fields filled, hence the Clear.
    if (!rollout_state_->ParsePartialFromString(Get(kRolloutState))) {
      rollout_state_->Clear();
    }
  }
  return rollout_state_.get();
}

}  // namespace syncer
