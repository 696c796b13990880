/*
 * Gathers the process's messages, keeps the newest and passes them on to the channels. A LOG
 * statement ends in LogStreamLine's assignment, which turns the stream into a LogMessage and gives
 * it to Log::AddMessage; there one lock covers both storing and handing out, so channels see
 * messages in the order in which they are kept. A failed CHECK and the protobuf library's own
 * messages take the same path.
 */
#include "syncer/core/base/log.h"

#include <google/protobuf/stubs/logging.h>

#include <cstdlib>
#include <iostream>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"

namespace syncer {
namespace {

constexpr size_t kKeptMessages = 200;

// LogStreamLine casts its level straight to LogMessage::Level, so the two enums must keep equal
// numbers.
static_assert(LogMessage::DATA == int{internal::DATA});
static_assert(LogMessage::INFO == int{internal::INFO});
static_assert(LogMessage::WARN == int{internal::WARN});
static_assert(LogMessage::ERROR == int{internal::ERROR});

// What the protobuf library has to say goes where everything else goes.
void AddProtobufMessage(google::protobuf::LogLevel level, const char* file,
                        int line, const std::string& text) {
  const int own_level =
      level == google::protobuf::LOGLEVEL_INFO      ? internal::INFO
      : level == google::protobuf::LOGLEVEL_WARNING ? internal::WARN
                                                    : internal::ERROR;
  internal::LogStreamLine() =
      internal::LogStream(own_level, file, line, "protobuf") << text;
}

// The library takes a handler only before threads run.
[[maybe_unused]] const auto former_handler =
    google::protobuf::SetLogHandler(&AddProtobufMessage);

}  // namespace

Log* Log::instance() {
  static Log* const log = new Log;
  return log;
}

Log::Log() = default;
Log::~Log() = default;

void Log::AddChannel(std::shared_ptr<Channel> channel) {
  Lock lock(&mutex_);
  channels_.push_back(std::move(channel));
}

void Log::AddMessage(const LogMessage& message) {
  Lock lock(&mutex_);
  // Tested under the same lock that hands the message out, so the first message already reaches
  // the new channel.
  if (channels_.empty()) {
    channels_.push_back(std::make_shared<StderrLogChannel>());
  }
  messages_.push_front(std::make_unique<const LogMessage>(message));
  if (messages_.size() > kKeptMessages) messages_.pop_back();
  for (const auto& channel : channels_) channel->AddMessage(message);
}

void Log::CopyRecentMessages(
    google::protobuf::RepeatedPtrField<LogMessage>* out, int count) {
  Lock lock(&mutex_);
  // A negative count stops the loop at once, since no size is below it.
  const int limit = count == 0 ? static_cast<int>(messages_.size()) : count;
  for (const auto& message : messages_) {
    if (out->size() >= limit) break;
    *out->Add() = *message;
  }
}

void StderrLogChannel::AddMessage(const LogMessage& message) {
  // One write, so that lines of several processes do not mix.
  std::ostringstream line;
  line << "[" << message.file() << ":" << message.line() << "] "
       << message.message() << "\n";
  std::cerr.clear();  // after a full disk
  std::cerr << line.str() << std::flush;
}

namespace internal {

void LogStreamLine::operator=(const LogStream& stream) {
  LogMessage message;
  message.set_level(static_cast<LogMessage::Level>(stream.level_));
  message.set_file(stream.file_);
  message.set_line(stream.line_);
  message.set_function(stream.function_);
  message.set_message(stream.text_.str());
  // Taken before the log's lock, so messages of two threads can be stored in another order than
  // their times.
  message.set_time(timestamp());
  Log::instance()->AddMessage(message);
}

void CheckFailed(const char* text, const char* file, int line,
                 const char* function) {
  // Logged first: AddMessage returns after the channels have run, and abort runs no destructors
  // that could still deliver the text.
  LogStreamLine() = LogStream(ERROR, file, line, function) << text;
  std::abort();
}

}  // namespace internal
}  // namespace syncer
