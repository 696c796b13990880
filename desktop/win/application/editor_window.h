#ifndef DESKTOP_WIN_APPLICATION_EDITOR_WINDOW_H_
#define DESKTOP_WIN_APPLICATION_EDITOR_WINDOW_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "desktop/win/application/calls_in_flight.h"
#include "desktop/win/application/workspace.h"
#include "wexa/native_bridge.h"

namespace proto::bridge {
class FromJs;
class FromJsResponse;
class FromJs_DownloadFile;
class FromJs_ExportToFile;
class FromJs_OpenObjectInNewWindow;
class FromJs_PrintDocument;
class FromJs_SendTransientSections;
class ToJs;
}  // namespace proto::bridge

namespace syncer {

class ChangesData;

// Acts on the messages of one window's editor. NativeBridge, which owns it and
// has the host's delegates, lets in only calls that it has counted.
//
// Any thread may call. Calls and data loads run on threads of the workspace,
// everything else on the thread that brought the message.
class EditorWindow {
 public:
  // Borrows both.
  EditorWindow(const NativeBridge* host, Workspace* workspace,
               std::intptr_t handle);
  ~EditorWindow();

  const std::shared_ptr<CallsInFlight>& calls() const { return calls_; }
  Workspace* workspace() const { return workspace_; }

  // Takes a serialized FromJs. Goes by `code` for calls and data loads, by the
  // message's own operation for everything else.
  void HandleMessage(const std::string& binary, int code);

  // Sends the editor a message; the answer to a request.
  void Send(const proto::bridge::ToJs& message, bool blocking = false);
  void Respond(int request_id, const proto::bridge::FromJsResponse& response);

  // End what the host's delegates of these names began. In host_actions.cc.
  void ExportedToFile(int request_id, bool success);
  void PrintedDocument(int request_id, bool success);
  void ImportedFile(int request_id,
                    const NativeBridge::OptionalString& fetch_bytes,
                    bool error);

 private:
  using Message = proto::bridge::FromJs;

  // Queue a message. If the window closes before its turn, the first drops it
  // and the second has the call made without an answer.
  void HandleLater(platform::ThreadPool* threads, const char* name,
                   std::shared_ptr<Message> message,
                   void (EditorWindow::*method)(Message*));
  void HandleLocalCall(std::shared_ptr<Message> message);

  // These take what they need out of the message.
  void CallHandler(Message* message);
  void LoadData(Message* message);
  void Dispatch(Message* message);

  // Tells the host what a call changed. Leaves `data`, the same changes in the
  // editor's form, as it was.
  void SendChanges(const Changes& changes, ChangesData* data);

  // In host_actions.cc.
  void DownloadFile(const proto::bridge::FromJs_DownloadFile& request);
  void ExportToFile(int request_id,
                    const proto::bridge::FromJs_ExportToFile& request);
  void OpenWindow(const proto::bridge::FromJs_OpenObjectInNewWindow& request);
  void PrintDocument(int request_id,
                     const proto::bridge::FromJs_PrintDocument& request);
  void SendPresence(Session* session);
  void SendTransientSections(
      proto::bridge::FromJs_SendTransientSections* request);
  void SwitchAccount(const std::string& user_id);

  // Has the user's edits sent and answers the document's title. Null when the
  // server can't know the document.
  std::optional<std::string> PrepareExport(const std::string& document_id);

  static std::optional<std::string> NullIfEmpty(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(text);
  }

  const NativeBridge* const host_;
  Workspace* const workspace_;
  const std::string session_id_;
  const std::shared_ptr<CallsInFlight> calls_ =
      std::make_shared<CallsInFlight>();
  // Shared, as the window may outlive the workspace.
  const std::shared_ptr<RootSubscriptions> root_subscriptions_;
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_EDITOR_WINDOW_H_
