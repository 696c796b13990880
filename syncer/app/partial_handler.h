#ifndef SYNCER_APP_PARTIAL_HANDLER_H_
#define SYNCER_APP_PARTIAL_HANDLER_H_

#include <string>

#include "syncer/app/shared_loads.h"

namespace syncer {

class Application;
class Metrics;

// Updates the inbox. The server answers in pages: whoever asks for the update
// waits for the first one; the others are fetched and applied after that.
// The application owns the object. Any thread may call.
class PartialHandler {
 public:
  // Borrows both.
  PartialHandler(Application* application, Metrics* metrics)
      : application_(application), metrics_(metrics) {}

  // Updates are refused between Stop, which ends those that run, and Start.
  void Start() { loads_.Start(); }
  void Stop() { loads_.Stop(); }

  // Starts an update, or joins the one of that action. Answers whether its
  // first page was applied in time.
  bool Await(bool user_initiated, const std::string& user_action_id,
             double timeout_seconds);

 private:
  Application* const application_;
  Metrics* const metrics_;
  SharedLoads loads_;
};

}  // namespace syncer

#endif  // SYNCER_APP_PARTIAL_HANDLER_H_
