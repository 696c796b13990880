#ifndef TESTING_SAVE_ECHO_H_
#define TESTING_SAVE_ECHO_H_

#include <map>
#include <string>

#include "syncer/core/base/mutex.h"
#include "syncer/core/types/any_record.h"

namespace proto::api {
class SavePayloadsRequest;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

// Takes saved records as the server does: answers each with a new sequence and
// checksum and no marks of local changes, and puts a server's id in place of
// every temporary one, the same each time that it comes. Any thread may call.
class SaveEcho {
 public:
  void Answer(const proto::api::SavePayloadsRequest& request,
              proto::api::SyncerResponse* response);

 private:
  void Take(AnyRecord* message);
  std::string ServerId(const std::string& id);

  Mutex mutex_;
  std::map<std::string, std::string> server_ids_;  // by temporary id
  int64_t sequence_ = 0;
};

}  // namespace syncer

#endif  // TESTING_SAVE_ECHO_H_
