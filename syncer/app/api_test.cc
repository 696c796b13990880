/*
 * Tests how API builds its calls, with a subclass that records what reaches ApiCall instead of
 * sending it. A test makes a public call, then compares the recorded endpoint, bytes and
 * compression flag, which the next call overwrites. The sign-out test needs no instance.
 */
#include "syncer/app/api.h"

#include <gtest/gtest.h>

#include "api.pb.h"

namespace syncer {
namespace {

class TestApi : public API {
 public:
  // The base constructor only stores the delegate, and nothing here uses it, so null will do.
  TestApi() : API(nullptr, "", "", "", "") {}

  std::unique_ptr<API> Copy() const override { return nullptr; }
  void StopAcceptingRequests() override {}
  void ResumeAcceptingRequests() override {}
  bool DownloadBulkPayload(const std::string&, Payload*) override {
    return false;
  }
  bool CdnDownloadHashToPath(const std::string&, const std::string&) override {
    return false;
  }

  // Of the last call.
  std::string call, request;
  bool compress = false;

 protected:
  void FillDeviceVersion(proto::api::DeviceVersion* device_version) override {
    device_version->set_version("1.2");
  }
  bool ApiCall(const std::string& call, const std::string& request,
               google::protobuf::Message*, bool compress,
               int* status_code) override {
    // The parameters hide the fields of the same names, hence `this->`.
    this->call = call;
    this->request = request;
    this->compress = compress;
    // Null for all operations but SavePayloads.
    if (status_code != nullptr) *status_code = 200;
    return true;
  }
};

// "GetParcels" to "get-parcels".
std::string Kebab(const std::string& name) {
  std::string result;
  for (const char c : name) {
    // No hyphen goes before the first letter, but one before each later capital: "ABc" becomes
    // "a-bc".
    if (std::isupper(c) && !result.empty()) result += '-';
    result += std::tolower(c);
  }
  return result;
}

TEST(Api, EveryOperationCallsItsEndpoint) {
  TestApi api;
  int count = 0;
  const auto check = [&](const std::string& operation,
                         const std::string& endpoint) {
    ++count;
    EXPECT_EQ(endpoint, Kebab(operation));
    EXPECT_EQ(api.call, endpoint);
    // Field 1 with 5 bytes, in it field 2 with the 3 bytes "1.2". The literal is split because a
    // hex escape takes all hex digits that follow: "\x031" would be one escape.
    EXPECT_EQ(api.request,
              "\n\x05\x12\x03"
              "1.2")
        << operation;
    EXPECT_FALSE(api.compress);
  };
// Expands to a block for each endpoint, so that each has a response of its own type.
#define CALL(operation, endpoint, Request, Response)              \
  {                                                               \
    proto::api::Response response;                                \
    EXPECT_TRUE(api.operation(proto::api::Request(), &response)); \
    check(#operation, endpoint);                                  \
  }
  SYNCER_ENDPOINTS(CALL)
#undef CALL
  EXPECT_EQ(count, 57);
}

TEST(Api, SavePayloads) {
  TestApi api;
  proto::api::SavePayloadsRequest request;
  // Must give way to the "1.2" of FillDeviceVersion in what is sent, yet remain in the caller's
  // request.
  request.mutable_device_version()->set_version("0.1");
  request.set_client_sequence(7);
  for (const bool compress : {false, true}) {
    request.set_compress_request(compress);
    const std::string before = request.DebugString();
    proto::api::SyncerResponse response;
    int status_code = 0;
    EXPECT_TRUE(api.SavePayloads(request, &response, &status_code));
    EXPECT_EQ(status_code, 200);
    EXPECT_EQ(api.call, "save-payloads");
    EXPECT_EQ(api.compress, compress);
    proto::api::SavePayloadsRequest sent;
    ASSERT_TRUE(sent.ParseFromString(api.request));
    EXPECT_EQ(sent.device_version().version(), "1.2");
    EXPECT_EQ(sent.client_sequence(), 7);
    EXPECT_EQ(request.DebugString(), before);
  }
}

TEST(Api, SignOutReason) {
  using proto::api::SignOutReason;
  const std::string text = "<p>OAuth token is invalid or expired";
  EXPECT_EQ(API::GetSignOutReason(""), SignOutReason::VALID_TOKEN);
  // The expiry text alone must not sign anyone out.
  EXPECT_EQ(API::GetSignOutReason("(simple expiration)"),
            SignOutReason::VALID_TOKEN);
  EXPECT_EQ(API::GetSignOutReason(text), SignOutReason::INVALID_TOKEN);
  EXPECT_EQ(API::GetSignOutReason(text + " (simple expiration)</p>"),
            SignOutReason::EXPIRED_TOKEN);
}

}  // namespace
}  // namespace syncer
