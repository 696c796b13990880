#ifndef TESTING_WAIT_H_
#define TESTING_WAIT_H_

#include <chrono>

#include "syncer/core/mutex.h"

namespace syncer {

// Waits until `condition` holds, looking whenever `changed` is signalled. False
// if ten seconds were not enough, so that a test fails instead of hanging. The
// caller holds the mutex.
template <typename Condition>
bool WaitUntil(CondVar* changed, const Condition& condition) {
  using Clock = std::chrono::steady_clock;  // a test may have stopped our own
  const auto deadline = Clock::now() + std::chrono::seconds(10);
  while (!condition()) {
    if (Clock::now() > deadline) return false;
    changed->WaitFor(1);
  }
  return true;
}

}  // namespace syncer

#endif  // TESTING_WAIT_H_
