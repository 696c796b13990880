/*
 * Runs HttpRequest against a SampleServer and against addresses that fail before any answer, and
 * checks the result, status, body and log lines. Further tests cover a thread that can't be
 * started and a cancel that comes before Execute.
 */
#include "desktop/win/application/http_request.h"

#include <gtest/gtest.h>

#include "testing/log_lines.h"
#include "testing/no_threads.h"
#include "testing/sample_server.h"

namespace syncer {
namespace {

TEST(HttpRequest, Results) {
  SampleServer server;
  const std::string url = server.url();
  // The answer is registered under path and query together, while the expected log line ends
  // before the "?".
  const std::string long_query = "?signature=" + std::string(9000, 's');
  server.Answer("/empty", {});
  server.Answer("/long" + long_query, {.body = "a"});
  server.Answer("/no", {.status = 404, .body = "not here"});
  // The status 401 arrives but the body doesn't come whole. So Execute reports 0 and no body, and
  // logs no error, because that is done only where no status came.
  server.Answer("/cut", {.status = 401, .body = "b", .cut_short = true});
  using Lines = std::vector<std::string>;
  const struct {
    std::string url, request_data;
    bool success;
    int status;
    std::string body;
    Lines log, errors;
  } cases[] = {
      {url + "/empty", "", true, 200, "", {"PUT " + url + "/empty"}, {}},
      {url + "/long" + long_query,
       "12345",
       true,
       200,
       "a",
       {"PUT " + url + "/long (5 bytes)"},
       {}},
      {url + "/no",
       "",
       false,
       404,
       "not here",
       {"PUT " + url + "/no"},
       {"PUT " + url + "/no failed with HTTP status: 404"}},
      {url + "/cut", "", false, 0, "", {"PUT " + url + "/cut"}, {}},
      {"http://127.0.0.1:1/?secret",
       "",
       false,
       0,
       "",
       {"PUT http://127.0.0.1:1/"},
       {"PUT http://127.0.0.1:1/ failed: 7"}},
      {"file:///a?secret",
       "",
       false,
       0,
       "",
       {},
       {"InternetCrackUrl failed (5) in cracking file:///a"}},
  };
  for (const auto& c : cases) {
    const LogLines log;
    std::string body;
    // Execute must overwrite this: the failing cases expect 0, which a status left alone would not
    // show.
    int status = -1;
    EXPECT_EQ(HttpRequest::Create("PUT", c.url, "", "", c.request_data)
                  ->Execute(&body, &status),
              c.success);
    EXPECT_EQ(status, c.status);
    EXPECT_EQ(body, c.body);
    EXPECT_EQ(log.Of(LogMessage::INFO), c.log);
    EXPECT_EQ(log.errors(), c.errors);
  }
}

TEST(HttpRequest, FailsWithoutAThread) {
  // Must be in place before Execute, which starts the thread. Execute catches the failure and
  // calls Cancel; that sets `done_`, so the wait ends at once, with the status still at its
  // initial 0.
  const NoThreads no_threads;
  std::string body;
  int status = -1;
  EXPECT_FALSE(HttpRequest::Create("GET", "http://127.0.0.1:1/", "", "", "")
                   ->Execute(&body, &status));
  EXPECT_EQ(status, 0);
}

// What was handed over still reaches the server.
TEST(HttpRequest, CancelledExchangeGoesOn) {
  // Declared before the request and so destroyed after it: the request's thread is joined while
  // the server still exists.
  SampleServer server;
  server.Answer("/slow", {.body = "late", .delay_msec = -1});
  const auto request =
      HttpRequest::Create("PUT", server.url() + "/slow", "", "", "data");
  // `done_` is set before Execute runs. Execute still starts the thread, but then finds the result
  // standing and doesn't wait.
  request->Cancel();
  std::string body;
  EXPECT_FALSE(request->Execute(&body, nullptr));
  EXPECT_EQ(body, "");
  EXPECT_TRUE(server.WaitForRequests("/slow", 1));
  // Only Work sets `finished_`, at the end of the exchange; Cancel leaves it alone.
  EXPECT_FALSE(request->finished());
}

}  // namespace
}  // namespace syncer
