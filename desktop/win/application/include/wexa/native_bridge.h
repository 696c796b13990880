// One editor window's end of the engine. ApplicationBridge::CreateNativeBridge
// makes it.
//
//   window->ToJsMessageDelegate = ...;
//   ...
//   window->handleMessageBinaryWithCode(binary, code);  // from the editor
//   ...
//   window->ShutDown();
//
// A host with an editor passes messages on without reading them. One that makes
// calls itself includes "bridge.pb.h" and "handlers.pb.h". handlers.proto has a
// request and a response for each value of proto.handlers.Handler:
//
//   proto::handlers::CreateDocument::Request request;
//   proto::bridge::FromJs message;
//   message.set_op(proto::bridge::FromJs::CALL_HANDLER);
//   message.set_request_id(7);  // required; the answer names it
//   auto* call = message.mutable_call_handler();
//   call->set_handler(proto::handlers::CREATE_DOCUMENT);
//   call->set_request_binary(request.SerializeAsString());
//   window->handleMessageBinaryWithCode(message.SerializeAsString(),
//                                       message.op());
//
// All that a delegate gets for the editor is the Base64 text of one of two
// JavaScript calls, which hold a serialized message as Base64 once more:
//
//   platform.native.bridge.invokeResponseCallbackBinary(7,"+gUCCAA=")
//   platform.native.bridge.handleToJsMessageBinary("CAo=")
//
// The first answers request 7 with a proto.bridge.FromJsResponse. For a call,
// its `call_handler.response_binary` is the handler's serialized response; the
// answer to a call that failed is empty (""). The second brings a
// proto.bridge.ToJs, which answers nothing.
//
// The host sets the delegates that it serves before the first message and
// leaves them alone from then on. A delegate is called on the thread that calls
// this object, or on a thread of the engine where the editor's message is a
// call or a data load. It must not wait for the main thread, destroy a window
// or call ApplicationBridge::Destroy. What it throws reaches the host's own
// call; on a thread of the engine it ends the process.
//
// Any thread may call. After ShutDown or ApplicationBridge::Destroy every call
// is refused with a warning in the log.

#ifndef WEXA_NATIVE_BRIDGE_H_
#define WEXA_NATIVE_BRIDGE_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace syncer {
class EditorWindow;
struct Workspace;
}  // namespace syncer

class NativeBridge {
 public:
  using OptionalString = std::optional<std::string>;

  // --- Between the editor and the server -------------------------------------

  // Has the window run the JavaScript call that the Base64 text holds.
  // `blocking` is what the host itself gave InvokeOp, and false for all else.
  // It means nothing to the engine: a host may use it to wait until the editor
  // has run the call.
  std::function<void(const std::string& pbliteBase64, bool blocking)>
      ToJsMessageDelegate;

  // The same for all windows of the user: what a call of the editor changed.
  std::function<void(const std::string& js)> UpdateWithHandlerChangesDelegate;

  // The same for the windows of all users.
  std::function<void(const std::string& messagePbLiteBase64,
                     const std::string& userId)>
      UpdateLinkedAccountDelegate;

  // Sends bytes over the server's websocket.
  std::function<void(const std::string& payload)> WebSocketMessageDelegate;

  // --- What the window shows -------------------------------------------------

  std::function<void()> InitializeDelegate;  // the editor has started
  std::function<void(const std::string& id, const OptionalString& title,
                     bool canGoBack, bool canGoForward)>
      SetForegroundObjectDelegate;
  std::function<void(const std::vector<std::string>& objectIds)>
      SetOpenMoleObjectIdsDelegate;
  std::function<void(const OptionalString& id)> SetEditorDocumentDelegate;
  std::function<void(bool canUndo, bool canRedo)>
      LocalHistoryStateChangeDelegate;
  std::function<void()> WarnDatabaseWriteErrorDelegate;

  // --- What the user wants ---------------------------------------------------

  // Titles and file names are as people wrote them: never use one as a path.

  std::function<void(const std::string& url)> OpenLinkDelegate;
  std::function<void(const std::string& objectId,
                     const OptionalString& secretPath)>
      OpenWindowDelegate;
  std::function<void()> PasteDelegate;
  std::function<void(bool deleteDatabase)> SignOutDelegate;
  std::function<void(const std::string& userId, const OptionalString& email,
                     const OptionalString& companyId,
                     const OptionalString& multiAccountIdToSet)>
      SwitchAccountDelegate;
  std::function<void(const std::string& threadId,
                     const OptionalString& secretPath, const std::string& hash,
                     const std::string& fileName)>
      DownloadFileDelegate;

  // The host ends them with ExportedToFile, PrintedDocument and ImportedFile.
  std::function<void(
      int requestId, const std::string& title, const std::string& fileType,
      const std::string& documentId, const std::string& secretPath,
      const std::string& tableId, const std::string& documentHtml,
      const std::string& printOptions, const std::string& printOptionsBinary,
      const std::string& blobIds)>
      ExportToFileDelegate;
  std::function<void(
      int requestId, const std::string& title, const std::string& documentId,
      const std::string& secretPath, const std::string& documentHtml,
      const std::string& printOptions, const std::string& printOptionsBinary,
      const std::string& blobIds)>
      PrintDocumentDelegate;
  std::function<void(int requestId, const std::string& folderId)>
      ImportFileDelegate;

  // Answers an English text in the user's language.
  std::function<std::string(const std::string& message)> TranslateDelegate;

  // As ShutDown, but it always waits: so never from within a delegate.
  ~NativeBridge();

  NativeBridge(const NativeBridge&) = delete;
  NativeBridge& operator=(const NativeBridge&) = delete;

  // --- The editor's messages -------------------------------------------------

  // What the editor needs to start, as a JavaScript string literal. It opens
  // the object of the id or, without one, that of the secret path.
  std::string InitOptions(const OptionalString& object_id,
                          const OptionalString& secret_path,
                          bool open_signals_on_load, bool open_mole_on_load,
                          bool open_copy_template_dialog_on_load,
                          const OptionalString& open_thread_source);

  // The editor has started.
  void jsInitialized();

  // Takes a message of the editor: a serialized proto.bridge.FromJs and the
  // number of its operation. Calls and data loads are answered later, on
  // another thread; calls that need no server, as edits, are made in the order
  // in which they come. A message that does not parse, as one without
  // `request_id`, gets no answer.
  void handleMessageBinaryWithCode(const std::string& binary, int code);

  // The operation's name for a log: its number.
  static std::string FromJsOpName(int code);

  // --- What the host tells the editor ----------------------------------------

  // Sends an operation that needs no payload. `name` is of no account. False if
  // `op` is no value of proto.bridge.ToJs.Op.
  bool InvokeOp(const std::string& name, int op, bool blocking = false);

  enum Modifiers : int32_t { SHIFT = 1, ALT = 2, META = 4, CTRL = 8 };
  void InvokeJsKeyboardShortcut(const std::string& key, Modifiers mods);

  void FocusMessage(const std::string& message_id);
  void OpenChatMole(const std::string& thread_id,
                    const OptionalString& message_id);

  // The ends of what the delegates of these names began. `fetch_bytes` is what
  // the server answered to the upload, `error` that it failed. Request -1 is an
  // import that the host began by itself: it opens in a new window.
  void ExportedToFile(int request_id, bool success);
  void PrintedDocument(int request_id, bool success);
  void ImportedFile(int request_id, const OptionalString& fetch_bytes,
                    bool error);

  // --- The end ---------------------------------------------------------------

  // Refuses all calls from now on and waits for those in flight. That takes as
  // long as the server does, unless ApplicationBridge::StopUpdating cut them
  // short. Within any delegate, of any window or of an ApplicationBridge, it
  // does not wait; the destructor does.
  //
  // What is queued gets no answer. Data loads and calls to the server are
  // dropped, but edits are still made, at the latest when
  // ApplicationBridge::Destroy returns. It is then the ToJsMessageDelegate of
  // the ApplicationBridge that hears of their changes.
  void ShutDown();

 private:
  friend class ApplicationBridge;

  NativeBridge(syncer::Workspace* workspace, std::intptr_t handle);

  const std::unique_ptr<syncer::EditorWindow> window_;
};

#endif  // WEXA_NATIVE_BRIDGE_H_
