/*
 * Runs each load on its own thread and lets callers wait until it has reached the stage they need.
 * Await finds or starts the load under its key; the thread reports through Reach and, at the end,
 * through its result. One mutex guards the state of all loads, and every change that can end a
 * wait is broadcast on the one condition variable.
 */
#include "syncer/app/shared_loads.h"

#include <algorithm>
#include <cstdint>

#include "platform/thread.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"

namespace syncer {

void SharedLoad::Reach(int stage) {
  Lock lock(&loads_->mutex_);
  // A stage never goes back, so a late or lower report can't undo what callers were told.
  stage_ = std::max(stage_, stage);
  loads_->changed_.Broadcast();
}

bool SharedLoad::Stopping() const {
  Lock lock(&loads_->mutex_);
  return loads_->stopped_;
}

void SharedLoads::Start() {
  Lock lock(&mutex_);
  stopped_ = false;
}

void SharedLoads::Stop() {
  Lock lock(&mutex_);
  stopped_ = true;
  RemoveDone();
  // Callers still inside Await use the mutex and the counters, so they are waited for as well as
  // the threads.
  while (waiting_ > 0 || !loads_.empty()) {
    changed_.Wait();
    RemoveDone();
  }
}

bool SharedLoads::Await(const std::string& key, int stage,
                        double timeout_seconds,
                        std::shared_ptr<SharedLoad>* load) {
  Lock lock(&mutex_);
  if (stopped_) {
    load->reset();
    return false;
  }
  const auto [entry, is_new] = loads_.try_emplace(key, *load);
  *load = entry->second;
  if (is_new) StartThread(*load);

  ++waiting_;
  SharedLoad& shared = **load;
  const int64_t deadline_usec = DeadlineIn(timeout_seconds);
  while (shared.stage_ < stage && !shared.done_ &&
         changed_.WaitUntil(deadline_usec)) {
    continue;
  }
  // The load may have run out of time or ended early; both count as a timeout. The failure sticks,
  // so later callers who join get false even for a stage that was reached.
  if (shared.stage_ < stage) {
    shared.failed_ = true;
    shared.RecordTimeout();
  }
  const bool reached = !shared.failed_;
  --waiting_;
  RemoveDone();
  changed_.Broadcast();
  return reached;
}

void SharedLoads::StartThread(const std::shared_ptr<SharedLoad>& load) {
  load->loads_ = this;
  const bool started = platform::StartThread([this, load] {
    const int stage = load->Run();
    Lock lock(&mutex_);
    load->stage_ = std::max(load->stage_, stage);
    if (stage == SharedLoad::kFailed) load->failed_ = true;
    load->done_ = true;
    changed_.Broadcast();
  });
  if (started) return;
  LOG(ERROR) << "No thread for a load";
  // Await holds the lock here and waits next. As the load is done, that wait ends at once.
  load->failed_ = true;
  load->done_ = true;
}

// The caller holds the lock.
void SharedLoads::RemoveDone() {
  std::erase_if(loads_, [](const auto& load) { return load.second->done_; });
}

}  // namespace syncer
