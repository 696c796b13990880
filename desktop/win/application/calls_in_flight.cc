#include "desktop/win/application/calls_in_flight.h"

#include <algorithm>
#include <utility>

#include "syncer/core/log.h"

namespace syncer {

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
  Lock lock(&mutex_);
  closed_ = true;
}

void CallsInFlight::Wait() {
  const std::thread::id self = std::this_thread::get_id();
  const bool within_call = HasOwn();
  Lock lock(&mutex_);
  if (within_call) {
    waiting_.insert(self);
    changed_.Broadcast();
  }
  while (!std::all_of(threads_.begin(), threads_.end(),
                      [&](std::thread::id thread) {
                        return within_call && waiting_.contains(thread);
                      })) {
    changed_.Wait();
  }
  waiting_.erase(self);
}

bool CallsInFlight::HasOwn() {
  Lock lock(&mutex_);
  return std::count(threads_.begin(), threads_.end(),
                    std::this_thread::get_id()) > 0;
}

bool CallsInFlight::TryAdd() {
  Lock lock(&mutex_);
  if (!closed_) threads_.push_back(std::this_thread::get_id());
  return !closed_;
}

void CallsInFlight::Release() {
  Lock lock(&mutex_);
  threads_.erase(
      std::find(threads_.begin(), threads_.end(), std::this_thread::get_id()));
  changed_.Broadcast();
}

}  // namespace syncer
