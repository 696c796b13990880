#include "platform/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "testing/no_threads.h"

namespace platform {
namespace {

TEST(ThreadPool, WorkThatWaitsHoldsUpNoOther) {
  std::latch all_run(20);
  std::atomic<int> done = 0;
  {
    ThreadPool pool(20);
    for (int i = 0; i < 20; ++i) {
      pool.Run([&] {
        all_run.arrive_and_wait();
        ++done;
      });
    }
    // Beyond the limit it waits for its turn, and is done before the end.
    for (int i = 0; i < 20; ++i) pool.Run([&] { ++done; });
  }
  EXPECT_EQ(done, 40);
}

TEST(ThreadPool, WorksWithoutThreads) {
  const syncer::NoThreads no_threads;
  ThreadPool pool(4);
  std::thread::id worker;
  pool.Run([&] { worker = std::this_thread::get_id(); });
  EXPECT_EQ(worker, std::this_thread::get_id());
}

}  // namespace
}  // namespace platform
