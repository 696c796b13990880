// Who may see a folder: its members and the people invited.

#include "syncer/app/handlers/folder_members.h"

#include <algorithm>
#include <map>
#include <set>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::FolderPermits;
using proto::folders::FolderEnum;
using proto::folders::FolderMemberEnum;
using proto::folders::InvitedFolderMemberEnum;

namespace {

// Answers those of the users who were members.
template <typename UserIds>
std::vector<std::string> RemoveMembers(Edit* edit, const std::string& folder_id,
                                       const UserIds& user_ids) {
  // Indexes the folder's members by user first, so that the ids asked for can be looked up without
  // walking the members each time. An id given twice is also answered twice, and would then be
  // recorded twice in the metrics.
  std::vector<std::string> removed;
  if (user_ids.empty()) return removed;
  std::map<std::string, FolderMember*> members;
  ForEachIn<FolderMember>(edit, "FolderMember/" + folder_id,
                          [&](FolderMember* member) {
                            // Keeps a pointer into the edit, used after the walk is over; the map
                            // must not outlive the edit. Should a user have two memberships, the
                            // first one met is kept.
                            members.try_emplace(member->user_id(), member);
                            return true;
                          });
  for (const std::string& user_id : user_ids) {
    const auto member = members.find(user_id);
    if (member == members.end()) continue;
    // The record stays and only its level says that the member is gone. Changed has to name the
    // field, for that is what marks it as dirty.
    member->second->set_level(FolderMemberEnum::REMOVED);
    edit->Changed(member->second, {FolderMember::kLevelFieldNumber});
    removed.push_back(user_id);
  }
  return removed;
}

// One metric for each of the users and one for all.
void RecordMembers(Metrics* metrics, const std::string& name,
                   const std::string& folder_id,
                   const std::vector<std::string>& user_ids) {
  // Without this an empty list would still record the metric for all, with no recipients in it.
  if (user_ids.empty()) return;
  for (const std::string& user_id : user_ids) {
    metrics->Record(name, {{"folder_id", folder_id}, {"user_id", user_id}});
  }
  // Two users thus make three records: two under the plain name and one with "_multi" that lists
  // both ids in the order given.
  metrics->Record(
      name + "_multi",
      {{"folder_id", folder_id}, {"recipient_ids", JoinWithCommas(user_ids)}});
}

// Whether the folders of a workgroup stay open to the user without being a
// member.
bool IsOpenTo(const Workgroup& workgroup, const User& user) {
  // Either way the company must match. A workgroup of cccAc000001 that prohibits membership is
  // open to a user of that company, while the same setting in cccAc000002 opens nothing to them.
  return IsOpenToCompany(workgroup, user.company_id()) ||
         (workgroup.company_id() == user.company_id() &&
          workgroup.prohibits_wg_folder_membership());
}

// Replaces the folder's permits with the fixed set that a company member gets. It only alters the
// record; the caller has to report kPermitsFieldNumber as changed.
void SetCompanyPermits(Folder* folder) {
  FolderPermits* permits = folder->mutable_permits();
  // The permits the user had as a member must go first, or the new ones would be added to them.
  permits->clear_permits();
  for (const auto permit :
       {FolderPermits::GUEST, FolderPermits::READ, FolderPermits::CREATE_THREAD,
        FolderPermits::CREATE_OR_MOVE_CHILD_FOLDER,
        FolderPermits::DELETE_OBJECT, FolderPermits::JOIN}) {
    permits->add_permits(permit);
  }
  permits->set_source(proto::access::COMPANY);
}

}  // namespace

// Doesn't look at the present type, so callers check it first: a folder that is shared already
// would lose its parent here.
void ShareFolder(Edit* edit, Folder* folder, const std::string& user_id) {
  folder->set_folder_type(FolderEnum::SHARED);
  folder->clear_parent_id();
  edit->Changed(folder,
                {Folder::kFolderTypeFieldNumber, Folder::kParentIdFieldNumber});
  CreateFolderMember(edit, folder->id(), user_id);
}

void WithdrawInvitation(Edit* edit, const std::string& invitation_id) {
  auto* invitation = edit->Read<InvitedFolderMember>(invitation_id);
  if (!invitation) return;
  invitation->set_level(InvitedFolderMemberEnum::REMOVED);
  edit->Changed(invitation, {InvitedFolderMember::kLevelFieldNumber});
}

// Adds, invites and removes in one edit and commits it. If the calling user was among those
// removed, a second commit records what access is left: company permits, access through other
// members' lists, or none.
bool Handlers::UpdateFolderMembers(const UpdateFolderMembers_Request& request,
                                   UpdateFolderMembers_Response*,
                                   Changes* changes) {
  Edit edit(database_->storage(), changes);
  Folder* folder = edit.Read<Folder>(request.folder_id());
  const User* user = edit.Read<User>(user_id_);
  const Workgroup* workgroup = nullptr;
  // A folder without a workgroup passes with the pointer still null, which is why it is tested
  // again before use below.
  if (!folder || !user ||
      !ReadRootFolderWorkgroup(&edit, *folder, &workgroup)) {
    return false;
  }

  std::vector<std::string> added;
  // Inviting a contact shares the folder just as adding a user does. The ids in
  // add_user_ids_without_sharing don't count here, so a private folder can gain members and stay
  // private.
  if (folder->folder_type() != FolderEnum::SHARED &&
      (request.add_user_ids_size() > 0 || request.invite_contacts_size() > 0)) {
    ShareFolder(&edit, folder, user_id_);
    added.push_back(user_id_);
  }
  // The order of the lists is the order of the ids in the metrics: the user who shares, then
  // add_user_ids, then those added without sharing.
  for (const auto* user_ids :
       {&request.add_user_ids(), &request.add_user_ids_without_sharing()}) {
    for (const std::string& user_id : *user_ids) {
      CreateFolderMember(&edit, folder->id(), user_id);
      added.push_back(user_id);
    }
  }
  for (const auto& contact : request.invite_contacts()) {
    CreateInvitedFolderMember(&edit, folder->id(), contact);
  }
  const std::vector<std::string> removed =
      RemoveMembers(&edit, folder->id(), request.remove_user_ids());
  for (const std::string& id : request.remove_invited_member_ids()) {
    WithdrawInvitation(&edit, id);
  }
  RecordMembers(metrics_, "remove_folder_member", folder->id(), removed);
  RecordMembers(metrics_, "add_folder_member", folder->id(), added);
  if (!edit.Commit()) return false;

  // Asks who was really removed, not who was named in the request. A user who was no direct member
  // has left nothing, and the folder's access stays as it is.
  if (std::find(removed.begin(), removed.end(), user_id_) == removed.end()) {
    return true;
  }
  // The user left. What that leaves of the folder is known before the server
  // says so.
  if (workgroup && IsOpenTo(*workgroup, *user)) {
    SetCompanyPermits(folder);
    edit.Changed(folder, {Folder::kPermitsFieldNumber});
    return edit.Commit();
  }
  // Members of the folders above count too. A user who left the folder but belongs to its parent
  // still sees it, and then nothing is changed.
  std::set<std::string> user_ids;
  CollectFolderMemberUserIds(&edit, folder->id(), &user_ids);
  if (!user_ids.contains(user_id_)) {
    folder->set_inaccessible(true);
    edit.Changed(folder, {Folder::kInaccessibleFieldNumber});
  }
  return edit.Commit();
}

}  // namespace syncer
