/*
 * Reads the system's two clocks in microseconds, or a test's settable pair while one exists. Both
 * readings check `settable_clock` first, so deadlines and elapsed times follow the test's clock as
 * well.
 */
#include "syncer/core/base/clock.h"

#include <cassert>
#include <chrono>

namespace syncer {
namespace {

std::atomic<SettableClock*> settable_clock{nullptr};

template <typename Clock>
int64_t UsecOn() {
  // Rounds down before the epoch too: -1.5 microseconds becomes -2, where a duration cast would
  // give -1.
  return std::chrono::floor<std::chrono::microseconds>(
             Clock::now().time_since_epoch())
      .count();
}

}  // namespace

int64_t timestamp() {
  if (const SettableClock* clock = settable_clock) return clock->wall_usec_;
  return UsecOn<std::chrono::system_clock>();
}

int64_t steady_timestamp() {
  if (const SettableClock* clock = settable_clock) return clock->steady_usec_;
  return UsecOn<std::chrono::steady_clock>();
}

int64_t DeadlineIn(double seconds) {
  return steady_timestamp() + static_cast<int64_t>(seconds * 1e6);
}

double MillisecondsSince(int64_t steady_usec) {
  return (steady_timestamp() - steady_usec) / 1000.0;
}

SettableClock::SettableClock(int64_t wall_usec) : wall_usec_(wall_usec) {
  assert(!IsSet());
  settable_clock = this;
}

SettableClock::~SettableClock() { settable_clock = nullptr; }

void SettableClock::Advance(double seconds) {
  // Parts of a microsecond are dropped; 0.25 seconds adds 250000 to both clocks.
  const int64_t usec = static_cast<int64_t>(seconds * 1e6);
  wall_usec_ += usec;
  steady_usec_ += usec;
}

bool SettableClock::IsSet() { return settable_clock != nullptr; }

// Does nothing while the real clocks are in use.
void SettableClock::NoteAwaited(int64_t deadline_usec) {
  if (SettableClock* clock = settable_clock)
    clock->awaited_usec_ = deadline_usec;
}

}  // namespace syncer
