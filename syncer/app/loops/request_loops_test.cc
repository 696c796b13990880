// The loops that send one request a pass.

#include <gtest/gtest.h>

#include <optional>

#include "syncer/app/loops/backlog_loop.h"
#include "syncer/app/loops/metrics_loop.h"
#include "syncer/app/loops/parcels_loop.h"
#include "syncer/app/metrics.h"
#include "testing/full_disk.h"
#include "testing/observed_loop.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

// Shared by tests that run a loop pass by pass against scripted answers. A loop is local to its
// test, so it is gone before the members it borrows.
class RequestLoopsTest : public testing::Test {
 protected:
  using Response = proto::api::SyncerResponse;

  // Answers all calls of an operation with `answer_`; without one they fail.
  template <typename Request>
  void Script(std::function<bool(const Request&, Response*)>* operation) {
    *operation = [this](const Request&, Response* response) {
      // Read at the time of the call, so a test changes the server's behaviour between passes by
      // assigning `answer_`.
      if (answer_) *response = Record<Response>(*answer_);
      return answer_.has_value();
    };
  }

  SettableClock clock_{1000000};
  TestDatabase database_;
  RecordingDelegate host_;
  ScriptedApi api_;
  std::optional<std::string> answer_;
};

TEST_F(RequestLoopsTest, Backlog) {
  Script(&api_.on().Backlog);
  ObservedLoop<BacklogLoop> loop(&api_, database_.get(), &host_);
  loop.Start();
  loop.WakeNow();
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));
  // Each answer with the wait it leads to. Milliseconds are cut to whole seconds, so 1999 gives 1
  // and 2500 gives 2. A negative or absent delay, or an error beside a good delay, gives 60.
  const struct {
    std::string answer;
    int seconds;
  } kDelays[] = {{"payloads { next_backlog_ms: 1999 backlog_updated_usec: 5"
                  "           threads { id: 'tttAA000001' sequence: 1 } }",
                  1},
                 {"payloads { next_backlog_ms: 2500 }", 2},
                 {"payloads { next_backlog_ms: -1 }", 60},
                 {"payloads { next_backlog_ms: -2147483648 }", 60},
                 {"payloads { next_backlog_ms: 2500 } error {}", 60},
                 {"payloads {}", 60}};
  // The pass above had no answer, and a failed call is followed by a wait of 60 seconds.
  int seconds = 60;
  for (const auto& delay : kDelays) {
    answer_ = delay.answer;
    EXPECT_TRUE(loop.PassesAfter(seconds, &clock_)) << delay.answer;
    // A wait shows in the pass after it, so it is kept for the next row.
    seconds = delay.seconds;
  }
  EXPECT_EQ(host_.changes().size(), 6u);

  // What the first answer brought is stored, and the next request follows it.
  EXPECT_TRUE(database_->LoadObject<Thread>("tttAA000001"));
  proto::api::BacklogRequest next;
  // Call 0 failed and call 1 brought the time 5, so call 2 is the first that can carry it.
  EXPECT_TRUE(next.ParseFromString(api_.calls().at(2).request));
  EXPECT_EQ(next.backlog_updated_usec(), 5);
}

TEST_F(RequestLoopsTest, Parcels) {
  Script(&api_.on().GetParcels);
  ObservedLoop<ParcelsLoop> loop(&api_, database_.get(), &host_);
  loop.Start();
  loop.WakeNow();
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));
  EXPECT_EQ(api_.calls().size(), 0u);  // nothing to fetch

  const auto queue = [this](const std::string& key) {
    ASSERT_TRUE(database_->storage()->QueueParcelDownloads(
        {{Parcel::TAVREL_RECORD_DESCRIBE, key, "1"}}));
  };
  const auto parcel = [](const std::string& key) {
    return "payloads { parcels { type: TAVREL_RECORD_DESCRIBE key: '" + key +
           "' version: '1' data: 'x' } }";
  };
  queue("a");
  queue("b");
  // Still without an answer: the call fails, and the next pass comes after 10 seconds instead of
  // 60.
  EXPECT_TRUE(loop.PassesAfter(60, &clock_));
  proto::api::GetParcelsRequest sent;
  EXPECT_TRUE(sent.ParseFromString(api_.calls().at(0).request));
  EXPECT_EQ(
      sent.ShortDebugString(),
      "parcels { type: TAVREL_RECORD_DESCRIBE key: \"a\" version: \"1\" } "
      "parcels { type: TAVREL_RECORD_DESCRIBE key: \"b\" version: \"1\" } "
      "from_parcels_loop: true");
  answer_ = "error {}";
  EXPECT_TRUE(loop.PassesAfter(10, &clock_));
  // Once a is stored, b is still queued, so the next pass follows at once.
  answer_ = parcel("a");
  EXPECT_TRUE(loop.PassesAfter(10, &clock_));
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));  // asks for b, gets a
  // An answer without the parcel asked for leaves b queued and brings the long wait, not a quick
  // series of requests.
  answer_ = parcel("b");
  EXPECT_TRUE(loop.PassesAfter(60, &clock_));
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));
  EXPECT_EQ(api_.calls().size(), 5u);

  queue("c");
  answer_ = parcel("c");
  {
    // The answer comes but cannot be stored, so the loop tries again after 10 seconds, as after a
    // failed call.
    FullDisk full_disk;
    EXPECT_TRUE(loop.PassesAfter(60, &clock_));
    EXPECT_TRUE(loop.PassesAfter(10, &clock_));
  }
  EXPECT_EQ(host_.changes().size(), 6u);
}

TEST_F(RequestLoopsTest, Metrics) {
  bool success = false;
  api_.on().Metrics = [&](const proto::api::RecordMetricsRequest& request,
                          proto::api::GenericResponse*) {
    // Holds for both calls: the metric of the failed one is sent again, neither lost nor doubled.
    EXPECT_EQ(request.metrics_size(), 1);
    return success;
  };
  Metrics metrics;
  ObservedLoop<MetricsLoop> loop(&api_, &metrics);
  loop.Start();
  loop.WakeNow();
  EXPECT_TRUE(loop.PassesAfter(0, &clock_));
  metrics.Record("started");
  EXPECT_TRUE(loop.PassesAfter(10, &clock_));
  success = true;
  // The failure doubles the wait from 10 seconds to 20; the success after it brings back 10.
  EXPECT_TRUE(loop.PassesAfter(20, &clock_));
  EXPECT_TRUE(loop.PassesAfter(10, &clock_));
  EXPECT_EQ(api_.calls().size(), 2u);
}

}  // namespace
}  // namespace syncer
