/*
 * Checks which metric names are kept, how values are cleaned, which navigation id a metric carries
 * and what survives a failed send. The clock moves by hand, so the stamps can be compared exactly.
 */
#include "syncer/app/metrics.h"

#include <gtest/gtest.h>

#include <thread>

#include "api.pb.h"
#include "syncer/core/base/clock.h"
#include "testing/metric_lines.h"

namespace syncer {
namespace {

class MetricsTest : public testing::Test {
 protected:
  SettableClock clock_{1000};
  Metrics metrics_;
};

using Lines = std::vector<std::string>;

TEST_F(MetricsTest, TakesValidNamesAndCleansValues) {
  metrics_.Record("");
  metrics_.Record("load-object");
  metrics_.Record("load object");
  metrics_.Record("umlaut_\xc3\xa4");
  // Each byte outside printable ASCII turns into one underscore: the tab gives one, the two bytes
  // of the umlaut give two.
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
  EXPECT_EQ(MetricLines(&metrics_),
            (Lines{"mine source_nav_action_id=x",
                   "named source_nav_action_id=y", "other", "cleared"}));
}

TEST_F(MetricsTest, TakesBackWhatWasNotSent) {
  proto::api::RecordMetricsRequest request;
  metrics_.RecordTraceEvent({});
  // A trace event alone is not worth sending, yet it has left the queue and sits in the request.
  EXPECT_FALSE(metrics_.Flush(&request));
  EXPECT_EQ(request.trace_events_size(), 1);
  metrics_.RecordTraceEvent({});
  metrics_.RecordClientperf(proto::clientperf::Metric{}, 2.5);
  metrics_.Record("old");
  EXPECT_TRUE(metrics_.Flush(&request));
  // One, not two: a flush replaces what the request held.
  EXPECT_EQ(request.trace_events_size(), 1);

  clock_.Advance(1);
  metrics_.Record("new");
  metrics_.Requeue(request);
  EXPECT_TRUE(metrics_.Flush(&request));
  ASSERT_EQ(request.metrics_size(), 2);
  EXPECT_EQ(request.metrics(0).name(), "new");
  EXPECT_EQ(request.metrics(1).name(), "old");
  // Recorded at 1000 microseconds, it comes back with the time after the advance: 1000 + 1000000.
  EXPECT_EQ(request.metrics(1).client_usec(), 1001000);
  ASSERT_EQ(request.clientperf_metrics_size(), 1);
  EXPECT_EQ(request.clientperf_metrics(0).time(), 2.5);
  EXPECT_EQ(request.trace_events_size(), 0);
}

}  // namespace
}  // namespace syncer
