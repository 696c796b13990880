/*
 * Builds ToJs messages for the editor, has Editor turn them into JavaScript and encodes that as
 * Base64. The linked account and unsaved changes functions set an op with its matching payload and
 * end in GetHostMessage, whose answer is theirs.
 */
#include "desktop/win/application/host_messages.h"

#include "bridge.pb.h"
#include "desktop/win/application/editor.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/database/database.h"

namespace syncer {

using proto::bridge::ToJs;

bool GetHostMessage(const ToJs& message, std::string* js_message) {
  // The script goes into a local first, so a refusal by Editor leaves `js_message` untouched.
  std::string js;
  if (!Editor::GetJavaScriptBinary(message, &js)) return false;
  *js_message = ToBase64(js);
  return true;
}

bool GetLinkedAccountUpdateMessage(Database* database, bool clear,
                                   std::string* js_message) {
  ToJs message;
  message.set_op(ToJs::UPDATE_LINKED_ACCOUNT_DATA);
  LinkedAccountData* account = message.mutable_update_linked_account_data()
                                   ->mutable_changes()
                                   ->mutable_data()
                                   ->add_linked_account_data();
  account->set_user_id(database->user_id());
  account->set_data_usec(timestamp());
  // With `clear` the index isn't asked, and the account still goes out with an explicit 0.
  account->set_unseen_signals_count(
      clear ? 0 : database->local_indexes()->SignalsNumUnseen());
  return GetHostMessage(message, js_message);
}

bool GetUpdateUnsavedChangesMessage(const UnsavedChanges& unsaved_changes,
                                    std::string* js_message) {
  ToJs message;
  message.set_op(ToJs::UPDATE_UNSAVED_CHANGES);
  *message.mutable_update_unsaved_changes()->mutable_unsaved_changes() =
      unsaved_changes;
  return GetHostMessage(message, js_message);
}

}  // namespace syncer
