// The engine for one signed-in user, as the host program sees it.
//
//   ApplicationBridge::SetMainThread();
//   ApplicationBridge::InitializeLogging();
//   DeviceVersion::Init("1.2.3", 4567, "Debian 12", "");
//
//   ApplicationBridge bridge;
//   bridge.ToJsMessageDelegate = ...;  // all six of them
//   if (bridge.Initialize(...) != ApplicationBridge::InitStatus::OK) ...
//   bridge.InitializeIndexes();
//   std::unique_ptr<NativeBridge> window = bridge.CreateNativeBridge(1);
//   ...                          // and on another thread:
//   bridge.StartUpdating(true);
//   ...
//   bridge.StopUpdating(false, false);  // cuts short what waits for the server
//   window->ShutDown();
//   window.reset();
//   bridge.Destroy();
//
// Some operations belong to the host's main thread and some must stay off it;
// they end the process when called on the wrong side. All others may be called
// by any thread once the indexes are there.
//
// The host sets the delegates before Initialize and leaves them alone from then
// on. The engine calls them on its own threads, several at a time, and waits
// for them: they must not wait for the main thread. Nor may they call
// StopUpdating or Destroy, on signing out above all, or wait for a thread that
// does: none of them would ever return. Messages for the editor are the Base64
// text of a JavaScript call that its windows run.
//
// All strings are UTF-8.

#ifndef WEXA_APPLICATION_BRIDGE_H_
#define WEXA_APPLICATION_BRIDGE_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

class NativeBridge;

namespace syncer {
struct Workspace;
}

class ApplicationBridge {
 public:
  enum class InitStatus {
    OK,
    CORRUPT,          // the database is damaged beyond repair
    IO_ERROR,         // the disk failed, or somebody else has the database open
    LOAD_ERROR,       // the database opened, but did not load
    OTHER,            // it could not be opened for another reason
    HOST_READ_ERROR,  // `host_data` is malformed
  };

  using Message = std::function<void(const std::string& messagePbLiteBase64,
                                     const std::string& userId)>;

  // For every window of the user.
  Message ToJsMessageDelegate;

  // The server no longer takes the session token. May come several times, on
  // several threads at once.
  std::function<void(bool deleteDatabase)> SignOutDelegate;

  // A message came that the user is to be told of. Each text is Base64.
  std::function<void(const std::string& objectId, const std::string& messageId,
                     const std::string& title, const std::string& text,
                     const std::string& img, const std::string& recipientId,
                     int32_t timeoutMs)>
      NotificationDelegate;

  // For the windows of all users: the count of signals not seen.
  Message UpdateLinkedAccountDelegate;

  // Which edits the server has not taken yet.
  Message UpdateUnsavedChangesDelegate;

  // The disk may be full.
  std::function<void()> WarnDatabaseWriteErrorDelegate;

  ApplicationBridge();
  ~ApplicationBridge();  // as Destroy

  ApplicationBridge(const ApplicationBridge&) = delete;
  ApplicationBridge& operator=(const ApplicationBridge&) = delete;

  // --- The process -----------------------------------------------------------

  // Makes the calling thread the main thread. Once, before everything else.
  static void SetMainThread();
  static bool IsMainThread();

  // Has the log written to standard error and to "wexa.log" in the folder of
  // the running program, or in the one set before.
  static void SetLogFolder(const std::string& folder);
  static void InitializeLogging();

  // Adds a line of the host's own to the log. Levels: 0 data, 1 information,
  // 2 warning, 3 error.
  static void Log(int32_t level, const std::string& file, int32_t line,
                  const std::string& function, const std::string& message);

  // Deletes the user's database. False when that fails, so also while it is
  // open.
  static bool WipeDatabase(const std::string& user_id,
                           const std::string& directory);

  // Writes a report for the support staff into a new temporary file and answers
  // its path. Empty when there can be no file.
  static std::string GenerateDiagnostic();

  // --- Start and end ---------------------------------------------------------

  // Opens the user's database in `directory`. The server is described by
  // `host_data`, a serialized syncer.Host; without it, by the last four. On the
  // main thread; after a failure and before another try comes Destroy.
  InitStatus Initialize(
      const std::string& directory, const std::string& user_id,
      const std::string& session_token, const std::string& user_agent,
      const std::string& system_version, int32_t build_number,
      const std::optional<std::string>& host_data,
      const std::string& api_base_url, const std::string& web_base_url,
      const std::string& cdn_base_url, const std::string& elements_base_host);

  // Makes the data searchable. Once, after Initialize.
  bool InitializeIndexes();

  // Whether nothing was ever synchronised.
  bool DatabaseIsEmpty();

  // The window's end of the engine. It must not outlive this object. `hWnd`
  // tells the user's windows apart.
  std::unique_ptr<NativeBridge> CreateNativeBridge(std::intptr_t hWnd);

  // Synchronise everything; only send edits; fetch what is new, and wait for
  // it. Not on the main thread.
  void StartUpdating(bool update_inbox);
  void StartBackgroundUpdating();
  bool UpdateInbox();

  // Returns when everything has stopped that isn't to go on.
  void StopUpdating(bool continue_saving_payloads,
                    bool continue_background_loops);

  // Closes the database. Windows that are still there refuse their calls from
  // then on. Not from within a delegate, nor while another thread calls this
  // object.
  void Destroy();

  // --- The server's websocket ------------------------------------------------

  // Takes a message that came over it. With `notify` the user is told of new
  // messages. False when the message is malformed or was not stored whole. Not
  // on the main thread.
  bool UpdateFromWebsocket(const std::string& message, bool notify);

  void WebsocketDisconnected();

  // --- Questions of the host -------------------------------------------------

  // On the main thread.
  bool HasUnseenSignals();

  // The four addresses of the server, by the names of Initialize's arguments.
  std::vector<std::pair<std::string, std::string>> GetHostDictionary();

  // Of the user's company; null without one.
  std::optional<std::string> GetCompanyName();
  std::optional<std::string> GetCompanyId();

  // Whether the object is a chat, which opens in a small window of its own.
  bool ShouldOpenObjectInMole(const std::string& object_id);

  // Whether the company forbids it. Null: no company, nothing forbidden.
  bool ImportIsRestricted(const std::optional<std::string>& object_id);
  bool ExportIsRestricted(const std::optional<std::string>& object_id);

  // The call that tells other users' windows of this one's unseen signals; with
  // `clear`, of none.
  std::string GetLinkedAccountInitializationData(bool clear);

  // The page of an element and its content security policy. Null when it can't
  // be made. The keys of `params`, of which "language" may be missing:
  // "element_config_id", "dev_base_href" (may be null), "elements_js_url",
  // "elements_module_loader_js_url", "elements_css_url", "cdn_base_url",
  // "base_href", "img_src" (separated by commas), "language", "extra_domains"
  // (likewise; may be null), "frame_type" ("controller-frame", "view-frame").
  std::optional<std::pair<std::string, std::string>> GetElementFrame(
      const std::map<std::string, std::optional<std::string>>& params);

  // The folder of the elements' files, and one of the files: empty when it is
  // not there.
  std::string GetElementResourcesDirectory();
  std::string GetElementResourceFilePath(const std::string& element_config_id,
                                         const std::string& version,
                                         const std::string& path);

 private:
  std::unique_ptr<syncer::Workspace> workspace_;
};

#endif  // WEXA_APPLICATION_BRIDGE_H_
