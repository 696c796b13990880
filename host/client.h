#ifndef HOST_CLIENT_H_
#define HOST_CLIENT_H_

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "host/events.h"
#include "host/messages.h"
#include "platform/thread_pool.h"
#include "wexa/application_bridge.h"
#include "wexa/native_bridge.h"

namespace host {

struct Options {
  std::string server;
  std::string cdn;
  std::string web;
  std::string data;  // the folder of the database
  std::string user;
  std::string token;
};

// A signed-in user with one window, of which only the messages exist: what the
// editor would say comes in as text, what the engine says goes out as events.
// Nothing is opened, saved or deleted.
//
// Belongs to the engine's main thread.
class Client {
 public:
  // Borrows both.
  Client(Messages* messages, Events* events);

  // Stops the engine.
  ~Client();

  ApplicationBridge::InitStatus Open(const Options& options);

  // Has work done on a second thread, one after the other: the engine refuses
  // to wait for the server on its main thread.
  void RunAside(std::function<void(ApplicationBridge*)> work);

  // Synchronises from now on. An event tells if the first try fails.
  void StartUpdating();

  // Ends what waits for the server, also work aside that has not begun.
  void StopUpdating();

  // Messages of the editor, their payloads in text form: the call of a handler,
  // such as SEND_MESSAGE; any other operation, such as LOAD_DATA; any bytes.
  // The answer is empty, or tells why the message was not sent.
  std::string Call(const std::string& handler_name, int request_id,
                   const std::string& request);
  std::string Send(const std::string& operation, int request_id,
                   const std::string& payload);
  std::string SendRaw(const std::string& bytes, int code);

  // Whether events tell records by their titles only.
  void set_brief(bool brief) { brief_ = brief; }

 private:
  void SetDelegates();
  void SetWindowDelegates();

  // Tells an event of a call, which comes as Base64 of JavaScript.
  void TellCall(const std::string& base64);
  void TellAnswer(int request_id, const std::string& bytes);
  std::string Describe(const Message& message) const;

  Messages* const messages_;
  Events* const events_;
  std::string server_;
  std::atomic<bool> brief_ = false;
  std::atomic<bool> cutting_short_ = false;

  std::mutex mutex_;
  // The requests under way by their ids: a call's handler, empty for a load.
  std::map<int, std::string> under_way_;

  ApplicationBridge bridge_;
  std::unique_ptr<NativeBridge> window_;
  std::unique_ptr<platform::ThreadPool> second_thread_;
};

}  // namespace host

#endif  // HOST_CLIENT_H_
