// One HTTP exchange that its caller waits for and another thread can cancel.
//
//   const auto request = HttpRequest::Create("GET", url, agent, headers, "");
//   if (request->Execute(&body, &status)) ...
//
// A cancelled exchange goes on in the background, as the server may be about to
// take what was sent, and ends with its object at the latest.

#ifndef DESKTOP_WIN_APPLICATION_HTTP_REQUEST_H_
#define DESKTOP_WIN_APPLICATION_HTTP_REQUEST_H_

#include <memory>
#include <string>
#include <thread>

#include "platform/http.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

class HttpRequest {
 public:
  // `headers` are lines, each ending in "\r\n".
  static std::shared_ptr<HttpRequest> Create(const std::string& method,
                                             const std::string& url,
                                             const std::string& user_agent,
                                             const std::string& headers,
                                             const std::string& request_data);

  HttpRequest(const HttpRequest&) = delete;
  HttpRequest& operator=(const HttpRequest&) = delete;

  // Waits for the end of the exchange. True if the status is 200 and the whole
  // body came. `response_data`, empty before, gets the body also after another
  // status, and `status_code`, which may be null, the status, or 0 if the
  // exchange did not get that far. Called once.
  bool Execute(std::string* response_data, int* status_code);

  // Makes Execute answer false with an empty body, unless the exchange ends
  // before Execute notices. Any thread may call it, at any time.
  void Cancel();

  // Whether the exchange has ended. Any thread may ask.
  bool finished();

 private:
  explicit HttpRequest(platform::HttpCall call);

  void Work(const std::stop_token& stop);
  bool DoExecute(const std::stop_token& stop, std::string* response_data,
                 int* status_code);

  const platform::HttpCall call_;

  Mutex mutex_;  // guards what follows, but for the thread
  CondVar signal_{&mutex_};
  bool done_ = false;  // the result stands, by the exchange or by Cancel
  bool success_ = false;
  std::string response_data_;
  int status_code_ = 0;
  bool finished_ = false;

  std::jthread worker_;  // stopped and joined first of all
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_HTTP_REQUEST_H_
