/*
 * Answers API calls from functions that a test sets, and notes the calls it accepts. Operations go
 * through Begin first, which refuses, notes or holds the call, and then run their function if
 * there is one. Script, calls and hanging operations are shared by all copies, whereas stopping
 * and resuming concern one client.
 */
#include "testing/scripted_api.h"

#include <set>

#include "api.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/mutex.h"
#include "testing/wait.h"

namespace syncer {

// Lives as long as the last copy that holds it. The script is outside the mutex because operations
// read it without the lock.
struct ScriptedApi::Shared {
  Script script;

  Mutex mutex;  // guards what follows
  CondVar changed{&mutex};
  std::vector<Call> calls;
  std::set<std::string> hanging;
};

ScriptedApi::ScriptedApi() : ScriptedApi(std::make_shared<Shared>()) {}

ScriptedApi::ScriptedApi(std::shared_ptr<Shared> shared)
    : API(nullptr, "", "", "", ""), shared_(std::move(shared)) {}

ScriptedApi::~ScriptedApi() = default;

ScriptedApi::Script& ScriptedApi::on() { return shared_->script; }

void ScriptedApi::Hang(const std::string& operation) {
  Lock lock(&shared_->mutex);
  shared_->hanging.insert(operation);
}

void ScriptedApi::Release(const std::string& operation) {
  Lock lock(&shared_->mutex);
  shared_->hanging.erase(operation);
  shared_->changed.Broadcast();
}

std::vector<ScriptedApi::Call> ScriptedApi::calls() {
  Lock lock(&shared_->mutex);
  return shared_->calls;
}

bool ScriptedApi::WaitForCalls(size_t count) {
  Lock lock(&shared_->mutex);
  return WaitUntil(&shared_->changed,
                   [&] { return shared_->calls.size() >= count; });
}

std::unique_ptr<API> ScriptedApi::Copy() const {
  // The constructor is private, so std::make_unique couldn't call it.
  return std::unique_ptr<API>(new ScriptedApi(shared_));
}

void ScriptedApi::StopAcceptingRequests() {
  Lock lock(&shared_->mutex);
  accepting_requests_ = false;
  ++stops_;
  shared_->changed.Broadcast();
}

void ScriptedApi::ResumeAcceptingRequests() {
  Lock lock(&shared_->mutex);
  accepting_requests_ = true;
}

bool ScriptedApi::Begin(const std::string& operation,
                        const std::string& request) {
  Lock lock(&shared_->mutex);
  if (!accepting_requests_) return false;
  // Noted before the wait, so WaitForCalls also counts a call that hangs.
  shared_->calls.push_back({operation, request});
  shared_->changed.Broadcast();
  // A count tells of a stop where the flag could not: if the client stops and resumes before this
  // thread wakes, accepting_requests_ is true again, but stops_ has gone from 0 to 1, say, and the
  // call still fails.
  const int stops = stops_;
  while (shared_->hanging.count(operation) > 0 && stops == stops_) {
    shared_->changed.Wait();
  }
  return stops == stops_;
}

// Begin comes first, so an accepted call without a function is noted too before it answers false.
// The function runs after Begin has let go of the mutex, so it may use this object.
#define SYNCER_DEFINE_OPERATION(operation, endpoint, Request, Response) \
  bool ScriptedApi::operation(const proto::api::Request& request,       \
                              proto::api::Response* response) {         \
    return Begin(#operation, ToBytes(request)) && on().operation &&     \
           on().operation(request, response);                           \
  }
SYNCER_ENDPOINTS(SYNCER_DEFINE_OPERATION)
#undef SYNCER_DEFINE_OPERATION

bool ScriptedApi::SavePayloads(const proto::api::SavePayloadsRequest& request,
                               proto::api::SyncerResponse* response,
                               int* status_code) {
  return Begin("SavePayloads", ToBytes(request)) && on().SavePayloads &&
         on().SavePayloads(request, response, status_code);
}

bool ScriptedApi::DownloadBulkPayload(const std::string& url,
                                      Payload* payload) {
  return Begin("DownloadBulkPayload", url) && on().DownloadBulkPayload &&
         on().DownloadBulkPayload(url, payload);
}

bool ScriptedApi::CdnDownloadHashToPath(const std::string& hash,
                                        const std::string& path) {
  return Begin("CdnDownloadHashToPath", hash) && on().CdnDownloadHashToPath &&
         on().CdnDownloadHashToPath(hash, path);
}

}  // namespace syncer
