/*
 * Hands what the engine reports to the host's delegates. What is meant for the editor becomes a
 * ToJs message, then Base64 text, and goes out with the user's id; sign-outs, notifications and
 * the warning of a failed write go out as plain arguments. Each path ends in Raise, which holds a
 * CallsInFlight::Call while the delegate runs, and by that IsCalling knows a thread that is inside
 * one. A message that can't be put into text is dropped, and its sender isn't told.
 */
#include "desktop/win/application/host_delegate.h"

#include "api.pb.h"
#include "bridge.pb.h"
#include "desktop/win/application/host_messages.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {

using proto::bridge::ToJs;

HostDelegate::HostDelegate(const ApplicationBridge& host, Database* database)
    : to_js_message_(host.ToJsMessageDelegate),
      sign_out_(host.SignOutDelegate),
      show_notification_(host.NotificationDelegate),
      update_linked_account_(host.UpdateLinkedAccountDelegate),
      update_unsaved_changes_(host.UpdateUnsavedChangesDelegate),
      warn_database_error_(host.WarnDatabaseWriteErrorDelegate),
      database_(database) {}

void HostDelegate::SendToJs(const ToJs& message) {
  std::string js_message;
  if (GetHostMessage(message, &js_message)) {
    Raise(to_js_message_, js_message, database_->user_id());
  }
}

void HostDelegate::ApplyChanges(const Changes& changes) {
  // Presence alone reaches the editor by the websocket.
  if (changes.empty(/*ignore_presence=*/true)) return;
  ToJs message;
  message.set_op(ToJs::UPDATE_FROM_NETWORK);
  changes.SerializeForJs(
      message.mutable_update_from_network()->mutable_changes());
  SendToJs(message);

  std::string js_message;
  // `changes` only tells that the count changed; the count itself is read from the database, and
  // only then.
  if (changes.unread_count_changed() &&
      GetLinkedAccountUpdateMessage(database_, /*clear=*/false, &js_message)) {
    Raise(update_linked_account_, js_message, database_->user_id());
  }
  if (changes.leveldb_write_error()) Raise(warn_database_error_);
}

void HostDelegate::ClientShouldSignOut(proto::api::SignOutReason_Code reason,
                                       const std::string& /*user_id*/) {
  // With a token that has merely expired the user will sign in again.
  Raise(sign_out_, reason == proto::api::SignOutReason::INVALID_TOKEN);
}

void HostDelegate::ShowNotifications(
    const google::protobuf::RepeatedPtrField<Notification>& notifications) {
  for (const Notification& notification : notifications) {
    // Protobuf can keep an enum value it doesn't know among the unknown fields while type() gives
    // the default, so type() alone wouldn't be enough.
    if (notification.type() != Notification::MESSAGE ||
        HasUnknownValue(notification, notification.kTypeFieldNumber) ||
        notification.title().empty() || notification.body().empty()) {
      continue;
    }
    // Six strings in a row, which the compiler can't tell apart: their order must stay that of
    // NotificationDelegate.
    Raise(show_notification_, ToBase64(notification.object_id()),
          ToBase64(notification.message().message_id()),
          ToBase64(notification.title()), ToBase64(notification.body()),
          ToBase64(notification.picture_hash()),
          ToBase64(notification.recipient_id()), notification.timeout_ms());
  }
}

void HostDelegate::UpdateUnsavedChanges(const UnsavedChanges& status) {
  std::string js_message;
  if (GetUpdateUnsavedChangesMessage(status, &js_message)) {
    Raise(update_unsaved_changes_, js_message, database_->user_id());
  }
}

}  // namespace syncer
