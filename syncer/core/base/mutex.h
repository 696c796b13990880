// The locks of the engine. Each object that threads share owns its Mutex and,
// where it waits, its CondVars.

#ifndef SYNCER_CORE_BASE_MUTEX_H_
#define SYNCER_CORE_BASE_MUTEX_H_

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace syncer {

// A lock that the thread holding it may take again. It is free once every take
// has been released.
class Mutex {
 public:
  Mutex() = default;
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void Lock() {
    if (mutex_.try_lock()) return;
    const std::lock_guard<std::mutex> next(next_);
    mutex_.lock();
  }
  void Unlock() { mutex_.unlock(); }

  // Lets a waiting thread have the lock first. For whoever takes it again and
  // again, which would else be back before that one has woken. The caller must
  // not hold it.
  void GiveWay() { const std::lock_guard<std::mutex> next(next_); }

 private:
  friend class CondVar;

  std::recursive_mutex mutex_;
  std::mutex next_;  // held by the first of those who wait
};

// Holds a Mutex for as long as it exists.
class Lock {
 public:
  explicit Lock(Mutex* mutex) : mutex_(mutex) { mutex_->Lock(); }
  ~Lock() { mutex_->Unlock(); }

  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

 private:
  Mutex* const mutex_;
};

// Lets threads that hold a Mutex sleep until another thread has changed what
// the Mutex guards.
//
// A wait can end without cause: callers wait in a loop that tests their
// condition. It releases one take of the mutex, so a thread that has taken it
// twice would sleep without ever letting another one in.
class CondVar {
 public:
  // The mutex must outlive the object.
  explicit CondVar(Mutex* mutex) : mutex_(mutex) {}

  CondVar(const CondVar&) = delete;
  CondVar& operator=(const CondVar&) = delete;

  void Wait();

  // Waits for `seconds` at most, cut to whole milliseconds. With 0 or less it
  // returns at once and keeps the mutex.
  void WaitFor(double seconds);

  // Waits until the steady clock shows `deadline_usec` at most. If it does
  // already, it answers false at once and keeps the mutex.
  //
  //   const int64_t deadline_usec = DeadlineIn(60);
  //   while (!done_ && changed_.WaitUntil(deadline_usec)) continue;
  bool WaitUntil(int64_t deadline_usec);

  void Signal() { condition_.notify_one(); }
  void Broadcast() { condition_.notify_all(); }

 private:
  std::condition_variable_any condition_;
  Mutex* const mutex_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_MUTEX_H_
