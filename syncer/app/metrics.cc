/*
 * Collects metrics from several threads in one pending request until a sender takes them. Record()
 * checks and completes a metric and appends it; Flush() hands over the whole batch and leaves an
 * empty one, and Requeue() lets a sender put metrics back. One mutex guards the batch and the
 * action ids, which are kept per thread so that a metric gets the id set by the thread that
 * records it.
 */
#include "syncer/app/metrics.h"

#include <algorithm>
#include <string_view>

#include "api.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

constexpr char kSourceNavActionId[] = "source_nav_action_id";

bool IsValidName(std::string_view name) {
  // Unlike isalnum(), these ranges do not depend on the locale.
  const bool valid = std::all_of(name.begin(), name.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
           (c >= '0' && c <= '9') || c == '_';
  });
  if (!valid) LOG(ERROR) << "Illegal character in metric name: " << name;
  return valid;
}

// The server takes printable ASCII alone. Every other byte becomes "_".
void CleanArguments(proto::metrics::Metric* metric) {
  const auto printable = [](char c) { return c >= ' ' && c <= '~'; };
  for (auto& argument : *metric->mutable_arguments()) {
    const std::string& value = argument.value();
    if (std::all_of(value.begin(), value.end(), printable)) continue;
    LOG(WARN) << "Removed non-printable characters from metric "
              << metric->name() << " argument " << argument.name();
    // Works byte by byte, so a character of two bytes in UTF-8, such as "é", becomes "__".
    std::replace_if(
        argument.mutable_value()->begin(), argument.mutable_value()->end(),
        [&printable](char c) { return !printable(c); }, '_');
  }
}

}  // namespace

Metrics::Metrics()
    : request_(std::make_unique<proto::api::RecordMetricsRequest>()) {}

// Defined here, where api.pb.h completes the type that the unique_ptr has to delete.
Metrics::~Metrics() = default;

void Metrics::Record(const std::string& name) { Record(name, {}); }

void Metrics::Record(const std::string& name,
                     const std::map<std::string, std::string>& arguments) {
  proto::metrics::Metric metric;
  metric.set_name(name);
  for (const auto& [argument_name, value] : arguments) {
    auto* argument = metric.add_arguments();
    argument->set_name(argument_name);
    argument->set_value(value);
  }
  Record(metric);
}

void Metrics::Record(const proto::metrics::Metric& metric) {
  if (!IsValidName(metric.name())) {
    LOG(WARN) << "Ignoring invalid metric name " << metric.name();
    return;
  }
  proto::metrics::Metric record = metric;
  record.set_client_usec(timestamp());
  // Takes `mutex_` itself, so it has to come before the lock below.
  const std::string nav_action_id = GetSourceNavActionId();
  const bool named =
      std::any_of(record.arguments().begin(), record.arguments().end(),
                  [](const auto& argument) {
                    return argument.name() == kSourceNavActionId;
                  });
  // An id that the caller gave is kept, and a requeued metric that has one does not get a second.
  if (!nav_action_id.empty() && !named) {
    auto* argument = record.add_arguments();
    argument->set_name(kSourceNavActionId);
    argument->set_value(nav_action_id);
  }
  CleanArguments(&record);

  Lock lock(&mutex_);
  // Swap() moves the contents out of the local copy instead of copying them again.
  request_->add_metrics()->Swap(&record);
}

void Metrics::RecordClientperf(const proto::metrics::ClientperfMetric& metric) {
  Lock lock(&mutex_);
  *request_->add_clientperf_metrics() = metric;
}

void Metrics::RecordClientperf(proto::clientperf::Metric metric, double time) {
  proto::metrics::ClientperfMetric clientperf_metric;
  clientperf_metric.set_metric(metric);
  clientperf_metric.set_time(time);
  RecordClientperf(clientperf_metric);
}

void Metrics::RecordTraceEvent(const proto::metrics::TraceEvent& event) {
  Lock lock(&mutex_);
  *request_->add_trace_events() = event;
}

bool Metrics::Flush(proto::api::RecordMetricsRequest* request) {
  // Cleared first, because the swap turns the contents of this object into the new pending batch;
  // old metrics in it would be sent again.
  request->Clear();
  Lock lock(&mutex_);
  request->Swap(request_.get());
  return request->metrics_size() > 0 || request->clientperf_metrics_size() > 0;
}

void Metrics::Requeue(const proto::api::RecordMetricsRequest& request) {
  // Each call locks on its own, so no lock is held here, and the metrics end up behind those
  // recorded since the flush.
  for (const auto& metric : request.metrics()) Record(metric);
  for (const auto& metric : request.clientperf_metrics()) {
    RecordClientperf(metric);
  }
}

void Metrics::SetSourceNavActionId(const std::string& id) {
  Lock lock(&mutex_);
  nav_action_ids_[std::this_thread::get_id()] = id;
}

std::string Metrics::GetSourceNavActionId() {
  Lock lock(&mutex_);
  const auto found = nav_action_ids_.find(std::this_thread::get_id());
  return found == nav_action_ids_.end() ? "" : found->second;
}

void Metrics::ClearSourceNavActionId() {
  Lock lock(&mutex_);
  // The system can reuse thread ids, so an entry left behind could pass to a later thread.
  nav_action_ids_.erase(std::this_thread::get_id());
}

}  // namespace syncer
