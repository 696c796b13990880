#ifndef TESTING_NO_THREADS_H_
#define TESTING_NO_THREADS_H_

#include <pthread.h>

#include <cstddef>

namespace syncer {

// While it exists the system gives this process no new thread: each would need
// a stack larger than the machine's address space.
class NoThreads {
 public:
  NoThreads() {
    pthread_attr_init(&attributes_);
    pthread_attr_getstacksize(&attributes_, &stack_size_);
    Set(std::size_t{1} << 50);
  }
  ~NoThreads() {
    Set(stack_size_);
    pthread_attr_destroy(&attributes_);
  }

  NoThreads(const NoThreads&) = delete;
  NoThreads& operator=(const NoThreads&) = delete;

 private:
  void Set(std::size_t stack_size) {
    pthread_attr_setstacksize(&attributes_, stack_size);
    pthread_setattr_default_np(&attributes_);
  }

  pthread_attr_t attributes_;
  std::size_t stack_size_ = 0;
};

}  // namespace syncer

#endif  // TESTING_NO_THREADS_H_
