#ifndef DESKTOP_WIN_APPLICATION_HOST_DELEGATE_H_
#define DESKTOP_WIN_APPLICATION_HOST_DELEGATE_H_

#include <memory>

#include "desktop/win/application/calls_in_flight.h"
#include "syncer/app/delegate.h"
#include "wexa/application_bridge.h"

namespace proto::bridge {
class ToJs;
}

namespace syncer {

class Database;

// Passes on to the host what the engine reports. Any thread may call.
class HostDelegate : public Delegate {
 public:
  // Copies the host's delegates, all of which are set, and borrows the
  // database.
  HostDelegate(const ApplicationBridge& host, Database* database);

  // Gives every window of the user a message.
  void SendToJs(const proto::bridge::ToJs& message);

  // Whether this thread is within one of the host's delegates.
  bool IsCalling() const { return calls_->HasOwn(); }

  // Delegate:
  void ApplyChanges(const Changes& changes) override;
  void ClientShouldSignOut(proto::api::SignOutReason_Code reason,
                           const std::string& user_id) override;
  void ShowNotifications(const google::protobuf::RepeatedPtrField<Notification>&
                             notifications) override;
  void UpdateUnsavedChanges(const UnsavedChanges& status) override;

 private:
  // The one way into the host.
  template <typename Function, typename... Arguments>
  void Raise(const Function& delegate, const Arguments&... arguments) {
    const CallsInFlight::Call call(calls_);
    delegate(arguments...);
  }

  const ApplicationBridge::Message to_js_message_;
  const decltype(ApplicationBridge::SignOutDelegate) sign_out_;
  const decltype(ApplicationBridge::NotificationDelegate) show_notification_;
  const ApplicationBridge::Message update_linked_account_;
  const ApplicationBridge::Message update_unsaved_changes_;
  const decltype(ApplicationBridge::WarnDatabaseWriteErrorDelegate)
      warn_database_error_;
  Database* const database_;
  const std::shared_ptr<CallsInFlight> calls_ =
      std::make_shared<CallsInFlight>();  // never closed
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_HOST_DELEGATE_H_
