/*
 * Checks which metrics the editor's calls leave behind. Open loads a thread and returns the name
 * of the one metric recorded for it. The second test sends three kinds of measurements and reads
 * them from the request that a flush fills.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class EditorMetricsTest : public HandlerTest {
 protected:
  // The metric that opening a thread gives, or "refused".
  std::string Open(const std::string& thread_id) {
    // Takes out what was recorded before, so that the single metric counted below belongs to this
    // call.
    engine_.Metrics();
    RecordEditorLoad_Request request;
    request.set_thread_id(thread_id);
    if (!engine_.Call(&Handlers::RecordEditorLoad, request)) return "refused";
    const auto metrics = engine_.Metrics();
    EXPECT_EQ(metrics.size(), 1u);
    EXPECT_TRUE(metrics[0].second.empty());
    return metrics[0].first;
  }
};

TEST_F(EditorMetricsTest, TheFirstOpeningOfAThreadIsRemembered) {
  EXPECT_EQ(Open("tttAA000001"), "first_open_unavailable");
  // Changes the second half of the name to "_available". The first half changes because the thread
  // was opened above.
  EXPECT_TRUE(
      engine_.database->checksum()->MarkRootIdSafeToOpen("tttAA000001"));
  // Both facts must come from the database, not from memory, to outlast this.
  engine_.Close();
  engine_.Open();
  EXPECT_EQ(Open("tttAA000001"), "non_first_open_available");

  const LogLines log;
  // A temporary id is refused before its type is looked at; the other is of a document.
  EXPECT_EQ(Open("temp:A1"), "refused");
  EXPECT_EQ(Open("dddAB000001"), "refused");
  EXPECT_EQ(log.errors(),
            (Texts{"Bad thread: temp:A1", "Bad thread: dddAB000001"}));
}

TEST_F(EditorMetricsTest, TheEditorsMeasurementsAreSentOn) {
  RecordMetrics_Request request;
  *request.add_metrics() = Record<proto::metrics::Metric>(
      "name: 'a' arguments { name: 'b' value: 'c' }");
  // This metric must be missing from the request below.
  request.add_metrics()->set_name("no name");
  *request.add_clientperf_metrics() =
      Record<proto::metrics::ClientperfMetric>("time: 0.5");
  *request.add_trace_events() =
      Record<proto::metrics::TraceEvent>("trace_id: 't'");
  EXPECT_TRUE(engine_.Call(&Handlers::RecordMetrics, request));
  proto::api::RecordMetricsRequest sent;
  EXPECT_TRUE(engine_.application->metrics()->Flush(&sent));
  // client_usec was not in the editor's metric; it is added on the way.
  EXPECT_EQ(sent.ShortDebugString(),
            "metrics { name: \"a\" arguments { name: \"b\" value: \"c\" } "
            "client_usec: 5 } clientperf_metrics { time: 0.5 } "
            "trace_events { trace_id: \"t\" }");
}

}  // namespace
}  // namespace syncer
