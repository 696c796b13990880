// What a new version of the engine does to a database that an older one filled.
// Each step is done once for each database, in the order in which it stands
// here. A new database gets all of them at its first start, when there is
// nothing to do yet.

#include <leveldb/write_batch.h>

#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"

namespace syncer {

// The entries of some indexes are to be written anew from the records of a
// type: a higher version means that they changed once more.
struct Database::IndexUpgrade {
  proto::id::Type type;
  int version;
  // Whether the database needs it at this start. Null means yes.
  bool (*is_due)(Preferences* preferences) = nullptr;
  // The indexes whose names begin so after the type's, and what adds one
  // record's entry to them, if it has any. Else all indexes of the type.
  const char* family = "";
  bool (*add_entry)(const AnyRecord& record, leveldb::WriteBatch* batch,
                    Changes* changes) = nullptr;

  std::string preference() const {
    const std::string name = family;
    return "perform_index_upgrade_" + proto::id::Type_Name(type) + "_" +
           (name.empty() ? "" : name + "_") + std::to_string(version);
  }
};

namespace {

bool HasIndexedThreadMembers(Preferences* preferences) {
  return !preferences->Get("perform_index_upgrade_THREAD_MEMBER_1").empty();
}

bool RepliesAreOn(Preferences* preferences) {
  proto::rollouts::RolloutState state;
  preferences->GetRolloutState(&state);
  return state.teams_replies();
}

bool AddTopLevelMessage(const AnyRecord& record, leveldb::WriteBatch* batch,
                        Changes* changes) {
  const auto& message = static_cast<const Message&>(record);
  if (message.type() != proto::threads::MessageEnum::MESSAGE ||
      message.has_annotation() || message.deleted()) {
    return false;
  }
  Index::WriteInt64(batch, changes, "Message/top-level/" + message.thread_id(),
                    message.id(), message.created_usec(), /*remove=*/false,
                    /*descending=*/false);
  return true;
}

// Records that older versions stored without all of their fields.
constexpr struct {
  const char* preference;
  proto::id::Type type;
} kResyncs[] = {
    {"upgrade_companies_intercept_public_sharing2", proto::id::COMPANY},
    {"user_requests", proto::id::USER_REQUEST},
    {"resync_folder_members", proto::id::FOLDER_MEMBER},
    {"resync_wg_members", proto::id::WORKGROUP_MEMBER},
    {"resync_folders_for_company_stub", proto::id::FOLDER},
    {"resync_threads_3", proto::id::THREAD},
};

}  // namespace

bool Database::PerformUpgrades() {
  static constexpr IndexUpgrade kIndexUpgrades[] = {
      {proto::id::THREAD, 11},
      {proto::id::FOLDER, 8},
      {proto::id::FOLDER_OBJECT, 7},
      {proto::id::CONTACT, 6},
      {proto::id::COMPANY, 3},
      {proto::id::WORKGROUP, 12},
      {proto::id::COMPANY_MEMBER, 2},
      {proto::id::WORKGROUP_MEMBER, 9},
      {proto::id::INVITED_COMPANY_MEMBER, 2},
      {proto::id::THREAD_MEMBER, 2, HasIndexedThreadMembers},
      {proto::id::MESSAGE, 1, RepliesAreOn},
      {proto::id::MESSAGE, 1, nullptr, "top-level", AddTopLevelMessage},
  };
  for (const IndexUpgrade& upgrade : kIndexUpgrades) {
    if (upgrade.is_due && !upgrade.is_due(preferences_.get())) continue;
    if (!DoOnce(upgrade.preference(),
                [&] { return UpgradeIndexes(upgrade); })) {
      return false;
    }
  }

  for (const auto& resync : kResyncs) {
    if (!DoOnce(resync.preference,
                [&] { return ForceResyncForType(resync.type); })) {
      return false;
    }
  }
  // Databases that have all members anew need no second look at the robots.
  return DoOnce("resync_thread_members3",
                [this] {
                  return ForceResyncForType(proto::id::THREAD_MEMBER) &&
                         DoOnce("resync_robot_thread_members");
                }) &&
         DoOnce("resync_robot_thread_members",
                [this] {
                  return ForceResyncForType(
                      proto::id::THREAD_MEMBER, [](const AnyRecord& member) {
                        return static_cast<const ThreadMember&>(member).robot();
                      });
                }) &&
         DoOnce(kSnapshotsPurged,
                [this] { return storage_->PurgeLocalDocumentSnapshots(); });
}

bool Database::UpgradeIndexes(const IndexUpgrade& upgrade) {
  const std::string name =
      proto::id::Type_Name(upgrade.type) + "/" + upgrade.family;
  LOG(INFO) << "Updating indexes " << name;
  const int64_t start = steady_timestamp();
  const Type& type = Type::Get(upgrade.type);
  int count = 0;

  const auto write_anew = [&](leveldb::WriteBatch* batch) {
    index_->Clear(batch, type.prototype()->GetDescriptor()->name() + "/" +
                             upgrade.family);
    storage_->ReadType(
        upgrade.type, [&](const leveldb::Slice&, const AnyRecord& record) {
          Changes unreported(Changes::EDITOR);
          if (!upgrade.add_entry) {
            type.UpdateIndexes(batch, storage_.get(), user_id_, record,
                               /*remove=*/false, &unreported);
            ++count;
          } else if (upgrade.add_entry(record, batch, &unreported)) {
            ++count;
          }
        });
  };
  if (!storage_->WriteKeys(write_anew, nullptr)) return false;
  LOG(INFO) << "Updated indexes " << name << " with " << count
            << " objects; took " << MillisecondsSince(start) << "ms";
  return true;
}

bool Database::ForceResyncForType(
    proto::id::Type type,
    const std::function<bool(const AnyRecord&)>& selected) {
  const std::string& name = proto::id::Type_Name(type);
  LOG(INFO) << "Forcing resync for " << name;
  const int64_t start = steady_timestamp();
  if (!storage_->RewriteObjectsOfType(type, selected)) return false;
  LOG(INFO) << "Forced resync for " << name << " in "
            << MillisecondsSince(start) << "ms";
  return true;
}

}  // namespace syncer
