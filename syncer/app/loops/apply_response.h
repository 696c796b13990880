#ifndef SYNCER_APP_LOOPS_APPLY_RESPONSE_H_
#define SYNCER_APP_LOOPS_APPLY_RESPONSE_H_

namespace proto::api {
class SyncerResponse;
}

namespace syncer {

class Database;
class Delegate;
enum Source_Type : int;

// Stores what the server answered to a loop, and tells the host what changed.
// False when the database did not take all of it; what it took is told all the
// same.
bool ApplyResponse(const proto::api::SyncerResponse& response,
                   Source_Type source, Database* database, Delegate* delegate);

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_APPLY_RESPONSE_H_
