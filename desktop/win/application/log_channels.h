// Where the log goes in a desktop host.

#ifndef DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_
#define DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_

#include <string>

#include "syncer/core/base/log.h"

namespace syncer {

// Standard error, as standard output belongs to the host. Coloured by level on
// a terminal:
//
//   ERROR [storage.cc:42] text
class CLRLogChannel : public Log::Channel {
 public:
  void AddMessage(const LogMessage& message) override;
};

// The same lines, with the local time before them, at the end of the file
// "wexa.log", which no other user can read. Several processes may write to it.
// After a failed write the channel keeps silent.
class FileLogChannel : public Log::Channel {
 public:
  explicit FileLogChannel(const std::string& folder);
  ~FileLogChannel() override;

  void AddMessage(const LogMessage& message) override;

  // Absolute, as the working directory may change.
  const std::string& path() const { return path_; }

 private:
  const std::string path_;
  int file_;  // -1: none
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_
