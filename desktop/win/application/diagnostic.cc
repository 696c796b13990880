// The support staff's tools know the report by its texts, which are those of
// the Windows client. It covers these files of the user's data folder:
//
//   SquirrelTemp/SquirrelSetup.log
//   Wexa/SquirrelSetup.log
//   Wexa/app-1.2.3/cef.log           for each installed version
//   Wexa/app-1.2.3/wexa.log
//
// and the log of this process, which need not have been installed there.

#include "desktop/win/application/diagnostic.h"

#include <dirent.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

namespace diagnostic {
namespace {

constexpr size_t kMaxPathSize = 259;

// What a visitor learns of an entry. For a link, type and size are those of its target, if it has
// one.
struct Entry {
  std::string name;
  bool is_folder;
  int64_t size;
};

// Flushed line by line, so that the report so far is in the file should the process end midway.
void WriteLine(std::FILE* file, const std::string& line) {
  std::fwrite(line.data(), 1, line.size(), file);
  std::fputc('\n', file);
  std::fflush(file);
}

// The label is a fixed text of the report. The number is an errno, and ENOENT for example gives
// "No such file or directory".
void WriteWin32Error(std::FILE* file, int error) {
  WriteLine(file, "Win32 Error: " + std::generic_category().message(error));
}

// Nothing when the path would be too long.
std::optional<std::string> MakePath(const std::string& folder,
                                    const std::string& name) {
  // The slash counts as well: a folder of 251 bytes and a name of 7 make 259, which still passes.
  // One byte more doesn't.
  std::string path = folder + "/" + name;
  if (path.size() > kMaxPathSize) return std::nullopt;
  return path;
}

// A relative XDG_DATA_HOME is ignored, as the XDG base directory specification demands, and HOME
// decides instead.
std::optional<std::string> GetLocalDataFolder() {
  const char* folder = std::getenv("XDG_DATA_HOME");
  if (folder != nullptr && *folder == '/') return folder;
  const char* home = std::getenv("HOME");
  if (home == nullptr || *home == '\0') return std::nullopt;
  return std::string(home) + "/.local/share";
}

// Copies the bytes as they are, so the END line directly follows a log that lacks a final line
// feed. On failure the reason takes the place of the END line, and the caller can go on with the
// next file.
bool DumpFile(std::FILE* file, const std::string& path) {
  WriteLine(file, "====== BEGIN Dump " + path + " BEGIN ======");
  const auto fail = [&](const char* what) {
    // Kept first, as writing the line may change errno.
    const int error = errno;
    WriteLine(file, std::string("Could not ") + what + " " + path + ".");
    WriteWin32Error(file, error);
    return false;
  };
  // Gives a missing file another text than one that is there but can't be opened.
  if (access(path.c_str(), F_OK) != 0) return fail("find");
  const int log = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (log < 0) return fail("open");
  char chunk[1024];
  ssize_t size;
  // The chunk bounds the memory, whatever the size of the log: 2500 bytes go as 1024, 1024 and
  // 452.
  while ((size = read(log, chunk, sizeof(chunk))) > 0) {
    std::fwrite(chunk, 1, size, file);
    std::fflush(file);
  }
  // close may change errno, from which fail has yet to learn why read stopped.
  const int error = errno;
  close(log);
  errno = error;
  if (size < 0) return fail("read");
  WriteLine(file, "====== END " + path + " END ======");
  return true;
}

// Visits the entries that match the pattern, in the order of the file system.
bool VisitEntries(std::FILE* file, const std::string& folder,
                  const char* pattern,
                  const std::function<void(const Entry&)>& visit) {
  struct stat status;
  if (stat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) {
    WriteLine(file, "File is not a directory: " + folder);
    return false;
  }
  // The joined path is needed just for its length and for the message about no match. The search
  // itself opens the bare folder.
  const auto search = MakePath(folder, pattern);
  if (!search) {
    WriteLine(file, "File name too long: " + folder);
    return false;
  }
  bool found = false;
  int error = 0;
  if (DIR* entries = opendir(folder.c_str())) {
    const dirent* entry;
    // readdir returns null at the end as well as on an error. Only errno tells them apart, so it
    // is cleared before each call.
    while (errno = 0, (entry = readdir(entries)) != nullptr) {
      if (fnmatch(pattern, entry->d_name, 0) != 0) continue;
      found = true;
      // A link that leads nowhere counts as itself.
      if (fstatat(dirfd(entries), entry->d_name, &status, 0) != 0 &&
          fstatat(dirfd(entries), entry->d_name, &status,
                  AT_SYMLINK_NOFOLLOW) != 0) {
        continue;  // deleted meanwhile
      }
      visit({entry->d_name, S_ISDIR(status.st_mode), status.st_size});
    }
    // Taken before closedir can change it. It is 0 after an ordinary end.
    error = errno;
    closedir(entries);
  }
  // Checked before the error, so a folder that can't be opened, or that fails before the first
  // match, is reported as one without a match.
  if (!found) {
    WriteLine(file, "Could not find first file: " + *search);
    return false;
  }
  if (error != 0) {
    WriteLine(file, "Unknown error listing directory: " + folder);
    WriteWin32Error(file, error);
    return false;
  }
  return true;
}

bool ListDirectory(std::FILE* file, const std::string& folder) {
  WriteLine(file, "====== BEGIN Dir " + folder + " BEGIN ======");
  const auto list = [file](const Entry& entry) {
    WriteLine(file,
              "  " + entry.name + "   " +
                  (entry.is_folder ? "<DIR>"
                                   : std::to_string(entry.size) + " bytes"));
  };
  // Without flags, fnmatch lets "*" match a leading dot too. The listing therefore has "." and
  // "..", and an empty folder still counts as found.
  if (!VisitEntries(file, folder, "*", list)) return false;
  WriteLine(file, "====== END Dir " + folder + " END ======");
  return true;
}

// A log that is missing is named by DumpFile and doesn't keep the next one from being copied.
void DumpLogs(std::FILE* file, const std::string& folder) {
  for (const char* name : {"cef.log", "wexa.log"}) {
    if (const auto path = MakePath(folder, name)) {
      DumpFile(file, *path);
    } else {
      WriteLine(file,
                std::string("Could not determine the ") + name + " path.");
    }
  }
}

// The outcome of the visit is dropped: when no version is found, the report says so and the
// installation still counts as dumped.
void DumpVersionLogs(std::FILE* file, const std::string& product_folder,
                     std::vector<std::string>* version_folders) {
  VisitEntries(file, product_folder, "app-*", [&](const Entry& entry) {
    // A plain file such as "app-notes" matches the pattern as well, but holds no logs.
    if (!entry.is_folder) return;
    if (const auto folder = MakePath(product_folder, entry.name)) {
      DumpLogs(file, *folder);
      // Noted even if the logs were missing, for GenerateDiagnostic to compare with the log of
      // this process.
      version_folders->push_back(*folder);
    } else {
      WriteLine(file, "Skipping " + entry.name + ", could not generate path.");
    }
  });
}

// Adds the folders of the versions that it found.
bool DumpInstallation(std::FILE* file,
                      std::vector<std::string>* version_folders) {
  // A path that can't be made ends this part at once with false. Files or folders that don't exist
  // are named in the report and leave the result true.
  const auto data_folder = GetLocalDataFolder();
  if (!data_folder) {
    WriteLine(file, "Could not determine CSIDL_LOCAL_APPDATA.");
    return false;
  }
  const auto fail = [file](const char* name) {
    WriteLine(file, std::string("Could not determine the ") + name + " path.");
    return false;
  };
  const auto temp_log =
      MakePath(*data_folder, "SquirrelTemp/SquirrelSetup.log");
  if (!temp_log) return fail("Squirrel");
  DumpFile(file, *temp_log);
  const auto product_folder = MakePath(*data_folder, "Wexa");
  if (!product_folder) return fail("Wexa");
  ListDirectory(file, *product_folder);
  const auto setup_log = MakePath(*product_folder, "SquirrelSetup.log");
  if (!setup_log) return fail("Squirrel");
  DumpFile(file, *setup_log);
  DumpVersionLogs(file, *product_folder, version_folders);
  return true;
}

}  // namespace

bool GenerateDiagnostic(std::FILE* file, const std::string& own_log) {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  // asctime_r wants room for at least 26 characters, including the line feed and the terminator.
  char text[26];
  std::string time = asctime_r(localtime_r(&now, &local), text);
  time.pop_back();  // the line feed
  WriteLine(file, "\n\n\n\n" + std::string(56, '='));
  WriteLine(file, "Beginning diagnostics at " + time);

  std::vector<std::string> version_folders;
  const bool complete = DumpInstallation(file, &version_folders);
  // Compares the files and not the spelling: Wexa/./app-1.0/wexa.log is the same as
  // Wexa/app-1.0/wexa.log. An error, as for a missing file, counts as different.
  const auto has_own_log = [&](const std::string& folder) {
    std::error_code error;
    return std::filesystem::equivalent(folder + "/wexa.log", own_log, error);
  };
  // Runs even after DumpInstallation has stopped early, when the list is empty. Whether this copy
  // succeeds doesn't change the result.
  if (!own_log.empty() && std::ranges::none_of(version_folders, has_own_log)) {
    DumpFile(file, own_log);
  }
  return complete;
}

}  // namespace diagnostic
