/*
 * Serves HTTP on the loopback address, with one thread that accepts connections and a detached
 * thread for each of them. Such a thread reads one request, notes it, lets a handler or the
 * default reply answer it and closes the connection. Handlers, noted requests and open sockets sit
 * under one mutex, and a condition variable tells of new requests and closed sockets. The
 * destructor waits on it, as the detached threads use the server's members until they end.
 */
#include "testing/sample_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "api.pb.h"
#include "platform/gzip.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "testing/wait.h"

namespace syncer {
namespace {

using Request = SampleServer::Request;
using Reply = SampleServer::Reply;

// Requests arrive with a full path, so names are brought to that form before they serve as keys:
// "get-parcels" becomes "/2/get-parcels".
std::string Path(const std::string& name) {
  return name.starts_with("/") ? name : "/2/" + name;
}

// Adds what has arrived to `data`. False if the client has hung up.
bool Receive(int socket, std::string* data) {
  char buffer[1 << 16];
  const ssize_t size = recv(socket, buffer, sizeof(buffer), 0);
  if (size > 0) data->append(buffer, size);
  return size > 0;
}

// Reads "PUT /2/update HTTP/1.1", a line for each header, an empty line and the
// body. False if the client hangs up first.
bool ReceiveRequest(int socket, Request* request) {
  std::string data;
  size_t head_size;
  while ((head_size = data.find("\r\n\r\n")) == std::string::npos) {
    if (!Receive(socket, &data)) return false;
  }
  // From here the size includes the empty line: with the mark found at 40, the body starts at 44.
  head_size += 4;

  std::istringstream head(data.substr(0, head_size));
  std::string line;
  head >> request->method >> request->path;
  std::getline(head, line);
  while (std::getline(head, line) && line != "\r") {
    std::istringstream field(line);
    std::string name;
    std::getline(field, name, ':');
    std::transform(name.begin(), name.end(), name.begin(), ::tolower);
    std::getline(field >> std::ws, request->headers[name], '\r');
  }

  const auto length = request->headers.find("content-length");
  const size_t body_size =
      length == request->headers.end()
          ? 0
          : std::strtoul(length->second.c_str(), nullptr, 10);
  while (data.size() < head_size + body_size) {
    if (!Receive(socket, &data)) return false;
  }
  request->body = data.substr(head_size);
  if (request->headers.count("content-encoding") > 0) {
    request->body = platform::Gunzip(request->body, INT32_MAX, {}).value_or("");
  }
  return true;
}

void SendReply(int socket, const Reply& reply) {
  // A reply to be cut short promises one byte more than it has: for the body "abc" it announces 4
  // and sends 3, and then Serve closes the connection.
  const size_t size = reply.body.size() + (reply.cut_short ? 1 : 0);
  const std::string data = "HTTP/1.1 " + std::to_string(reply.status) +
                           " \r\nContent-Length: " + std::to_string(size) +
                           "\r\nConnection: close\r\n" + reply.headers +
                           "\r\n" + reply.body;
  size_t sent = 0;
  while (sent < data.size()) {
    // MSG_NOSIGNAL makes a client that is gone an error here instead of a SIGPIPE, which by
    // default ends the process.
    const ssize_t part =
        send(socket, data.data() + sent, data.size() - sent, MSG_NOSIGNAL);
    if (part < 0) return;
    sent += part;
  }
}

// Whether the client hangs up within a time; -1 is for good.
bool HangsUpWithin(int msec, int socket) {
  pollfd connection = {socket, POLLRDHUP, 0};
  return poll(&connection, 1, msec) > 0;
}

}  // namespace

SampleServer::SampleServer(int port)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const int on = 1;
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  CHECK(bind(listener_, reinterpret_cast<sockaddr*>(&address),
             sizeof(address)) == 0);
  CHECK(listen(listener_, SOMAXCONN) == 0);
  acceptor_ = std::thread(&SampleServer::Accept, this);
}

SampleServer::~SampleServer() {
  // The order matters: the shutdown ends the blocked accept4, and after the join no socket can be
  // added, so the loop below reaches all that are left. Shutting them down wakes the threads that
  // wait in recv or poll.
  shutdown(listener_, SHUT_RDWR);
  acceptor_.join();
  close(listener_);
  Lock lock(&mutex_);
  for (const int socket : sockets_) shutdown(socket, SHUT_RDWR);
  while (!sockets_.empty()) changed_.Wait();
}

std::string SampleServer::url() const {
  sockaddr_in address;
  socklen_t size = sizeof(address);
  getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
  return "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
}

void SampleServer::Answer(const std::string& name, const Reply& reply) {
  Handle(name, [reply](const Request&) { return reply; });
}

void SampleServer::Handle(const std::string& name, const Handler& handler) {
  Lock lock(&mutex_);
  handlers_[Path(name)] = handler;
}

std::vector<Request> SampleServer::Requests(const std::string& name) {
  Lock lock(&mutex_);
  return requests_[Path(name)];
}

bool SampleServer::WaitForRequests(const std::string& name, size_t count) {
  Lock lock(&mutex_);
  // A reference into a std::map stays valid while other paths are added, so it can be kept across
  // the wait.
  const std::vector<Request>& requests = requests_[Path(name)];
  return WaitUntil(&changed_, [&] { return requests.size() >= count; });
}

void SampleServer::Accept() {
  while (true) {
    const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) return;
    Lock lock(&mutex_);
    sockets_.insert(socket);
    std::thread(&SampleServer::Serve, this, socket).detach();
  }
}

void SampleServer::Serve(int socket) {
  Request request;
  if (ReceiveRequest(socket, &request)) {
    Handler handler;
    {
      // The request is noted before it is answered, so whoever has the answer also finds the
      // request in Requests. The handler is copied out and runs without the lock, hence it may
      // call this server's own methods.
      Lock lock(&mutex_);
      requests_[request.path].push_back(request);
      changed_.Broadcast();
      const auto found = handlers_.find(request.path);
      if (found != handlers_.end()) handler = found->second;
    }
    const Reply reply = handler ? handler(request) : DefaultReply(request);
    if (!HangsUpWithin(reply.delay_msec, socket)) SendReply(socket, reply);
  }
  Lock lock(&mutex_);
  // Closing and erasing under one lock keeps the set right: accept4 may hand out the same number
  // at once, but Accept can't insert it before the old entry is gone.
  close(socket);
  sockets_.erase(socket);
  changed_.Broadcast();
}

Reply SampleServer::DefaultReply(const Request& request) {
  if (!request.path.starts_with("/2/")) return {.status = 404};
  if (request.path != Path("save-payloads")) return {};
  proto::api::SavePayloadsRequest saved;
  if (!saved.ParsePartialFromString(request.body)) return {.status = 400};
  proto::api::SyncerResponse response;
  save_echo_.Answer(saved, &response);
  return {.body = ToBytes(response)};
}

}  // namespace syncer
