#ifndef DESKTOP_WIN_APPLICATION_WORKSPACE_H_
#define DESKTOP_WIN_APPLICATION_WORKSPACE_H_

#include <google/protobuf/arena.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "desktop/win/application/calls_in_flight.h"
#include "desktop/win/application/host_delegate.h"
#include "desktop/win/application/root_subscriptions.h"
#include "platform/thread_pool.h"
#include "syncer/app/api.h"
#include "syncer/app/application.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/database/database.h"

namespace syncer {

class Host;
class Payload;

// The engine of one signed-in user, which all of the user's windows share:
// ApplicationBridge::Initialize makes it and Destroy destroys it.
struct Workspace {
  Workspace();
  ~Workspace();  // after End

  // Notes a window's calls, so that the end can wait for them.
  void AddWindow(const std::shared_ptr<CallsInFlight>& calls);

  // Whether this thread is within a delegate, the bridge's or a window's.
  bool IsWithinDelegate();

  // Closes the windows, makes the edits that are queued and stops updating.
  // Delegates may use the workspace until it returns; none is raised after.
  void End();

  std::string user_id;
  std::string presence_session_id;  // of this run
  std::string system_version;
  int32_t build_number = 0;
  std::unique_ptr<Host> host;
  const std::shared_ptr<RootSubscriptions> root_subscriptions =
      std::make_shared<RootSubscriptions>();

  // Destroyed from the last to the first: each uses those before it. Null when
  // the start did not get that far.
  std::unique_ptr<Database> database;
  // What the indexes are built of: hundreds of thousands of records, which go
  // at once when that is done.
  std::unique_ptr<google::protobuf::Arena> primed_arena;
  Payload* primed_objects = nullptr;
  std::unique_ptr<HostDelegate> delegate;
  std::unique_ptr<API> api;
  std::unique_ptr<Application> application;

  // Edits are made one after the other, in the order in which they come: what
  // was typed last must be what stays. Calls that wait for the server hold up
  // neither them nor data loads; but once 48 of them wait, the next ones wait
  // for a thread.
  platform::ThreadPool data_loads{15};
  platform::ThreadPool local_calls{1};
  platform::ThreadPool server_calls{48};

 private:
  std::vector<std::shared_ptr<CallsInFlight>> Windows();

  Mutex mutex_;  // guards the rest
  std::vector<std::weak_ptr<CallsInFlight>> windows_;
  bool ending_ = false;
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_WORKSPACE_H_
