// What the handlers are made of. A handler of a local edit is an Edit with a
// short body:
//
//   bool Handlers::RemoveContact(const RemoveContact_Request& request, ...) {
//     Edit edit(database_->storage(), changes);
//     Contact* contact = edit.Read<Contact>(request.contact_id());
//     if (!contact) return false;
//     contact->set_deleted(true);
//     edit.Changed(contact, {Contact::kDeletedFieldNumber});
//     return edit.Commit();
//   }
//
// Read answers the record also for the temporary id that it had: from there on
// use the record's own id, never the request's.
//
// A value of an enum that only a newer editor knows reads as not set. Where the
// default would be acted on in its place, the call fails: see HasUnknownValue
// (base/bytes.h), and newer_editor_test.cc.
//
// The answer to an earlier save replaces every field that has no mark. Where
// the server must get a field that goes under the mark of another, list the
// two in kUnmarked (storage/answers.cc), and try them in in_flight_test.cc.

#ifndef SYNCER_APP_HANDLERS_BUILDING_BLOCKS_H_
#define SYNCER_APP_HANDLERS_BUILDING_BLOCKS_H_

#include <string>
#include <type_traits>
#include <vector>

#include "syncer/core/storage/edit.h"

namespace proto {
namespace access {
class AccessUpdate;
enum ThreadAccess_Level : int;
}  // namespace access
namespace users {
class AddressBookContact;
}
}  // namespace proto

namespace syncer {

class CompanyMember;
class FolderMember;
class FolderObject;
class InvitedCompanyMember;
class InvitedFolderMember;
class InvitedThreadMember;
class ThreadMember;
class WorkgroupMember;

// Copies a field to the one of the same name in another message: numbers,
// flags, enums and texts; then messages and lists. With _IF only when the
// source has the field.
#define SET(to, from, field) (to)->set_##field((from).field())
#define PUT(to, from, field) (*(to)->mutable_##field() = (from).field())
#define SET_IF(to, from, field) \
  ((from).has_##field() ? static_cast<void>(SET(to, from, field)) : void())
#define PUT_IF(to, from, field) \
  ((from).has_##field() ? static_cast<void>(PUT(to, from, field)) : void())

// Takes a field that the request has over into the record, and has it sent:
//
//   TAKE(&edit, thread, request, title, kTitleFieldNumber);
#define TAKE(edit, record, request, field, constant)                    \
  CHANGE_IF((request).has_##field(), SET(record, request, field), edit, \
            record, constant)

// The same where the value is a new one. With _AS the request has its own name
// for the field.
#define TAKE_NEW(edit, record, request, field, constant) \
  TAKE_NEW_AS(edit, record, request, field, field, constant)
#define TAKE_NEW_AS(edit, record, request, name, field, constant)            \
  CHANGE_IF((request).has_##name() && (request).name() != (record)->field(), \
            (record)->set_##field((request).name()), edit, record, constant)

// For a field that is a message: the request's replaces the record's, or is
// merged into it.
#define TAKE_MESSAGE(edit, record, request, field, constant)            \
  CHANGE_IF((request).has_##field(), PUT(record, request, field), edit, \
            record, constant)
#define MERGE(edit, record, request, field, constant)                        \
  CHANGE_IF((request).has_##field(),                                         \
            (record)->mutable_##field()->MergeFrom((request).field()), edit, \
            record, constant)

// What these have in common.
#define CHANGE_IF(condition, change, edit, record, constant)                \
  do {                                                                      \
    if (condition) {                                                        \
      change;                                                               \
      (edit)->Changed((record),                                             \
                      {std::remove_pointer_t<decltype(record)>::constant}); \
    }                                                                       \
  } while (false)

// "a,b,c", as metrics and presence list their ids.
std::string JoinWithCommas(const std::vector<std::string>& texts);

// The ids of a stored index.
std::vector<std::string> IndexIds(const Storage& storage,
                                  const std::string& index);

// Calls back with the edit's copy of every record of an index, in its order,
// until a callback answers false. Records that don't read are left out.
template <typename T, typename Callback>
void ForEachIn(Edit* edit, const std::string& index, Callback callback) {
  for (const std::string& id : IndexIds(*edit->storage(), index)) {
    T* record = edit->Read<T>(id);
    if (record && !callback(record)) return;
  }
}

// The record of a user among the members of a thread, folder, workgroup or
// company. Null when there is none.
ThreadMember* FindThreadMember(Edit* edit, const std::string& thread_id,
                               const std::string& user_id);
FolderMember* FindFolderMember(Edit* edit, const std::string& folder_id,
                               const std::string& user_id);
WorkgroupMember* FindWorkgroupMember(Edit* edit,
                                     const std::string& workgroup_id,
                                     const std::string& user_id);
CompanyMember* FindCompanyMember(Edit* edit, const std::string& company_id,
                                 const std::string& user_id);

// New members, with a temporary id.
ThreadMember* CreateThreadMember(Edit* edit, const std::string& thread_id,
                                 const std::string& user_id,
                                 proto::access::ThreadAccess_Level level);
FolderMember* CreateFolderMember(Edit* edit, const std::string& folder_id,
                                 const std::string& user_id);
WorkgroupMember* CreateWorkgroupMember(Edit* edit,
                                       const std::string& workgroup_id,
                                       const std::string& user_id);

// New invitations of people without an account.
InvitedThreadMember* CreateInvitedThreadMember(
    Edit* edit, const std::string& thread_id,
    const proto::users::AddressBookContact& contact,
    proto::access::ThreadAccess_Level level);
InvitedFolderMember* CreateInvitedFolderMember(
    Edit* edit, const std::string& folder_id,
    const proto::users::AddressBookContact& contact);
InvitedCompanyMember* CreateInvitedCompanyMember(Edit* edit,
                                                 const std::string& company_id);
InvitedCompanyMember* CreateInvitedCompanyMemberFromContact(
    Edit* edit, const std::string& company_id,
    const proto::users::AddressBookContact& contact);
InvitedCompanyMember* CreateInvitedCompanyMemberForUser(
    Edit* edit, const std::string& company_id, const std::string& user_id);

// What can be filed in a folder: threads, folders and contacts.
bool CanBeFiled(const std::string& object_id);

// Files an object, which must pass CanBeFiled, in a folder. The level counts
// for threads. Without a position the entry is in no list of the folder's.
FolderObject* CreateFolderObject(Edit* edit, const std::string& folder_id,
                                 const std::string& object_id,
                                 proto::access::ThreadAccess_Level level);

// A position below all entries of a folder (`first`), or above them. Folders
// list their entries from the highest position down, so what is `first` by its
// position is shown last.
std::string GenerateFolderPosition(Edit* edit, const std::string& folder_id,
                                   bool first);

// Whether the update takes all access away.
bool RemovesAccess(const proto::access::AccessUpdate& update);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_BUILDING_BLOCKS_H_
