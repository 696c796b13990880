// The snapshots of documents that the editor keeps on this device.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

bool Handlers::SaveLocalDocumentSnapshot(
    const SaveLocalDocumentSnapshot_Request& request,
    SaveLocalDocumentSnapshot_Response*, Changes* changes) {
  LocalDocumentSnapshot snapshot;
  *snapshot.mutable_document_data() = request.document_data();
  snapshot.set_dom(request.dom());
  // The time is handed over apart from the snapshot, as text. It need not be the time read back:
  // in the test 99 is sent and 5 returned.
  return database_->storage()->SaveLocalDocumentSnapshot(
      request.document_id(), snapshot,
      std::to_string(request.snapshot_time_usec()), changes);
}

bool Handlers::GetLocalDocumentSnapshots(
    const GetLocalDocumentSnapshots_Request& request,
    GetLocalDocumentSnapshots_Response* response, Changes*) {
  // Taking the mutable field makes it present in the response, so a document without snapshots
  // gets an empty list and the call still succeeds.
  database_->storage()->ReadLocalDocumentSnapshots(
      request.document_id(), response->mutable_local_document_snapshots());
  return true;
}

}  // namespace syncer
