/*
 * Runs a PartialHandler against a scripted server and a test database, and checks what the caller
 * is told, which requests go out, which metrics are recorded and what is stored. One test follows
 * a load through three pages, then through a stop and a new start; the other spoils the first page
 * in three ways. Later pages arrive on the load's own thread, so the first test waits for their
 * changes and stops the handler before it compares calls and metrics.
 */
#include "syncer/app/partial_handler.h"

#include <gtest/gtest.h>

#include <latch>

#include "api.pb.h"
#include "syncer/app/application.h"
#include "syncer/core/base/clock.h"
#include "testing/full_disk.h"
#include "testing/log_lines.h"
#include "testing/metric_lines.h"
#include "testing/record.h"
#include "testing/recording_delegate.h"
#include "testing/scripted_api.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using Lines = std::vector<std::string>;

constexpr char kFirstPageMark[] = "update_inbox_first_response_complete";

class PartialHandlerTest : public testing::Test {
 protected:
  // The operations with their requests, without what is always the same.
  Lines Calls() {
    Lines calls;
    for (const auto& call : api_.calls()) {
      proto::api::PartialRequest request;
      EXPECT_TRUE(request.ParseFromString(call.request));
      request.clear_use_recipe3();
      request.clear_fragment_collection_data();
      calls.push_back(call.operation + " " + request.ShortDebugString());
    }
    return calls;
  }

  SettableClock clock_{0};
  TestDatabase database_;
  ScriptedApi api_;
  RecordingDelegate delegate_;
  Application application_{&api_, database_.get(), &delegate_, "", false};
  Metrics metrics_;
  // Declared last, so destroyed first: its SharedLoads then waits for the load threads to end
  // while the application and the metrics that the handler borrows still exist.
  PartialHandler handler_{&application_, &metrics_};
};

TEST_F(PartialHandlerTest, OnlyTheFirstPageIsWaitedFor) {
  // Holds back every request that has a sequence number. The first page has none, so Await can
  // return before the count down only if it waits for that page alone.
  std::latch first_awaited(1);
  api_.on().ZeroPartial = [&](const proto::api::PartialRequest& request,
                              proto::api::SyncerResponse* response) {
    if (request.has_user_action_sequence()) first_awaited.wait();
    // An unset sequence reads as 0, so pages 0 and 1 announce more and page 2 ends the load.
    response->set_more_data(request.user_action_sequence() < 2);
    response->mutable_payloads()->set_min_updated_usec(5);
    return true;
  };
  EXPECT_TRUE(handler_.Await(true, "a", 60));
  EXPECT_EQ(database_->preferences()->Get(kFirstPageMark), "1");
  first_awaited.count_down();
  EXPECT_TRUE(delegate_.WaitForChanges(3));
  handler_.Stop();
  // All pages are asked for as the first one was, whatever is stored meanwhile.
  EXPECT_EQ(Calls(),
            (Lines{"ZeroPartial user_initiated: true user_action_id: \"a\"",
                   "ZeroPartial user_initiated: true user_action_id: \"a\" "
                   "user_action_sequence: 1",
                   "ZeroPartial user_initiated: true user_action_id: \"a\" "
                   "user_action_sequence: 2"}));
  EXPECT_EQ(MetricLines(&metrics_),
            (Lines{"partial_v1 user_action_id=a user_action_sequence=0",
                   "partial_v1 user_action_id=a user_action_sequence=1",
                   "partial_v1 user_action_id=a user_action_sequence=2",
                   "partial_v1_complete user_action_id=a "
                   "user_action_sequence=2"}));

  const LogLines log;
  EXPECT_FALSE(handler_.Await(true, "b", 60));
  EXPECT_EQ(log.warnings(),
            Lines{"Skipping partial because PartialHandler is stopped."});
  handler_.Start();
  api_.on().Partial = [](const proto::api::PartialRequest&,
                         proto::api::SyncerResponse*) { return true; };
  EXPECT_TRUE(handler_.Await(false, "c", 60));
  // The pages before left 5 as the stored min_updated_usec, so this update continues from there
  // with Partial instead of ZeroPartial.
  EXPECT_EQ(Calls().back(),
            "Partial min_updated_usec: 5 user_initiated: false "
            "user_action_id: \"c\"");
}

TEST_F(PartialHandlerTest, FailuresAreNoFirstPage) {
  std::unique_ptr<FullDisk> full_disk;
  const std::function<bool(proto::api::SyncerResponse*)> failures[] = {
      [](auto*) { return false; },
      [](auto* response) {
        response->mutable_error();
        return true;
      },
      [&](auto* response) {
        *response->mutable_payloads() =
            Record<Payload>("threads { id: 'tttAA000001' sequence: 1 }");
        // The disk fills up only once the request is out, so it is the storing of the page that
        // fails.
        full_disk = std::make_unique<FullDisk>();
        return true;
      }};
  for (const auto& fail : failures) {
    api_.on().ZeroPartial = [&](const proto::api::PartialRequest&,
                                proto::api::SyncerResponse* response) {
      // More is announced, yet a failed page is the last: the metrics below know only sequence 0.
      response->set_more_data(true);
      return fail(response);
    };
    EXPECT_FALSE(handler_.Await(false, "a", 60));
    full_disk.reset();
    // The timeout is recorded though the clock stands still, because SharedLoads counts any wait
    // that ends below its stage, also one that a failed load ends.
    EXPECT_EQ(MetricLines(&metrics_),
              (Lines{"partial_v1 user_action_id=a user_action_sequence=0",
                     "partial_v1_failure user_action_id=a "
                     "user_action_sequence=0",
                     "partial_v1_timeout user_action_id=a"}));
    EXPECT_TRUE(database_->Empty());
  }
}

}  // namespace
}  // namespace syncer
