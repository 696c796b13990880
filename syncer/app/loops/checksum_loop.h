#ifndef SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
#define SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_

#include <cstdint>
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
//   all roots with their receipts     --->   which to look at more closely,
//                                     <---   which to drop
//   those roots with their elements   --->
//                                     <---   what they lack
//
// The first list is long. The server therefore names each one that it gets in
// full, and the client sends the next time that name and what differs.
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

  // A load of an object of which the server wants to hear.
  struct TrackedLoad;

  // Sends the list of roots. False when the loop has to stop or to try again
  // later; in the latter case that is scheduled.
  bool Filter(Response* response);
  // Sends what is held of the roots that the first answer named.
  bool Compare(const Response& filter_response, Response* response);

  bool Send(bool (API::*operation)(const Request&, Response*),
            const Request& request, Response* response);

  // The request with the roots that differ from those of the filter base.
  Request DifferencesFromBase(const Request& request) const;

  void FillLoadStates();
  void TrackLoads(const Response& response);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;

  // Only the loop's own thread uses the rest.
  uint64_t filter_base_checksum_ = 0;
  std::unique_ptr<Request> filter_base_;  // its list of roots; null: none
  std::vector<TrackedLoad> tracked_loads_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
