#include "desktop/win/application/calls_in_flight.h"

#include <algorithm>
#include <set>
#include <utility>

#include "syncer/core/log.h"
#include "syncer/core/mutex.h"

namespace syncer {
namespace {

// Shared by all windows, as a delegate of one may shut down another. Never
// destroyed: calls may go on while the process ends.
struct Shared {
  Mutex mutex;
  CondVar changed{&mutex};
  std::set<std::thread::id> waiting;
};
Shared& shared = *new Shared;

// The calls that this thread is within, of all windows.
thread_local int own_calls = 0;

}  // namespace

CallsInFlight::Call::Call(std::shared_ptr<CallsInFlight> calls,
                          const char* name)
    : calls_(calls->TryAdd() ? std::move(calls) : nullptr) {
  if (calls_) return;
  LOG(WARN) << "NativeBridge has shut down. Cancelling " << name << " call.";
}

CallsInFlight::Call::~Call() {
  if (calls_) calls_->Release();
}

void CallsInFlight::Close() {
  Lock lock(&shared.mutex);
  closed_ = true;
}

void CallsInFlight::Wait() { Wait(/*for_others=*/false); }

void CallsInFlight::WaitForOthers() { Wait(/*for_others=*/own_calls > 0); }

void CallsInFlight::Wait(bool for_others) {
  const std::thread::id self = std::this_thread::get_id();
  Lock lock(&shared.mutex);
  shared.waiting.insert(self);
  shared.changed.Broadcast();
  while (!std::all_of(threads_.begin(), threads_.end(),
                      [&](std::thread::id thread) {
                        return for_others && shared.waiting.contains(thread);
                      })) {
    shared.changed.Wait();
  }
  shared.waiting.erase(self);
}

bool CallsInFlight::HasOwn() {
  Lock lock(&shared.mutex);
  return std::count(threads_.begin(), threads_.end(),
                    std::this_thread::get_id()) > 0;
}

bool CallsInFlight::TryAdd() {
  Lock lock(&shared.mutex);
  if (closed_) return false;
  threads_.push_back(std::this_thread::get_id());
  ++own_calls;
  return true;
}

void CallsInFlight::Release() {
  Lock lock(&shared.mutex);
  threads_.erase(
      std::find(threads_.begin(), threads_.end(), std::this_thread::get_id()));
  --own_calls;
  shared.changed.Broadcast();
}

}  // namespace syncer
