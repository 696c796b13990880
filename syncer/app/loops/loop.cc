#include "syncer/app/loops/loop.h"

#include <limits>

#include "platform/thread.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

}  // namespace

Loop::Loop() : wake_(&mutex_), ended_(&mutex_), due_usec_(kNever) {}

Loop::~Loop() { CHECK(!running_); }

void Loop::Start() {
  Lock lock(&mutex_);
  while (stopping_) ended_.Wait();
  if (running_) return;
  if (!platform::StartThread([this] { Run(); })) {
    LOG(ERROR) << "No thread for " << Name();
    return;
  }
  running_ = true;
  ++run_;
}

void Loop::Stop() {
  Lock lock(&mutex_);
  if (!running_) return;
  stopping_ = true;
  wake_.Signal();
  // The next run may have begun by the time that this thread wakes.
  const int run = run_;
  while (running_ && run_ == run) ended_.Wait();
}

bool Loop::WakeNow() {
  Lock lock(&mutex_);
  if (!running_ || stopping_ || in_pass_) return false;
  due_usec_ = steady_timestamp();
  wake_.Signal();
  return true;
}

void Loop::Schedule(double seconds) {
  CHECK(seconds >= 0);
  Lock lock(&mutex_);
  if (!in_pass_) MoveEarlier(seconds);
}

void Loop::ScheduleAgain(double seconds) {
  CHECK(seconds >= 0);
  Lock lock(&mutex_);
  MoveEarlier(seconds);
}

void Loop::MoveEarlier(double seconds) {
  if (!running_ || stopping_ || !can_schedule_earlier_) return;
  const int64_t usec = DeadlineIn(seconds);
  if (usec >= due_usec_) return;
  due_usec_ = usec;
  wake_.Signal();
}

void Loop::ScheduleAgainNotBefore(double seconds) {
  CHECK(seconds >= 0);
  Lock lock(&mutex_);
  if (!running_ || stopping_) return;
  due_usec_ = DeadlineIn(seconds);
  can_schedule_earlier_ = false;
  wake_.Signal();
}

void Loop::AllowEarlierSchedule() {
  Lock lock(&mutex_);
  can_schedule_earlier_ = true;
}

Loop::Activity Loop::activity() {
  Lock lock(&mutex_);
  return {ended_passes_,
          in_pass_ || (running_ && due_usec_ <= steady_timestamp())};
}

bool Loop::Stopping() {
  Lock lock(&mutex_);
  CHECK(running_);
  return stopping_;
}

void Loop::Run() {
  Lock lock(&mutex_);
  bool first = true;
  while (!stopping_) {
    if (due_usec_ == kNever) {
      wake_.Wait();
      continue;
    }
    if (wake_.WaitUntil(due_usec_)) continue;
    due_usec_ = kNever;
    in_pass_ = true;
    mutex_.Unlock();
    if (first) Reset();
    first = false;
    ExecuteUpdate();
    mutex_.Lock();
    in_pass_ = false;
    ++ended_passes_;
  }
  running_ = false;
  stopping_ = false;
  ended_.Broadcast();
}

}  // namespace syncer
