/*
 * Sends one backlog request for each run, applies the answer and sets the wait until the next run,
 * falling back to 60 after a failure.
 */
#include "syncer/app/loops/backlog_loop.h"

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/loops/apply_response.h"
#include "syncer/core/database/database.h"

namespace syncer {

void BacklogLoop::ExecuteUpdate() {
  proto::api::BacklogRequest request;
  database_->FillBacklogRequest(&request);
  proto::api::SyncerResponse response;
  if (!api_->Backlog(request, &response)) return ScheduleAgain(60);

  const bool applied =
      ApplyResponse(response, Source::BACKLOG, database_, delegate_);
  const Payload& payload = response.payloads();
  // Zero counts as a delay; a negative value is treated like a missing one.
  const bool has_delay =
      payload.has_next_backlog_ms() && payload.next_backlog_ms() >= 0;
  if (!applied || response.has_error() || !has_delay) return ScheduleAgain(60);
  ScheduleAgain(payload.next_backlog_ms() / 1000);
}

}  // namespace syncer
