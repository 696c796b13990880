// Sharing a thread: its members, those who are invited, the folders that hold
// it.

#include <algorithm>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::AccessUpdate;
using proto::access::ThreadAccess;
using proto::folders::FolderEnum;
using proto::threads::InvitedThreadMemberEnum;
using proto::threads::ThreadMemberEnum;

namespace {

using Updates = google::protobuf::RepeatedPtrField<AccessUpdate>;

// Whether the level is one that this engine knows. Any other would read as OWN.
bool HasKnownLevel(const AccessUpdate& update) {
  return !HasUnknownValue(update, update.kThreadAccessLevelFieldNumber);
}

// Checks the levels of all three lists before the call reads or changes anything. The request's
// own level is tested only when there are contacts to take it, so an unknown one without contacts
// doesn't stop the call.
bool HaveKnownLevels(const UpdateThreadMembers_Request& request) {
  const auto have = [](const Updates& updates) {
    return std::all_of(updates.begin(), updates.end(), HasKnownLevel);
  };
  // The request's own level is that of its contacts.
  return have(request.user_updates()) && have(request.folder_updates()) &&
         have(request.invited_member_updates()) &&
         (request.contacts().empty() ||
          !HasUnknownValue(request, request.kThreadAccessLevelFieldNumber));
}

// Sets another access level, or removes the member.
template <typename T, typename Level>
void UpdateLevel(Edit* edit, const AccessUpdate& update, Level removed,
                 T* member) {
  // A removal sets only `level` and leaves thread_access_level as it was: an invited member with
  // EDIT ends as REMOVED with EDIT still in place. A level equal to the stored one marks nothing
  // as changed, so it causes no write.
  if (RemovesAccess(update)) {
    member->set_level(removed);
    edit->Changed(member, {T::kLevelFieldNumber});
  } else if (member->thread_access_level() != update.thread_access_level()) {
    member->set_thread_access_level(update.thread_access_level());
    edit->Changed(member, {T::kThreadAccessLevelFieldNumber});
  }
}

// The user leaves: the thread goes from the private folders of the user.
// Folders that the request files the thread in are left to that.
void LeaveOwnFolders(Edit* edit, const std::string& thread_id,
                     const std::string& user_id,
                     const Updates& folder_updates) {
  for (FolderObject* entry : EntriesOf(edit, thread_id)) {
    const Folder* folder = edit->Read<Folder>(entry->folder_id());
    // UpdateFolders runs later in the same call and decides about the folders named in
    // folder_updates, so their entries aren't touched here.
    const bool is_updated = std::any_of(
        folder_updates.begin(), folder_updates.end(),
        [&](const auto& update) { return update.id() == entry->folder_id(); });
    // An entry whose folder can't be read stays, as do those in shared folders and in the private
    // folders of others.
    if (folder && !is_updated && folder->folder_type() == FolderEnum::PRIVATE &&
        folder->creator_id() == user_id) {
      RemoveFolderObject(edit, entry);
    }
  }
}

// Of several updates for one id only the last counts.
Updates LastUpdates(const Updates& updates) {
  Updates last;
  for (auto i = updates.begin(); i != updates.end(); ++i) {
    // An update is dropped when a later one has its id, so the rest keep the order of their last
    // places: A OWN, B VIEW, A COMMENT becomes B VIEW, A COMMENT.
    if (std::none_of(i + 1, updates.end(), [i](const auto& later) {
          return later.id() == i->id();
        })) {
      *last.Add() = *i;
    }
  }
  return last;
}

// Adds, changes and removes members as the updates say. Answers whether any was
// added.
bool UpdateMembers(Edit* edit, const std::string& thread_id,
                   const std::string& own_user_id, const Updates& updates,
                   const Updates& folder_updates, Metrics* metrics) {
  std::map<std::string, ThreadMember*> members;  // the first of each user
  ForEachIn<ThreadMember>(edit, "ThreadMember/" + thread_id,
                          [&members](ThreadMember* member) {
                            members.emplace(member->user_id(), member);
                            return true;
                          });
  std::vector<std::string> added_ids;
  std::vector<std::string> removed_ids;
  // `members` isn't extended when CreateThreadMember adds someone, so a second update for the same
  // new user would add that user again. LastUpdates rules this out.
  for (const AccessUpdate& update : LastUpdates(updates)) {
    const std::string& user_id = update.id();
    // An id of another type is passed over and the other updates still apply, while
    // ReadFolderUpdates refuses the whole call for a wrong id that is given access.
    if (ID::Type(user_id) != proto::id::USER) continue;
    const std::map<std::string, std::string> arguments = {
        {"thread_id", thread_id}, {"user_id", user_id}};
    const auto member = members.find(user_id);
    if (member == members.end()) {
      if (RemovesAccess(update)) continue;
      CreateThreadMember(edit, thread_id, user_id,
                         update.thread_access_level());
      added_ids.push_back(user_id);
      metrics->Record("add_thread_member", arguments);
    } else if (user_id == own_user_id && RemovesAccess(update)) {
      // When the user leaves, this branch changes folder entries only: the member record isn't
      // edited, and the id doesn't go into removed_ids, so it is missing from the combined metric.
      LeaveOwnFolders(edit, thread_id, user_id, folder_updates);
      metrics->Record("remove_own_thread_member", arguments);
    } else {
      UpdateLevel(edit, update, ThreadMemberEnum::REMOVED, member->second);
      if (!RemovesAccess(update)) continue;
      removed_ids.push_back(user_id);
      metrics->Record("remove_thread_member", arguments);
    }
  }
  // The combined metrics come after the loop, with the ids in the order of the updates, even when
  // there is just one.
  if (!added_ids.empty()) {
    metrics->Record("add_thread_member_multi",
                    {{"thread_id", thread_id},
                     {"recipient_ids", JoinWithCommas(added_ids)}});
  }
  if (!removed_ids.empty()) {
    metrics->Record("remove_thread_member_multi",
                    {{"thread_id", thread_id},
                     {"recipient_ids", JoinWithCommas(removed_ids)}});
  }
  return !added_ids.empty();
}

// The updates by the ids that the folders have by now. False when the thread
// would be filed where nobody finds it.
bool ReadFolderUpdates(Edit* edit, const Updates& requested, Updates* updates) {
  *updates = requested;
  // PresentId has to come before LastUpdates. A former and a present id of one folder differ as
  // text, and only after the translation do they count as two updates for the same folder.
  for (AccessUpdate& update : *updates) {
    if (ID::Type(update.id()) == proto::id::FOLDER) {
      update.set_id(edit->storage()->PresentId(update.id()));
    } else if (!RemovesAccess(update)) {
      // Giving access to something that isn't a folder refuses the whole call. Removing such an id
      // is let through, as UpdateFolders skips a removal that matches no entry.
      return false;
    }
  }
  *updates = LastUpdates(*updates);
  return true;
}

// Whether the thread is taken from one shared folder and put into another.
bool IsMoveBetweenSharedFolders(Edit* edit, const Updates& updates,
                                const std::vector<FolderObject*>& entries) {
  if (updates.size() != 2 ||
      RemovesAccess(updates[0]) == RemovesAccess(updates[1])) {
    return false;
  }
  const std::string& target_id =
      updates[RemovesAccess(updates[0]) ? 1 : 0].id();
  // A thread that is already in the target is only taken out of the other folder, which is no
  // move. Both folders must be stored and shared.
  return std::none_of(entries.begin(), entries.end(),
                      [&](const FolderObject* entry) {
                        return entry->folder_id() == target_id;
                      }) &&
         std::all_of(updates.begin(), updates.end(), [&](const auto& update) {
           const Folder* folder = edit->Read<Folder>(update.id(), false);
           return folder && folder->folder_type() == FolderEnum::SHARED;
         });
}

// Files the thread as the updates say. Answers whether more people see it then.
bool UpdateFolders(Edit* edit, const std::string& thread_id,
                   const Updates& updates) {
  // Entries created in the loop below aren't in this list. That is enough because the updates have
  // each folder once, which ReadFolderUpdates sees to.
  const std::vector<FolderObject*> entries = EntriesOf(edit, thread_id);
  const bool is_move = IsMoveBetweenSharedFolders(edit, updates, entries);
  bool is_shared = false;
  for (const AccessUpdate& update : updates) {
    bool is_filed = false;
    // The loop doesn't stop at the first match, so several entries for one folder all get the same
    // change.
    for (FolderObject* entry : entries) {
      if (entry->folder_id() != update.id()) continue;
      is_filed = true;
      if (RemovesAccess(update)) {
        // Goes under the mark of `deleted`: see kUnmarked (answers.cc).
        entry->set_move_context(is_move);
        entry->set_deleted(true);
        edit->Changed(entry, {FolderObject::kDeletedFieldNumber});
      } else if (entry->thread_access_level() != update.thread_access_level()) {
        entry->set_thread_access_level(update.thread_access_level());
        edit->Changed(entry, {FolderObject::kThreadAccessLevelFieldNumber});
      }
    }
    if (is_filed || RemovesAccess(update)) continue;
    FolderObject* entry = CreateFolderObject(edit, update.id(), thread_id,
                                             update.thread_access_level());
    entry->set_position(GenerateFolderPosition(edit, update.id(), false));
    entry->set_move_context(is_move);
    const Folder* folder = edit->Read<Folder>(update.id());
    // Only a new entry in a stored shared folder counts as showing the thread to more people.
    // Another level in a shared folder that already has the thread doesn't.
    is_shared |= folder && folder->folder_type() == FolderEnum::SHARED;
  }
  return is_shared;
}

}  // namespace

bool Handlers::UpdateThreadMembers(const UpdateThreadMembers_Request& request,
                                   UpdateThreadMembers_Response*,
                                   Changes* changes) {
  if (!HaveKnownLevels(request)) return false;
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread || !edit.Read<User>(user_id_, false)) return false;
  const std::string& thread_id = thread->id();
  Updates folder_updates;
  // The checks of the request all stand before the first change, so a request that fails one
  // leaves nothing half done.
  if (!ReadFolderUpdates(&edit, request.folder_updates(), &folder_updates)) {
    return false;
  }

  for (const auto& contact : request.contacts()) {
    CreateInvitedThreadMember(&edit, thread_id, contact,
                              request.thread_access_level());
  }
  const bool has_new_members =
      UpdateMembers(&edit, thread_id, user_id_, request.user_updates(),
                    folder_updates, metrics_);
  for (const AccessUpdate& update :
       LastUpdates(request.invited_member_updates())) {
    auto* member = edit.Read<InvitedThreadMember>(update.id());
    if (member) {
      UpdateLevel(&edit, update, InvitedThreadMemberEnum::REMOVED, member);
    }
  }

  // UpdateFolders has to be the first operand. The || stops at the first true value, so with the
  // contacts in front an invitation would leave the folders as they were.
  const bool is_shared = UpdateFolders(&edit, thread_id, folder_updates) ||
                         !request.contacts().empty() || has_new_members;
  // `personal` only goes from true to false here; taking everybody out again doesn't set it back.
  if (thread->personal() && is_shared) {
    thread->set_personal(false);
    edit.Changed(thread, {Thread::kPersonalFieldNumber});
  }
  return edit.Commit();
}

}  // namespace syncer
