/*
 * A call enters its thread in a list under the mutex and takes it out again when its object goes.
 * To shut down, Close comes first, so that no entry can join any more, and then Wait, which sleeps
 * until the list is empty. A counter for each thread runs alongside and spans all instances.
 */
#include "desktop/win/application/calls_in_flight.h"

#include <algorithm>
#include <utility>

#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// The calls that this thread is within, whoever counts them.
thread_local int own_calls = 0;

}  // namespace

// TryAdd is evaluated before the move. A refused call holds null, so its destructor releases
// nothing.
CallsInFlight::Call::Call(std::shared_ptr<CallsInFlight> calls)
    : calls_(calls->TryAdd() ? std::move(calls) : nullptr) {}

CallsInFlight::Call::Call(std::shared_ptr<CallsInFlight> calls,
                          const char* name)
    : Call(std::move(calls)) {
  if (calls_) return;
  LOG(WARN) << "NativeBridge has shut down. Cancelling " << name << " call.";
}

CallsInFlight::Call::~Call() {
  if (calls_) calls_->Release();
}

void CallsInFlight::Close() {
  Lock lock(&mutex_);
  closed_ = true;
}

// Must not be called within one of this thread's own calls, whose entry would keep the list from
// emptying.
void CallsInFlight::Wait() {
  Lock lock(&mutex_);
  while (!threads_.empty()) released_.Wait();
}

bool CallsInFlight::HasOwn() {
  Lock lock(&mutex_);
  return std::count(threads_.begin(), threads_.end(),
                    std::this_thread::get_id()) > 0;
}

bool CallsInFlight::WithinAny() { return own_calls > 0; }

bool CallsInFlight::TryAdd() {
  Lock lock(&mutex_);
  if (closed_) return false;
  threads_.push_back(std::this_thread::get_id());
  ++own_calls;
  return true;
}

void CallsInFlight::Release() {
  Lock lock(&mutex_);
  // Nested calls of a thread leave equal entries, so it doesn't matter which one goes.
  threads_.erase(
      std::find(threads_.begin(), threads_.end(), std::this_thread::get_id()));
  --own_calls;
  released_.Broadcast();
}

}  // namespace syncer
