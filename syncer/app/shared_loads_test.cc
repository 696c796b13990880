/*
 * Checks how SharedLoads starts, shares, fails and forgets loads, with loads whose work is a
 * function given by the test. Nearly all tests use one key, so a second Await joins the load that
 * is still known or, once that is gone, starts a new one. The clock moves only where a test
 * advances it, so other waits end by what the load does. The last test mixes loads, stops and
 * starts on four threads.
 */
#include "syncer/app/shared_loads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <latch>
#include <thread>
#include <utility>
#include <vector>

#include "syncer/core/base/clock.h"
#include "testing/no_threads.h"

namespace syncer {
namespace {

class TestLoad : public SharedLoad {
 public:
  using Function = std::function<int(TestLoad*)>;

  explicit TestLoad(Function run) : run_(std::move(run)) {}

  using SharedLoad::kFailed;
  using SharedLoad::Reach;
  using SharedLoad::Stopping;

  std::atomic<int> timeouts = 0;

 private:
  int Run() override { return run_(this); }
  void RecordTimeout() override { ++timeouts; }

  const Function run_;
};

// Keeps a load running, and so known under its key, until Stop. The destructor of SharedLoads
// calls Stop too, so a test may simply leave such a load behind.
int RunUntilStopped(TestLoad* load) {
  while (!load->Stopping()) std::this_thread::yield();
  return TestLoad::kFailed;
}

class SharedLoadsTest : public testing::Test {
 protected:
  // Awaits a load of the one key that the tests use.
  bool Await(int stage, TestLoad::Function run) {
    // A caller that expects to join may pass null as the function: Await replaces load_ by the
    // known load, and the new one never runs.
    load_ = std::make_shared<TestLoad>(std::move(run));
    return loads_.Await("key", stage, 60, &load_);
  }

  int timeouts() { return static_cast<TestLoad&>(*load_).timeouts; }

  SettableClock clock_{0};
  SharedLoads loads_;
  std::shared_ptr<SharedLoad> load_;
};

TEST_F(SharedLoadsTest, EachCallerWaitsForTheStageThatItNeeds) {
  std::latch second_wanted(1);
  // The load stays at stage 2 until the latch opens. The caller for stage 1 is served at once, and
  // the one for stage 3 gets its answer only after the thread has passed the latch.
  EXPECT_TRUE(Await(2, [&](TestLoad* load) {
    load->Reach(2);
    second_wanted.wait();
    load->Reach(3);
    return RunUntilStopped(load);
  }));
  const auto first = load_;
  EXPECT_TRUE(Await(1, nullptr));
  EXPECT_EQ(load_, first);
  second_wanted.count_down();
  EXPECT_TRUE(Await(3, nullptr));
  EXPECT_EQ(load_, first);
  EXPECT_EQ(timeouts(), 0);
}

TEST_F(SharedLoadsTest, ATimeoutFailsTheLoadForAllWhoJoin) {
  EXPECT_FALSE(Await(2, [&](TestLoad* load) {
    load->Reach(1);  // gets the lock once the caller waits
    // The caller took its deadline, 0 + 60 seconds, before it let go of the lock, so this step
    // reaches it. Had the clock moved earlier, the deadline would be 120 and the wait would go on.
    clock_.Advance(60);
    return RunUntilStopped(load);
  }));
  EXPECT_EQ(timeouts(), 1);
  EXPECT_FALSE(Await(1, nullptr));
  // Stage 1 was reached, so this caller has no timeout of its own; it gets false because the load
  // has failed.
  EXPECT_EQ(timeouts(), 1);
}

TEST_F(SharedLoadsTest, ALoadMayEndBelowTheStage) {
  // A load begins at stage 1, so neither result takes it to stage 2. Each round looks at a new
  // load, hence one timeout each.
  for (const int stage : {TestLoad::kFailed, 1}) {
    EXPECT_FALSE(Await(2, [stage](TestLoad*) { return stage; }));
    EXPECT_EQ(timeouts(), 1);
  }
  // It is forgotten then, and the next caller starts a new one.
  EXPECT_TRUE(Await(2, [](TestLoad*) { return 3; }));
}

TEST_F(SharedLoadsTest, StopEndsLoadsAndWaits) {
  std::latch waiting(1);
  std::thread caller([&] {
    EXPECT_FALSE(Await(2, [&](TestLoad* load) {
      load->Reach(1);
      waiting.count_down();
      return RunUntilStopped(load);
    }));
  });
  waiting.wait();
  loads_.Stop();
  // Await writes load_ on the other thread, so it is read here only after the join.
  caller.join();
  EXPECT_FALSE(Await(1, nullptr));
  EXPECT_EQ(load_, nullptr);
  loads_.Start();
  EXPECT_TRUE(Await(1, RunUntilStopped));
}

TEST_F(SharedLoadsTest, WithoutAThreadTheLoadFails) {
  {
    NoThreads no_threads;
    // Even stage 1, which a new load has from the start, is refused when no thread could be
    // started.
    EXPECT_FALSE(Await(1, nullptr));
  }
  EXPECT_TRUE(Await(1, RunUntilStopped));
}

TEST_F(SharedLoadsTest, ManyThreadsLoadWhileOthersStartAndStop) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([this, t] {
      for (int i = 0; i < 200; ++i) {
        std::shared_ptr<SharedLoad> load =
            std::make_shared<TestLoad>([](TestLoad*) { return 2; });
        const bool reached = loads_.Await(std::to_string(i % 3), 2, 60, &load);
        // These loads end at stage 2 and can't fail, so false can only mean that loads were
        // refused, and then the pointer is null.
        EXPECT_EQ(reached, load != nullptr);
        if (i % 10 == 0) t % 2 ? loads_.Stop() : loads_.Start();
      }
    });
  }
  for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace syncer
