// An endpoint call on the wire:
//
//   PUT /2/save-payloads HTTP/1.1
//   Authorization: Bearer <session token>
//   Accept-Encoding: gzip
//   Content-Encoding: gzip                  if the body is large
//
//   <the request message>
//
// Success is status 200 and a body that parses as the response message.

#include "desktop/win/application/windowsapi.h"

#include <google/protobuf/message.h>

#include <cstdio>
#include <fstream>

#include "api.pb.h"
#include "desktop/win/application/http_request.h"
#include "platform/files.h"
#include "platform/gzip.h"
#include "syncer.pb.h"
#include "syncer/app/delegate.h"
#include "syncer/app/server_message.h"
#include "syncer/core/base/log.h"
#include "wexa/device_version.h"

namespace syncer {
namespace {

// In bytes. A body of exactly this size still goes out plain; 1025 bytes are the first to be
// compressed, if the caller allows it.
constexpr size_t kLargestPlainBody = 1024;

// Empty if the address is none of HTTP.
std::string OriginOf(const std::string& url) {
  std::string origin;
  return platform::GetOrigin(url, &origin) == 0 ? origin : "";
}

// On failure a partly written file may remain, which the caller has to remove.
bool WriteFile(const std::string& path, const std::string& data) {
  std::ofstream file(path, std::ios::binary);
  if (!file) {
    LOG(ERROR) << "Failed to open file: " << path;
    return false;
  }
  file << data;
  file.close();  // a full disk may not show before
  if (!file) LOG(ERROR) << "Failed to write file: " << path;
  return !file.fail();
}

}  // namespace

WindowsAPI::WindowsAPI(Delegate* delegate, const std::string& base_url,
                       const std::string& oauth_token,
                       const std::string& cdn_base_url,
                       const std::string& user_agent,
                       const std::string& user_id)
    : API(delegate, base_url, oauth_token, cdn_base_url, user_id),
      user_agent_(user_agent) {}

WindowsAPI::~WindowsAPI() = default;

// The copy starts out accepting requests and with none of its own, whatever the state of the
// original. Stopping one does not touch the other, but both report to the same delegate.
std::unique_ptr<API> WindowsAPI::Copy() const {
  return std::make_unique<WindowsAPI>(delegate_, base_url_, oauth_token_,
                                      cdn_base_url_, user_agent_, user_id_);
}

void WindowsAPI::StopAcceptingRequests() {
  // DoFetch checks the flag and registers its request under this same lock. So a request is either
  // in the set and gets cancelled here, or finds the flag cleared and never starts.
  Lock lock(&mutex_);
  accepting_requests_ = false;
  for (const auto& request : active_requests_) {
    request->Cancel();
    cancelled_requests_.push_back(request);
  }
  active_requests_.clear();
}

// Lets new requests through. Those already cancelled stay so.
void WindowsAPI::ResumeAcceptingRequests() {
  Lock lock(&mutex_);
  accepting_requests_ = true;
}

void WindowsAPI::FillDeviceVersion(proto::api::DeviceVersion* device_version) {
  CHECK(DeviceVersion::Instance());
  DeviceVersion::Instance()->GetDeviceVersion(device_version);
}

bool WindowsAPI::ApiCall(const std::string& call, const std::string& request,
                         google::protobuf::Message* response, bool compress,
                         int* status_code) {
  return ExecuteRequest("PUT", base_url_ + "/2/" + call, request, response,
                        compress, status_code);
}

bool WindowsAPI::DownloadBulkPayload(const std::string& url, Payload* payload) {
  // An address without an HTTP scheme gets https put in front.
  const bool complete = !OriginOf(url).empty();
  return ExecuteRequest("GET", complete ? url : "https://" + url, "", payload,
                        false, nullptr);
}

bool WindowsAPI::CdnDownloadHashToPath(const std::string& hash,
                                       const std::string& path) {
  std::string data;
  // No headers are passed, so the token is not sent for content files.
  if (!DoFetch("GET", cdn_base_url_ + "/" + hash, "", "", &data, nullptr)) {
    return false;
  }
  // The data goes to a neighbouring file first and gets its name only when complete, so a failed
  // download leaves no half file at the path.
  const std::string temporary = path + ".tmp";
  if (WriteFile(temporary, data)) {
    // A file that already has the name is kept, and the call fails.
    if (platform::MoveWithoutReplacing(temporary, path)) return true;
    LOG(ERROR) << "Couldn't rename '" << temporary << "' to '" << path << "'.";
  }
  std::remove(temporary.c_str());
  return false;
}

bool WindowsAPI::ExecuteRequest(const std::string& method,
                                const std::string& url,
                                const std::string& request_data,
                                google::protobuf::Message* response,
                                bool compress_body, int* status_code) {
  std::string headers;
  // Decided by the address that is asked for, before any redirect.
  if (MayHaveToken(url)) {
    headers += "Authorization: Bearer " + oauth_token_ + "\r\n";
  }
  const bool compress =
      compress_body && request_data.size() > kLargestPlainBody;
  if (compress) headers += "Content-Encoding: gzip\r\n";

  std::string response_data;
  if (!DoFetch(method, url, headers,
               compress ? platform::Gzip(request_data) : request_data,
               &response_data, status_code)) {
    // To sign out may delete the database, and the address may come from a
    // response: no other server has a say, even if it got the token.
    const auto reason = GetSignOutReason(response_data);
    if (reason != proto::api::SignOutReason::VALID_TOKEN && IsOwnServer(url)) {
      delegate_->ClientShouldSignOut(reason, user_id_);
    }
    return false;
  }
  // Reached only after a successful exchange. An answer that does not parse fails the call but
  // signs nobody out.
  if (!ParseServerMessage(response_data, response)) {
    LOG(ERROR) << "Parsing response failed: " << response_data.size();
    return false;
  }
  return true;
}

bool WindowsAPI::DoFetch(const std::string& method, const std::string& url,
                         const std::string& headers,
                         const std::string& request_data,
                         std::string* response_data, int* status_code) {
  std::shared_ptr<HttpRequest> request;
  {
    Lock lock(&mutex_);
    // The status code and the response stay as the caller had them.
    if (!accepting_requests_) return false;
    // Cancelled requests are kept until they have finished, and dropped at the next call after
    // that.
    std::erase_if(cancelled_requests_,
                  [](const auto& cancelled) { return cancelled->finished(); });
    request =
        HttpRequest::Create(method, url, user_agent_, headers, request_data);
    active_requests_.insert(request);
  }
  // Runs without the lock, or StopAcceptingRequests could not get in to cancel it.
  const bool success = request->Execute(response_data, status_code);
  Lock lock(&mutex_);
  // Does nothing if a stop has already moved the request to the cancelled ones.
  active_requests_.erase(request);
  return success;
}

bool WindowsAPI::IsOwnServer(const std::string& url) const {
  const std::string origin = OriginOf(url);
  // Without the first check, two addresses that are none of HTTP would count as the same server,
  // both origins being empty.
  return !origin.empty() && origin == OriginOf(base_url_);
}

bool WindowsAPI::MayHaveToken(const std::string& url) const {
  return OriginOf(url).starts_with("https:") || IsOwnServer(url);
}

}  // namespace syncer
