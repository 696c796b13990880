// HTTP, as the engine needs it of the system: one exchange at a time, each over
// a connection of its own. Any thread may call.

#ifndef PLATFORM_HTTP_H_
#define PLATFORM_HTTP_H_

#include <cstddef>
#include <cstdint>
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
  int error = 0;   // curl's number for what went wrong; 0: all of it came
  int status = 0;  // 0 if no whole head came, or none but a redirect's
  std::string body = {};    // decompressed; empty after an error
  std::string origin = {};  // of the server that answered, after redirects
};

// Waits for the answer, which may come in one layer of gzip and from the end of
// a few redirects. The token cuts the exchange short. A proxy that the
// environment names is used for all hosts but this machine.
HttpAnswer Exchange(const HttpCall& call, const std::stop_token& stop);

// The scheme, host and port of an address, and a slash:
// "https://example.com:443/". Answers 0, or curl's number for why the address
// is none of HTTP.
int GetOrigin(const std::string& url, std::string* origin);

struct HttpSettings {
  // Before and after decompression. No message can be larger.
  size_t largest_body = INT32_MAX;
  // For so long an exchange may stand still.
  long idle_seconds = 60;
  // The authorities whose certificates are trusted: a file of many, and a
  // folder that has them by the hash of their name. Either may be missing.
  // Empty: that of the machine.
  std::string bundle = {};
  std::string folder = {};
};

// A test's settings for all exchanges of the process, while it exists. Only one
// at a time, made and destroyed while no exchange runs.
class ScopedHttpSettings {
 public:
  explicit ScopedHttpSettings(HttpSettings settings);
  ~ScopedHttpSettings();

  ScopedHttpSettings(const ScopedHttpSettings&) = delete;
  ScopedHttpSettings& operator=(const ScopedHttpSettings&) = delete;

 private:
  const HttpSettings settings_;
};

}  // namespace platform

#endif  // PLATFORM_HTTP_H_
