#ifndef TESTING_DESKTOP_HOST_H_
#define TESTING_DESKTOP_HOST_H_

#include <modp_b64.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "api.pb.h"
#include "bridge.pb.h"
#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/mutex.h"
#include "testing/record.h"
#include "testing/sample_server.h"
#include "testing/temporary_folder.h"
#include "testing/wait.h"
#include "wexa/application_bridge.h"
#include "wexa/device_version.h"
#include "wexa/native_bridge.h"

namespace syncer {

// Notes the calls of a host's delegates as text, oldest first: "OpenWindow(x,
// null)". Messages for the editor are the JavaScript calls that it would run.
// Any thread may call.
class HostEvents {
 public:
  // A delegate that adds an event; one that gets a message for the editor.
  auto Note(const std::string& name) {
    return [this, name](const auto&... arguments) {
      std::vector<std::string> texts = {Text(arguments)...};
      std::string event = name + "(";
      for (size_t i = 0; i < texts.size(); ++i) {
        event += (i > 0 ? ", " : "") + texts[i];
      }
      Lock lock(&mutex_);
      events_.push_back(event + ")");
      changed_.Broadcast();
    };
  }
  auto NoteMessage(const std::string& name) {
    return [note = Note(name)](const std::string& js, const auto&... others) {
      note(modp::b64_decode(js), others...);
    };
  }

  std::vector<std::string> Take() {
    Lock lock(&mutex_);
    return std::exchange(events_, {});
  }

  // Waits for an event that begins so and takes it away. Empty if none came in
  // ten seconds.
  std::string WaitFor(const std::string& beginning) {
    Lock lock(&mutex_);
    std::string event;
    WaitUntil(&changed_, [&] {
      const auto found = std::find_if(events_.begin(), events_.end(),
                                      [&](const std::string& candidate) {
                                        return candidate.starts_with(beginning);
                                      });
      if (found == events_.end()) return false;
      event = *found;
      events_.erase(found);
      return true;
    });
    return event;
  }

 private:
  static std::string Text(const std::string& value) { return value; }
  static std::string Text(const std::optional<std::string>& value) {
    return value.value_or("null");
  }
  static std::string Text(const std::vector<std::string>& values) {
    std::string text;
    for (const std::string& value : values) text += value + " ";
    return text;
  }
  static std::string Text(int64_t value) { return std::to_string(value); }

  Mutex mutex_;
  CondVar changed_{&mutex_};
  std::vector<std::string> events_;
};

// A message of the editor without a payload.
inline proto::bridge::FromJs Bare(proto::bridge::FromJs::Op op) {
  proto::bridge::FromJs message;
  message.set_op(op);
  return message;
}

// A host program with a signed-in user, one window and a server on this
// machine.
//
//   DesktopHost host;
//   host.Receive("threads { id: 'tttAA000001' sequence: 1 title: 'a' }");
//   host.window->FocusMessage("mmmAD000001");
//   EXPECT_EQ(host.events.Take(), ...);
class DesktopHost {
 public:
  using FromJs = proto::bridge::FromJs;
  using FromJsResponse = proto::bridge::FromJsResponse;

  static constexpr char kUserId[] = "uuuAE000001";

  DesktopHost() {
    [[maybe_unused]] static const bool once = [] {
      ApplicationBridge::SetMainThread();
      if (!DeviceVersion::Instance()) {
        DeviceVersion::Init("5.6", 78, "Debian 12", "");
      }
      return true;
    }();

    bridge.ToJsMessageDelegate = events.NoteMessage("Application.ToJsMessage");
    bridge.SignOutDelegate = events.Note("Application.SignOut");
    bridge.NotificationDelegate = events.Note("Application.Notification");
    bridge.UpdateLinkedAccountDelegate =
        events.NoteMessage("Application.UpdateLinkedAccount");
    bridge.UpdateUnsavedChangesDelegate =
        events.NoteMessage("Application.UpdateUnsavedChanges");
    bridge.WarnDatabaseWriteErrorDelegate =
        events.Note("Application.WarnDatabaseWriteError");
    Restart();
  }

  ~DesktopHost() {
    bridge.Destroy();  // ends what waits for the server
    window.reset();
  }

  DesktopHost(const DesktopHost&) = delete;
  DesktopHost& operator=(const DesktopHost&) = delete;

  ApplicationBridge::InitStatus Initialize(
      const std::string& user_id = kUserId,
      const std::optional<std::string>& host_data = std::nullopt) {
    return bridge.Initialize(folder_.path(), user_id, "token", "agent",
                             "Debian 12", 78, host_data, server.url(),
                             "https://web.example", server.url() + "/cdn",
                             "elements.example");
  }

  // Opens the same folder anew, with the bridge's delegates as they are now.
  void Restart() {
    bridge.Destroy();
    window.reset();
    CHECK(Initialize() == ApplicationBridge::InitStatus::OK);
    CHECK(bridge.InitializeIndexes());
    window = CreateWindow(1);
  }

  // With all delegates set.
  std::unique_ptr<NativeBridge> CreateWindow(std::intptr_t handle) {
    auto made = bridge.CreateNativeBridge(handle);
    made->InitializeDelegate = events.Note("Initialize");
    made->WebSocketMessageDelegate = events.Note("WebSocketMessage");
    made->ToJsMessageDelegate = events.NoteMessage("ToJsMessage");
    made->SignOutDelegate = events.Note("SignOut");
    made->SetForegroundObjectDelegate = events.Note("SetForegroundObject");
    made->SetOpenMoleObjectIdsDelegate = events.Note("SetOpenMoleObjectIds");
    made->SetEditorDocumentDelegate = events.Note("SetEditorDocument");
    made->LocalHistoryStateChangeDelegate =
        events.Note("LocalHistoryStateChange");
    made->OpenLinkDelegate = events.Note("OpenLink");
    made->ExportToFileDelegate = events.Note("ExportToFile");
    made->PrintDocumentDelegate = events.Note("PrintDocument");
    made->ImportFileDelegate = events.Note("ImportFile");
    made->DownloadFileDelegate = events.Note("DownloadFile");
    made->OpenWindowDelegate = events.Note("OpenWindow");
    made->TranslateDelegate = [](const std::string& text) {
      return "[" + text + "]";
    };
    made->UpdateWithHandlerChangesDelegate =
        events.NoteMessage("UpdateWithHandlerChanges");
    made->SwitchAccountDelegate = events.Note("SwitchAccount");
    made->PasteDelegate = events.Note("Paste");
    made->UpdateLinkedAccountDelegate =
        events.NoteMessage("UpdateLinkedAccount");
    made->WarnDatabaseWriteErrorDelegate =
        events.Note("WarnDatabaseWriteError");
    return made;
  }

  // For what may not run on the main thread.
  template <typename Function>
  static auto OnOtherThread(const Function& function) {
    decltype(function()) result;
    std::thread([&] { result = function(); }).join();
    return result;
  }

  void StartUpdating() {
    std::thread([this] { bridge.StartUpdating(false); }).join();
  }

  // Takes in a payload, written as text, that the server's websocket brings.
  // Answers what the host is told of it.
  std::vector<std::string> Receive(const std::string& payload,
                                   bool notify = false) {
    proto::api::SyncerResponse response;
    *response.mutable_payloads() = Record<Payload>(payload);
    CHECK(OnOtherThread(
        [&] { return bridge.UpdateFromWebsocket(ToBytes(response), notify); }));
    return events.Take();
  }

  // Sends a message of the editor; the number of its request is 7.
  void Send(const FromJs& message) { Send(message, window.get()); }
  static void Send(FromJs message, NativeBridge* to) {
    message.set_request_id(7);
    to->handleMessageBinaryWithCode(ToBytes(message), message.op());
  }

  template <typename Request>
  void SendCall(proto::handlers::Handler handler, const Request& request) {
    FromJs message;
    message.set_op(FromJs::CALL_HANDLER);
    message.mutable_call_handler()->set_handler(handler);
    message.mutable_call_handler()->set_request_binary(ToBytes(request));
    Send(message);
  }

  // Has the server asked for an object.
  void SendLoadObject(const std::string& id) {
    proto::handlers::LoadObject_Request request;
    request.set_id(id);
    request.set_stage(proto::handlers::LoadObject::COMPLETE);
    SendCall(proto::handlers::LOAD_OBJECT, request);
  }

  // Sends states of a section that follow each other: "state 0" and so on.
  void Type(int count) {
    proto::handlers::UpdateFromEditor_Request request;
    request.set_thread_id("tttAA000001");
    request.set_document_id("dddAB000001");
    auto* section = request.mutable_document_data()->add_sections();
    section->set_id("sssAC000001");
    for (int i = 0; i < count; ++i) {
      section->set_alt_rtml("state " + std::to_string(i));
      SendCall(proto::handlers::UPDATE_FROM_EDITOR, request);
    }
  }

  // Waits for the response of a call. Null when it failed.
  template <typename Response, typename Request>
  std::optional<Response> Call(proto::handlers::Handler handler,
                               const Request& request) {
    SendCall(handler, request);
    const FromJsResponse answer = WaitForAnswer();
    if (!answer.has_call_handler()) return std::nullopt;
    Response response;
    CHECK(response.ParsePartialFromString(
        answer.call_handler().response_binary()));
    return response;
  }

  FromJsResponse WaitForAnswer() {
    return Decode<FromJsResponse>(events.WaitFor(
        "ToJsMessage(platform.native.bridge.invokeResponseCallbackBinary("));
  }

  // The message in an event's JavaScript call.
  template <typename T>
  static T Decode(const std::string& event) {
    const size_t begin = event.find('"') + 1;
    T message;
    CHECK(begin > 0);
    CHECK(message.ParsePartialFromString(
        modp::b64_decode(event.substr(begin, event.find('"', begin) - begin))));
    return message;
  }

  std::filesystem::path folder() const { return folder_.path(); }

  HostEvents events;
  SampleServer server;
  ApplicationBridge bridge;
  std::unique_ptr<NativeBridge> window;

 private:
  TemporaryFolder folder_;
};

}  // namespace syncer

#endif  // TESTING_DESKTOP_HOST_H_
