#ifndef DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_
#define DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_

#include <memory>
#include <thread>
#include <vector>

namespace syncer {

// Which calls a window is executing, so that it can be closed while other
// threads use it.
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
    // `name` is for the log, which hears of a refusal.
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

  // The same for a host that may be within a call, of this window or another:
  // it waits neither for that one nor for calls that wait here as well.
  void WaitForOthers();

  // Whether this thread is within one.
  bool HasOwn();

 private:
  bool TryAdd();
  void Release();
  void Wait(bool for_others);

  // Guarded by a lock that all windows share.
  bool closed_ = false;
  std::vector<std::thread::id> threads_;  // one entry a call
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_CALLS_IN_FLIGHT_H_
