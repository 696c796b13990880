#ifndef TESTING_FULL_DISK_H_
#define TESTING_FULL_DISK_H_

#include <sys/resource.h>

#include <csignal>

namespace syncer {

// While it exists no file of this process grows, as on a full disk, beyond a
// number of bytes.
class FullDisk {
 public:
  explicit FullDisk(rlim_t largest_file = 0)
      : handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &limit_);
    const rlimit limit = {largest_file, limit_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &limit_);
    signal(SIGXFSZ, handler_);
  }

  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  const sighandler_t handler_;
  rlimit limit_;
};

}  // namespace syncer

#endif  // TESTING_FULL_DISK_H_
