// Workgroups: teams within a company, each with a root folder. Who is invited
// to a workgroup is invited to that folder.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_members.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::teams::WorkgroupMemberEnum;

// Puts the workgroup, its members and its invitations into one edit that is committed at the end.
// The refusals come before that commit. The id in the response is a temporary one, which the
// editor can use in later requests.
bool Handlers::CreateWorkgroup(const CreateWorkgroup_Request& request,
                               CreateWorkgroup_Response* response,
                               Changes* changes) {
  if (!request.has_company_id()) return false;
  Edit edit(database_->storage(), changes);
  Workgroup* workgroup =
      edit.Create<Workgroup>(ID::NewTempId(proto::id::WORKGROUP));
  workgroup->set_company_id(request.company_id());
  workgroup->set_workgroup_type(proto::teams::Enum::BUSINESS);
  // What the request leaves out stays unset in the record, while a value that was sent is kept
  // even if it is false, as with should_make_default.
  SET_IF(workgroup, request, name);
  SET_IF(workgroup, request, description);
  SET_IF(workgroup, request, color);
  SET_IF(workgroup, request, icon);
  PUT_IF(workgroup, request, company_privacy_settings);
  SET_IF(workgroup, request, should_make_default);
  // Unlike the settings above, this one is taken over when it is true; a false that was sent
  // leaves no trace in the record.
  if (request.should_create_default_chat_channel()) {
    workgroup->set_should_create_default_chat_channel(true);
  }

  if (request.has_folder_id()) {
    Folder* folder = edit.Read<Folder>(request.folder_id());
    // A folder can become the root of a workgroup if it is shared, lies in no other folder and
    // belongs to no workgroup yet.
    if (!folder ||
        folder->folder_type() != proto::folders::FolderEnum::SHARED ||
        folder->has_parent_id() || folder->has_workgroup_id()) {
      return false;
    }
    workgroup->set_folder_id(folder->id());
    // The link is kept on both sides, so the folder has to be written as well. No field number is
    // given for it, and it gets no dirty mark.
    folder->set_workgroup_id(workgroup->id());
    edit.Changed(folder);
  } else {
    // The server makes the folder.
    workgroup->set_folder_id(ID::NewTempId(proto::id::FOLDER));
  }

  for (const std::string& id : request.user_ids()) {
    const User* user = edit.Read<User>(id);
    // A user who is not in the database is skipped, and the workgroup is still made without them.
    if (user) CreateWorkgroupMember(&edit, workgroup->id(), user->id());
  }
  // Invitations hang on the folder, so this has to come after the folder id is set, be it a given
  // or a temporary one.
  for (const auto& contact : request.invite_contacts()) {
    CreateInvitedFolderMember(&edit, workgroup->folder_id(), contact);
  }
  response->set_workgroup_id(workgroup->id());
  return edit.Commit();
}

// Adds, removals, invitations and withdrawals go into one edit. The folder must be there even if
// the request invites nobody.
bool Handlers::UpdateWorkgroupMembers(
    const UpdateWorkgroupMembers_Request& request,
    UpdateWorkgroupMembers_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Workgroup* workgroup = edit.Read<Workgroup>(request.workgroup_id());
  if (!workgroup) return false;
  const Folder* folder = edit.Read<Folder>(workgroup->folder_id());
  if (!folder) return false;

  std::vector<const WorkgroupMember*> added;
  // Tells whether the user of this session is among those added; the |= keeps that true when other
  // users follow.
  bool joins = false;
  for (const std::string& id : request.add_user_ids()) {
    const User* user = edit.Read<User>(id);
    if (!user) continue;
    added.push_back(CreateWorkgroupMember(&edit, workgroup->id(), user->id()));
    joins |= user->id() == user_id_;
  }
  bool leaves = false;
  for (const std::string& id : request.remove_user_ids()) {
    WorkgroupMember* member = FindWorkgroupMember(&edit, workgroup->id(), id);
    if (!member) continue;
    // The record of a removed member stays, with the level REMOVED.
    member->set_level(WorkgroupMemberEnum::REMOVED);
    edit.Changed(member, {WorkgroupMember::kLevelFieldNumber});
    metrics_->Record("remove_workgroup_member",
                     {{"workgroup_id", workgroup->id()}, {"user_id", id}});
    leaves |= id == user_id_;
  }
  for (const auto& contact : request.invite_contacts()) {
    CreateInvitedFolderMember(&edit, folder->id(), contact);
  }
  for (const std::string& id : request.remove_invited_member_ids()) {
    WithdrawInvitation(&edit, id);
  }
  // The workgroup keeps the user's own level too, which must follow the member records. If the
  // user is both added and removed, leaves decides.
  if (joins || leaves) {
    workgroup->set_member_level(leaves ? WorkgroupMemberEnum::REMOVED
                                       : WorkgroupMemberEnum::MEMBER);
    edit.Changed(workgroup, {Workgroup::kMemberLevelFieldNumber});
  }
  for (const WorkgroupMember* member : added) {
    metrics_->Record("add_workgroup_member", {{"workgroup_id", workgroup->id()},
                                              {"user_id", member->user_id()}});
  }
  return edit.Commit();
}

// An unset level reads as REMOVED in this request, and an unknown enum value parses as unset.
// Without the check at the top such a request would remove the member.
bool Handlers::UpdateWorkgroupMember(
    const UpdateWorkgroupMember_Request& request,
    UpdateWorkgroupMember_Response*, Changes* changes) {
  // A level that a newer editor knows must not remove the member.
  if (HasUnknownValue(request, request.kLevelFieldNumber)) return false;
  Edit edit(database_->storage(), changes);
  const Workgroup* workgroup = edit.Read<Workgroup>(request.workgroup_id());
  // The request may still hold a temporary workgroup id, while members are stored under the final
  // one. The record that was read supplies it; without a record the id is used as it came.
  WorkgroupMember* member = FindWorkgroupMember(
      &edit, workgroup ? workgroup->id() : request.workgroup_id(),
      request.user_id());
  if (!member) return false;
  member->set_level(request.level());
  edit.Changed(member, {WorkgroupMember::kLevelFieldNumber});
  return edit.Commit();
}

bool Handlers::UpdateWorkgroup(const UpdateWorkgroup_Request& request,
                               UpdateWorkgroup_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Workgroup* workgroup = edit.Read<Workgroup>(request.workgroup_id());
  if (!workgroup) return false;
  // Enters the workgroup as changed without marking a field. The marks are added below, for the
  // fields that the request has.
  edit.Changed(workgroup);
  TAKE(&edit, workgroup, request, name, kNameFieldNumber);
  // An empty name means no name. Its mark stays, so the removal counts as a change of the field.
  if (workgroup->name().empty()) workgroup->clear_name();
  TAKE(&edit, workgroup, request, color, kColorFieldNumber);
  TAKE(&edit, workgroup, request, icon, kIconFieldNumber);
  TAKE(&edit, workgroup, request, description, kDescriptionFieldNumber);
  if (request.has_invite_link_enabled()) {
    auto* link = workgroup->mutable_invite_link();
    // Who set the link and when is renewed whenever the request has the flag, even if its value is
    // the same as before.
    link->set_enabled(request.invite_link_enabled());
    link->set_updated_by(user_id_);
    link->set_updated_usec(timestamp());
    edit.Changed(workgroup, {Workgroup::kInviteLinkFieldNumber});
  }
  TAKE_MESSAGE(&edit, workgroup, request, company_privacy_settings,
               kCompanyPrivacySettingsFieldNumber);
  return edit.Commit();
}

bool Handlers::PurgeWorkgroup(const PurgeWorkgroup_Request& request,
                              PurgeWorkgroup_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Workgroup* workgroup = edit.Read<Workgroup>(request.workgroup_id());
  if (!workgroup) return false;
  workgroup->set_deleted(true);
  edit.Changed(workgroup, {Workgroup::kDeletedFieldNumber});
  // The deletion is committed by itself, so it holds even if the folder turns out to be missing
  // and the call returns false.
  if (!edit.Commit()) return false;
  Folder* folder = edit.Read<Folder>(workgroup->folder_id());
  if (!folder) return false;
  // The folder outlives its workgroup and becomes a shared root folder of its own.
  folder->clear_workgroup_id();
  folder->set_is_root_shared_folder(true);
  edit.Changed(folder);
  return edit.Commit();
}

}  // namespace syncer
