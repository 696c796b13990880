#include "syncer/core/base/mutex.h"

#include <gtest/gtest.h>

#include <atomic>
#include <limits>
#include <thread>

#include "syncer/core/base/clock.h"
#include "testing/wait.h"

namespace syncer {
namespace {

TEST(CondVar, WaitForWithoutTimeKeepsTheMutex) {
  Mutex mutex;
  CondVar changed(&mutex);
  std::atomic<bool> knocking = false;
  bool entered = false;
  Lock lock(&mutex);
  std::thread other([&] {
    knocking = true;
    Lock lock(&mutex);
    entered = true;
    changed.Signal();
  });
  while (!knocking) std::this_thread::yield();
  // Often enough for the other thread to slip in, were the mutex ever free.
  for (int i = 0; i < 10000; ++i) {
    changed.WaitFor(0);
    changed.WaitFor(-1);
    changed.WaitFor(std::numeric_limits<double>::quiet_NaN());
  }
  EXPECT_FALSE(entered);
  // Longer than any clock can count, and yet woken at once.
  while (!entered) changed.WaitFor(std::numeric_limits<double>::infinity());
  other.join();
}

TEST(CondVar, DeadlinesFollowTheSettableClock) {
  SettableClock clock(1000);
  EXPECT_EQ(timestamp(), 1000);
  const int64_t deadline = DeadlineIn(3600);
  std::thread waiter([deadline] {
    Mutex mutex;
    CondVar never(&mutex);
    Lock lock(&mutex);
    while (never.WaitUntil(deadline)) continue;
    EXPECT_EQ(MillisecondsSince(deadline), 0);
  });
  EXPECT_TRUE(Eventually([&] { return clock.awaited_usec() == deadline; }));
  clock.SetWall(-5);
  EXPECT_EQ(timestamp(), -5);
  clock.Advance(3600);
  waiter.join();
  EXPECT_EQ(timestamp(), 3600 * int64_t{1000000} - 5);
}

}  // namespace
}  // namespace syncer
