#include "desktop/win/application/http_request.h"

#include <system_error>

#include "syncer/core/base/log.h"

namespace syncer {

std::shared_ptr<HttpRequest> HttpRequest::Create(
    const std::string& method, const std::string& url,
    const std::string& user_agent, const std::string& headers,
    const std::string& request_data) {
  return std::shared_ptr<HttpRequest>(
      new HttpRequest({method, url, user_agent, headers, request_data}));
}

HttpRequest::HttpRequest(platform::HttpCall call) : call_(std::move(call)) {}

bool HttpRequest::Execute(std::string* response_data, int* status_code) {
  CHECK(response_data);
  CHECK(response_data->empty());
  try {
    worker_ = std::jthread([this](std::stop_token stop) { Work(stop); });
  } catch (const std::system_error& error) {  // too many threads
    LOG(ERROR) << "No thread for a request: " << error.what();
    Cancel();
  }
  Lock lock(&mutex_);
  while (!done_) signal_.Wait();
  if (status_code != nullptr) *status_code = status_code_;
  response_data->swap(response_data_);
  return success_;
}

void HttpRequest::Cancel() {
  Lock lock(&mutex_);
  done_ = true;
  success_ = false;
  response_data_.clear();
  signal_.Broadcast();
}

bool HttpRequest::finished() {
  Lock lock(&mutex_);
  return finished_;
}

void HttpRequest::Work(const std::stop_token& stop) {
  std::string response_data;
  int status_code = 0;
  const bool success = DoExecute(stop, &response_data, &status_code);

  Lock lock(&mutex_);
  done_ = true;
  success_ = success;
  response_data_.swap(response_data);
  status_code_ = status_code;
  finished_ = true;
  signal_.Broadcast();
}

bool HttpRequest::DoExecute(const std::stop_token& stop,
                            std::string* response_data, int* status_code) {
  // The query stays out of the log: it may hold the signature that lets anyone
  // fetch the address.
  const std::string url = call_.url.substr(0, call_.url.find('?'));
  const std::string name = call_.method + " " + url;
  std::string origin;
  if (const int error = platform::GetOrigin(call_.url, &origin); error != 0) {
    LOG(ERROR) << "InternetCrackUrl failed (" << error << ") in cracking "
               << url;
    return false;
  }
  if (call_.body.empty()) {
    LOG(INFO) << name;
  } else {
    LOG(INFO) << name << " (" << call_.body.size() << " bytes)";
  }

  platform::HttpAnswer answer = platform::Exchange(call_, stop);
  if (answer.error != 0) {
    // Part of a body is no use to anyone, least of all as the text of an error.
    if (answer.status == 0 && !stop.stop_requested()) {
      LOG(ERROR) << name << " failed: " << answer.error;
    }
    return false;
  }
  *status_code = answer.status;
  const bool success = answer.status == 200;
  if (!success) {
    LOG(ERROR) << name << " failed with HTTP status: " << answer.status;
  }
  // The text of an error can end the user's session. A server that the request
  // was redirected to never saw the session's token and has no say in that.
  if (success || answer.origin == origin) {
    *response_data = std::move(answer.body);
  }
  return success;
}

}  // namespace syncer
