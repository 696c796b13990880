// The process-wide operations of ApplicationBridge, and the engine's start and
// end. The host's questions are in host_queries.cc, and what its websocket
// brings is in websocket_input.cc.

#include "wexa/application_bridge.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <string_view>
#include <utility>

#include "desktop/win/application/diagnostic.h"
#include "desktop/win/application/guid.h"
#include "desktop/win/application/log_channels.h"
#include "desktop/win/application/windowsapi.h"
#include "desktop/win/application/workspace.h"
#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "wexa/native_bridge.h"

using google::protobuf::Arena;

namespace {

// It only tells the database that its server is none of a developer's: the name
// of the database follows from that, whatever server the host names.
constexpr char kProductionApiBaseUrl[] = "https://api.wexa.example/";

// Set once for the process, while is_main_thread is set only on the thread that made the call.
// Other threads keep their own false.
std::atomic<bool> main_thread_ = false;  // whether there is one
thread_local bool is_main_thread = false;

// The default is the folder of the executable, worked out at the first use. If the link can't be
// read, the path is empty and so is the folder.
std::string& LogFolder() {
  static std::string folder = [] {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error)
        .parent_path()
        .string();
  }();
  return folder;
}

// Of this process; null before InitializeLogging. The log keeps it for good.
std::atomic<const syncer::FileLogChannel*> log_file = nullptr;

// Ends the process as a CHECK does, with a line that the host's developer can
// act on without the engine's source.
[[noreturn]] void Misused(const char* method, const char* when) {
  // Gives the line the same beginning as a failed CHECK, with the method and the misuse in place
  // of a condition.
  const std::string text =
      std::string("CHECK failed: ") + method + " called " + when;
  syncer::internal::CheckFailed(text.c_str(), __FILE__, __LINE__, method);
}

// Starting and stopping wait for the threads that raise the bridge's delegates.
syncer::Application* ForStartOrStop(syncer::Workspace* workspace,
                                    const char* method) {
  // A delegate runs on one of the threads that the call would wait for, so it would wait for
  // itself.
  if (workspace->delegate->IsCalling()) Misused(method, "within a delegate");
  return workspace->application.get();
}

// The user's id becomes part of file names. It comes from the server.
bool IsFileName(const std::string& user_id) {
  using namespace std::string_view_literals;
  // The sv suffix keeps the length of the literal. As a plain C string the set would end at its
  // null character, and ids that contain one would pass.
  return user_id.find_first_of("/\\\0"sv) == std::string::npos;
}

// Makes an absolute path without "." and ".." by its text alone, so the folder need not exist yet.
std::string ResourcesDirectory(const std::filesystem::path& directory,
                               const std::string& user_id) {
  return std::filesystem::absolute(directory / (user_id + ".staticResources"))
      .lexically_normal()
      .string();
}

}  // namespace

// Nothing is opened here; until Initialize succeeds, methods that go through WorkspaceFor end the
// process.
ApplicationBridge::ApplicationBridge() = default;

// Lets the owner drop the bridge without calling Destroy first; after an explicit Destroy there is
// no workspace left to end.
ApplicationBridge::~ApplicationBridge() { Destroy(); }

// To be called once in a process, on the thread that will be the main one. The exchange lets just
// one of two racing callers through.
void ApplicationBridge::SetMainThread() {
  const bool once = main_thread_.exchange(true);
  CHECK(!once);
  is_main_thread = true;
}

// Ends the process if no main thread was named, since a plain false would then let the checks for
// other threads pass unnoticed.
bool ApplicationBridge::IsMainThread() {
  CHECK(main_thread_);
  return is_main_thread;
}

// Takes effect only before InitializeLogging, which reads the folder once for its file channel.
void ApplicationBridge::SetLogFolder(const std::string& folder) {
  LogFolder() = folder;
}

void ApplicationBridge::InitializeLogging() {
  // The initializer of a static local runs once even if threads race for it, so repeated calls add
  // no second pair of channels.
  [[maybe_unused]] static const bool once = [] {
    syncer::Log* log = syncer::Log::instance();
    log->AddChannel(std::make_shared<syncer::CLRLogChannel>());
    const auto file = std::make_shared<syncer::FileLogChannel>(LogFolder());
    log->AddChannel(file);
    log_file = file.get();
    return true;
  }();
}

void ApplicationBridge::Log(int32_t level, const std::string& file,
                            int32_t line, const std::string& function,
                            const std::string& message) {
  syncer::LogMessage record;
  // The host's number may be none of the levels. Such a message is still logged, at LOCAL_DEBUG:
  // -1 becomes that, while 3 is kept.
  record.set_level(syncer::LogMessage::Level_IsValid(level)
                       ? static_cast<syncer::LogMessage::Level>(level)
                       : syncer::LogMessage::LOCAL_DEBUG);
  record.set_file(file);
  record.set_line(line);
  record.set_function(function);
  record.set_message(message);
  record.set_time(syncer::timestamp());
  syncer::Log::instance()->AddMessage(record);
}

// The id is checked first, so one with a separator or a null character gives false before the
// database code sees it.
bool ApplicationBridge::WipeDatabase(const std::string& user_id,
                                     const std::string& directory) {
  return IsFileName(user_id) && syncer::Database::WipeDatabase(
                                    user_id, directory, kProductionApiBaseUrl);
}

// Returns the path of a new temporary file, which is the caller's to delete, or an empty string if
// it can't be made.
std::string ApplicationBridge::GenerateDiagnostic() {
  std::error_code error;
  const auto folder = std::filesystem::temp_directory_path(error);
  if (error) return "";
  std::string path = (folder / "wexa_XXXXXX").string();
  // mkstemp writes the chosen letters over the six X in place, so from here on path is the real
  // name.
  const int descriptor = mkstemp(path.data());
  if (descriptor < 0) return "";
  std::FILE* file = fdopen(descriptor, "w");
  if (file == nullptr) {
    // After a failed fdopen the descriptor is still ours to close. Otherwise fclose below closes
    // both.
    close(descriptor);
    return "";
  }
  // Null if InitializeLogging has not run; the diagnostic is then made with an empty log path.
  const syncer::FileLogChannel* const own_log = log_file;
  diagnostic::GenerateDiagnostic(file, own_log ? own_log->path() : "");
  std::fclose(file);
  return path;
}

// Checks the input, opens the store, loads its objects and only then builds the parts that talk to
// the host and the server. A failure after the workspace is made leaves it in place, so the host
// must call Destroy before it tries again.
ApplicationBridge::InitStatus ApplicationBridge::Initialize(
    const std::string& directory, const std::string& user_id,
    const std::string& session_token, const std::string& user_agent,
    const std::string& system_version, int32_t build_number,
    const std::optional<std::string>& host_data,
    const std::string& api_base_url, const std::string& web_base_url,
    const std::string& cdn_base_url, const std::string& elements_base_host) {
  const int64_t start_usec = syncer::steady_timestamp();
  CHECK(IsMainThread());
  const bool database_ = workspace_ != nullptr;  // for the text of the CHECK
  CHECK(!database_);
  CHECK(ToJsMessageDelegate);
  CHECK(SignOutDelegate);
  CHECK(NotificationDelegate);
  CHECK(UpdateLinkedAccountDelegate);
  CHECK(UpdateUnsavedChangesDelegate);
  CHECK(WarnDatabaseWriteErrorDelegate);

  // Stands for each early return below; only the last steps change it.
  state_ = State::FAILED;
  // Set before anything can fail, so GetElementResourcesDirectory can answer even if the store
  // does not open.
  resources_directory_ =
      IsFileName(user_id) ? ResourcesDirectory(directory, user_id) : "";

  auto host = std::make_unique<syncer::Host>();
  // Host data replaces the separate addresses altogether: a field it leaves out stays empty and is
  // not filled from the parameters.
  if (host_data && !host_data->empty()) {
    if (!host->ParsePartialFromString(*host_data)) {
      return InitStatus::HOST_READ_ERROR;
    }
  } else {
    host->set_api_base_url(api_base_url);
    host->set_web_base_url(web_base_url);
    host->set_cdn_base_url(cdn_base_url);
    host->set_elements_base_host(elements_base_host);
  }
  // Comes after the host data, so HOST_READ_ERROR wins if both are bad. No workspace exists yet,
  // and nothing on disk was touched.
  if (!IsFileName(user_id)) return InitStatus::OTHER;

  workspace_ = std::make_unique<syncer::Workspace>();
  workspace_->user_id = user_id;
  workspace_->presence_session_id = syncer::NewGuid();
  workspace_->system_version = system_version;
  workspace_->build_number = build_number;
  workspace_->host = std::move(host);

  workspace_->database = std::make_unique<syncer::Database>();
  syncer::Database* const database = workspace_->database.get();
  leveldb::Status status;
  leveldb::Status repair_status;
  if (!database->Open(user_id, directory, kProductionApiBaseUrl,
                      /*wipe_first=*/false, /*create_if_missing=*/true, false,
                      &status, &repair_status)) {
    // What the disk kept from being repaired is not beyond repair.
    return status.IsIOError() || repair_status.IsIOError()
               ? InitStatus::IO_ERROR
           : status.IsCorruption() ? InitStatus::CORRUPT
                                   : InitStatus::OTHER;
  }
  database->EnableThumbnailParcels();
  // The arena owns primed_objects, which is therefore a plain pointer. Both wait here for
  // InitializeIndexes.
  workspace_->primed_arena = std::make_unique<Arena>();
  workspace_->primed_objects =
      Arena::CreateMessage<syncer::Payload>(workspace_->primed_arena.get());
  if (!database->InitializeObjects(workspace_->primed_objects,
                                   &repair_status)) {
    return repair_status.IsIOError() ? InitStatus::IO_ERROR
                                     : InitStatus::LOAD_ERROR;
  }

  // The order matters: the API takes the delegate, and the application takes the API, the database
  // and the delegate.
  workspace_->delegate =
      std::make_unique<syncer::HostDelegate>(*this, database);
  workspace_->api = std::make_unique<syncer::WindowsAPI>(
      workspace_->delegate.get(), workspace_->host->api_base_url(),
      session_token, workspace_->host->cdn_base_url(), user_agent, user_id);
  workspace_->application = std::make_unique<syncer::Application>(
      workspace_->api.get(), database, workspace_->delegate.get(),
      resources_directory_, /*use_updater=*/false);
  workspace_->application->SetNotificationSource(syncer::Source::NOTIFY);
  state_ = State::INITIALIZED;
  LOG(INFO) << "APPLICATION Initialized in "
            << syncer::MillisecondsSince(start_usec) << "ms";
  return InitStatus::OK;
}

// Second half of the start, to be called once after Initialize. It uses up the objects loaded
// there, whether it succeeds or not.
bool ApplicationBridge::InitializeIndexes() {
  const int64_t start_usec = syncer::steady_timestamp();
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  if (!workspace->primed_objects) Misused(__func__, "twice");
  // Moved into a local, the arena lives until the return and then frees the objects. It is
  // declared before changes and so outlives it.
  const auto primed_arena = std::move(workspace->primed_arena);
  syncer::Changes changes(syncer::Changes::EDITOR);
  const bool success = workspace->database->InitializeIndexes(
      *std::exchange(workspace->primed_objects, nullptr), &changes);
  LOG(INFO) << "APPLICATION Loaded indexes in "
            << syncer::MillisecondsSince(start_usec) << "ms";
  return success;
}

std::unique_ptr<NativeBridge> ApplicationBridge::CreateNativeBridge(
    std::intptr_t hWnd) {
  return std::unique_ptr<NativeBridge>(
      new NativeBridge(WorkspaceFor(__func__), hWnd));
}

// Must come from a thread other than the main one, as it may wait.
void ApplicationBridge::StartUpdating(bool update_inbox) {
  auto* const application = ForStartOrStop(WorkspaceFor(__func__), __func__);
  CHECK(!IsMainThread());
  application->StartUpdating(update_inbox);
}

void ApplicationBridge::StartBackgroundUpdating() {
  auto* const application = ForStartOrStop(WorkspaceFor(__func__), __func__);
  CHECK(!IsMainThread());
  application->StartBackgroundUpdating();
}

// Unlike starting and stopping, this is not refused within a delegate.
bool ApplicationBridge::UpdateInbox() {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  CHECK(!IsMainThread());
  return workspace->application->UpdateInbox(/*user_initiated=*/false);
}

void ApplicationBridge::StopUpdating(bool continue_saving_payloads,
                                     bool continue_background_loops) {
  auto* const application = ForStartOrStop(WorkspaceFor(__func__), __func__);
  // Only a warning, where the starting methods end the process.
  if (IsMainThread()) LOG(WARN) << "StopUpdating called on the main thread.";
  application->StopUpdating(continue_saving_payloads,
                            continue_background_loops);
}

// May be called repeatedly, and after a failed Initialize, when the workspace may still lack its
// delegate, API and application. Initialize looks at workspace_ and not at state_, so the bridge
// can be opened again afterwards.
void ApplicationBridge::Destroy() {
  if (workspace_) {
    if (workspace_->IsWithinDelegate()) Misused(__func__, "within a delegate");
    workspace_->End();
  }
  state_ = State::DESTROYED;
  workspace_.reset();
}

std::string ApplicationBridge::GetElementResourcesDirectory() {
  // The folder is known from the first Initialize with a usable id and is kept after Destroy. Only
  // without it does the state matter.
  if (resources_directory_.empty()) CheckInitialized(__func__);
  return resources_directory_;
}

void ApplicationBridge::CheckInitialized(const char* method) const {
  // Misused does not return, so no case falls into the next.
  switch (state_) {
    case State::NEW:
      Misused(method, "before Initialize");
    case State::FAILED:
      Misused(method, "after Initialize failed");
    case State::DESTROYED:
      Misused(method, "after Destroy");
    case State::INITIALIZED:
      return;
  }
}

// INITIALIZED is set only with a complete workspace, and Destroy changes the state before it frees
// one, so the result is not null.
syncer::Workspace* ApplicationBridge::WorkspaceFor(const char* method) const {
  CheckInitialized(method);
  return workspace_.get();
}
