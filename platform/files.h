// What the engine needs of files beyond the standard library.

#ifndef PLATFORM_FILES_H_
#define PLATFORM_FILES_H_

#include <string>
#include <system_error>

namespace platform {

// Makes a folder that other users of the computer cannot open, or keeps them
// out of one that is there, as far as the file system can. Only the last folder
// of the path is made.
std::error_code MakePrivateFolder(const std::string& path);

// Renames a file within its file system. Fails if `to` exists. After a power
// failure `to` is there with all of its content or not at all.
bool MoveWithoutReplacing(const std::string& from, const std::string& to);

// Keeps all others from locking a folder, in this process too and by whatever
// path, until the object or its process ends. It does not wait.
class FolderLock {
 public:
  explicit FolderLock(const std::string& path);
  ~FolderLock();

  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

  // Why the lock is not held, if it is not.
  std::error_code error() const { return error_; }

 private:
  const int folder_;
  std::error_code error_;
};

}  // namespace platform

#endif  // PLATFORM_FILES_H_
