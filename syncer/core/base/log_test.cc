/*
 * Drives the log through its macros and watches it with channels that record what they get. The
 * log is one per process and its channels stay, so each test adds its own, while those of earlier
 * tests go on receiving. What depends on a log without channels runs in separate processes, which
 * report through standard error.
 */
#include "syncer/core/base/log.h"

#include <google/protobuf/stubs/logging.h>
#include <gtest/gtest.h>

#include <csignal>
#include <iostream>
#include <thread>

#include "syncer.pb.h"

namespace syncer {
namespace {

using Messages = google::protobuf::RepeatedPtrField<LogMessage>;

class TestChannel : public Log::Channel {
 public:
  explicit TestChannel(std::string name = "") : name_(std::move(name)) {}

  void AddMessage(const LogMessage& message) override {
    // Needs no lock: the log calls channels one at a time, and the tests read the list after their
    // logging is done.
    messages.push_back(message);
    // Nameless channels stay silent; named ones print, as a death test can see its child's output
    // but not its memory.
    if (name_.empty()) return;
    std::cerr << name_ << ":" << message.level() << ":" << message.message()
              << "\n";
  }

  std::vector<LogMessage> messages;

 private:
  const std::string name_;
};

std::shared_ptr<TestChannel> AddTestChannel(std::string name = "") {
  auto channel = std::make_shared<TestChannel>(std::move(name));
  Log::instance()->AddChannel(channel);
  return channel;
}

std::vector<std::string> RecentTexts(int count) {
  Messages messages;
  Log::instance()->CopyRecentMessages(&messages, count);
  std::vector<std::string> texts;
  for (const auto& message : messages) texts.push_back(message.message());
  return texts;
}

TEST(Log, StatementsReachTheChannels) {
  const auto channel = AddTestChannel();
  LOG(WARN) << "a" << 1 << 'b' << 0.5;
  LOG(DATA);
  CHECK(channel->messages.size() == 2);
  google::protobuf::internal::LogFinisher() =
      google::protobuf::internal::LogMessage(google::protobuf::LOGLEVEL_WARNING,
                                             "library.cc", 7)
      << "from the library";
  ASSERT_EQ(channel->messages.size(), 3u);

  const LogMessage& first = channel->messages[0];
  EXPECT_EQ(first.message(), "a1b0.5");
  EXPECT_EQ(first.level(), LogMessage::WARN);
  EXPECT_EQ(first.file(), __FILE__);
  EXPECT_NE(first.function().find("StatementsReachTheChannels"),
            std::string::npos);
  EXPECT_GT(first.time(), 0);
  EXPECT_TRUE(channel->messages[1].has_message());
  EXPECT_EQ(channel->messages[2].message(), "from the library");
  EXPECT_EQ(channel->messages[2].line(), 7);
}

TEST(Log, KeepsTheNewestMessages) {
  // Without a channel the log would add one for standard error and print the numbers below when
  // this test runs alone.
  AddTestChannel();
  for (int i = 1; i <= 201; ++i) LOG(INFO) << i;
  using Texts = std::vector<std::string>;
  EXPECT_EQ(RecentTexts(3), (Texts{"201", "200", "199"}));
  EXPECT_EQ(RecentTexts(-1), Texts());
  EXPECT_EQ(RecentTexts(0).size(), 200u);
  EXPECT_EQ(RecentTexts(1000).back(), "2");

  Messages messages;
  // Two entries already there count towards the 3, which leaves room for the newest message alone.
  messages.Add();
  messages.Add();
  Log::instance()->CopyRecentMessages(&messages, 3);
  ASSERT_EQ(messages.size(), 3);
  EXPECT_EQ(messages[2].message(), "201");
}

TEST(Log, ThreadsLogAtOnce) {
  const auto channel = AddTestChannel();
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([] {
      for (int i = 0; i < 200; ++i) LOG(INFO) << i;
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(channel->messages.size(), 800u);
}

// These run in a process of their own, in which nothing has been logged yet.
class LogDeathTest : public testing::Test {
 protected:
  // This style starts the test program anew for the child instead of just forking, so channels
  // added by other tests are not in it.
  LogDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(LogDeathTest, FailedCheckReachesEveryChannelAndAborts) {
  const auto fail = [](int x) {
    AddTestChannel("first");
    AddTestChannel("second");
    CHECK(x > 0);
  };
  // The anchors at both ends make the match fail if anything else is written; with channels
  // present, the log adds none for standard error.
  EXPECT_EXIT(fail(0), testing::KilledBySignal(SIGABRT),
              "^first:3:CHECK failed: x > 0\n"
              "second:3:CHECK failed: x > 0\n$");
}

TEST_F(LogDeathTest, WritesToStandardErrorOnlyWithoutAChannel) {
  const auto log_before_channel = [] {
    // Finds no channel, so the log adds one for standard error. "late" comes after it and gets
    // "more" but not "early".
    LOG(INFO) << "early";
    AddTestChannel("late");
    LOG(INFO) << "more";
    std::_Exit(0);
  };
  EXPECT_EXIT(log_before_channel(), testing::ExitedWithCode(0),
              "^\\[.*log_test.cc:[0-9]+\\] early\n"
              "\\[.*log_test.cc:[0-9]+\\] more\nlate:1:more\n$");
}

}  // namespace
}  // namespace syncer
