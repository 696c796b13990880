#ifndef SYNCER_APP_HANDLERS_HANDLERS_H_
#define SYNCER_APP_HANDLERS_HANDLERS_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "syncer/app/handlers/handler_table.h"
#include "syncer/core/base/mutex.h"

namespace proto::handlers {
enum Handler : int;
#define SYNCER_DECLARE_MESSAGES(value, method) \
  class method##_Request;                      \
  class method##_Response;
SYNCER_HANDLERS(SYNCER_DECLARE_MESSAGES)
#undef SYNCER_DECLARE_MESSAGES
}  // namespace proto::handlers

namespace syncer {

class Application;
class Changes;
class Database;
class Metrics;
class ObjectLoader;

// Answers the editor's calls. Any thread may call; several calls run at the
// same time.
//
// The methods are in files by theme: messages.cc, threads.cc, folders.cc,
// users.cc, search.cc and so on. Most of those that only ask the server are in
// the forwarded_*.cc.
class Handlers {
 public:
  // Borrows both. The application, which owns the object, may be null in tests:
  // calls that need the server then fail.
  Handlers(Database* database, Application* application);
  ~Handlers();

  Handlers(const Handlers&) = delete;
  Handlers& operator=(const Handlers&) = delete;

  // Stop ends the loads of single objects from the server and refuses new ones
  // until Start.
  void Start();
  void Stop();

  // Answers one call. The response, given empty, stays so when the call fails;
  // `changes` has what it changed even then.
  bool Call(proto::handlers::Handler handler, const std::string& request,
            std::string* serialized_response, Changes* changes);

  // Whether the call may wait for the server, which can take a minute.
  static bool AsksServer(proto::handlers::Handler handler);

  // One method for each call:
  //
  //   bool Star(const proto::handlers::Star_Request& request,
  //             proto::handlers::Star_Response* response, Changes* changes);
#define SYNCER_DECLARE_METHOD(value, method)                    \
  bool method(const proto::handlers::method##_Request& request, \
              proto::handlers::method##_Response* response, Changes* changes);
  SYNCER_HANDLERS(SYNCER_DECLARE_METHOD)
#undef SYNCER_DECLARE_METHOD

 private:
  Database* const database_;
  Application* const application_;
  const std::string user_id_;
  // Its own recorder where there is no application.
  const std::unique_ptr<Metrics> owned_metrics_;
  Metrics* const metrics_;
  const std::unique_ptr<ObjectLoader> object_loader_;

  // Where the user writes, for GetMessagingPresence.
  struct RecentSend {
    int64_t latest_message_usec;  // as LatestMessageUsec answered then
    int64_t sent_usec;
  };
  Mutex presence_mutex_;            // guards the rest
  std::string presence_thread_id_;  // the thread that the editor last told of
  int64_t presence_usec_ = 0;       // when it had the focus, or 0
  std::map<std::string, RecentSend> recent_sends_;  // by thread
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_HANDLERS_H_
