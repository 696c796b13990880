// The host's side of the engine: what the engine reports while it runs.
//
// The engine borrows the delegate, which outlives the application and the
// server client. Calls come on whatever thread the news arises, several at a
// time, and the engine waits for them: they must not wait for a thread that may
// be stopping the engine.

#ifndef SYNCER_APP_DELEGATE_H_
#define SYNCER_APP_DELEGATE_H_

#include <string>

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}

namespace proto::api {
enum SignOutReason_Code : int;
}

namespace syncer {

class Changes;
class Notification;
class UnsavedChanges;

class Delegate {
 public:
  virtual ~Delegate() = default;

  // Records changed: the editor's windows must hear of it.
  virtual void ApplyChanges(const Changes& changes) = 0;

  // The server no longer takes the session token. One call for each request
  // that failed for this reason.
  virtual void ClientShouldSignOut(proto::api::SignOutReason_Code reason,
                                   const std::string& user_id) = 0;

  // Sending local changes began or ended.
  virtual void SavingPayloadsChanged(bool /*saving_payloads*/) {}

  virtual void ShowNotifications(
      const google::protobuf::RepeatedPtrField<Notification>&
      /*notifications*/) {}

  // Which local changes the server has not taken. An empty message: all saved.
  virtual void UpdateUnsavedChanges(const UnsavedChanges& /*status*/) {}
};

}  // namespace syncer

#endif  // SYNCER_APP_DELEGATE_H_
