#ifndef SYNCER_CORE_PREFERENCES_H_
#define SYNCER_CORE_PREFERENCES_H_

#include <map>
#include <memory>
#include <string>

#include "syncer/core/base/mutex.h"

namespace proto::rollouts {
class RolloutState;
}

namespace syncer {

class Changes;
namespace db {
class DB;
}

// Small named values of the local database, such as checkpoints and marks of
// work done once, and the rollout state: the feature flags that the server
// sends. Any thread may call.
class Preferences {
 public:
  explicit Preferences(db::DB* db);
  ~Preferences();

  static std::string Key(const std::string& name);

  // Empty when there is none. An empty value is the same as none.
  std::string Get(const std::string& name) const;

  // Whether the store took it.
  bool Set(const std::string& name, const std::string& value);

  // Adds all of them.
  void GetAll(std::map<std::string, std::string>* preferences) const;

  // The flags are read from the store once and then kept in memory.
  void GetRolloutState(proto::rollouts::RolloutState* state);

  // Stores the flags and tells the editor.
  void SetRolloutState(const proto::rollouts::RolloutState& state,
                       Changes* changes);

  // Turns one flag on. False when there is no such flag or it is on.
  bool SetRolloutFlag(const std::string& name);

 private:
  // The caller holds the lock.
  proto::rollouts::RolloutState* LoadRolloutState();

  db::DB* const db_;
  Mutex mutex_;
  std::unique_ptr<proto::rollouts::RolloutState> rollout_state_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_PREFERENCES_H_
