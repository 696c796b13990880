#ifndef SYNCER_APP_LOOPS_LOOP_H_
#define SYNCER_APP_LOOPS_LOOP_H_

#include <cstdint>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

// A background loop: a thread that sleeps until its next pass is due, runs the
// pass, and sleeps again. Starting, stopping, waking and waiting live here
// alone; a subclass supplies the pass, which ends by choosing when the next one
// is due:
//
//   void BacklogLoop::ExecuteUpdate() {
//     ...
//     ScheduleAgain(60);
//   }
//
// With nothing scheduled the thread sleeps until somebody schedules or wakes
// it. Delays are in seconds and never negative.
//
// Any thread may call; Stop from any but the loop's own. A subclass stops the
// loop in its own destructor, before its members go.
class Loop {
 public:
  Loop();
  virtual ~Loop();

  Loop(const Loop&) = delete;
  Loop& operator=(const Loop&) = delete;

  // Does nothing when it runs already. What was scheduled before a stop still
  // is.
  void Start();

  // Returns when the pass in progress has ended.
  void Stop();

  // Has the next pass run now. False when the loop is not waiting.
  bool WakeNow();

  // Has the next pass run within that time, never later than it would anyway.
  // Ignored during a pass.
  void Schedule(double seconds);

  // The same, during a pass too.
  void ScheduleAgain(double seconds);

  // Has the next pass run then, and none before it, whatever is scheduled,
  // until AllowEarlierSchedule. WakeNow still works.
  void ScheduleAgainNotBefore(double seconds);
  void AllowEarlierSchedule();

  // For tests, which must know when a loop has done all that it is going to.
  struct Activity {
    int64_t ended_passes;
    bool busy;  // a pass runs or is due

    bool operator==(const Activity&) const = default;
  };
  Activity activity();

 protected:
  // One pass.
  virtual void ExecuteUpdate() = 0;

  // Comes before the first pass after each start.
  virtual void Reset() {}

  virtual std::string Name() const = 0;

  // Whether somebody waits for the pass to end. Only for use within a pass.
  bool Stopping();

 private:
  void Run();
  void MoveEarlier(double seconds);

  Mutex mutex_;  // guards the rest
  CondVar wake_;
  CondVar ended_;
  int run_ = 0;  // each start begins another run
  bool running_ = false;
  bool stopping_ = false;  // the run is to end
  bool in_pass_ = false;
  int64_t ended_passes_ = 0;
  bool can_schedule_earlier_ = true;
  int64_t due_usec_;  // when the next pass is due, on the steady clock
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_LOOP_H_
