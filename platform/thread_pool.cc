#include "platform/thread_pool.h"

#include <system_error>
#include <utility>

namespace platform {

void ThreadPool::Finish() {
  {
    std::lock_guard lock(mutex_);
    ending_ = true;
  }
  changed_.notify_all();
  for (std::thread& thread : threads_) thread.join();
  threads_.clear();
}

void ThreadPool::Run(std::function<void()> work) {
  std::unique_lock lock(mutex_);
  // An idle thread may already have been woken for what is in the queue.
  if (queue_.size() >= idle_ && threads_.size() < max_threads_) {
    try {
      threads_.emplace_back(&ThreadPool::Work, this);
    } catch (const std::system_error&) {
      if (threads_.empty()) {
        lock.unlock();
        work();
        return;
      }
    }
  }
  queue_.push_back(std::move(work));
  changed_.notify_one();
}

void ThreadPool::Work() {
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_;
    changed_.wait(lock, [this] { return ending_ || !queue_.empty(); });
    --idle_;
    if (queue_.empty()) return;
    std::function<void()> work = std::move(queue_.front());
    queue_.pop_front();
    lock.unlock();
    work();
    work = nullptr;  // what it holds goes outside the lock
    lock.lock();
  }
}

}  // namespace platform
