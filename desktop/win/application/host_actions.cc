// What the editor has the host do: windows, files, printers, accounts, and the
// messages for the server's websocket.

#include "api.pb.h"
#include "bridge.pb.h"
#include "desktop/win/application/editor_window.h"
#include "syncer/app/server_message.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"

namespace syncer {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;

namespace {

// Null for what can't be exported.
const char* FileType(const FromJs::ExportToFile& request) {
  // A value that this enum doesn't know can leave file_type() at its default, so without this
  // check the wrong type could be exported.
  if (HasUnknownValue(request, request.kFileTypeFieldNumber)) return nullptr;
  switch (request.file_type()) {
    case proto::bridge::PDF:
      return "pdf";
    case proto::bridge::DOCX:
      return "docx";
    case proto::bridge::HTML:
      return "html";
    case proto::bridge::XLSX:
      return "xlsx";
    case proto::bridge::CSV:
      return "csv";
    // Values that the enum has but that have no file type here.
    default:
      return nullptr;
  }
}

}  // namespace

void EditorWindow::OpenWindow(const FromJs::OpenObjectInNewWindow& request) {
  // A copy, as the lookup by secret path may fill it in. If the request has both, the id is used
  // as it is and the path is only passed on.
  std::string object_id = request.object_id();
  if (object_id.empty() && request.secret_path().empty()) {
    LOG(ERROR) << "OPEN_OBJECT_IN_NEW_WINDOW with no parameter";
    return;
  }
  if (object_id.empty() &&
      !workspace_->database->autocomplete()->GetIdForSecretPath(
          request.secret_path(), &object_id)) {
    // Not which one: whoever knows it can open the object.
    LOG(ERROR) << "Unknown secret path";
    return;
  }
  if (host_->OpenWindowDelegate) {
    // Here an empty path counts as none and goes to the host as null.
    host_->OpenWindowDelegate(object_id, NullIfEmpty(request.secret_path()));
  }
}

void EditorWindow::DownloadFile(const FromJs::DownloadFile& request) {
  if (!host_->DownloadFileDelegate) return;
  NativeBridge::OptionalString secret_path;
  // Goes by presence, not by content: a path that is set but empty reaches the host as an empty
  // string, not as null.
  if (request.has_secret_path()) secret_path = request.secret_path();
  host_->DownloadFileDelegate(request.thread_id(), secret_path,
                              request.file().hash(), request.file().name());
}

std::optional<std::string> EditorWindow::PrepareExport(
    const std::string& document_id) {
  // Comes before the load: saving can give a new document its lasting id and sends the edits that
  // the export should contain.
  workspace_->application->SavePayloads();
  const auto document = workspace_->database->LoadObject<Document>(document_id);
  // An id that is still temporary after the save means that the server has not taken the document.
  if (!document || ID::IsTempId(document->id())) return std::nullopt;
  // A title that is set but empty is answered as it is; "Untitled" is only for a document that has
  // none.
  if (document->has_title()) return document->title();
  return host_->TranslateDelegate ? host_->TranslateDelegate("Untitled")
                                  : "Untitled";
}

// Refuses at once what can't be exported; otherwise hands the work to the host and returns. The
// answer follows when the host calls ExportedToFile with the same request id.
void EditorWindow::ExportToFile(int request_id,
                                const FromJs::ExportToFile& request) {
  const char* const file_type = FileType(request);
  // Checked before PrepareExport, so that an unknown type doesn't cause a save.
  if (!file_type) return ExportedToFile(request_id, /*success=*/false);
  const auto title = PrepareExport(request.document_id());
  if (!title) return ExportedToFile(request_id, /*success=*/false);
  // The editor may go on using the ids of before the save.
  Storage* const storage = workspace_->database->storage();
  // The lock is only waited for, not kept: once it has been free, PresentId below can find the
  // table's new id too. A lasting table id needs no wait.
  if (ID::IsTempId(request.table_id())) {
    // The server's answer names the document first: wait until all of it is
    // stored.
    const Lock lock(storage->mutex());
  }
  if (host_->ExportToFileDelegate) {
    // PresentId turns an id from before the save into the one that the server knows.
    host_->ExportToFileDelegate(
        request_id, *title, file_type,
        storage->PresentId(request.document_id()), request.secret_path(),
        storage->PresentId(request.table_id()), request.document_html(),
        request.print_options(), request.print_options_binary(),
        request.blob_ids());
  }
}

void EditorWindow::PrintDocument(int request_id,
                                 const FromJs::PrintDocument& request) {
  auto title = PrepareExport(request.document_id());
  if (!title) return PrintedDocument(request_id, /*success=*/false);
  // Takes slashes out of the title: "Q1/Q2 plan" is printed as "Q1Q2 plan". ExportToFile passes
  // the title unchanged.
  std::erase_if(*title, [](char c) { return c == '/' || c == '\\'; });
  if (host_->PrintDocumentDelegate) {
    host_->PrintDocumentDelegate(
        request_id, *title,
        workspace_->database->storage()->PresentId(request.document_id()),
        request.secret_path(), request.document_html(), request.print_options(),
        request.print_options_binary(), request.blob_ids());
  }
}

void EditorWindow::ExportedToFile(int request_id, bool success) {
  FromJsResponse response;
  response.mutable_export_to_file()->set_success(success);
  Respond(request_id, response);
}

void EditorWindow::PrintedDocument(int request_id, bool success) {
  FromJsResponse response;
  response.mutable_print_document()->set_success(success);
  Respond(request_id, response);
}

// Ends in one of three ways: an error text, the id of the imported thread, or, with the request id
// -1, a new window instead of an answer. Null bytes without an error give an empty response.
void EditorWindow::ImportedFile(int request_id,
                                const NativeBridge::OptionalString& fetch_bytes,
                                bool error) {
  FromJsResponse response;
  if (fetch_bytes) {
    proto::api::ImportFileResponse fetched;
    // An empty answer parses, but nothing was imported.
    if (fetch_bytes->empty() || !ParseServerMessage(*fetch_bytes, &fetched)) {
      error = true;
    } else if (fetched.show_failure_message()) {
      // The server's own words are passed on, and nothing is stored.
      response.mutable_import_file()->set_error_message(
          fetched.failure_message());
    } else if (!workspace_->application->UpdateFromNetwork(
                   fetched.syncer_response(), Source::PARTIAL)) {
      // The records have to be stored before the thread's id is given out, so a failure here
      // becomes an error, not an id that the editor could not load.
      error = true;
    } else if (request_id == -1) {
      // With -1 there is no request of the editor to answer, so the thread is opened in a window
      // of its own.
      if (host_->OpenWindowDelegate) {
        host_->OpenWindowDelegate(fetched.thread_id(), "");
      }
      return;
    } else {
      response.mutable_import_file()->set_thread_id(fetched.thread_id());
    }
  }
  if (error) {
    // Also reached when the caller itself reports an error, with or without bytes.
    response.mutable_import_file()->set_error_message(
        "We could not connect to Wexa. There may be a problem with your "
        "network connection, or there may be a temporary error with the "
        "service.");
  }
  Respond(request_id, response);
}

void EditorWindow::SwitchAccount(const std::string& user_id) {
  if (!host_->SwitchAccountDelegate) return;
  // These stay null when a record or a field is missing, and the host is still asked to switch.
  NativeBridge::OptionalString email, company_id, multi_account_id;
  const auto own = workspace_->database->LoadObject<User>(workspace_->user_id);
  // The multi-account id comes from the current user's record; email and company come from the
  // account to switch to.
  if (own && own->has_multi_account_id()) {
    multi_account_id = own->multi_account_id();
  }
  const auto other = workspace_->database->LoadObject<User>(user_id);
  // The first address stands for the account, however many it has.
  if (other && other->emails_size() > 0) email = other->emails(0).address();
  if (other && other->company_data().has_id()) {
    company_id = other->company_data().id();
  }
  host_->SwitchAccountDelegate(user_id, email, company_id, multi_account_id);
}

void EditorWindow::SendPresence(Session* session) {
  if (!host_->WebSocketMessageDelegate) return;
  // Set here, whatever the editor's message said, so that the session names this workspace's user
  // and this window.
  session->set_user_id(workspace_->user_id);
  session->set_session_id(session_id_);
  session->set_device(proto::http::Device::WINDOWS);
  session->set_now(timestamp() / 1000);
  host_->WebSocketMessageDelegate(ToBytes(*session));
}

void EditorWindow::SendTransientSections(
    FromJs::SendTransientSections* request) {
  if (!host_->WebSocketMessageDelegate) return;
  Session session;
  // Swap moves the sections without copying them and leaves the request without its own, which is
  // why it is passed as a pointer. Unlike SendPresence, this adds no user or session id.
  session.mutable_transient_sections()->Swap(
      request->mutable_transient_sections());
  host_->WebSocketMessageDelegate(ToBytes(session));
}

}  // namespace syncer
