#ifndef TESTING_OBSERVED_LOOP_H_
#define TESTING_OBSERVED_LOOP_H_

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "syncer/app/loops/loop.h"
#include "syncer/core/base/clock.h"
#include "testing/wait.h"

namespace syncer {

// Waits until the loops have done all that they do while the clock stands, so
// that what has not happened by then will not. `held` of them stay in a pass
// that the test holds up. False if ten seconds were not enough.
inline bool WaitUntilIdle(const std::vector<Loop*>& loops, int held = 0) {
  // Loops wake each other: one that was idle when looked at may be busy by the
  // time that the last is. So two looks in a row must agree.
  std::vector<Loop::Activity> before;
  return Eventually([&] {
    std::vector<Loop::Activity> now;
    for (Loop* loop : loops) now.push_back(loop->activity());
    return std::exchange(before, now) == now &&
           std::ranges::count(now, true, &Loop::Activity::busy) == held;
  });
}

// A loop whose passes a test follows one by one.
//
//   ObservedLoop<BacklogLoop> loop(&api, &database, &delegate);
//   loop.Start();
//   loop.WakeNow();
//   EXPECT_TRUE(loop.PassesAfter(0, &clock));
//   EXPECT_TRUE(loop.PassesAfter(60, &clock));
template <typename TheLoop>
class ObservedLoop : public TheLoop {
 public:
  using TheLoop::TheLoop;
  // The loop's thread must not call into an object that is changing its class.
  ~ObservedLoop() override { this->Stop(); }

  // Moves the clock by whole seconds and waits for the end of the next pass.
  // Answers whether it came then, and none before.
  bool PassesAfter(int seconds, SettableClock* clock) {
    if (seconds > 0) {
      clock->Advance(seconds - 1);
      if (!WaitUntilIdle({this}) || passes() != seen_) return false;
      clock->Advance(1);
    }
    ++seen_;
    return Eventually([this] { return passes() >= seen_; });
  }

 private:
  int64_t passes() { return this->activity().ended_passes; }

  int64_t seen_ = 0;
};

}  // namespace syncer

#endif  // TESTING_OBSERVED_LOOP_H_
