// The engine's two clocks.
//
// What is stored or sent carries wall-clock time, which follows every change
// of the system's clock. Schedules, deadlines and waits go by the steady
// clock, which only ever moves forward.

#ifndef SYNCER_CORE_BASE_CLOCK_H_
#define SYNCER_CORE_BASE_CLOCK_H_

#include <atomic>
#include <cstdint>

namespace syncer {

// Wall-clock time in microseconds since 1970 (UTC).
int64_t timestamp();

// Microseconds on the steady clock, since a moment that only this process
// knows. Good for differences, never for storing.
int64_t steady_timestamp();

// What the steady clock will show after so many seconds.
int64_t DeadlineIn(double seconds);

// The time since the steady clock showed `steady_usec`.
double MillisecondsSince(int64_t steady_usec);

// Both clocks as a test sets them, from its construction to its destruction.
// While one exists, a CondVar's timed waits end after a millisecond at most, so
// that a waiting loop looks at its deadline again. Make it before the threads
// that it is meant for, and only one at a time.
class SettableClock {
 public:
  explicit SettableClock(int64_t wall_usec);
  ~SettableClock();

  SettableClock(const SettableClock&) = delete;
  SettableClock& operator=(const SettableClock&) = delete;

  // Moves both clocks forward.
  void Advance(double seconds);

  // Moves the wall clock alone, as a user does who corrects it.
  void SetWall(int64_t wall_usec) { wall_usec_ = wall_usec; }

  // The deadline that a thread last began to wait for. It tells a test that the
  // thread has chosen to wait, and for how long.
  int64_t awaited_usec() const { return awaited_usec_; }

  // For CondVar.
  static bool IsSet();
  static void NoteAwaited(int64_t deadline_usec);

 private:
  friend int64_t timestamp();
  friend int64_t steady_timestamp();

  std::atomic<int64_t> wall_usec_;
  std::atomic<int64_t> steady_usec_{0};
  std::atomic<int64_t> awaited_usec_{0};
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_CLOCK_H_
