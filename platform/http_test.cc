#include "platform/http.h"

#include <curl/curl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "platform/gzip.h"
#include "testing/authority.h"
#include "testing/raw_server.h"
#include "testing/sample_server.h"

namespace platform {
namespace {

namespace fs = std::filesystem;
using syncer::Authority;
using syncer::RawServer;
using syncer::SampleServer;

TEST(Http, OriginOfAnAddress) {
  const struct {
    std::string url;
    std::string origin;  // empty: none of HTTP
  } cases[] = {
      {"https://Example.com", "https://example.com:443/"},
      {"HTTP://user:word@example.com:81/a?b#c", "http://example.com:81/"},
      {"https://example.com@other.com/" + std::string(9000, 'a'),
       "https://other.com:443/"},
      {"example.com/httpdocs", ""},
      {"file:///etc/http://passwd", ""},
      {"http://", ""},
      {"", ""},
  };
  for (const auto& c : cases) {
    std::string origin;
    if (GetOrigin(c.url, &origin) != 0) origin.clear();
    EXPECT_EQ(origin, c.origin);
  }
}

HttpAnswer Put(const std::string& url) {
  return Exchange({"PUT", url, "agent", "Authorization: Bearer t\r\n", "data"},
                  {});
}

SampleServer::Reply RedirectTo(int status, const std::string& url) {
  return {.status = status, .headers = "Location: " + url + "\r\n"};
}

TEST(Http, RedirectKeepsTheBodyAndDropsTheToken) {
  SampleServer server, other;
  other.Answer("/there", {.body = "answer"});
  size_t count = 0;
  for (const int status : {301, 302, 303, 307, 308}) {
    server.Answer("/away", RedirectTo(status, other.url() + "/there"));
    const HttpAnswer answer = Put(server.url() + "/away");
    EXPECT_EQ(answer.error, 0);
    EXPECT_EQ(answer.status, 200);
    EXPECT_EQ(answer.body, "answer");
    EXPECT_EQ(answer.origin, other.url() + "/");
    ASSERT_EQ(other.Requests("/there").size(), ++count);
    const auto request = other.Requests("/there").back();
    EXPECT_EQ(request.method, "PUT");
    EXPECT_EQ(request.body, "data");
    EXPECT_EQ(request.headers.count("authorization"), 0u);
  }

  server.Answer("/near", RedirectTo(302, "/here"));
  server.Answer("/here", {});
  EXPECT_EQ(Put(server.url() + "/near").status, 200);
  EXPECT_EQ(server.Requests("/here").at(0).headers.at("authorization"),
            "Bearer t");
}

TEST(Http, WhatIsNoWholeAnswer) {
  SampleServer server;
  server.Answer("/cut", {.body = "part", .cut_short = true});
  server.Answer("/loop", RedirectTo(302, "/loop"));
  server.Answer("/file", RedirectTo(302, "file:///etc/passwd"));
  const struct {
    std::string url;
    int error, status;
  } cases[] = {
      {server.url() + "/cut", CURLE_PARTIAL_FILE, 200},
      {server.url() + "/loop", CURLE_TOO_MANY_REDIRECTS, 0},
      {server.url() + "/file", CURLE_UNSUPPORTED_PROTOCOL, 0},
      {"file:///etc/passwd", CURLE_UNSUPPORTED_PROTOCOL, 0},
      {"http://127.0.0.1:1/", CURLE_COULDNT_CONNECT, 0},
  };
  for (const auto& c : cases) {
    const HttpAnswer answer = Put(c.url);
    EXPECT_EQ(answer.error, c.error) << c.url;
    EXPECT_EQ(answer.status, c.status) << c.url;
    EXPECT_EQ(answer.body, "") << c.url;
  }
}

TEST(Http, AServerThatFallsSilentEndsTheExchange) {
  SampleServer server;
  server.Answer("/silent", {.delay_msec = 10'000});
  const ScopedHttpSettings settings({.idle_seconds = 1});
  // A body would count as progress for some seconds after it was sent.
  const HttpAnswer answer =
      Exchange({"GET", server.url() + "/silent", "", "", ""}, {});
  EXPECT_EQ(answer.error, CURLE_OPERATION_TIMEDOUT);
}

TEST(Http, AnswerIsDecompressed) {
  SampleServer server;
  const std::string text(100000, 'a');
  server.Answer("/zip",
                {.body = Gzip(text), .headers = "Content-Encoding: gzip\r\n"});
  EXPECT_EQ(Put(server.url() + "/zip").body, text);
}

constexpr char kOk[] = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

std::string RawRedirectTo(const std::string& url) {
  return "HTTP/1.1 307 \r\nConnection: close\r\nLocation: " + url + "\r\n\r\n";
}

TEST(Http, FailedAllocationEndsTheExchange) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "A sanitizer ends the process itself.";
#endif
  RawServer server;
  const std::string body(70 << 20, 'a');
  server.Answer("HTTP/1.1 200 OK\r\n\r\n" + body, "/plain");
  std::string zip =
      "HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n\r\n" + Gzip(body);
  server.Answer(zip, "/zip");
  // A stream that says it is empty is given up before it takes any memory.
  server.Answer(zip.replace(zip.size() - 4, 4, 4, '\0'), "/lie");
  server.Answer(kOk);
  // The server's thread takes its share of the address space.
  ASSERT_EQ(Put(server.url()).status, 200);

  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  rlim_t pages_in_use = 0;
  std::ifstream("/proc/self/statm") >> pages_in_use;
  const rlimit tight = {pages_in_use * getpagesize() + (16 << 20),
                        before.rlim_max};
  setrlimit(RLIMIT_AS, &tight);
  EXPECT_EQ(Put(server.url() + "/plain").error, CURLE_OUT_OF_MEMORY);
  EXPECT_EQ(Put(server.url() + "/zip").error, CURLE_OUT_OF_MEMORY);
  EXPECT_EQ(Put(server.url() + "/lie").error, CURLE_BAD_CONTENT_ENCODING);
  setrlimit(RLIMIT_AS, &before);
}

// While it exists the environment says this of proxies, and nothing else.
class ProxyVariables {
 public:
  ProxyVariables(
      std::initializer_list<std::pair<std::string, std::string>> values) {
    for (const char* name :
         {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY",
          "no_proxy", "NO_PROXY"}) {
      const char* value = getenv(name);
      before_[name] = value == nullptr ? "" : value;
      unsetenv(name);
    }
    for (const auto& [name, value] : values) Set(name, value);
  }
  ~ProxyVariables() {
    for (const auto& [name, value] : before_) Set(name, value);
  }

 private:
  static void Set(const std::string& name, const std::string& value) {
    unsetenv(name.c_str());
    if (!value.empty()) setenv(name.c_str(), value.c_str(), 1);
  }

  std::map<std::string, std::string> before_;
};

TEST(Http, NoProxyLeadsToThisMachine) {
  RawServer proxy;
  const struct {
    std::string variable, scheme;
  } ways[] = {{"http_proxy", "http://"},
              {"https_proxy", "https://"},
              {"all_proxy", "http://"},
              {"ALL_PROXY", "https://"}};
  const struct {
    std::string host;
    size_t proxied;
  } cases[] = {
      {"localhost", 0},
      {"LocalHost", 0},
      {"127.0.0.1", 0},
      {"127.200.3.4", 0},
      {"127.1", 0},
      {"2130706433", 0},
      {"[::1]", 0},
      {"[0:0:0:0:0:0:0:1]", 0},
      {"[::ffff:127.0.0.1]", 0},
      {"server.invalid", 1},
      {"localhost.invalid", 1},
      {"127.0.0.1.invalid", 1},
      {"127.0.0.1:@a.invalid", 1},
  };
  for (const auto& way : ways) {
    const ProxyVariables variables = {{way.variable, proxy.url()}};
    for (const auto& c : cases) {
      Put(way.scheme + c.host + ":1/");
      EXPECT_EQ(proxy.TakeRequests().size(), c.proxied)
          << way.variable << " " << c.host;
    }
  }
}

TEST(Http, ProxyIsChosenAnewAfterARedirect) {
  RawServer proxy, server;
  const ProxyVariables variables = {{"http_proxy", proxy.url()}};
  server.Answer(RawRedirectTo("http://server.invalid/"));
  proxy.Answer(RawRedirectTo(server.url() + "/back"));
  server.Answer(kOk, "/back");
  EXPECT_EQ(Put(server.url()).status, 200);
  EXPECT_EQ(proxy.TakeRequests().size(), 1u);

  EXPECT_EQ(Put("http://server.invalid/").status, 200);
  EXPECT_EQ(proxy.TakeRequests().size(), 1u);
}

TEST(Http, UsersOwnExceptionsFromTheProxyHold) {
  RawServer proxy;
  const struct {
    std::string variable, value;
    size_t proxied;
  } cases[] = {{"no_proxy", "a.invalid", 1},
               {"no_proxy", "a.invalid, 0.0.0.0", 0},
               {"NO_PROXY", "0.0.0.0", 0},
               {"no_proxy", "*", 0}};
  for (const auto& c : cases) {
    const ProxyVariables variables = {{"http_proxy", proxy.url()},
                                      {c.variable, c.value}};
    // Not an address of loopback, yet nothing leaves the machine.
    Put("http://0.0.0.0:1/");
    Put("http://localhost:1/");
    EXPECT_EQ(proxy.TakeRequests().size(), c.proxied) << c.value;
  }
}

constexpr char kThisMachine[] = "IP:127.0.0.1";

TEST(Https, CertificatesAreChecked) {
  const Authority authority, stranger;
  const struct {
    std::string name;
    std::shared_ptr<SSL_CTX> tls;
    bool passes;
  } cases[] = {
      {"trusted", authority.Certify(kThisMachine), true},
      {"untrusted", stranger.Certify(kThisMachine), false},
      {"wrong name", authority.Certify("DNS:server.invalid"), false},
      {"expired", authority.Certify(kThisMachine, -1), false},
  };
  const std::string missing = authority.folder() + "/missing";
  const HttpSettings machines[] = {
      {.bundle = authority.bundle(), .folder = authority.folder()},
      {.bundle = authority.bundle(), .folder = missing},
      {.bundle = missing, .folder = authority.folder()},
      {.bundle = authority.bundle()},
      {.folder = authority.folder()},
      {.bundle = missing, .folder = missing},
      {},
  };
  for (const HttpSettings& machine : machines) {
    const ScopedHttpSettings settings(machine);
    const bool knows_authority = machine.bundle == authority.bundle() ||
                                 machine.folder == authority.folder();
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name + " " + machine.bundle + " " + machine.folder);
      RawServer server(c.tls);
      server.Answer(kOk);
      const bool passes = c.passes && knows_authority;
      EXPECT_EQ(Put(server.url()).error,
                passes ? CURLE_OK : CURLE_PEER_FAILED_VERIFICATION);
      EXPECT_EQ(server.TakeRequests().size(), passes ? 1u : 0u);
    }
  }
}

TEST(Https, RedirectsAreAsSafeAsTheFirstConnection) {
  const Authority authority;
  const ScopedHttpSettings trust({.bundle = authority.bundle()});
  RawServer server(authority.Certify(kThisMachine));
  const struct {
    std::shared_ptr<SSL_CTX> tls;
    int error;
  } cases[] = {
      {authority.Certify(kThisMachine), CURLE_OK},
      {Authority().Certify(kThisMachine), CURLE_PEER_FAILED_VERIFICATION},
      {nullptr, CURLE_UNSUPPORTED_PROTOCOL},
  };
  for (const auto& c : cases) {
    RawServer other(c.tls);
    other.Answer(kOk);
    server.Answer(RawRedirectTo(other.url()));
    EXPECT_EQ(Put(server.url()).error, c.error);
    EXPECT_EQ(other.TakeRequests().size(), c.error == CURLE_OK ? 1u : 0u);
  }
}

TEST(Https, ReachesTheServerThroughAProxy) {
  const Authority authority;
  const ScopedHttpSettings trust({.bundle = authority.bundle()});
  RawServer server(authority.Certify("DNS:server.invalid"));
  server.Answer(kOk);
  std::string proxy = server.url();
  proxy.erase(4, 1);  // a tunnel is asked for in plain HTTP
  const ProxyVariables variables = {{"https_proxy", proxy}};
  EXPECT_EQ(Put("https://server.invalid/").error, CURLE_OK);
}

TEST(Https, BundleIsReadAgainOnlyWhenItHasChanged) {
  const Authority authority, successor;
  const std::string bundle = authority.bundle();
  const ScopedHttpSettings trust({.bundle = bundle});
  RawServer server(authority.Certify(kThisMachine));
  RawServer next_server(successor.Certify(kThisMachine));
  server.Answer(kOk);
  next_server.Answer(kOk);
  {
    std::jthread at_once[4];
    for (std::jthread& thread : at_once) {
      thread = std::jthread([&] { EXPECT_EQ(Put(server.url()).error, 0); });
    }
  }

  // Only who reads the file can tell that it is spoilt.
  const auto written = fs::last_write_time(bundle);
  std::fstream(bundle).seekp(40) << "spoilt!";
  fs::last_write_time(bundle, written);
  EXPECT_EQ(Put(server.url()).error, 0);

  fs::last_write_time(bundle, written + std::chrono::seconds(1));
  EXPECT_EQ(Put(server.url()).error, CURLE_SSL_CACERT_BADFILE);

  // What failed is tried again, though the time stays.
  fs::rename(successor.bundle(), bundle);
  fs::last_write_time(bundle, written + std::chrono::seconds(1));
  EXPECT_EQ(Put(next_server.url()).error, 0);
  EXPECT_EQ(Put(server.url()).error, CURLE_PEER_FAILED_VERIFICATION);
}

}  // namespace
}  // namespace platform
