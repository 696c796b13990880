// One editor window's end of the engine. ApplicationBridge::CreateNativeBridge
// makes it.
//
//   window->ToJsMessageDelegate = ...;
//   ...
//   window->handleMessageBinaryWithCode(binary, code);  // from the editor
//   ...
//   window->ShutDown();
//
// The host sets the delegates that it serves before the first message and
// leaves them alone from then on. A delegate is called on the thread that calls
// this object, or on a thread of the engine where the editor's message is a
// call or a data load. It must not wait for the main thread.
//
// Any thread may call. After ShutDown every call is refused with a warning in
// the log.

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

  // Each ends with a call of the operation of the same name below.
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

  // Refuses all calls and waits for all in flight. Never from within a delegate
  // of this window.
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
  // another thread.
  void handleMessageBinaryWithCode(const std::string& binary, int code);

  // The operation's name for a log: its number.
  static std::string FromJsOpName(int code);

  // --- What the host tells the editor ----------------------------------------

  // Sends an operation that needs no payload. `name` is of no account. False if
  // there is no such operation.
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

  // Refuses all calls from now on and waits for those in flight. Within a
  // delegate it does not wait for the call that raised it, nor for other
  // delegates that shut a window down.
  void ShutDown();

 private:
  friend class ApplicationBridge;

  NativeBridge(syncer::Workspace* workspace, std::intptr_t handle);

  const std::unique_ptr<syncer::EditorWindow> window_;
};

#endif  // WEXA_NATIVE_BRIDGE_H_
