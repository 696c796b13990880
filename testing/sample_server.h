// A server for tests and trial runs: real HTTP on a port of this machine.
//
//   SampleServer server;
//   server.Answer("get-parcels", {.body = ToBytes(response)});
//   server.Answer("update", {.status = 500});
//   WindowsAPI api(&delegate, server.url(), ...);
//   ...
//   EXPECT_EQ(server.Requests("get-parcels").size(), 1);
//
// A name is that of an endpoint, or a path where it begins with a slash. Until
// told otherwise, the server takes what "save-payloads" brings (see
// save_echo.h), gives the other endpoints an empty answer and has no downloads.
//
// Any thread may call.

#ifndef TESTING_SAMPLE_SERVER_H_
#define TESTING_SAMPLE_SERVER_H_

#include <functional>
#include <map>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "testing/save_echo.h"

namespace syncer {

class SampleServer {
 public:
  struct Request {
    std::string method;
    std::string path;                            // with its query
    std::map<std::string, std::string> headers;  // by name in lower case
    std::string body;                            // decompressed
  };

  struct Reply {
    int status = 200;
    std::string body = {};
    std::string headers = {};  // lines, each ending in "\r\n"
    int delay_msec = 0;        // -1: no answer ever comes
    bool cut_short = false;    // the connection ends before the answer does
  };

  using Handler = std::function<Reply(const Request&)>;

  // Port 0: any that is free.
  explicit SampleServer(int port = 0);

  // Hangs up on whoever still waits for an answer.
  ~SampleServer();

  SampleServer(const SampleServer&) = delete;
  SampleServer& operator=(const SampleServer&) = delete;

  // "http://127.0.0.1:" and the port.
  std::string url() const;

  // Decides how a name is answered from now on. A handler may be called by
  // several threads at once; null stands for what was there at first.
  void Answer(const std::string& name, const Reply& reply);
  void Handle(const std::string& name, const Handler& handler);

  // What a request gets at first. For handlers that delay it or cut it short.
  Reply DefaultReply(const Request& request);

  // All that came for a name, oldest first.
  std::vector<Request> Requests(const std::string& name);

  // Waits until that many have come. False if ten seconds were not enough.
  bool WaitForRequests(const std::string& name, size_t count);

 private:
  void Accept();
  void Serve(int socket);

  SaveEcho save_echo_;
  int listener_;

  Mutex mutex_;
  CondVar changed_{&mutex_};
  std::map<std::string, Handler> handlers_;               // by path
  std::map<std::string, std::vector<Request>> requests_;  // by path
  std::set<int> sockets_;  // each served by a thread of its own

  std::thread acceptor_;
};

}  // namespace syncer

#endif  // TESTING_SAMPLE_SERVER_H_
