#ifndef DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_
#define DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_

#include <memory>
#include <thread>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace syncer {

// Which calls a window is executing, so that it can be closed while other
// threads use it. HostDelegate counts its calls the same way: thus the host's
// delegates are never raised but within a call.
//
//   const CallsInFlight::Call call(calls, "FocusMessage");
//   if (!call) return;
//
// Any thread may call.
class CallsInFlight {
 public:
  // One call, until the object goes.
  class Call {
   public:
    explicit Call(std::shared_ptr<CallsInFlight> calls);
    // The log hears of a refusal, under this name.
    Call(std::shared_ptr<CallsInFlight> calls, const char* name);
    ~Call();

    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    // False: the call is refused.
    explicit operator bool() const { return calls_ != nullptr; }

   private:
    // Shared, as the window may go as soon as its last call has ended.
    const std::shared_ptr<CallsInFlight> calls_;
  };

  // Refuses new calls.
  void Close();

  // Returns when there are none.
  void Wait();

  // Whether this thread is within one of these calls; within one of anybody's.
  bool HasOwn();
  static bool WithinAny();

 private:
  bool TryAdd();
  void Release();

  Mutex mutex_;  // guards the rest
  CondVar released_{&mutex_};
  bool closed_ = false;
  std::vector<std::thread::id> threads_;  // one entry a call
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_
