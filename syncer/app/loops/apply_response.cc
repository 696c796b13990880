/*
 * Carries a server response to the delegate by way of one Changes object, which the database fills
 * while applying and which is logged before it is passed on.
 */
#include "syncer/app/loops/apply_response.h"

#include "syncer/app/delegate.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {

bool ApplyResponse(const proto::api::SyncerResponse& response,
                   Source_Type source, Database* database, Delegate* delegate) {
  Changes changes(Changes::SERVER);
  const bool applied =
      database->ApplySyncerResponse(response, &changes, source);
  changes.Log(source);
  delegate->ApplyChanges(changes);
  return applied;
}

}  // namespace syncer
