// A syncer::API without a network, for tests of what calls it.
//
//   ScriptedApi api;
//   api.on().GetParcels = [](const proto::api::GetParcelsRequest& request,
//                            proto::api::SyncerResponse* response) {
//     ...
//     return true;
//   };
//
// An operation without a function answers false. Functions are set before other
// threads call; everything else is for any thread.

#ifndef TESTING_SCRIPTED_API_H_
#define TESTING_SCRIPTED_API_H_

#include <functional>
#include <vector>

#include "syncer/app/api.h"

namespace syncer {

class ScriptedApi : public API {
 public:
  // A function for each operation of syncer::API, under its name.
  struct Script {
#define SYNCER_DECLARE_FUNCTION(operation, endpoint, Request, Response)  \
  std::function<bool(const proto::api::Request&, proto::api::Response*)> \
      operation;
    SYNCER_ENDPOINTS(SYNCER_DECLARE_FUNCTION)
#undef SYNCER_DECLARE_FUNCTION
    std::function<bool(const proto::api::SavePayloadsRequest&,
                       proto::api::SyncerResponse*, int* status_code)>
        SavePayloads;
    std::function<bool(const std::string& url, Payload*)> DownloadBulkPayload;
    std::function<bool(const std::string& hash, const std::string& path)>
        CdnDownloadHashToPath;
  };

  struct Call {
    std::string operation;
    std::string request;  // the bytes of the message, or what is downloaded
  };

  ScriptedApi();
  ~ScriptedApi() override;

  Script& on();

  // Lets calls of an operation wait until their client stops accepting
  // requests, which fails them, or until Release, which has them answered.
  void Hang(const std::string& operation);
  void Release(const std::string& operation);

  // The calls so far, those that were refused left out.
  std::vector<Call> calls();

  // Waits until that many came. False if ten seconds were not enough.
  bool WaitForCalls(size_t count);

  // A copy has the same functions and adds to the same calls.
  std::unique_ptr<API> Copy() const override;

  void StopAcceptingRequests() override;
  void ResumeAcceptingRequests() override;

#define SYNCER_OVERRIDE_OPERATION(operation, endpoint, Request, Response) \
  bool operation(const proto::api::Request& request,                      \
                 proto::api::Response* response) override;
  SYNCER_ENDPOINTS(SYNCER_OVERRIDE_OPERATION)
#undef SYNCER_OVERRIDE_OPERATION
  bool SavePayloads(const proto::api::SavePayloadsRequest& request,
                    proto::api::SyncerResponse* response,
                    int* status_code) override;
  bool DownloadBulkPayload(const std::string& url, Payload* payload) override;
  bool CdnDownloadHashToPath(const std::string& hash,
                             const std::string& path) override;

 private:
  struct Shared;

  explicit ScriptedApi(std::shared_ptr<Shared> shared);

  // Unused: the operations don't serialize anything.
  void FillDeviceVersion(proto::api::DeviceVersion*) override {}
  bool ApiCall(const std::string&, const std::string&,
               google::protobuf::Message*, bool, int*) override {
    return false;
  }

  // Notes a call. False if it is refused or was cancelled.
  bool Begin(const std::string& operation, const std::string& request);

  const std::shared_ptr<Shared> shared_;  // with all copies
  bool accepting_requests_ = true;        // these two under its mutex
  int stops_ = 0;
};

}  // namespace syncer

#endif  // TESTING_SCRIPTED_API_H_
