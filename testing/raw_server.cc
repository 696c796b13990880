#include "testing/raw_server.h"

#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <sstream>
#include <utility>

#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// Empty if the client hangs up before the end.
std::string ReadHead(BIO* connection) {
  std::string head;
  while (!head.ends_with("\r\n\r\n")) {
    char next;
    if (BIO_read(connection, &next, 1) != 1) return "";
    head += next;
  }
  return head;
}

// A client that takes this for its proxy begins with "CONNECT" in place of TLS.
void OpenTunnelIfAsked(int socket, BIO* connection) {
  char first;
  if (recv(socket, &first, 1, MSG_PEEK) != 1 || first != 'C') return;
  ReadHead(connection);
  BIO_puts(connection, "HTTP/1.1 200 OK\r\n\r\n");
}

}  // namespace

RawServer::RawServer(std::shared_ptr<SSL_CTX> tls)
    : tls_(std::move(tls)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in loopback = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  auto* address = reinterpret_cast<sockaddr*>(&loopback);
  socklen_t size = sizeof(loopback);
  CHECK(bind(listener_, address, size) == 0);
  CHECK(listen(listener_, SOMAXCONN) == 0);
  getsockname(listener_, address, &size);
  url_ = (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") +
         std::to_string(ntohs(loopback.sin_port));
  acceptor_ = std::thread(&RawServer::Accept, this);
}

RawServer::~RawServer() {
  shutdown(listener_, SHUT_RDWR);
  acceptor_.join();
  close(listener_);
}

void RawServer::Answer(std::string bytes, const std::string& path) {
  Lock lock(&mutex_);
  answers_[path] = std::move(bytes);
}

std::vector<std::string> RawServer::TakeRequests() {
  Lock lock(&mutex_);
  return std::exchange(requests_, {});
}

void RawServer::Accept() {
  // OpenSSL would raise it by writing to a client that has hung up.
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

  int socket;
  while ((socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0) {
    // A client that never hangs up shall not hang the test.
    const timeval patience = {.tv_sec = 30, .tv_usec = 0};
    for (const int option : {SO_SNDTIMEO, SO_RCVTIMEO}) {
      setsockopt(socket, SOL_SOCKET, option, &patience, sizeof(patience));
    }
    BIO_set_tcp_ndelay(socket, 1);  // or each answer over TLS waits 40 ms
    BIO* connection = BIO_new_socket(socket, BIO_NOCLOSE);
    if (tls_) {
      OpenTunnelIfAsked(socket, connection);
      connection = BIO_push(BIO_new_ssl(tls_.get(), 0), connection);
    }
    Serve(connection);
    BIO_ssl_shutdown(connection);
    BIO_free_all(connection);
    // To close with bytes unread would reset the connection, and the client
    // would see that in place of an orderly end.
    shutdown(socket, SHUT_WR);
    char unread[4096];
    while (recv(socket, unread, sizeof(unread), 0) > 0) continue;
    close(socket);
  }
}

void RawServer::Serve(BIO* connection) {
  const std::string head = ReadHead(connection);
  if (head.empty()) return;
  std::string method, path;
  std::istringstream(head) >> method >> path;

  Lock lock(&mutex_);
  requests_.push_back(head);
  std::string_view rest = answers_[answers_.contains(path) ? path : ""];
  size_t sent;
  while (!rest.empty() &&
         BIO_write_ex(connection, rest.data(), rest.size(), &sent) == 1) {
    rest.remove_prefix(sent);
  }
}

}  // namespace syncer
