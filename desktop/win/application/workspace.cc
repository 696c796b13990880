#include "desktop/win/application/workspace.h"

#include "syncer.pb.h"
#include "syncer/core/log.h"

namespace syncer {

Workspace::Workspace() = default;

Workspace::~Workspace() {
  std::vector<std::shared_ptr<CallsInFlight>> windows;
  for (const auto& window : windows_) {
    if (auto calls = window.lock()) windows.push_back(std::move(calls));
  }
  for (const auto& calls : windows) {
    CHECK(!calls->HasOwn());
    calls->Close();
  }
  if (application) {
    // Calls that wait for the server answer now, and ask it no more.
    application->StopUpdating(/*continue_saving_payloads=*/false,
                              /*continue_background_loops=*/false);
    api->StopAcceptingRequests();
  }
  for (const auto& calls : windows) calls->Wait();
}

void Workspace::AddWindow(const std::shared_ptr<CallsInFlight>& calls) {
  Lock lock(&mutex_);
  std::erase_if(windows_, [](const auto& window) { return window.expired(); });
  windows_.push_back(calls);
}

}  // namespace syncer
