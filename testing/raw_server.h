// A server on a port of this machine that answers a request with given bytes,
// be they HTTP or not, and hangs up. For what SampleServer cannot do: broken
// answers and TLS.
//
// It serves one connection at a time. Any thread may call.

#ifndef TESTING_RAW_SERVER_H_
#define TESTING_RAW_SERVER_H_

#include <openssl/types.h>

#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace syncer {

class RawServer {
 public:
  // Speaks TLS if given what Authority::Certify answers. To a client that asks
  // for a tunnel first, it is a proxy and the server at the other end.
  explicit RawServer(std::shared_ptr<SSL_CTX> tls = nullptr);

  // Its clients have hung up by then.
  ~RawServer();

  RawServer(const RawServer&) = delete;
  RawServer& operator=(const RawServer&) = delete;

  // "http://127.0.0.1:" or "https://127.0.0.1:", and the port.
  const std::string& url() const { return url_; }

  // Decides what a path gets from now on. The empty one stands for all others.
  void Answer(std::string bytes, const std::string& path = "");

  // The heads of the requests that came since the last call.
  std::vector<std::string> TakeRequests();

 private:
  void Accept();
  void Serve(BIO* connection);

  const std::shared_ptr<SSL_CTX> tls_;
  const int listener_;
  std::string url_;

  Mutex mutex_;
  std::map<std::string, std::string> answers_;  // by path
  std::vector<std::string> requests_;

  std::thread acceptor_;
};

}  // namespace syncer

#endif  // TESTING_RAW_SERVER_H_
