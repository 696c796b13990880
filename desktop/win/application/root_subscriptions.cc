/*
 * Merges the root ids of all windows into one session, which one thread at a time sends outside
 * the mutex. Set stores a list, then either becomes the sender or leaves changed_ for the thread
 * already sending, which loops until NextSession finds nothing new.
 */
#include "desktop/win/application/root_subscriptions.h"

#include <exception>
#include <utility>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"

namespace syncer {

void RootSubscriptions::Set(const std::string& window,
                            std::vector<std::string> root_ids,
                            const Send& send) {
  {
    Lock lock(&mutex_);
    root_ids_by_window_[window] = std::move(root_ids);
    if (!send) return;
    changed_ = true;
    if (sending_) return;
    sending_ = true;
  }
  // To the end whatever the host throws: other windows rely on this thread.
  std::exception_ptr thrown;
  for (Session session; NextSession(&session);) {
    try {
      send(ToBytes(session));
    } catch (...) {
      thrown = std::current_exception();
    }
  }
  if (thrown) std::rethrow_exception(thrown);
}

void RootSubscriptions::Remove(const std::string& window) {
  Lock lock(&mutex_);
  root_ids_by_window_.erase(window);
}

bool RootSubscriptions::NextSession(Session* session) {
  Lock lock(&mutex_);
  // Both flags change under one lock, so a Set during a send causes another round, and a Set after
  // the last round sends for itself.
  sending_ = changed_;
  changed_ = false;
  session->Clear();
  for (const auto& [window, ids] : root_ids_by_window_) {
    session->mutable_subscribed_root_ids()->Add(ids.begin(), ids.end());
  }
  return sending_;
}

}  // namespace syncer
