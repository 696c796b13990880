/*
 * Flattens flushed metrics into strings that a test can compare whole, in the order the request
 * holds them.
 */
#ifndef TESTING_METRIC_LINES_H_
#define TESTING_METRIC_LINES_H_

#include <string>
#include <vector>

#include "api.pb.h"
#include "syncer/app/metrics.h"

namespace syncer {

// Takes what was recorded, each metric as "name argument=value ...".
inline std::vector<std::string> MetricLines(Metrics* metrics) {
  proto::api::RecordMetricsRequest request;
  metrics->Flush(&request);
  std::vector<std::string> lines;
  for (const auto& metric : request.metrics()) {
    std::string line = metric.name();
    for (const auto& argument : metric.arguments()) {
      // A metric "open" with a=1 and b=2 gives "open a=1 b=2"; one without arguments stays a bare
      // name.
      line += " " + argument.name() + "=" + argument.value();
    }
    lines.push_back(line);
  }
  return lines;
}

}  // namespace syncer

#endif  // TESTING_METRIC_LINES_H_
