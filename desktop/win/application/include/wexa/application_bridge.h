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
// Destroy comes before main returns and before exit: the engine's threads use
// what the process tears down then. So a bridge is no static object, unless the
// host destroys it in time.
//
// Some operations belong to the host's main thread and some must stay off it.
// All others may be called by any thread once the indexes are there. An object
// can be used from an Initialize that answered OK until Destroy; only
// GetElementResourcesDirectory answers for longer. A call on the wrong side,
// too early or too late ends the process, with "CHECK failed: " and the reason
// in the log.
//
// The host sets all six delegates before Initialize, which copies them. The
// engine calls them on its own threads and on those that call it, several at a
// time, and waits for them. So a delegate
//
// - may ask the host's questions that any thread may ask, also while Destroy
//   runs, and may ShutDown a window;
// - must not start or stop updating or call Destroy, on signing out above all:
//   that would never return, and ends the process instead. It has another
//   thread do it;
// - must not destroy a window, nor wait for the main thread or for a thread
//   that does any of these;
// - should not throw. On a thread of the engine that ends the process; on the
//   host's it breaks off the operation that was called.
//
// Messages for the editor are the Base64 text of a JavaScript call that its
// windows run; native_bridge.h shows their form. All strings are UTF-8.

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
    CORRUPT,  // the database is damaged beyond repair
    // The disk failed or lacks room, or somebody else has the database open. A
    // repair needs as much room again as the database takes.
    IO_ERROR,
    LOAD_ERROR,       // the database opened, but did not load
    OTHER,            // no such folder, a user id with "/", or another cause
    HOST_READ_ERROR,  // `host_data` is malformed
  };

  using Message = std::function<void(const std::string& messagePbLiteBase64,
                                     const std::string& userId)>;

  // For every window of the user: what the server changed or its websocket
  // brought, and the last edits of a window that has been shut down.
  Message ToJsMessageDelegate;

  // The server no longer takes the session token. May come several times, on
  // several threads at once. With `deleteDatabase` the token is invalid, not
  // just expired: the host calls WipeDatabase after Destroy.
  std::function<void(bool deleteDatabase)> SignOutDelegate;

  // A message came that the user is to be told of. Each text is Base64.
  std::function<void(const std::string& objectId, const std::string& messageId,
                     const std::string& title, const std::string& text,
                     const std::string& img, const std::string& recipientId,
                     int32_t timeoutMs)>
      NotificationDelegate;

  // For the windows of all users: the count of signals not seen.
  Message UpdateLinkedAccountDelegate;

  // For every window of the user: which edits the server has not taken, from
  // the third failure in a row on, and an empty list once it has them.
  Message UpdateUnsavedChangesDelegate;

  // A write to the database failed: the disk may be full.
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
  // the running program, or in the one set before. Before anything is logged.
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
  // its path. Empty when there can be no file. It holds the logs of the
  // installer, of the installed versions and of this process.
  static std::string GenerateDiagnostic();

  // --- Start and end ---------------------------------------------------------

  // Opens or makes the user's database in `directory`, a folder that must
  // exist. It does not ask the server. On the main thread; after a failure and
  // before another try comes Destroy.
  //
  // The server is described by `host_data`, a serialized syncer.Host; where
  // that is null or empty, by the last four. An address must not end in "/".
  //
  //   api_base_url        requests go to this, "/2/" and their name
  //   web_base_url        the web application's; only the editor uses it
  //   cdn_base_url        content comes from this, "/" and its hash
  //   elements_base_host  the name of the host that serves elements, the small
  //                       applications within documents. The engine only hands
  //                       it to the editor and to GetHostDictionary.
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

  // The window's end of the engine. `hWnd` is any number that tells the user's
  // windows apart.
  std::unique_ptr<NativeBridge> CreateNativeBridge(std::intptr_t hWnd);

  // Keeps everything in step with the server from now on. With `update_inbox`
  // it first does as UpdateInbox does: it waits for the server, but does not
  // tell of a failure. A host that wants to know passes false and calls
  // UpdateInbox itself. Not on the main thread.
  void StartUpdating(bool update_inbox);

  // Only sends edits, and now and then fetches the backlog. It stops nothing
  // that runs. Not on the main thread.
  void StartBackgroundUpdating();

  // Fetches what is new and waits for it, or for the first page where the
  // server answers in pages. False when that fails or StopUpdating cuts it
  // short. Not on the main thread.
  bool UpdateInbox();

  // Cuts short what waits for the server, and returns when everything has
  // stopped that isn't to go on: the sending of edits, and the downloads.
  // Unsent edits stay in the database until the next start. On the main thread
  // it leaves a warning in the log.
  void StopUpdating(bool continue_saving_payloads,
                    bool continue_background_loops);

  // Shuts down the windows that are still there, stops updating, makes the
  // edits that are queued and closes the database. No delegate is called after
  // it, and the windows may be destroyed later. Not from within a delegate, nor
  // while another thread calls this object from outside one. Harmless when
  // there is nothing to destroy.
  void Destroy();

  // --- The server's websocket ------------------------------------------------

  // The host keeps it open; NativeBridge::WebSocketMessageDelegate gets what is
  // to be sent.

  // Takes a message that came over it, a serialized proto.api.SyncerResponse.
  // With `notify` its notifications go to NotificationDelegate; without, they
  // are dropped. False when the message is malformed or was not stored whole.
  // Not on the main thread.
  bool UpdateFromWebsocket(const std::string& message, bool notify);

  // Tells the editor that it is no longer known who else is present.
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

  // Whether the company forbids it. Null: no company, nothing forbidden. An id
  // that is not that of a stored company: forbidden.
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
  //
  // For developers of elements, the environment's
  // WEXA_ELEMENT_DEVELOPMENT_ORIGINS names origins, separated by blanks. It
  // widens the policy of every element, which may then connect to them and take
  // scripts, styles and fonts from them. Leave it unset for users.
  std::optional<std::pair<std::string, std::string>> GetElementFrame(
      const std::map<std::string, std::optional<std::string>>& params);

  // The folder of the elements' files, and one of the files: empty when it is
  // not there. The folder is known once Initialize was called, whatever it
  // answered, unless it refused the user's id; and still after Destroy, for a
  // host that deletes it on signing out.
  std::string GetElementResourcesDirectory();
  std::string GetElementResourceFilePath(const std::string& element_config_id,
                                         const std::string& version,
                                         const std::string& path);

 private:
  enum class State { NEW, FAILED, INITIALIZED, DESTROYED };

  // Both end the process when `method` is called too early or too late.
  void CheckInitialized(const char* method) const;
  syncer::Workspace* WorkspaceFor(const char* method) const;

  State state_ = State::NEW;
  std::string resources_directory_;
  std::unique_ptr<syncer::Workspace> workspace_;
};

#endif  // WEXA_APPLICATION_BRIDGE_H_
