// What the editor puts into a report of a problem.

#include <algorithm>
#include <set>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

// Copies the records of a thread from all records of their type.
template <typename T, typename List>
void AddRecordsOfThread(const Storage& storage, proto::id::Type type,
                        const std::set<std::string>& thread_ids, List* list) {
  storage.ReadType(type, [&](const leveldb::Slice&, const AnyRecord& message) {
    const T& record = static_cast<const T&>(message);
    if (thread_ids.contains(record.thread_id())) *list->Add() = record;
  });
}

}  // namespace

// The exact local state of a thread: a Payload in Base64, between quotes.
bool Handlers::GetEditorDiagnosticReport(
    const GetEditorDiagnosticReport_Request& request,
    GetEditorDiagnosticReport_Response* response, Changes*) {
  const Storage& storage = *database_->storage();
  const auto thread = storage.Read<Thread>(request.thread_id());
  if (!thread) return false;
  // Its records may still name it by the temporary id.
  const std::set<std::string> ids = {thread->id(), request.thread_id()};
  Payload payload;
  *payload.add_threads() = *thread;
  AddRecordsOfThread<ThreadMember>(storage, proto::id::THREAD_MEMBER, ids,
                                   payload.mutable_thread_members());
  AddRecordsOfThread<InvitedThreadMember>(
      storage, proto::id::INVITED_THREAD_MEMBER, ids,
      payload.mutable_invited_thread_members());
  AddRecordsOfThread<Document>(storage, proto::id::DOCUMENT, ids,
                               payload.mutable_documents());
  AddRecordsOfThread<Message>(storage, proto::id::MESSAGE, ids,
                              payload.mutable_messages());
  AddRecordsOfThread<Section>(storage, proto::id::SECTION, ids,
                              payload.mutable_sections());
  response->set_report("\"" + ToBase64(ToBytes(payload)) + "\"");
  return true;
}

bool Handlers::LoadLogMessages(const LoadLogMessages_Request& request,
                               LoadLogMessages_Response* response, Changes*) {
  Log::instance()->CopyRecentMessages(response->mutable_messages(),
                                      std::max(request.limit(), 0));
  return true;
}

}  // namespace syncer
