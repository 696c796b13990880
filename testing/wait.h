#ifndef TESTING_WAIT_H_
#define TESTING_WAIT_H_

#include <chrono>

#include "syncer/core/base/mutex.h"

namespace syncer {

// Waits until `condition` holds, looking whenever `changed` is signalled. False
// if ten seconds were not enough, so that a test fails instead of hanging. The
// caller holds the mutex.
template <typename Condition>
bool WaitUntil(CondVar* changed, const Condition& condition,
               double seconds_between_looks = 1) {
  using Clock = std::chrono::steady_clock;  // a test may have stopped our own
  const auto deadline = Clock::now() + std::chrono::seconds(10);
  while (!condition()) {
    if (Clock::now() > deadline) return false;
    changed->WaitFor(seconds_between_looks);
  }
  return true;
}

// The same for a condition that nobody signals: it looks every millisecond.
template <typename Condition>
bool Eventually(const Condition& condition) {
  Mutex mutex;
  CondVar never(&mutex);
  Lock lock(&mutex);
  return WaitUntil(&never, condition, 0.001);
}

}  // namespace syncer

#endif  // TESTING_WAIT_H_
