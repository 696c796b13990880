#ifndef PLATFORM_THREAD_POOL_H_
#define PLATFORM_THREAD_POOL_H_

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {

// Threads for work that may wait for long. Another thread starts whenever all
// are busy, up to a limit, so that work which waits holds up no other.
//
// Any thread may call Run.
class ThreadPool {
 public:
  explicit ThreadPool(size_t max_threads) : max_threads_(max_threads) {}

  ~ThreadPool() { Finish(); }

  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  // On a thread of the pool, or on this one as long as the system gives none.
  void Run(std::function<void()> work);

  // Returns when all work is done, also that which had not begun. Nobody calls
  // Run from now on.
  void Finish();

 private:
  void Work();

  const size_t max_threads_;
  std::mutex mutex_;  // guards the rest
  std::condition_variable changed_;
  std::deque<std::function<void()>> queue_;
  std::vector<std::thread> threads_;
  size_t idle_ = 0;
  bool ending_ = false;
};

}  // namespace platform

#endif  // PLATFORM_THREAD_POOL_H_
