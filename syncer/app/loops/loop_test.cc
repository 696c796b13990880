#include "syncer/app/loops/loop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "syncer/core/base/clock.h"
#include "testing/no_threads.h"
#include "testing/observed_loop.h"
#include "testing/wait.h"

namespace syncer {
namespace {

// Writes down "R" for each Reset, and for each pass the second at which it
// began and a point when it ends.
class RecordingLoop : public Loop {
 public:
  ~RecordingLoop() override { Stop(); }

  using Loop::Stopping;

  // Waits until so much has been written down, and answers all of it.
  std::string Events(size_t count) {
    Lock lock(&mutex_);
    WaitUntil(&changed_, [&] { return events_.size() >= count; });
    return events_;
  }

  std::function<void()> during_pass = [] {};

 protected:
  void ExecuteUpdate() override {
    EXPECT_FALSE(in_pass_.exchange(true));
    Add(std::to_string(steady_timestamp() / 1000000));
    during_pass();
    in_pass_ = false;
    Add(".");
  }
  void Reset() override { Add("R"); }
  std::string Name() const override { return "RecordingLoop"; }

 private:
  void Add(const std::string& event) {
    Lock lock(&mutex_);
    events_ += event;
    changed_.Broadcast();
  }

  Mutex mutex_;
  CondVar changed_{&mutex_};
  std::string events_;
  std::atomic<bool> in_pass_ = false;
};

class LoopTest : public testing::Test {
 protected:
  SettableClock clock_{0};
  RecordingLoop loop_;
};

TEST_F(LoopTest, SchedulingOnlyMovesAPassEarlier) {
  loop_.Schedule(0);  // not running yet
  EXPECT_FALSE(loop_.WakeNow());
  loop_.Start();
  loop_.Start();
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  loop_.Schedule(4);
  loop_.Schedule(2);
  loop_.Schedule(9);
  clock_.SetWall(-3600 * int64_t{1000000});  // changes no schedule
  clock_.Advance(1);
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  clock_.Advance(1);
  EXPECT_EQ(loop_.Events(3), "R2.");
}

TEST_F(LoopTest, OnlyAWakeBreaksABackOff) {
  loop_.Start();
  loop_.ScheduleAgainNotBefore(5);
  loop_.Schedule(0);
  loop_.ScheduleAgain(0);
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  loop_.Stop();
  loop_.Start();  // has the old schedule still
  loop_.Schedule(0);
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  clock_.Advance(5);
  EXPECT_EQ(loop_.Events(3), "R5.");
  loop_.ScheduleAgainNotBefore(5);
  while (!loop_.WakeNow()) std::this_thread::yield();
  EXPECT_EQ(loop_.Events(5), "R5.5.");
  loop_.AllowEarlierSchedule();
  loop_.ScheduleAgain(1);
  clock_.Advance(1);
  EXPECT_EQ(loop_.Events(7), "R5.5.6.");
}

TEST_F(LoopTest, APassChoosesTheNext) {
  loop_.during_pass = [this] {
    loop_.Schedule(0);
    EXPECT_FALSE(loop_.WakeNow());
    loop_.ScheduleAgain(3);
  };
  loop_.Start();
  loop_.WakeNow();
  EXPECT_EQ(loop_.Events(3), "R0.");
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  clock_.Advance(3);
  EXPECT_EQ(loop_.Events(5), "R0.3.");
}

TEST_F(LoopTest, AStopWaitsForThePassAndKeepsTheSchedule) {
  std::atomic<bool> scheduled = false;
  loop_.during_pass = [&] {
    loop_.ScheduleAgain(3);
    scheduled = true;
    while (!loop_.Stopping()) std::this_thread::yield();
    loop_.ScheduleAgain(0);  // too late
  };
  loop_.Start();
  loop_.WakeNow();
  while (!scheduled) std::this_thread::yield();
  loop_.Stop();
  EXPECT_EQ(loop_.Events(0), "R0.");
  loop_.during_pass = [] {};
  loop_.Start();
  EXPECT_TRUE(WaitUntilIdle({&loop_}));
  clock_.Advance(3);
  EXPECT_EQ(loop_.Events(6), "R0.R3.");
}

TEST_F(LoopTest, StartsAndStopsFromManyThreads) {
  loop_.during_pass = [this] { loop_.ScheduleAgain(0); };
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([this, i] {
      for (int round = 0; round < 300; ++round) {
        if (i % 2 == 0) {
          loop_.Start();
          loop_.WakeNow();
        } else {
          loop_.Stop();
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  loop_.Stop();
  EXPECT_FALSE(loop_.activity().busy);
  const std::string events = loop_.Events(0);
  loop_.Start();
  loop_.WakeNow();
  EXPECT_EQ(loop_.Events(events.size() + 3).substr(events.size(), 3), "R0.");
}

TEST_F(LoopTest, StartsLaterWhenThereIsNoThread) {
  {
    NoThreads no_threads;
    loop_.Start();
    EXPECT_FALSE(loop_.WakeNow());
    loop_.Stop();
  }
  loop_.Start();
  EXPECT_TRUE(loop_.WakeNow());
  EXPECT_EQ(loop_.Events(3), "R0.");
}

}  // namespace
}  // namespace syncer
