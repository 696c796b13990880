#include "syncer/app/loops/parcels_loop.h"

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/loops/apply_response.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/database/database.h"

namespace syncer {

void ParcelsLoop::ExecuteUpdate() {
  proto::api::GetParcelsRequest request;
  request.set_from_parcels_loop(true);
  proto::api::GetParcelsRequest next = request;
  if (!database_->FillGetParcelsRequest(&request)) return ScheduleAgain(60);

  proto::api::SyncerResponse response;
  if (!api_->GetParcels(request, &response)) return ScheduleAgain(10);
  if (!ApplyResponse(response, Source::GET_PARCELS, database_, delegate_) ||
      response.has_error()) {
    return ScheduleAgain(10);
  }
  // What the server left out stays queued: ask for it again, but not at once.
  database_->FillGetParcelsRequest(&next);
  ScheduleAgain(ToBytes(next) == ToBytes(request) ? 60 : 0);
}

}  // namespace syncer
