#ifndef TESTING_OBSERVED_LOOP_H_
#define TESTING_OBSERVED_LOOP_H_

#include "syncer/core/clock.h"
#include "syncer/core/mutex.h"
#include "testing/wait.h"

namespace syncer {

// Lets other threads do what they should not: a waiting one looks at a settable
// clock several times meanwhile.
inline void Settle() {
  Mutex mutex;
  CondVar never(&mutex);
  Lock lock(&mutex);
  for (int i = 0; i < 5; ++i) never.WaitFor(1);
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
  ~ObservedLoop() override { this->Stop(); }

  // Moves the clock by whole seconds and waits for the end of the next pass.
  // Answers whether it came then, and none before.
  bool PassesAfter(int seconds, SettableClock* clock) {
    if (seconds > 0) {
      clock->Advance(seconds - 1);
      Settle();
      if (Passes() != seen_) return false;
      clock->Advance(1);
    }
    ++seen_;
    Lock lock(&mutex_);
    return WaitUntil(&changed_, [this] { return passes_ >= seen_; });
  }

 protected:
  void ExecuteUpdate() override {
    TheLoop::ExecuteUpdate();
    Lock lock(&mutex_);
    ++passes_;
    changed_.Broadcast();
  }

 private:
  int Passes() {
    Lock lock(&mutex_);
    return passes_;
  }

  Mutex mutex_;
  CondVar changed_{&mutex_};
  int passes_ = 0;  // ended ones
  int seen_ = 0;
};

}  // namespace syncer

#endif  // TESTING_OBSERVED_LOOP_H_
