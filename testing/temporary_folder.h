/*
 * Makes a uniquely named directory under the system's temporary path and deletes it, contents
 * included, on destruction.
 */
#ifndef TESTING_TEMPORARY_FOLDER_H_
#define TESTING_TEMPORARY_FOLDER_H_

#include <cstdlib>
#include <filesystem>
#include <string>

#include "syncer/core/base/log.h"

namespace syncer {

// A folder that goes with the object.
class TemporaryFolder {
 public:
  TemporaryFolder()
      : path_((std::filesystem::temp_directory_path() / "wexa_test_XXXXXX")
                  .string()) {
    // mkdtemp overwrites the X's in place, so path_ names the real folder only after this.
    CHECK(mkdtemp(path_.data()) != nullptr);
  }
  ~TemporaryFolder() { std::filesystem::remove_all(path_); }

  // A copy's destructor would delete the folder under the original.
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

}  // namespace syncer

#endif  // TESTING_TEMPORARY_FOLDER_H_
