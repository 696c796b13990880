// HTTP, as the engine needs it of the system: one exchange at a time, each over
// a connection of its own. Any thread may call.

#ifndef PLATFORM_HTTP_H_
#define PLATFORM_HTTP_H_

#include <stop_token>
#include <string>

namespace platform {

struct HttpCall {
  std::string method;
  std::string url;
  std::string user_agent;
  std::string headers;  // lines, each ending in "\r\n"
  std::string body;
};

struct HttpAnswer {
  int error = 0;       // curl's number for what went wrong; 0: all of it came
  int status = 0;      // 0 if none came, or none but a redirect's
  std::string body;    // what came of it, decompressed
  std::string origin;  // of the server that answered, after redirects
};

// Waits for the answer, which may come compressed and from the end of a few
// redirects. The token cuts the exchange short.
HttpAnswer Exchange(const HttpCall& call, const std::stop_token& stop);

// The scheme, host and port of an address: "https://example.com:443". Answers
// 0, or curl's number for why the address is none of HTTP.
int GetOrigin(const std::string& url, std::string* origin);

}  // namespace platform

#endif  // PLATFORM_HTTP_H_
