#include "syncer/app/loops/metrics_loop.h"

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/metrics.h"

namespace syncer {

void MetricsLoop::ExecuteUpdate() {
  proto::api::RecordMetricsRequest request;
  if (!metrics_->Flush(&request)) return ScheduleAgain(10);
  if (Stopping()) return metrics_->Requeue(request);

  proto::api::GenericResponse response;
  if (api_->Metrics(request, &response)) return ScheduleAgain(10);
  metrics_->Requeue(request);
  ScheduleAgain(20);
}

}  // namespace syncer
