// What a window's editor needs to start, with the data for its first screen.

#include "desktop/win/application/editor.h"
#include "desktop/win/application/editor_window.h"
#include "desktop/win/application/guid.h"
#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/changes.h"
#include "wexa/native_bridge.h"

using LoadRequest = syncer::LoadData::Request;

namespace {

// The object that the window opens. Empty when there is none.
std::string GetInitialObjectId(syncer::Database* database,
                               const std::optional<std::string>& object_id,
                               const std::optional<std::string>& secret_path) {
  // A given object id wins over the secret path, even if it is an empty string: the lookup runs
  // only when no id was passed at all.
  std::string id = object_id.value_or("");
  if (!object_id && secret_path) {
    database->autocomplete()->GetIdForSecretPath(*secret_path, &id);
  }
  return database->storage()->PresentId(id);
}

// The new load still belongs to the request. It is returned so that a caller can set further
// fields, as AddView does with arg1 for a message.
LoadRequest::BulkLoad* AddBulkLoad(LoadRequest* request,
                                   LoadRequest::BulkLoad::Type type,
                                   const std::string& id) {
  LoadRequest::BulkLoad* load = request->add_bulk_loads();
  load->set_type(type);
  load->set_arg0(id);
  return load;
}

// Has the view loaded in which the object is shown.
void AddView(syncer::Database* database, const std::string& id,
             LoadRequest* request) {
  // What lives inside a thread is shown through that thread, so documents, sections and messages
  // are read from the local database first to learn their thread id. If the object is not there,
  // no load is added and the request goes on without a view.
  switch (syncer::ID::Type(id)) {
    case proto::id::THREAD:
      AddBulkLoad(request, LoadRequest::BulkLoad::THREAD, id);
      return;
    case proto::id::DOCUMENT:
      if (const auto document = database->LoadObject<syncer::Document>(id)) {
        AddBulkLoad(request, LoadRequest::BulkLoad::THREAD,
                    document->thread_id());
      }
      return;
    case proto::id::SECTION:
      if (const auto section = database->LoadObject<syncer::Section>(id)) {
        AddBulkLoad(request, LoadRequest::BulkLoad::THREAD,
                    section->thread_id());
      }
      return;
    case proto::id::MESSAGE:
      if (const auto message = database->LoadObject<syncer::Message>(id)) {
        // The thread goes into arg0 as for the other types. A message also names itself in arg1.
        AddBulkLoad(request, LoadRequest::BulkLoad::THREAD,
                    message->thread_id())
            ->set_arg1(message->id());
      }
      return;
    case proto::id::FOLDER:
      AddBulkLoad(request, LoadRequest::BulkLoad::FOLDER, id);
      return;
    case proto::id::CELL_SECTION: {
      // The id of a cell leads to the id of its row, and the row is a section that knows both its
      // document and its thread. Two loads come of it: the thread as a whole, and the cells of
      // this one row.
      const std::string row_id = syncer::ID::GetRowId(id);
      const auto row = database->LoadObject<syncer::Section>(row_id);
      // Without the row neither its thread nor its document is known, so both loads are left out.
      if (!row) return;
      AddBulkLoad(request, LoadRequest::BulkLoad::THREAD, row->thread_id());
      LoadRequest::CellSectionLoad* cells = request->add_cell_section_loads();
      cells->set_document_id(row->document_id());
      cells->set_thread_id(row->thread_id());
      cells->add_row_ids(row_id);
      return;
    }
    // Other types add no view. FillSeedData may still have asked for the object itself.
    default:
      return;
  }
}

// Loads the data for the first screen. Where that fails, the editor asks for it
// by itself.
void FillSeedData(const syncer::Workspace& workspace,
                  syncer::InitOptions* options) {
  // Asks for the user, the inbox and the sidebar in any case, and for the initial object with its
  // view if the options name one. The request is then answered in this process by the
  // application's own handlers.
  proto::handlers::LoadData_Request request;
  LoadRequest* seed = request.mutable_load_data_request();
  seed->set_binary_pbs(true);
  seed->add_object_ids(workspace.user_id);
  seed->add_bulk_loads()->set_type(LoadRequest::BulkLoad::INBOX);
  AddBulkLoad(seed, LoadRequest::BulkLoad::SIDEBAR, workspace.user_id);
  if (options->has_initial_object_id()) {
    const std::string& id = options->initial_object_id();
    // A navigation id is not requested as an object, but AddView still gets to see it.
    if (!syncer::ID::IsNavigationId(id)) seed->add_object_ids(id);
    AddView(workspace.database.get(), id, seed);
  }

  proto::handlers::LoadData_Response response;
  // The handler wants a place for changes. Nothing here reads them after the call.
  syncer::Changes changes(syncer::Changes::EDITOR);
  if (workspace.application->handlers()->LoadData(request, &response,
                                                  &changes)) {
    // Request and answer go into the options together or not at all, so the editor never gets one
    // without the other. Swapping leaves the local messages empty, which is fine as they end here.
    options->mutable_seed_data_request()->Swap(seed);
    options->mutable_seed_data()->Swap(response.mutable_load_data_response());
  }
}

}  // namespace

// Collects everything in one InitOptions message and returns it in serialized form. An empty
// string means that the call was not admitted.
std::string NativeBridge::InitOptions(
    const OptionalString& object_id, const OptionalString& secret_path,
    bool open_signals_on_load, bool open_mole_on_load,
    bool open_copy_template_dialog_on_load,
    const OptionalString& open_thread_source) {
  // Has to come before the workspace is touched, and stays in scope until the method returns.
  const syncer::CallsInFlight::Call call(window_->calls(), "InitOptions");
  if (!call) return "";
  const syncer::Workspace& workspace = *window_->workspace();
  syncer::Database* const database = workspace.database.get();
  const syncer::Host& host = *workspace.host;

  syncer::InitOptions options;
  options.set_user_id(workspace.user_id);
  options.set_random_seed(syncer::NewGuid());
  options.set_show_signals_on_load(open_signals_on_load);
  options.set_open_mole_on_load(open_mole_on_load);
  options.set_open_copy_template_dialog_on_load(
      open_copy_template_dialog_on_load);
  // When no source was passed the field stays unset, which differs from an empty source.
  if (open_thread_source) options.set_open_thread_source(*open_thread_source);
  database->preferences()->GetRolloutState(options.mutable_rollout_state());

  auto* environment = options.mutable_environment();
  environment->set_type(syncer::InitOptions::Environment::DESKTOP_NATIVE);
  environment->set_device_type(proto::http::Device::WINDOWS);
  environment->set_system_version(workspace.system_version);
  environment->set_build_auto_increment(workspace.build_number);

  auto* prefixes = options.mutable_url_prefixes();
  prefixes->set_server_web_prefix(host.web_base_url());
  prefixes->set_server_resource_prefix(host.api_base_url());
  // Only this prefix gets a slash at its end. The other two are passed on as the host has them.
  prefixes->set_cdn_prefix(host.cdn_base_url() + "/");
  *options.mutable_host() = host;

  const std::string id = GetInitialObjectId(database, object_id, secret_path);
  // Must be set before FillSeedData, which reads the initial object from the options. Set later,
  // the seed data would lack the object and its view.
  if (!id.empty()) options.set_initial_object_id(id);
  // Passed on whenever it was given, also if it led to no object or an object id took precedence.
  if (secret_path) options.set_initial_object_secret_path(*secret_path);
  FillSeedData(workspace, &options);

  std::string js;
  syncer::Editor::OutputBinary(options, &js);
  return js;
}
