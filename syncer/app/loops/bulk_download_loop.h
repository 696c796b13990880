#ifndef SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_
#define SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_

#include <deque>
#include <string>
#include <vector>

#include "syncer/app/loops/loop.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

class API;
class Database;
class Delegate;

// Downloads the further payloads that the server's answers name, one after the
// other. Checksums would find all of them missing, so the checksum loop stands
// still until the last one is here, and then runs at once.
//
// The queue lives in memory alone. A payload that fails twice is given up;
// whatever the application cuts short itself does not count.
class BulkDownloadLoop : public Loop {
 public:
  BulkDownloadLoop(API* api, Database* database, Delegate* delegate,
                   Loop* checksum_loop);
  ~BulkDownloadLoop() override;

  // Leaves out those that are queued already. Any thread may call.
  void Enqueue(const std::vector<std::string>& urls);

  // Between the two the client may refuse requests: downloads that fail then
  // are tried again later. Calls nest.
  void Hold();
  void Release();

  // Whether this loop may start the checksum loop.
  void AllowChecksums(bool allow);

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "BulkDownloadLoop"; }

 private:
  // Whether the loop was held at any time since that many holds had ended.
  bool HeldSince(int ended_holds);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  Loop* const checksum_loop_;

  Mutex queue_mutex_;              // guards the rest; taken before a loop's own
  std::deque<std::string> queue_;  // the first is being downloaded
  bool checksums_allowed_ = false;
  int begun_holds_ = 0;
  int ended_holds_ = 0;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_
