#include "platform/files.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <optional>

#include "testing/temporary_folder.h"

namespace platform {
namespace {

TEST(FolderLock, EndsWithItsObjectThoughAChildProcessLivesOn) {
  const syncer::TemporaryFolder folder;
  std::optional<FolderLock> lock(std::in_place, folder.path());
  const pid_t child = fork();
  if (child == 0) {
    sleep(10);  // or until it is killed
    _exit(0);
  }
  EXPECT_TRUE(FolderLock(folder.path()).error());
  lock.reset();
  EXPECT_FALSE(FolderLock(folder.path()).error());
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

}  // namespace
}  // namespace platform
