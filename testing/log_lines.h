#ifndef TESTING_LOG_LINES_H_
#define TESTING_LOG_LINES_H_

#include <memory>
#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/base/log.h"

namespace syncer {

// What the engine logs while the object exists. One at a time.
class LogLines {
 public:
  LogLines() { Channel()->Clear(); }

  LogLines(const LogLines&) = delete;
  LogLines& operator=(const LogLines&) = delete;

  // The texts of one level, oldest first.
  std::vector<std::string> Of(LogMessage::Level level) const {
    return Channel()->Texts(level);
  }
  std::vector<std::string> errors() const { return Of(LogMessage::ERROR); }
  std::vector<std::string> warnings() const { return Of(LogMessage::WARN); }

 private:
  class Collector : public Log::Channel {
   public:
    void AddMessage(const LogMessage& message) override {
      Lock lock(&mutex_);
      messages_.push_back(message);
    }

    void Clear() {
      Lock lock(&mutex_);
      messages_.clear();
    }

    std::vector<std::string> Texts(LogMessage::Level level) {
      Lock lock(&mutex_);
      std::vector<std::string> texts;
      for (const LogMessage& message : messages_) {
        if (message.level() == level) texts.push_back(message.message());
      }
      return texts;
    }

   private:
    Mutex mutex_;
    std::vector<LogMessage> messages_;
  };

  // A channel stays in the log for the life of the process.
  static Collector* Channel() {
    static const std::shared_ptr<Collector> channel = [] {
      auto collector = std::make_shared<Collector>();
      Log::instance()->AddChannel(collector);
      // Where the log finds a channel, it adds none for standard error.
      Log::instance()->AddChannel(std::make_shared<StderrLogChannel>());
      return collector;
    }();
    return channel.get();
  }
};

}  // namespace syncer

#endif  // TESTING_LOG_LINES_H_
