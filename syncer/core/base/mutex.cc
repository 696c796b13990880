#include "syncer/core/base/mutex.h"

#include <algorithm>
#include <chrono>

#include "syncer/core/base/clock.h"

namespace syncer {
namespace {

// A year. Longer waits, infinity included, would overflow the clock.
constexpr double kLongestWaitSeconds = 365 * 24 * 3600.0;

}  // namespace

void CondVar::Wait() { condition_.wait(mutex_->mutex_); }

void CondVar::WaitFor(double seconds) {
  if (!(seconds > 0)) return;  // NaN included
  const double msec = std::min(seconds, kLongestWaitSeconds) * 1000;
  std::chrono::milliseconds wait(static_cast<int64_t>(msec));
  if (SettableClock::IsSet()) wait = std::min(wait, decltype(wait)(1));
  condition_.wait_for(mutex_->mutex_, wait);
}

bool CondVar::WaitUntil(int64_t deadline_usec) {
  const int64_t now_usec = steady_timestamp();
  if (now_usec >= deadline_usec) return false;
  SettableClock::NoteAwaited(deadline_usec);
  // A millisecond more: the wait is cut to whole ones.
  WaitFor((deadline_usec - now_usec) / 1e6 + 0.001);
  return true;
}

}  // namespace syncer
