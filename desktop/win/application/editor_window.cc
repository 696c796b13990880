/*
 * Takes the messages of one editor window, runs what they ask for and answers through the host's
 * delegates. HandleMessage parses a message and chooses where it runs: document loads, calls that
 * ask the server and local calls go to separate places of the workspace, while the rest is
 * dispatched on the caller's thread. Queued work enters a CallsInFlight::Call before it touches
 * the window, which may have closed by then. After a handler has run, its changes go to the host
 * first and the answer to the editor second.
 */
#include "desktop/win/application/editor_window.h"

#include "bridge.pb.h"
#include "desktop/win/application/editor.h"
#include "desktop/win/application/host_messages.h"
#include "handlers.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"

namespace syncer {

using google::protobuf::Arena;
using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;

namespace {

// Malformed messages don't parse, nor do those that lack a required field. The
// library's own parser would log the latter.
bool Parse(const std::string& binary, FromJs* message) {
  return message->ParsePartialFromString(binary) && message->IsInitialized();
}

// The search while the user types asks the server only when told to, and its
// local part must not wait for the other.
bool AsksServer(const syncer::CallHandler::Request& request) {
  if (request.handler() != proto::handlers::SEARCH_AUTOCOMPLETE) {
    return Handlers::AsksServer(request.handler());
  }
  proto::handlers::SearchAutocomplete_Request search;
  // A search that can't be parsed counts as local.
  return search.ParsePartialFromString(request.request_binary()) &&
         search.search_server();
}

bool RunHandler(const Workspace& workspace,
                const syncer::CallHandler::Request& request,
                std::string* response_binary, Changes* changes) {
  // An unknown handler would read as the first one.
  return !HasUnknownValue(request, request.kHandlerFieldNumber) &&
         workspace.application->handlers()->Call(request.handler(),
                                                 request.request_binary(),
                                                 response_binary, changes);
}

}  // namespace

// The session id joins the workspace's id and the window's handle, "ab" and 12 giving "ab/12", so
// that windows with different handles in a workspace keep separate subscriptions.
EditorWindow::EditorWindow(const NativeBridge* host, Workspace* workspace,
                           std::intptr_t handle)
    : host_(host),
      workspace_(workspace),
      session_id_(workspace->presence_session_id + "/" +
                  std::to_string(handle)),
      root_subscriptions_(workspace->root_subscriptions) {
  workspace->AddWindow(calls_);
}

// Takes back what SEND_ROOT_IDS_SUBSCRIPTION has set under this id.
EditorWindow::~EditorWindow() { root_subscriptions_->Remove(session_id_); }

// The code comes from the host, beside the message. It alone marks loads and handler calls, and
// the operation within the message matters only for the rest, in Dispatch.
void EditorWindow::HandleMessage(const std::string& binary, int code) {
  const bool is_load = code == FromJs::LOAD_DATA;
  const bool is_call = code == FromJs::CALL_HANDLER;
  // Shared, because the queued work copies the pointer and outlives this method.
  const auto message = std::make_shared<FromJs>();
  if (!Parse(binary, message.get())) {
    // An unreadable load or call is dropped without a line in the log.
    if (!is_load && !is_call) {
      LOG(ERROR) << "Could not parse binary-encoded bridge message";
    }
  } else if (is_load) {
    HandleLater(&workspace_->data_loads, "LoadDataThreadMethodBinary", message,
                &EditorWindow::LoadData);
  } else if (is_call && AsksServer(message->call_handler())) {
    HandleLater(&workspace_->server_calls, "CallHandlerThreadMethodBinary",
                message, &EditorWindow::CallHandler);
  } else if (is_call) {
    HandleLocalCall(message);
  } else {
    Dispatch(message.get());
  }
}

void EditorWindow::HandleLater(platform::ThreadPool* threads, const char* name,
                               std::shared_ptr<FromJs> message,
                               void (EditorWindow::*method)(FromJs*)) {
  // The count is captured by itself, not reached through the window: it decides whether the window
  // may still be touched, so the call has to be entered before any member is used. When it is
  // refused, the log names the call and the message is dropped.
  threads->Run([=, this, calls = calls_] {
    const CallsInFlight::Call call(calls, name);
    if (call) (this->*method)(message.get());
  });
}

void EditorWindow::HandleLocalCall(std::shared_ptr<FromJs> message) {
  // The workspace is captured on its own, since its pointer can't be read from a window that has
  // gone. It therefore has to outlive the work queued here.
  workspace_->local_calls.Run([=, this, workspace = workspace_,
                               calls = calls_] {
    // Entered without a name, so a refusal isn't logged as a cancelled call: the handler runs all
    // the same below.
    const CallsInFlight::Call call(calls);
    if (call) return CallHandler(message.get());
    // The window may be gone, but not what the user wrote in it last. Other
    // windows may show it.
    std::string response_binary;
    Changes changes(Changes::EDITOR);
    RunHandler(*workspace, message->call_handler(), &response_binary, &changes);
    // The response has no receiver left and is dropped. The changes go out by the workspace's
    // delegate, as this window's host may no longer be used.
    workspace->delegate->ApplyChanges(changes);
  });
}

// Runs on the threads for server calls or for local ones, within a call that HandleLater or
// HandleLocalCall has entered.
void EditorWindow::CallHandler(FromJs* message) {
  const auto& request = message->call_handler();
  Changes changes(Changes::EDITOR);
  std::string response_binary;
  const bool success =
      RunHandler(*workspace_, request, &response_binary, &changes);

  // Also of a failed call. The other windows hear of it before this one gets
  // its answer, which tells the same again.
  ChangesData data;
  // Serialized once for two uses: SendChanges borrows the data and gives it back, then the
  // response takes it for good.
  changes.SerializeForJs(&data);
  SendChanges(changes, &data);

  FromJsResponse response;
  // After a failure the response stays empty but is still sent, so that the editor gets an answer
  // to its request id.
  if (success) {
    auto* result = response.mutable_call_handler();
    result->set_success(true);
    result->set_response_binary(std::move(response_binary));
    result->mutable_changes()->Swap(&data);
  }
  Respond(message->request_id(), response);
}

void EditorWindow::SendChanges(const Changes& changes, ChangesData* data) {
  std::string js_message;
  // Presence counts as a change here, so an update that consists of nothing else is sent too.
  if (host_->UpdateWithHandlerChangesDelegate &&
      !changes.empty(/*ignore_presence=*/false)) {
    ToJs message;
    message.set_op(ToJs::UPDATE_FROM_HANDLER);
    ChangesData* lent =
        message.mutable_update_from_handler()->mutable_changes();
    // A swap lends the data without a copy. The swap back below must run whether or not the
    // message could be written, because CallHandler puts the same data into its answer.
    lent->Swap(data);
    if (GetHostMessage(message, &js_message)) {
      host_->UpdateWithHandlerChangesDelegate(js_message);
    }
    lent->Swap(data);
  }
  // The order of the conditions matters: the message is made from the database only when a
  // delegate is there to take it and the unread count has changed.
  if (host_->UpdateLinkedAccountDelegate && changes.unread_count_changed() &&
      GetLinkedAccountUpdateMessage(workspace_->database.get(),
                                    /*clear=*/false, &js_message)) {
    host_->UpdateLinkedAccountDelegate(js_message, workspace_->user_id);
  }
  if (host_->WarnDatabaseWriteErrorDelegate && changes.leveldb_write_error()) {
    host_->WarnDatabaseWriteErrorDelegate();
  }
}

void EditorWindow::LoadData(FromJs* message) {
  proto::handlers::LoadData_Request request;
  // Taken out of the message without a copy. From here on just its request id is still used.
  request.mutable_load_data_request()->Swap(message->mutable_load_data());
  request.mutable_load_data_request()->set_binary_pbs(true);
  // A document is thousands of records, which all go at once.
  Arena arena;
  // The arena owns this message and the response, and frees both when the method ends. Neither may
  // be deleted by hand, and Respond has to be done with them by then.
  auto* loaded =
      Arena::CreateMessage<proto::handlers::LoadData_Response>(&arena);
  Changes changes(Changes::EDITOR);
  workspace_->application->handlers()->LoadData(request, loaded, &changes);
  auto* response = Arena::CreateMessage<FromJsResponse>(&arena);
  // Both lie on the same arena, so the swap exchanges pointers. Between different arenas, protobuf
  // would copy the whole document.
  response->mutable_load_data()->Swap(loaded->mutable_load_data_response());
  Respond(message->request_id(), *response);
}

void EditorWindow::Send(const ToJs& message, bool blocking) {
  std::string js_message;
  if (host_->ToJsMessageDelegate && GetHostMessage(message, &js_message)) {
    host_->ToJsMessageDelegate(js_message, blocking);
  }
}

// When the response can't be serialized, nothing is sent and the request stays unanswered.
// Otherwise the whole call is encoded again, around a literal that is Base64 already.
void EditorWindow::Respond(int request_id, const FromJsResponse& response) {
  std::string js;
  if (host_->ToJsMessageDelegate &&
      Editor::GetJavaScriptBinary(request_id, response, &js)) {
    host_->ToJsMessageDelegate(ToBase64(js), /*blocking=*/false);
  }
}

// Runs on the thread that brought the message. Where the host has left a delegate unset, the
// operations handled right here pass without effect. Those that need more steps have methods of
// their own.
void EditorWindow::Dispatch(FromJs* message) {
  switch (message->op()) {
    case FromJs::LOCAL_HISTORY_STATE_CHANGE:
      if (host_->LocalHistoryStateChangeDelegate) {
        const auto& state = message->local_history_state_change();
        host_->LocalHistoryStateChangeDelegate(state.can_undo(),
                                               state.can_redo());
      }
      return;
    case FromJs::OPEN_LINK:
      if (host_->OpenLinkDelegate) {
        host_->OpenLinkDelegate(message->open_link().url());
      }
      return;
    case FromJs::SET_OPEN_MOLE_OBJECT_IDS:
      if (host_->SetOpenMoleObjectIdsDelegate) {
        const auto& ids = message->set_open_mole_object_ids().object_ids();
        // The braces build the delegate's argument from the range of the repeated field.
        host_->SetOpenMoleObjectIdsDelegate({ids.begin(), ids.end()});
      }
      return;
    case FromJs::SEND_TRANSIENT_SECTIONS:
      return SendTransientSections(message->mutable_send_transient_sections());
    case FromJs::SIGN_OUT:
      if (host_->SignOutDelegate) {
        host_->SignOutDelegate(/*deleteDatabase=*/true);
      }
      return;
    case FromJs::SET_ACTIVE_DOCUMENT_EDITOR:
      if (host_->SetEditorDocumentDelegate) {
        // A protobuf string can't be null, so an empty id stands for no document and is turned
        // into null for the host. The title below is treated the same way.
        host_->SetEditorDocumentDelegate(
            NullIfEmpty(message->set_active_document_editor().document_id()));
      }
      return;
    case FromJs::SET_FOREGROUND_OBJECT:
      if (host_->SetForegroundObjectDelegate) {
        const auto& object = message->set_foreground_object();
        host_->SetForegroundObjectDelegate(
            object.id(), NullIfEmpty(object.title()), object.can_go_back(),
            object.can_go_forward());
      }
      return;
    case FromJs::SEND_PRESENCE:
      return SendPresence(message->mutable_send_presence()->mutable_session());
    case FromJs::EXPORT_TO_FILE:
      return ExportToFile(message->request_id(), message->export_to_file());
    case FromJs::IMPORT_FILE:
      // No answer is sent from here: the host gets the request id along with the folder.
      if (host_->ImportFileDelegate) {
        host_->ImportFileDelegate(message->request_id(),
                                  message->import_file().folder_id());
      }
      return;
    case FromJs::OPEN_OBJECT_IN_NEW_WINDOW:
      return OpenWindow(message->open_object_in_new_window());
    case FromJs::PRINT_DOCUMENT:
      return PrintDocument(message->request_id(), message->print_document());
    case FromJs::DOWNLOAD_FILE:
      return DownloadFile(message->download_file());
    case FromJs::SWITCH_ACCOUNT:
      return SwitchAccount(message->switch_account().user_id());
    case FromJs::PASTE:
      if (host_->PasteDelegate) host_->PasteDelegate();
      return;
    case FromJs::SEND_ROOT_IDS_SUBSCRIPTION: {
      const auto& ids = message->send_root_ids_subscription().root_ids();
      // Stored under the session id that the destructor removes, along with the delegate for
      // messages of the web socket.
      return root_subscriptions_->Set(session_id_, {ids.begin(), ids.end()},
                                      host_->WebSocketMessageDelegate);
    }
    default:
      // A load or a handler call that came with another code ends here too, as the switch has no
      // case for either.
      LOG(WARN) << "BRIDGE Unhandled bridge operation " << message->op();
  }
}

}  // namespace syncer
