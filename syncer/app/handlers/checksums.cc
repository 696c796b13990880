// What the editor asks about the completeness of local data.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Whether an object can be opened without the server.
bool Handlers::IsSafeToOpen(const IsSafeToOpen_Request& request,
                            IsSafeToOpen_Response* response, Changes*) {
  const std::string& id = request.object_id();
  // The mark alone decides for most objects. An object with a temporary id is safe at once, and
  // the checksums are not asked.
  bool safe = ID::IsTempId(id) || database_->checksum()->IsRootIdSafeToOpen(id);
  if (!ID::IsTempId(id) && ID::Type(id) == proto::id::THREAD) {
    // A thread that doesn't read keeps the answer of its mark. A guest thread needs no mark. One
    // with a document needs the mark and also an entry in the index of its sections: marked, but
    // with "Section/dddAB000001" empty, it answers false.
    const auto thread = database_->storage()->Read<Thread>(id);
    if (thread && thread->is_guest()) {
      safe = true;
    } else if (thread && thread->has_document_id()) {
      safe = safe &&
             database_->index()->HasEntries("Section/" + thread->document_id());
    }
  }
  response->set_safe_to_open(safe);
  metrics_->Record(safe ? "available_offline" : "not_available_offline",
                   {{"object_id", id}});
  return true;
}

// Stops at the first id that can't be marked and answers false. Nothing here takes back the marks
// made before it, so a failed call may have marked a part of the list.
bool Handlers::MarkRootIdsSafeToOpen(
    const MarkRootIdsSafeToOpen_Request& request,
    MarkRootIdsSafeToOpen_Response*, Changes*) {
  for (const std::string& id : request.root_ids()) {
    // What was made here always is.
    if (ID::IsTempId(id)) continue;
    if (!database_->checksum()->MarkRootIdSafeToOpen(id)) return false;
  }
  return true;
}

bool Handlers::DebugChecksumData(const DebugChecksumData_Request& request,
                                 DebugChecksumData_Response* response,
                                 Changes*) {
  ChecksumValue value;
  // The result of the read is not looked at: without a stored checksum the value stays empty,
  // has_hash() is false, and the text is "<not found>".
  database_->checksum()->ReadObjectChecksum(request.object_id(), &value);
  response->set_checksum_text(value.has_hash() ? value.DebugString()
                                               : "<not found>");
  return true;
}

}  // namespace syncer
