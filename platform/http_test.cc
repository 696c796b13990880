#include "platform/http.h"

#include <curl/curl.h>
#include <gtest/gtest.h>

#include "platform/gzip.h"
#include "testing/sample_server.h"

namespace platform {
namespace {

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
    int error;
    std::string body;
  } cases[] = {
      {server.url() + "/cut", CURLE_PARTIAL_FILE, "part"},
      {server.url() + "/loop", CURLE_TOO_MANY_REDIRECTS, ""},
      {server.url() + "/file", CURLE_UNSUPPORTED_PROTOCOL, ""},
      {"file:///etc/passwd", CURLE_UNSUPPORTED_PROTOCOL, ""},
      {"http://127.0.0.1:1/", CURLE_COULDNT_CONNECT, ""},
  };
  for (const auto& c : cases) {
    const HttpAnswer answer = Put(c.url);
    EXPECT_EQ(answer.error, c.error) << c.url;
    EXPECT_EQ(answer.status, c.body.empty() ? 0 : 200) << c.url;
    EXPECT_EQ(answer.body, c.body) << c.url;
  }
}

TEST(Http, AnswerIsDecompressed) {
  setenv("http_proxy", "http://127.0.0.1:1", 1);  // of no use on this machine
  SampleServer server;
  const std::string text(100000, 'a');
  server.Answer("/zip",
                {.body = Gzip(text), .headers = "Content-Encoding: gzip\r\n"});
  EXPECT_EQ(Put(server.url() + "/zip").body, text);
}

}  // namespace
}  // namespace platform
