// A load takes as many exchanges as the server wants:
//
//   "load-object"  the object's id and receipt  -->
//                  <-- data, ids whose checksums it wants to know, more_data
//   "load-object"  sequence 1, those checksums  -->
//                  <-- more data
//
// Each answer is applied before the next request goes out.

#include "syncer/app/object_loader.h"

#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "api.pb.h"
#include "handlers.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

using Fields = std::map<std::string, std::string>;
using proto::handlers::LoadObject;

// Tells the server how far this installation has come.
void FillRequestMetrics(Preferences* preferences,
                        proto::api::ObjectRequest* request) {
  using Times = proto::api::ObjectRequest::Metrics;
  using Setter = void (Times::*)(int64_t);
  constexpr std::pair<const char*, Setter> kTimes[] = {
      {"installed_usec", &Times::set_installed_usec},
      {"zero_partial_usec", &Times::set_zero_partial_usec},
      {"min_updated_usec", &Times::set_min_updated_usec},
  };
  for (const auto& [name, setter] : kTimes) {
    const std::string usec = preferences->Get(name);
    // An unset time stays out of the request and is later recorded as -1 or not at all. Text that
    // is no number is sent as 0.
    if (usec.empty()) continue;
    (request->mutable_metrics()->*setter)(
        std::strtoll(usec.c_str(), nullptr, 10));
  }
}

void AddTimingFields(const proto::api::ObjectRequest::Metrics& times,
                     Fields* fields) {
  // A checkpoint is the server's and may be any number: the difference need not
  // fit an integer until it is divided.
  const auto ms_since = [](int64_t usec) {
    const double elapsed_usec = timestamp() - static_cast<double>(usec);
    // With the clock at 5000000 and a time of 2000000 this gives 3000.
    return std::to_string(static_cast<int64_t>(elapsed_usec / 1000));
  };
  (*fields)["ms_since_zero_partial"] = times.has_zero_partial_usec()
                                           ? ms_since(times.zero_partial_usec())
                                           : "-1";
  (*fields)["ms_since_install"] =
      times.has_installed_usec() ? ms_since(times.installed_usec()) : "-1";
  if (times.has_min_updated_usec()) {
    (*fields)["ms_since_min_updated"] = ms_since(times.min_updated_usec());
  }
}

// One load, from its first request to its last answer. Run works through the exchanges on the
// load's thread, while callers on other threads copy the result so far under the mutex.
class ObjectLoad : public SharedLoad {
 public:
  ObjectLoad(Application* application, Metrics* metrics,
             const std::string& user_action_id, const std::string& id,
             const std::string& secret_path)
      : application_(application),
        metrics_(metrics),
        user_action_id_(user_action_id),
        id_(id),
        secret_path_(secret_path) {}

  void CopyResult(LoadObject::Response* response, Changes* changes);

 private:
  int Run() override;
  void RecordTimeout() override {
    metrics_->Record("load_object_timeout",
                     {{"id", id_}, {"user_action_id", user_action_id_}});
  }

  // Sends the request. `fields` gets what the metrics about the answer carry.
  bool Exchange(const proto::api::ObjectRequest& request,
                proto::api::ObjectResponse* answer, Fields* fields);
  bool Apply(const proto::api::ObjectResponse& answer);

  // Turn the request into the next one.
  void StartOver(proto::api::ObjectRequest* request);
  void GoOn(const proto::api::ObjectResponse& answer,
            proto::api::ObjectRequest* request);

  void FillRoot(proto::api::ObjectRequest* request);

  Application* const application_;
  Metrics* const metrics_;
  const std::string user_action_id_;
  const std::string id_;
  const std::string secret_path_;
  // Taken when the load is made, so the initial latency includes any wait before Run.
  const int64_t start_usec_ = steady_timestamp();

  // Only the load's thread uses these.
  bool answered_once_ = false;
  // Never reset, so one retry has to do for the whole load, however many exchanges it takes.
  bool retried_ = false;

  Mutex mutex_;  // guards the rest
  LoadObject::Response response_;
  Changes changes_{Changes::EDITOR};
};

void ObjectLoad::CopyResult(LoadObject::Response* response, Changes* changes) {
  // One lock for both, so that the response and the change set stem from the same answer.
  Lock lock(&mutex_);
  *response = response_;
  *changes = changes_.Clone();
}

// Sends, checks, applies and prepares the next request until the server has no more data. The
// value returned is the stage at which the load ends; a caller who waits for a later one is told
// that it was not reached.
int ObjectLoad::Run() {
  proto::api::ObjectRequest request;
  request.set_user_action_id(user_action_id_);
  FillRoot(&request);
  if (!secret_path_.empty()) request.set_secret_path(secret_path_);
  FillRequestMetrics(application_->database()->preferences(), &request);

  while (true) {
    proto::api::ObjectResponse answer;
    Fields fields;
    if (!Exchange(request, &answer, &fields)) {
      metrics_->Record("load_object_failure", fields);
      return kFailed;
    }
    if (answer.has_error()) {
      // The load ends early but has not failed: whoever waited only for its
      // start gets the error as a result.
      if (!answer.error().should_retry()) {
        fields["error_message"] = answer.error().message();
        metrics_->Record("load_object_failure", fields);
        Lock lock(&mutex_);
        response_.set_error_message(answer.error().message());
        return LoadObject::REQUESTED;
      }
      // The second request to retry ends the load without a failure metric. Those who wait for
      // more than the start see their stage as not reached.
      if (retried_) return LoadObject::REQUESTED;
      retried_ = true;
      metrics_->Record("load_object_retry", fields);
      StartOver(&request);
      continue;
    }
    // Stopping may have begun during the call. This comes before Apply, so that the late answer is
    // not written.
    if (Stopping()) return kFailed;
    if (!Apply(answer)) {
      metrics_->Record("load_object_failure", fields);
      return kFailed;
    }
    if (!answer.syncer_response().more_data()) {
      metrics_->Record("load_object_complete", fields);
      return LoadObject::COMPLETE;
    }
    // After Apply, so that whoever this wakes finds the data stored and the result in place.
    Reach(LoadObject::PARTIAL);
    GoOn(answer, &request);
  }
}

bool ObjectLoad::Exchange(const proto::api::ObjectRequest& request,
                          proto::api::ObjectResponse* answer, Fields* fields) {
  *fields = {
      {"user_action_id", user_action_id_},
      {"id", id_},
      {"user_action_sequence", std::to_string(request.user_action_sequence())},
  };
  AddTimingFields(request.metrics(), fields);
  metrics_->Record("load_object", *fields);
  const bool answered = application_->api()->LoadObject(request, answer);
  // The latency, in microseconds, replaces the fields instead of joining them. Whatever else Run
  // records about a thread's first exchange therefore carries the latency in their place.
  if (!answered_once_ && ID::Type(id_) == proto::id::THREAD) {
    *fields = {{"initial_load_latency",
                std::to_string(steady_timestamp() - start_usec_)}};
    metrics_->Record("initial_load_object", *fields);
  }
  answered_once_ = true;
  return answered;
}

bool ObjectLoad::Apply(const proto::api::ObjectResponse& answer) {
  Changes changes(Changes::SERVER);
  changes.set_cache_policy(Changes::ALL_OBJECTS);
  // The answer's id is used because id_ is empty for a load by secret path. The mutex is not held
  // yet, so callers can copy the previous result during the write.
  const bool applied = application_->UpdateFromNetwork(
      answer.syncer_response(), Source::LOAD_OBJECT, answer.id(), &changes);
  Lock lock(&mutex_);
  // Done even if the write failed: the caller then learns of the error from the change set.
  changes_ = std::move(changes);
  response_.set_id(answer.id());
  response_.set_request_access(answer.request_access());
  return applied;
}

// The receipt is read anew, since answers applied before the error may have brought a later one: a
// load that began with receipt 7 may retry with 8. User action id, secret path and times stay.
void ObjectLoad::StartOver(proto::api::ObjectRequest* request) {
  request->clear_group_data();
  request->clear_element_data();
  request->set_user_action_sequence(0);
  FillRoot(request);
}

void ObjectLoad::GoOn(const proto::api::ObjectResponse& answer,
                      proto::api::ObjectRequest* request) {
  request->clear_group_data();
  request->clear_element_data();
  request->clear_receipt();
  // Apply has run by now, so the checksums cover what the last answer brought.
  application_->database()->FillElementData(id_, answer.challenge_ids(),
                                            request->mutable_element_data());
  request->set_user_action_sequence(request->user_action_sequence() + 1);
}

void ObjectLoad::FillRoot(proto::api::ObjectRequest* request) {
  if (id_.empty()) return;
  application_->database()->checksum()->FillObjectRequest(id_, request);
}

}  // namespace

bool ObjectLoader::Await(const std::string& user_action_id,
                         const std::string& id, const std::string& secret_path,
                         proto::handlers::LoadObject_Stage stage,
                         proto::handlers::LoadObject_Response* response,
                         Changes* changes, double timeout_seconds) {
  // The editor may ask by the id of before the save. What is here of the
  // object, which the server is told, stands under the present one.
  const std::string present_id =
      application_->database()->storage()->PresentId(id);
  // The prefix and path keep the links apart. Under the empty id all links would share one load
  // and get each other's object.
  const std::string key =
      id.empty() ? "secret path " + secret_path : present_id;
  // Made on each call, but run only if no load with this key is running. Otherwise Await puts the
  // running one in its place, or null if loads are refused.
  std::shared_ptr<SharedLoad> load = std::make_shared<ObjectLoad>(
      application_, metrics_, user_action_id, present_id, secret_path);
  const bool reached = loads_.Await(key, stage, timeout_seconds, &load);
  if (load && response && changes) {
    // The cast holds because loads_ is given nothing but ObjectLoad.
    static_cast<ObjectLoad&>(*load).CopyResult(response, changes);
  }
  return reached;
}

}  // namespace syncer
