#include "desktop/win/application/workspace.h"

#include <algorithm>

#include "syncer.pb.h"

namespace syncer {

Workspace::Workspace() = default;
Workspace::~Workspace() = default;

void Workspace::AddWindow(const std::shared_ptr<CallsInFlight>& calls) {
  Lock lock(&mutex_);
  if (ending_) calls->Close();
  std::erase_if(windows_, [](const auto& window) { return window.expired(); });
  windows_.push_back(calls);
}

bool Workspace::IsWithinDelegate() {
  return (delegate && delegate->IsCalling()) ||
         std::ranges::any_of(Windows(), &CallsInFlight::HasOwn);
}

void Workspace::End() {
  if (!application) return;  // nothing has run
  {
    Lock lock(&mutex_);
    ending_ = true;
  }
  const auto windows = Windows();
  for (const auto& calls : windows) calls->Close();
  const auto stop_updating = [this] {
    application->StopUpdating(/*continue_saving_payloads=*/false,
                              /*continue_background_loops=*/false);
  };

  // Calls that wait for the server answer now, and ask it no more.
  stop_updating();
  api->StopAcceptingRequests();
  for (const auto& calls : windows) calls->Wait();
  data_loads.Finish();
  local_calls.Finish();
  server_calls.Finish();
  // One of the windows' last delegates may have started it again.
  stop_updating();
}

std::vector<std::shared_ptr<CallsInFlight>> Workspace::Windows() {
  Lock lock(&mutex_);
  std::vector<std::shared_ptr<CallsInFlight>> windows;
  for (const auto& window : windows_) {
    if (auto calls = window.lock()) windows.push_back(std::move(calls));
  }
  return windows;
}

}  // namespace syncer
