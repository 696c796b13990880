#ifndef DESKTOP_WIN_APPLICATION_ROOT_SUBSCRIPTIONS_H_
#define DESKTOP_WIN_APPLICATION_ROOT_SUBSCRIPTIONS_H_

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace syncer {

class Session;

// The roots whose changes the user's windows want to hear of at once. The
// server is told of all windows together, whenever one of them changes its
// mind. Any thread may call.
class RootSubscriptions {
 public:
  // Sends a serialized syncer::Session.
  using Send = std::function<void(const std::string& session)>;

  // Replaces the list of a window. Of several sessions sent at the same time
  // the newest arrives last; `send` may get one that another window made, or
  // leave its own to another window's. It may be null. What it throws is passed
  // on.
  void Set(const std::string& window, std::vector<std::string> root_ids,
           const Send& send);

  // The server hears of it with the next list that is set.
  void Remove(const std::string& window);

 private:
  // What to send next. False when the newest has been sent.
  bool NextSession(Session* session);

  Mutex mutex_;
  std::map<std::string, std::vector<std::string>> root_ids_by_window_;
  bool changed_ = false;  // since the last session was made
  bool sending_ = false;  // by one thread at a time, outside the mutex
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_ROOT_SUBSCRIPTIONS_H_
