/*
 * Leads the typed operations into the one virtual ApiCall, which a subclass supplies. Serialize
 * copies the request, lets the subclass's FillDeviceVersion complete the copy and turns it into
 * bytes. Of the operations here, SavePayloads alone passes on a choice of compression and a place
 * for the status.
 */
#include "syncer/app/api.h"

#include "api.pb.h"
#include "syncer/core/base/bytes.h"

namespace syncer {

API::API(Delegate* delegate, const std::string& base_url,
         const std::string& oauth_token, const std::string& cdn_base_url,
         const std::string& user_id)
    : delegate_(delegate),
      base_url_(base_url),
      oauth_token_(oauth_token),
      cdn_base_url_(cdn_base_url),
      user_id_(user_id) {}

API::~API() = default;

template <typename Request>
std::string API::Serialize(const Request& request) {
  // The request is const and stays as the caller made it; only the copy gets the device version.
  Request copy = request;
  FillDeviceVersion(copy.mutable_device_version());
  return ToBytes(copy);
}

#define SYNCER_DEFINE_OPERATION(operation, endpoint, Request, Response)     \
  bool API::operation(const proto::api::Request& request,                   \
                      proto::api::Response* response) {                     \
    return ApiCall(endpoint, Serialize(request), response, false, nullptr); \
  }
SYNCER_ENDPOINTS(SYNCER_DEFINE_OPERATION)
#undef SYNCER_DEFINE_OPERATION

bool API::SavePayloads(const proto::api::SavePayloadsRequest& request,
                       proto::api::SyncerResponse* response, int* status_code) {
  return ApiCall("save-payloads", Serialize(request), response,
                 request.compress_request(), status_code);
}

proto::api::SignOutReason_Code API::GetSignOutReason(const std::string& body) {
  const auto has = [&body](const char* text) {
    return body.find(text) != std::string::npos;
  };
  // This text decides first: "(simple expiration)" without it still gives VALID_TOKEN.
  if (!has("OAuth token is invalid or expired")) {
    return proto::api::SignOutReason::VALID_TOKEN;
  }
  return has("(simple expiration)") ? proto::api::SignOutReason::EXPIRED_TOKEN
                                    : proto::api::SignOutReason::INVALID_TOKEN;
}

}  // namespace syncer
