#include "platform/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace platform {
namespace {

// Has the disk hold all that was written to a file.
bool Sync(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  const bool synced = fsync(file) == 0;
  close(file);
  return synced;
}

}  // namespace

std::error_code MakePrivateFolder(const std::string& path) {
  if (mkdir(path.c_str(), S_IRWXU) == 0) return {};
  if (errno != EEXIST) return {errno, std::generic_category()};
  chmod(path.c_str(), S_IRWXU);
  return {};
}

bool MoveWithoutReplacing(const std::string& from, const std::string& to) {
  if (!Sync(from)) return false;
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(),
                RENAME_NOREPLACE) == 0) {
    return true;
  }
  // Some file systems don't know the flag.
  if (errno != EINVAL && errno != ENOSYS) return false;
  return link(from.c_str(), to.c_str()) == 0 && unlink(from.c_str()) == 0;
}

FolderLock::FolderLock(const std::string& path)
    : folder_(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  if (folder_ < 0 || flock(folder_, LOCK_EX | LOCK_NB) != 0) {
    error_.assign(errno, std::generic_category());
  }
}

FolderLock::~FolderLock() {
  // Closing is not enough while a child process has a copy of the descriptor.
  if (!error_) flock(folder_, LOCK_UN);
  if (folder_ >= 0) close(folder_);
}

}  // namespace platform
