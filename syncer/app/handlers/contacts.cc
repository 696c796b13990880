// Contacts and the address book.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Finding no contact is no failure: the call answers true and the response has no contact id.
bool Handlers::ContactGet(const ContactGet_Request& request,
                          ContactGet_Response* response, Changes*) {
  Autocomplete* autocomplete = database_->autocomplete();
  std::string id;
  // A user id decides alone. When no contact belongs to it, the thread id of the same request is
  // not tried.
  if (request.has_user_id()
          ? autocomplete->GetContactIdForUserId(request.user_id(), &id)
          : request.has_thread_id() && autocomplete->GetContactIdForThreadId(
                                           request.thread_id(), &id)) {
    response->set_contact_id(id);
  }
  return true;
}

// They are held in memory only: the editor hands them over at every start.
bool Handlers::SaveDeviceContacts(const SaveDeviceContacts_Request& request,
                                  SaveDeviceContacts_Response*,
                                  Changes* changes) {
  LOG(INFO) << "Saving " << request.contacts_size() << " device contacts";
  // The new contacts replace all that were held before, so an empty request clears them.
  database_->local_indexes()->SetDeviceContacts(
      {request.contacts().begin(), request.contacts().end()},
      database_->storage(), changes);
  return true;
}

bool Handlers::AddressBookContactGet(
    const AddressBookContactGet_Request& request,
    AddressBookContactGet_Response* response, Changes*) {
  // An info that matches nothing is left out, so the answers can't be matched to the infos by
  // position. Two infos of one contact, such as its e-mail address and its phone number, give that
  // contact twice.
  for (const std::string& info : request.infos()) {
    proto::users::AddressBookContact contact;
    if (database_->local_indexes()->GetAddressBookContact(info, &contact)) {
      *response->add_contacts() = std::move(contact);
    }
  }
  return true;
}

bool Handlers::RemoveContact(const RemoveContact_Request& request,
                             RemoveContact_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  // Null also for an id that belongs to something else, such as a thread: the call then fails and
  // that record stays as it is.
  Contact* contact = edit.Read<Contact>(request.contact_id());
  if (!contact) return false;
  // The record stays in the storage with this flag and its mark, as the server has yet to be told.
  contact->set_deleted(true);
  edit.Changed(contact, {Contact::kDeletedFieldNumber});
  return edit.Commit();
}

bool Handlers::AddContacts(const AddContacts_Request& request,
                           AddContacts_Response*, Changes*) {
  // The first callback fills the request to the server, the second takes its answer and says
  // whether the call succeeded. The handler makes no edit of its own: what changes locally comes
  // with the updates in the answer.
  return Forward(
      application_, &API::AddContacts,
      [&](auto* out) {
        PUT(out, request, infos);
        SET_IF(out, request, source);
      },
      [&](const auto& answer) {
        // After an error the updates are not applied.
        return !answer.has_error() && Apply(application_, answer.updates());
      });
}

bool Handlers::InviteAddressBookContacts(
    const InviteAddressBookContacts_Request& request,
    InviteAddressBookContacts_Response* response, Changes*) {
  return Forward(
      application_, &API::Invite,
      [&](auto* out) {
        PUT(out, request, contacts);
        // A message that the editor left out stays unset, which differs from sending an empty one.
        SET_IF(out, request, message);
      },
      [&](const auto& answer) {
        // This helper gets the response as well, whereas AddContacts answers an error with false
        // alone.
        return ApplyOrTellError(application_, answer, response);
      });
}

bool Handlers::ImportServiceAddressBook(
    const ImportServiceAddressBook_Request& request,
    ImportServiceAddressBook_Response* response, Changes*) {
  // Any other service would read as GOOGLE.
  if (HasUnknownValue(request, request.kServiceFieldNumber)) return false;
  // The service is copied without asking whether the request has it: one that is not set goes out
  // as the default.
  return Forward(
      application_, &API::ImportServiceAddressBook,
      [&](auto* out) { SET(out, request, service); },
      [&](const auto& answer) {
        // Looked at before anything is copied, so after an error the response has no suggestions.
        if (answer.has_error()) return false;
        for (const auto& suggestion : answer.contact_suggestions()) {
          auto* contact = response->add_contact_suggestions();
          // Each of these is copied only when the server sent it, so the editor can tell a missing
          // name from an empty one.
          SET_IF(contact, suggestion, user_id);
          SET_IF(contact, suggestion, name);
          SET_IF(contact, suggestion, info);
          PUT(contact, suggestion, pictures);
        }
        PUT(response, answer, invite_suggestions);
        // Comes last and decides the result: when the updates can't be applied the call fails,
        // though the response is filled already.
        return Apply(application_, answer.updates());
      });
}

}  // namespace syncer
