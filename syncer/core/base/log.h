// The process's log, and the two macros that write to it.
//
//   LOG(WARN) << "Dropped " << count << " metrics";
//   CHECK(type < 62);
//
// CHECK ends the process when its condition does not hold. It is for what must
// never be, not for what a server, an editor or a disk may send. The log shows
// the condition's text, by which failures are told apart: some conditions are
// written for it (`database_`, `once`, `== NULL`) and stay as they are.

#ifndef SYNCER_CORE_BASE_LOG_H_
#define SYNCER_CORE_BASE_LOG_H_

#include <deque>
#include <memory>
#include <sstream>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf

namespace syncer {

class LogMessage;

// Keeps the newest messages and hands each one to every channel. Any thread may
// call it.
class Log {
 public:
  // Receives every message, one at a time and in order. It is called under the
  // log's lock: it must neither log nor wait for a thread that may be logging.
  class Channel {
   public:
    virtual ~Channel() = default;
    virtual void AddMessage(const LogMessage& message) = 0;
  };

  // Made by the first call, never destroyed: any code may log at any time.
  static Log* instance();

  Log(const Log&) = delete;
  Log& operator=(const Log&) = delete;

  // A channel stays for the life of the process. If the first message finds
  // none, the log adds one that writes to standard error, and it stays too.
  void AddChannel(std::shared_ptr<Channel> channel);

  void AddMessage(const LogMessage& message);

  // Appends the newest messages to `out`, newest first, until it holds `count`
  // entries, those that it held before included. A count of 0 means all.
  void CopyRecentMessages(google::protobuf::RepeatedPtrField<LogMessage>* out,
                          int count);

 private:
  Log();
  ~Log();

  Mutex mutex_;
  std::vector<std::shared_ptr<Channel>> channels_;
  std::deque<std::unique_ptr<const LogMessage>> messages_;  // newest first
};

// Writes "[file:line] text" to standard error.
class StderrLogChannel : public Log::Channel {
 public:
  void AddMessage(const LogMessage& message) override;
};

namespace internal {

enum LogLevel { DATA = 0, INFO = 1, WARN = 2, ERROR = 3 };

// A log statement that is being built.
class LogStream {
 public:
  LogStream(int level, const char* file, int line, const char* function)
      : level_(level), file_(file), line_(line), function_(function) {}

  template <typename T>
  LogStream& operator<<(const T& value) {
    text_ << value;
    return *this;
  }

 private:
  friend class LogStreamLine;

  const int level_;
  const char* const file_;
  const int line_;
  const char* const function_;
  std::ostringstream text_;
};

// Takes a finished statement and adds it to the log. As an assignment binds
// less tightly than <<, it sees the statement with all its text.
class LogStreamLine {
 public:
  void operator=(const LogStream& stream);
};

[[noreturn]] void CheckFailed(const char* text, const char* file, int line,
                              const char* function);

}  // namespace internal
}  // namespace syncer

#define LOG(level)                                                     \
  ::syncer::internal::LogStreamLine() = ::syncer::internal::LogStream( \
      ::syncer::internal::level, __FILE__, __LINE__, __PRETTY_FUNCTION__)

#define CHECK(condition)                                                      \
  ((condition) ? static_cast<void>(0)                                         \
               : ::syncer::internal::CheckFailed("CHECK failed: " #condition, \
                                                 __FILE__, __LINE__,          \
                                                 __PRETTY_FUNCTION__))

#endif  // SYNCER_CORE_BASE_LOG_H_
