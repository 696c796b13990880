#include "desktop/win/application/log_channels.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"

namespace syncer {
namespace {

constexpr mode_t kOwnerOnly = S_IRUSR | S_IWUSR;

struct Level {
  const char* name;
  const char* colour;
};

Level GetLevel(const LogMessage& message) {
  switch (message.level()) {
    case LogMessage::DATA:
      return {"DATA", "\033[37m"};
    case LogMessage::INFO:
      return {"INFO", "\033[92m"};
    case LogMessage::WARN:
      return {"WARN", "\033[93m"};
    case LogMessage::ERROR:
      return {"ERROR", "\033[91m"};
    default:
      return {"NOCOMMIT", ""};
  }
}

std::string Line(const LogMessage& message) {
  // The host may name files as another system does.
  const std::string& file = message.file();
  const size_t name = file.find_last_of("/\\:") + 1;  // 0 without any
  return std::string(GetLevel(message).name) + " [" + file.substr(name) + ":" +
         std::to_string(message.line()) + "] " + message.message();
}

// Empty when there is no working directory to go by.
std::string Absolute(const std::string& path) {
  std::error_code error;
  return std::filesystem::absolute(path, error);
}

// In one call, so that lines of several processes don't mix.
bool Write(int file, const std::string& text) {
  return write(file, text.data(), text.size()) ==
         static_cast<ssize_t>(text.size());
}

}  // namespace

void CLRLogChannel::AddMessage(const LogMessage& message) {
  static const bool is_terminal = isatty(STDERR_FILENO);
  const std::string line = Line(message);
  Write(STDERR_FILENO, is_terminal
                           ? GetLevel(message).colour + line + "\033[0m\n"
                           : line + "\n");
}

FileLogChannel::FileLogChannel(const std::string& folder)
    : path_(Absolute(folder + "/wexa.log")),
      file_(open(path_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC,
                 kOwnerOnly)) {
  struct stat status;
  if (file_ < 0) {
    Write(STDERR_FILENO, "ERROR Could not open log file for output.\n");
  } else if (fstat(file_, &status) == 0 && S_ISREG(status.st_mode)) {
    fchmod(file_, kOwnerOnly);  // the name may also lead to a device
  }
}

FileLogChannel::~FileLogChannel() {
  if (file_ >= 0) close(file_);
}

void FileLogChannel::AddMessage(const LogMessage& message) {
  if (file_ < 0) return;
  const std::time_t now = timestamp() / 1000000;
  std::tm local;
  localtime_r(&now, &local);
  char time[32];
  std::strftime(time, sizeof(time), "%Y-%m-%dT%H:%M:%S ", &local);
  if (!Write(file_, time + Line(message) + "\n")) {
    close(file_);
    file_ = -1;
  }
}

}  // namespace syncer
