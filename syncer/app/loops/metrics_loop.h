#ifndef SYNCER_APP_LOOPS_METRICS_LOOP_H_
#define SYNCER_APP_LOOPS_METRICS_LOOP_H_

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Metrics;

// Sends the metrics that have gathered.
class MetricsLoop : public Loop {
 public:
  MetricsLoop(API* api, Metrics* metrics) : api_(api), metrics_(metrics) {}
  ~MetricsLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override;
  std::string Name() const override { return "MetricsLoop"; }

 private:
  API* const api_;
  Metrics* const metrics_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_METRICS_LOOP_H_
