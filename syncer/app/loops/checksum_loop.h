#ifndef SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
#define SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_

#include <memory>
#include <string>
#include <vector>

#include "syncer/app/loops/loop.h"

namespace proto::api {
class ChecksumRequest;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

class API;
class Database;
class Delegate;

// Settles with the server which roots this client holds, and in which state:
//
//   client                                   server
//   all roots with their receipts     --->
//                                     <---   which to drop, which to look at
//   the latter with their elements    --->
//                                     <---   what they lack
//
// The first list is long. So the server gives it a name, and the next request
// carries that name and what has changed in the list since: the filter base and
// the differences from it.
class ChecksumLoop : public Loop {
 public:
  ChecksumLoop(API* api, Database* database, Delegate* delegate);
  ~ChecksumLoop() override;

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "ChecksumLoop"; }

 private:
  using Request = proto::api::ChecksumRequest;
  using Response = proto::api::SyncerResponse;

  // The load of an object that the server follows.
  struct TrackedLoad;

  // The two exchanges. False when one failed or the loop is to stop.
  bool SendRoots(Response* response);
  bool SendElements(const Response& roots_response, Response* response);

  bool Send(bool (API::*operation)(const Request&, Response*),
            const Request& request, Response* response);
  Request DifferencesFromBase(const Request& request) const;
  void TrackLoads(const Response& response);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;

  // Only the loop's own thread uses the rest.
  std::unique_ptr<Request> filter_base_;  // null when there is none
  std::vector<TrackedLoad> tracked_loads_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
