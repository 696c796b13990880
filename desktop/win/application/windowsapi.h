// The server client of the desktop host: syncer::API over HTTP.
//
// Its owner destroys it when no call is running any more. That ends what
// cancelled calls still do in the background.

#ifndef DESKTOP_WIN_APPLICATION_WINDOWSAPI_H_
#define DESKTOP_WIN_APPLICATION_WINDOWSAPI_H_

#include <set>
#include <vector>

#include "syncer/app/api.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

class HttpRequest;

class WindowsAPI : public API {
 public:
  // DeviceVersion::Init comes before the first call.
  WindowsAPI(Delegate* delegate, const std::string& base_url,
             const std::string& oauth_token, const std::string& cdn_base_url,
             const std::string& user_agent, const std::string& user_id);
  ~WindowsAPI() override;

  std::unique_ptr<API> Copy() const override;
  void StopAcceptingRequests() override;
  void ResumeAcceptingRequests() override;
  bool DownloadBulkPayload(const std::string& url, Payload* payload) override;
  bool CdnDownloadHashToPath(const std::string& hash,
                             const std::string& path) override;

 protected:
  void FillDeviceVersion(proto::api::DeviceVersion* device_version) override;
  bool ApiCall(const std::string& call, const std::string& request,
               google::protobuf::Message* response, bool compress,
               int* status_code) override;

 private:
  // One request with the session's token whose answer is parsed. Asks the host
  // to sign the user out if the own server no longer takes the token.
  bool ExecuteRequest(const std::string& method, const std::string& url,
                      const std::string& request_data,
                      google::protobuf::Message* response, bool compress_body,
                      int* status_code);

  // One exchange, unless requests are refused.
  bool DoFetch(const std::string& method, const std::string& url,
               const std::string& headers, const std::string& request_data,
               std::string* response_data, int* status_code);

  // Whether the address leads where the endpoint calls go.
  bool IsOwnServer(const std::string& url) const;

  // Whether the connection is safe, or goes to the own server.
  bool MayHaveToken(const std::string& url) const;

  const std::string user_agent_;

  Mutex mutex_;  // never held during an exchange
  bool accepting_requests_ = true;
  std::set<std::shared_ptr<HttpRequest>> active_requests_;
  // They may still be going on in the background.
  std::vector<std::shared_ptr<HttpRequest>> cancelled_requests_;
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_WINDOWSAPI_H_
