// The engine's only road to the server.
//
//   proto::api::SyncerResponse response;
//   if (api->GetParcels(request, &response)) Apply(response);
//
// Every call waits for the answer and may come from any thread. It answers
// false when there is no network, when the server refuses or answers something
// unreadable, and when the client stops accepting requests meanwhile. After
// false the response holds nothing of use, and the caller tries again later or
// reports the failure.

#ifndef SYNCER_APP_API_H_
#define SYNCER_APP_API_H_

#include <memory>
#include <string>

#include "syncer/app/endpoints.h"

namespace google::protobuf {
class Message;
}

namespace proto::api {
class DeviceVersion;
class SavePayloadsRequest;
enum SignOutReason_Code : int;
#define SYNCER_DECLARE_MESSAGES(operation, endpoint, Request, Response) \
  class Request;                                                        \
  class Response;
SYNCER_ENDPOINTS(SYNCER_DECLARE_MESSAGES)
#undef SYNCER_DECLARE_MESSAGES
}  // namespace proto::api

namespace syncer {

class Delegate;
class Payload;

class API {
 public:
  // Borrows the delegate, which the client asks to sign the user out.
  API(Delegate* delegate, const std::string& base_url,
      const std::string& oauth_token, const std::string& cdn_base_url,
      const std::string& user_id);
  virtual ~API();

  API(const API&) = delete;
  API& operator=(const API&) = delete;

  // A client with the same settings, stopped and resumed on its own.
  virtual std::unique_ptr<API> Copy() const = 0;

  // Makes the calls in flight answer false at once, and every call after them
  // until ResumeAcceptingRequests.
  virtual void StopAcceptingRequests() = 0;
  virtual void ResumeAcceptingRequests() = 0;

  // One operation for each endpoint:
  //
  //   bool GetParcels(const proto::api::GetParcelsRequest& request,
  //                   proto::api::SyncerResponse* response);
  //
  // It sends a copy of the request that describes this device.
#define SYNCER_DECLARE_OPERATION(operation, endpoint, Request, Response) \
  virtual bool operation(const proto::api::Request& request,             \
                         proto::api::Response* response);
  SYNCER_ENDPOINTS(SYNCER_DECLARE_OPERATION)
#undef SYNCER_DECLARE_OPERATION

  // Compresses a large body if the request's `compress_request` is set.
  // `status_code` gets the HTTP status, 0 if none arrived, and keeps its value
  // if the client was not accepting requests.
  virtual bool SavePayloads(const proto::api::SavePayloadsRequest& request,
                            proto::api::SyncerResponse* response,
                            int* status_code);

  // Fetches one of the further payloads that a response names.
  virtual bool DownloadBulkPayload(const std::string& url,
                                   Payload* payload) = 0;

  // Fetches the content file of a hash. Fails if `path` exists.
  virtual bool CdnDownloadHashToPath(const std::string& hash,
                                     const std::string& path) = 0;

  // What the body of a failed call says about the session token.
  static proto::api::SignOutReason_Code GetSignOutReason(
      const std::string& body);

 protected:
  // Writes what the server shall know of this device.
  virtual void FillDeviceVersion(proto::api::DeviceVersion* device_version) = 0;

  // Sends one request to the endpoint named `call` and parses the answer.
  // `status_code` may be null.
  virtual bool ApiCall(const std::string& call, const std::string& request,
                       google::protobuf::Message* response, bool compress,
                       int* status_code) = 0;

  Delegate* const delegate_;
  const std::string base_url_;
  const std::string oauth_token_;
  const std::string cdn_base_url_;
  const std::string user_id_;

 private:
  template <typename Request>
  std::string Serialize(const Request& request);
};

}  // namespace syncer

#endif  // SYNCER_APP_API_H_
