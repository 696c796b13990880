#include "syncer/app/metrics.h"

#include <gtest/gtest.h>

#include <thread>

#include "api.pb.h"
#include "syncer/core/clock.h"
#include "testing/metric_lines.h"

namespace syncer {
namespace {

class MetricsTest : public testing::Test {
 protected:
  SettableClock clock_{1000};
  Metrics metrics_;
  proto::api::RecordMetricsRequest request_;
};

using Lines = std::vector<std::string>;

TEST_F(MetricsTest, TakesValidNamesAndCleansValues) {
  metrics_.Record("");
  metrics_.Record("load-object");
  metrics_.Record("load object");
  metrics_.Record("umlaut_\xc3\xa4");
  metrics_.Record("Load_object2", {{"b", "~ 2"}, {"a", "a\tb\xc3\xa4"}});
  EXPECT_EQ(MetricLines(&metrics_), (Lines{"", "Load_object2 a=a_b__ b=~ 2"}));
}

TEST_F(MetricsTest, NamesTheNavigationOfTheThread) {
  metrics_.SetSourceNavActionId("x");
  metrics_.Record("mine");
  metrics_.Record("named", {{"source_nav_action_id", "y"}});
  std::thread([this] { metrics_.Record("other"); }).join();
  metrics_.ClearSourceNavActionId();
  metrics_.Record("cleared");
  EXPECT_EQ(Flush(),
            (Lines{"mine source_nav_action_id=x",
                   "named source_nav_action_id=y", "other", "cleared"}));
}

TEST_F(MetricsTest, TakesBackWhatWasNotSent) {
  metrics_.RecordTraceEvent({});
  EXPECT_FALSE(metrics_.Flush(&request_));
  EXPECT_EQ(request_.trace_events_size(), 1);

  metrics_.RecordTraceEvent({});
  metrics_.RecordClientperf(proto::clientperf::Metric{}, 2.5);
  EXPECT_TRUE(metrics_.Flush(&request_));
  metrics_.Record("old");
  EXPECT_TRUE(metrics_.Flush(&request_));
  EXPECT_EQ(request_.trace_events_size(), 0);
  request_.add_clientperf_metrics()->set_time(2.5);
  request_.add_trace_events();

  clock_.Advance(1);
  metrics_.Record("new");
  metrics_.Requeue(request_);
  EXPECT_TRUE(metrics_.Flush(&request_));
  ASSERT_EQ(request_.metrics_size(), 2);
  EXPECT_EQ(request_.metrics(0).name(), "new");
  EXPECT_EQ(request_.metrics(1).name(), "old");
  EXPECT_EQ(request_.metrics(1).client_usec(), 1001000);
  ASSERT_EQ(request_.clientperf_metrics_size(), 1);
  EXPECT_EQ(request_.clientperf_metrics(0).time(), 2.5);
  EXPECT_EQ(request_.trace_events_size(), 0);
}

}  // namespace
}  // namespace syncer
