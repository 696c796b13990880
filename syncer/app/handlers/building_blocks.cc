/*
 * Finds and creates the records of membership, invitation and filing that handlers work with, all
 * inside an Edit that the caller owns and commits. The Find functions walk an index and return
 * null when nothing matches. The Create functions give a new record a temporary id and set its
 * root to the thread, folder, workgroup or company it belongs to. They do not look for an existing
 * record, so a caller that must not add someone twice has to search first. The remaining functions
 * join texts, read index ids, choose positions in folders and classify ids and access updates.
 */
#include "syncer/app/handlers/building_blocks.h"

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/order.h"
#include "syncer/core/lists/index.h"

namespace syncer {

using proto::access::ThreadAccess_Level;
using proto::folders::FolderObjectEnum;
using proto::users::AddressBookContact;

namespace {

// Compares the user of one member after another in the given index. The callback answers false as
// soon as there is a match, which ends the walk, so a long list is read only up to the first hit.
template <typename T>
T* FindMember(Edit* edit, const std::string& index,
              const std::string& user_id) {
  T* found = nullptr;
  ForEachIn<T>(edit, index, [&](T* member) {
    if (member->user_id() == user_id) found = member;
    return !found;
  });
  return found;
}

// A new invitation in the words of its contact. The three kinds of invitations
// have the same fields for it.
template <typename T>
T* CreateInvitation(Edit* edit, proto::id::Type type,
                    const AddressBookContact& contact) {
  // Only what the contact provides is filled in. The id of the thread, folder or company is left
  // to the caller, since its field differs between the kinds.
  T* invitation = edit->Create<T>(ID::NewTempId(type));
  // Only the first address counts, and it doubles as the contact info for now.
  if (contact.emails_size() > 0) {
    invitation->set_email(contact.emails(0));
    invitation->set_contact_info(contact.emails(0));
  }
  // Comes after the email on purpose of precedence: a contact with both keeps both fields, but its
  // contact info ends up as the phone number.
  if (contact.phone_numbers_size() > 0) {
    invitation->set_phone(contact.phone_numbers(0));
    invitation->set_contact_info(contact.phone_numbers(0));
  }
  SET_IF(invitation, contact, name);
  // Set only when true, so that otherwise the field stays absent rather than being an explicit
  // false.
  if (contact.suppress_invite_notification()) {
    invitation->set_suppress_notification(true);
  }
  return invitation;
}

}  // namespace

// A comma goes in only once something has been joined: "a" and "b" give "a,b", and an empty list
// gives an empty text. Empty texts at the front therefore leave no trace, while one in the middle
// does: "a", "" and "b" give "a,,b".
std::string JoinWithCommas(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts) {
    joined += (joined.empty() ? "" : ",") + text;
  }
  return joined;
}

// Reads the ids alone, without loading the records, and needs no Edit. An index without entries
// gives an empty list.
std::vector<std::string> IndexIds(const Storage& storage,
                                  const std::string& index) {
  std::vector<std::string> ids;
  Index(storage.db()).Read(index, &ids);
  return ids;
}

// The index lists the members of one thread: for the thread "t" it is "ThreadMember/t".
ThreadMember* FindThreadMember(Edit* edit, const std::string& thread_id,
                               const std::string& user_id) {
  return FindMember<ThreadMember>(edit, "ThreadMember/" + thread_id, user_id);
}

FolderMember* FindFolderMember(Edit* edit, const std::string& folder_id,
                               const std::string& user_id) {
  return FindMember<FolderMember>(edit, "FolderMember/" + folder_id, user_id);
}

WorkgroupMember* FindWorkgroupMember(Edit* edit,
                                     const std::string& workgroup_id,
                                     const std::string& user_id) {
  // A user is in few workgroups, a workgroup may have thousands of members.
  WorkgroupMember* found = nullptr;
  // This index holds the workgroups of one user, so the user is settled by its name and the
  // callback compares the workgroup instead. That is why FindMember does not fit here.
  ForEachIn<WorkgroupMember>(edit, "WorkgroupMember/user/" + user_id,
                             [&](WorkgroupMember* member) {
                               if (member->workgroup_id() == workgroup_id)
                                 found = member;
                               return !found;
                             });
  return found;
}

CompanyMember* FindCompanyMember(Edit* edit, const std::string& company_id,
                                 const std::string& user_id) {
  return FindMember<CompanyMember>(edit, "CompanyMember/" + company_id,
                                   user_id);
}

// The level passed in is the access to the thread. The member's other level, its role, is always
// RECIPIENT here.
ThreadMember* CreateThreadMember(Edit* edit, const std::string& thread_id,
                                 const std::string& user_id,
                                 ThreadAccess_Level level) {
  ThreadMember* member =
      edit->Create<ThreadMember>(ID::NewTempId(proto::id::THREAD_MEMBER));
  member->set_thread_id(thread_id);
  member->set_root_id(thread_id);
  member->set_user_id(user_id);
  member->set_added_usec(timestamp());
  member->set_level(proto::threads::ThreadMemberEnum::RECIPIENT);
  member->set_thread_access_level(level);
  // Lower than any sequence counted from 0, so a new member starts with no message seen.
  member->set_seen_message_sequence(-1);
  return member;
}

// Takes no access level, unlike a thread member; the role is a plain MEMBER and the time of
// creation is now.
FolderMember* CreateFolderMember(Edit* edit, const std::string& folder_id,
                                 const std::string& user_id) {
  FolderMember* member =
      edit->Create<FolderMember>(ID::NewTempId(proto::id::FOLDER_MEMBER));
  member->set_folder_id(folder_id);
  member->set_root_id(folder_id);
  member->set_user_id(user_id);
  member->set_created_usec(timestamp());
  member->set_level(proto::folders::FolderMemberEnum::MEMBER);
  return member;
}

// Sets no time, unlike the members of threads and folders.
WorkgroupMember* CreateWorkgroupMember(Edit* edit,
                                       const std::string& workgroup_id,
                                       const std::string& user_id) {
  WorkgroupMember* member =
      edit->Create<WorkgroupMember>(ID::NewTempId(proto::id::WORKGROUP_MEMBER));
  member->set_workgroup_id(workgroup_id);
  member->set_root_id(workgroup_id);
  member->set_user_id(user_id);
  member->set_level(proto::teams::WorkgroupMemberEnum::MEMBER);
  return member;
}

// The email, phone and name come from CreateInvitation; the thread, the access level and, if the
// contact has one, the link to an invited company member are added here.
InvitedThreadMember* CreateInvitedThreadMember(
    Edit* edit, const std::string& thread_id, const AddressBookContact& contact,
    ThreadAccess_Level level) {
  auto* invitation = CreateInvitation<InvitedThreadMember>(
      edit, proto::id::INVITED_THREAD_MEMBER, contact);
  invitation->set_thread_id(thread_id);
  invitation->set_root_id(thread_id);
  SET_IF(invitation, contact, lightweight_invited_company_member_id);
  invitation->set_thread_access_level(level);
  return invitation;
}

// Same as for a thread, except that a folder invitation carries no access level.
InvitedFolderMember* CreateInvitedFolderMember(
    Edit* edit, const std::string& folder_id,
    const AddressBookContact& contact) {
  auto* invitation = CreateInvitation<InvitedFolderMember>(
      edit, proto::id::INVITED_FOLDER_MEMBER, contact);
  invitation->set_folder_id(folder_id);
  invitation->set_root_id(folder_id);
  SET_IF(invitation, contact, lightweight_invited_company_member_id);
  return invitation;
}

// Passes an empty contact, so the invitation has no email, phone, contact info or name. The caller
// has to say who is invited.
InvitedCompanyMember* CreateInvitedCompanyMember(
    Edit* edit, const std::string& company_id) {
  return CreateInvitedCompanyMemberFromContact(edit, company_id, {});
}

// Does not take over the contact's lightweight_invited_company_member_id, which the invitations to
// threads and folders do.
InvitedCompanyMember* CreateInvitedCompanyMemberFromContact(
    Edit* edit, const std::string& company_id,
    const AddressBookContact& contact) {
  auto* invitation = CreateInvitation<InvitedCompanyMember>(
      edit, proto::id::INVITED_COMPANY_MEMBER, contact);
  invitation->set_company_id(company_id);
  invitation->set_root_id(company_id);
  return invitation;
}

// Identifies the invited person by user id alone; no contact details are copied from the user.
InvitedCompanyMember* CreateInvitedCompanyMemberForUser(
    Edit* edit, const std::string& company_id, const std::string& user_id) {
  InvitedCompanyMember* invitation =
      CreateInvitedCompanyMember(edit, company_id);
  invitation->set_user_id(user_id);
  return invitation;
}

// Decides by the type encoded in the id and does not look whether the object exists.
// CreateFolderObject insists on a true answer, so ask here first when the id comes from outside.
bool CanBeFiled(const std::string& object_id) {
  const proto::id::Type type = ID::Type(object_id);
  return type == proto::id::THREAD || type == proto::id::FOLDER ||
         type == proto::id::CONTACT;
}

// The level is used for threads only and ignored for folders and contacts. The position is not set
// here; GenerateFolderPosition can supply one.
FolderObject* CreateFolderObject(Edit* edit, const std::string& folder_id,
                                 const std::string& object_id,
                                 ThreadAccess_Level level) {
  // Checked before the entry is created, so an id of another type never leaves a half-filled entry
  // in the edit.
  CHECK(CanBeFiled(object_id));
  FolderObject* entry =
      edit->Create<FolderObject>(ID::NewTempId(proto::id::FOLDER_OBJECT));
  entry->set_folder_id(folder_id);
  entry->set_root_id(folder_id);
  entry->set_object_id(object_id);
  switch (ID::Type(object_id)) {
    case proto::id::THREAD:
      entry->set_thread_access_level(level);
      entry->set_object_type(FolderObjectEnum::THREAD);
      break;
    case proto::id::CONTACT:
      entry->set_object_type(FolderObjectEnum::CONTACT);
      break;
    // Only a folder can get here, as the check above admits just three types and two have their
    // own case. A new type in CanBeFiled needs a case too, or it would be filed as a folder.
    default:
      entry->set_object_type(FolderObjectEnum::FOLDER);
  }
  return entry;
}

std::string GenerateFolderPosition(Edit* edit, const std::string& folder_id,
                                   bool first) {
  const Index index(edit->storage()->db());
  const std::string name = "FolderObject/folder/" + folder_id;
  const std::string id = first ? index.Last(name) : index.First(name);
  // An empty folder gives an empty id, which must not be read. An entry that is listed but cannot
  // be read counts as no neighbour too.
  const FolderObject* neighbour =
      id.empty() ? nullptr : edit->Read<FolderObject>(id);
  // Without a neighbour there is nothing to be ordered against, so the position is generated
  // without bounds. Otherwise the neighbour's position is the bound on one side and the other side
  // stays open.
  if (!neighbour) return Order::Generate("", "");
  return first ? Order::Generate("", neighbour->position())
               : Order::Generate(neighbour->position(), "");
}

// Only the level NONE counts. Lowering someone to any other level is a change of access, not a
// removal.
bool RemovesAccess(const proto::access::AccessUpdate& update) {
  return update.thread_access_level() == proto::access::ThreadAccess::NONE;
}

}  // namespace syncer
