/*
 * Brings the inbox up to date by fetching pages until the server has no more, storing each before
 * asking for the next. Await hands a fresh InboxUpdate to the shared loads, where calls with the
 * same user action id meet in one update, and waits for the first page to be stored, not for the
 * last.
 */
#include "syncer/app/partial_handler.h"

#include <map>
#include <memory>

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

// An update of a single page returns COMPLETE without reporting FIRST_PAGE, so COMPLETE has to
// stay the greater number for Await to be satisfied.
enum Stage { FIRST_PAGE = 2, COMPLETE = 3 };

class InboxUpdate : public SharedLoad {
 public:
  InboxUpdate(Application* application, Metrics* metrics, bool user_initiated,
              const std::string& user_action_id)
      : application_(application),
        metrics_(metrics),
        user_initiated_(user_initiated),
        user_action_id_(user_action_id) {}

 private:
  int Run() override;
  void RecordTimeout() override {
    metrics_->Record("partial_v1_timeout",
                     {{"user_action_id", user_action_id_}});
  }

  Application* const application_;
  Metrics* const metrics_;
  const bool user_initiated_;
  const std::string user_action_id_;
};

int InboxUpdate::Run() {
  API* const api = application_->api();
  Database* const database = application_->database();
  proto::api::PartialRequest request;
  database->FillPartialRequest(&request);
  request.set_user_initiated(user_initiated_);
  request.set_user_action_id(user_action_id_);
  // Settled once: the first page may store a checkpoint, but the later pages go on with the call
  // that the first one used.
  const bool has_checkpoint = request.min_updated_usec() > 0;

  while (true) {
    const std::map<std::string, std::string> arguments = {
        {"user_action_id", user_action_id_},
        {"user_action_sequence",
         std::to_string(request.user_action_sequence())}};
    metrics_->Record("partial_v1", arguments);
    proto::api::SyncerResponse response;
    const bool answered = has_checkpoint ? api->Partial(request, &response)
                                         : api->ZeroPartial(request, &response);
    // An answer that arrives after a stop is neither stored nor counted as a failure.
    if (answered && Stopping()) return kFailed;
    if (!answered || response.has_error() ||
        !application_->UpdateFromNetwork(
            response,
            has_checkpoint ? Source::PARTIAL : Source::ZERO_PARTIAL)) {
      metrics_->Record("partial_v1_failure", arguments);
      return kFailed;
    }
    if (!response.more_data()) {
      metrics_->Record("partial_v1_complete", arguments);
      return COMPLETE;
    }
    // The sequence is unset only in the first request; an unset one reads as 0, so the second
    // carries 1.
    if (!request.has_user_action_sequence()) {
      // From here on the database does not count as empty.
      database->preferences()->Set("update_inbox_first_response_complete", "1");
      Reach(FIRST_PAGE);
    }
    request.set_user_action_sequence(request.user_action_sequence() + 1);
  }
}

}  // namespace

bool PartialHandler::Await(bool user_initiated,
                           const std::string& user_action_id,
                           double timeout_seconds) {
  std::shared_ptr<SharedLoad> update = std::make_shared<InboxUpdate>(
      application_, metrics_, user_initiated, user_action_id);
  const bool applied =
      loads_.Await(user_action_id, FIRST_PAGE, timeout_seconds, &update);
  // Refused loads leave the pointer null; a failed or late update does not.
  if (!update) {
    LOG(WARN) << "Skipping partial because PartialHandler is stopped.";
  }
  return applied;
}

}  // namespace syncer
