// How data comes to the editor.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/loader/js_syncer_loader.h"
#include "syncer/app/object_loader.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

// Adds a stored object to the changes, with the indexes that it is in.
void AddStoredObject(Database* database, const std::string& id,
                     Changes* changes) {
  // The type comes from the id alone. Nothing is added, and the caller is not told, when the type
  // makes no record, the load fails or the record has no id of its own.
  const Type& type = Type::Get(id);
  const auto record = type.New();
  if (record && database->LoadObject(id, record.get(), true) &&
      !type.id(*record).empty()) {
    changes->AddObject(type, *record, /*add_index_changes=*/true);
  }
}

}  // namespace

// Fills the response from the local database and returns true whatever was found, so an id that is
// not stored does not fail the call. It works without an application and adds nothing to the
// change set.
bool Handlers::LoadData(const proto::handlers::LoadData_Request& request,
                        proto::handlers::LoadData_Response* response,
                        Changes*) {
  const auto& load = request.load_data_request();
  auto* loaded = response->mutable_load_data_response();
  JsSyncerLoader loader(database_, metrics_, load, loaded);

  for (const auto& bulk_load : load.bulk_loads()) {
    loader.LoadBulk(bulk_load);
    if (bulk_load.type() != syncer::LoadData::Request::BulkLoad::THREAD) {
      continue;
    }
    // Both messages are made anew for each thread, so the answer for one cannot carry over to the
    // next. The result of the call is ignored: if it sets nothing, the thread is marked as not
    // safe to open.
    IsSafeToOpen_Request safe_request;
    IsSafeToOpen_Response safe;
    safe_request.set_object_id(bulk_load.arg0());
    IsSafeToOpen(safe_request, &safe, nullptr);
    // The flag is set on the loaded record itself, after the bulk load. A thread that is not
    // found, or has no id, gets none.
    Thread* thread = loader.Load<Thread>(bulk_load.arg0());
    if (thread && thread->has_id()) {
      thread->set_is_safe_to_open(safe.safe_to_open());
    }
  }
  for (const std::string& id : load.object_ids()) loader.LoadObject(id, true);
  for (const std::string& name : load.index_ids()) {
    loader.LoadIndex(name);
  }
  for (const std::string& id : load.fragment_collection_ids()) {
    loader.LoadFragmentCollection(id);
  }

  // Both the loader's own pending parcels and those met in the loop gather here, so that they are
  // queued in one call after the loop.
  JsSyncerLoader::PendingParcels pending;
  loader.AddPendingParcels(&pending);
  for (const Parcel& parcel : load.parcels()) {
    loader.LoadParcel(parcel, &pending);
  }
  if (!pending.empty()) database_->storage()->QueueParcelDownloads(pending);

  for (const auto& cells : load.cell_section_loads()) {
    loader.LoadCellSections(cells.document_id(), cells.thread_id(),
                            cells.spreadsheet_id(),
                            {cells.row_ids().begin(), cells.row_ids().end()},
                            {cells.col_ids().begin(), cells.col_ids().end()});
  }
  return true;
}

// Asks the server through Forward: the first function fills the request, the second handles the
// answer. What the server sent is stored first, and the editor's changes are then read back from
// the database.
bool Handlers::DownloadObject(const DownloadObject_Request& request,
                              DownloadObject_Response* response,
                              Changes* changes) {
  return Forward(
      application_, &API::GetObject,
      [&](auto* out) {
        SET_IF(out, request, id);
        SET(out, request, user_initiated);
        SET_IF(out, request, secret_path);
        SET_IF(out, request, user_action_id);
      },
      [&](const auto& answer) {
        // The answer is applied to a change set of its own, marked as from the server. The
        // caller's `changes` gets only the objects added below. This comes before the error check,
        // so objects sent along with an error are stored too.
        Changes applied(Changes::SERVER);
        applied.set_cache_policy(Changes::ALL_BUT_SECTIONS);
        application_->UpdateFromNetwork(answer.syncer_response(),
                                        Source::GET_OBJECT, answer.id(),
                                        &applied);
        // An error wins over request_access when the answer has both. The call still returns true,
        // since a failed one leaves the response empty and the message would be lost.
        if (answer.has_error()) {
          response->set_error_message(answer.error().message());
        } else if (answer.has_request_access()) {
          SET_IF(response, answer, id);
          SET(response, answer, request_access);
        } else {
          SET(response, answer, id);
          // Must follow UpdateFromNetwork, as it reads what that stored. If 'fffAO000001' was
          // asked for and 'tttAA000001' came back, both are added, provided that both are stored.
          AddStoredObject(database_, answer.id(), changes);
          // The editor may know it by another id, or by its secret path alone.
          if (!request.id().empty() && request.id() != answer.id()) {
            AddStoredObject(database_, request.id(), changes);
          }
        }
        return true;
      });
}

// Waits for a load of the object from the server.
bool Handlers::LoadObject(const LoadObject_Request& request,
                          LoadObject_Response* response, Changes* changes) {
  constexpr double kTimeoutSeconds = 60;
  // The loader exists even without an application, so the check has to be made here.
  if (!application_) return false;
  return object_loader_->Await(request.user_action_id(), request.id(),
                               request.secret_path(), request.stage(), response,
                               changes, kTimeoutSeconds);
}

}  // namespace syncer
