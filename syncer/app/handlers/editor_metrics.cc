// What the editor measures.

#include "handlers.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Records whether a thread was opened for the first time on this device, and
// whether its data was complete.
bool Handlers::RecordEditorLoad(const RecordEditorLoad_Request& request,
                                RecordEditorLoad_Response*, Changes*) {
  const std::string& id = request.thread_id();
  if (ID::IsTempId(id) || ID::Type(id) != proto::id::THREAD) {
    LOG(ERROR) << "Bad thread: " << id;
    return false;
  }
  Checksum* checksum = database_->checksum();
  const bool opened = checksum->HasOpened(id);
  if (!opened) checksum->MarkOpened(id);
  metrics_->Record(
      std::string(opened ? "non_first_open" : "first_open") +
      (checksum->IsRootIdSafeToOpen(id) ? "_available" : "_unavailable"));
  return true;
}

bool Handlers::RecordMetrics(const RecordMetrics_Request& request,
                             RecordMetrics_Response*, Changes*) {
  for (const auto& metric : request.metrics()) metrics_->Record(metric);
  for (const auto& metric : request.clientperf_metrics()) {
    metrics_->RecordClientperf(metric);
  }
  for (const auto& event : request.trace_events()) {
    metrics_->RecordTraceEvent(event);
  }
  return true;
}

}  // namespace syncer
