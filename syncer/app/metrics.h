#ifndef SYNCER_APP_METRICS_H_
#define SYNCER_APP_METRICS_H_

#include <map>
#include <memory>
#include <string>
#include <thread>

#include "syncer/core/base/mutex.h"

namespace proto {
namespace api {
class RecordMetricsRequest;
}
namespace clientperf {
enum Metric : int;
}
namespace metrics {
class ClientperfMetric;
class Metric;
class TraceEvent;
}  // namespace metrics
}  // namespace proto

namespace syncer {

// Gathers the engine's and the editor's metrics until the metrics loop sends
// them. Any thread may record at any time; nobody waits for the network.
class Metrics {
 public:
  Metrics();
  ~Metrics();

  // Names consist of letters, digits and underscores; a metric with another
  // name is dropped. Values keep their printable ASCII characters.
  void Record(const std::string& name);
  void Record(const std::string& name,
              const std::map<std::string, std::string>& arguments);
  void Record(const proto::metrics::Metric& metric);

  void RecordClientperf(const proto::metrics::ClientperfMetric& metric);
  void RecordClientperf(proto::clientperf::Metric metric, double time);
  void RecordTraceEvent(const proto::metrics::TraceEvent& event);

  // Moves all of them into the request. False when there is nothing worth
  // sending.
  bool Flush(proto::api::RecordMetricsRequest* request);

  // Takes back what could not be sent, trace events excepted.
  void Requeue(const proto::api::RecordMetricsRequest& request);

  // The navigation of the user that this thread works for. Its metrics name it.
  void SetSourceNavActionId(const std::string& id);
  std::string GetSourceNavActionId();
  void ClearSourceNavActionId();

 private:
  Mutex mutex_;  // guards the rest
  std::unique_ptr<proto::api::RecordMetricsRequest> request_;
  std::map<std::thread::id, std::string> nav_action_ids_;
};

}  // namespace syncer

#endif  // SYNCER_APP_METRICS_H_
