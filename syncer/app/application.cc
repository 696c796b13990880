/*
 * Builds the loops, handlers and stores around one API, database and delegate, and switches them
 * between full updating, background work and rest. Starting and stopping take turns under one
 * mutex, while a stop first makes the client refuse requests, so that waits on the network end
 * early. Responses pass through UpdateFromNetwork: the database applies them, the delegate hears
 * of the changes, and further payloads are queued for the bulk download loop. Edits are sent
 * through a separate copy of the client, which refusals on the main one don't touch.
 */
#include "syncer/app/application.h"

#include <vector>

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/delegate.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/loops/backlog_loop.h"
#include "syncer/app/loops/bulk_download_loop.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/app/loops/metrics_loop.h"
#include "syncer/app/loops/parcels_loop.h"
#include "syncer/app/loops/pending_parcels_loop.h"
#include "syncer/app/loops/save_payloads_loop.h"
#include "syncer/app/metrics.h"
#include "syncer/app/partial_handler.h"
#include "syncer/app/updater.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

// LoadedRoot asks for the type of an id only after this check, so temporary ids and ids of another
// length, the empty one included, never reach ID::Type.
bool IsServerId(const std::string& id) {
  return id.size() == 11 && !ID::IsTempId(id);
}

// The thread or folder that came whole with this object. Empty when it is not
// known.
std::string LoadedRoot(const std::string& object_id, Database* database) {
  if (!IsServerId(object_id)) return "";
  switch (ID::Type(object_id)) {
    case proto::id::THREAD:
    case proto::id::FOLDER:
      return object_id;
    case proto::id::DOCUMENT: {
      // Read from the database after the response was applied, so a document that the response has
      // just brought can be found.
      const auto document = database->LoadObject<Document>(object_id);
      if (document && IsServerId(document->thread_id())) {
        return document->thread_id();
      }
      return "";
    }
    default:
      return "";
  }
}

}  // namespace

// Members are built in the order of the header, so the copied client, the metrics and the loops
// exist before they are handed to others. `api` must not be null, as it is copied here.
Application::Application(API* api, Database* database, Delegate* delegate,
                         const std::string& resource_directory,
                         bool use_updater)
    : api_(api),
      database_(database),
      delegate_(delegate),
      use_updater_(use_updater),
      notification_source_(Source::LISTEN),
      save_payloads_api_(api->Copy()),
      metrics_(std::make_unique<Metrics>()),
      handlers_(std::make_unique<Handlers>(database, this)),
      element_resource_store_(
          std::make_unique<ElementResourceStore>(database, resource_directory)),
      checksum_loop_(std::make_unique<ChecksumLoop>(api, database, delegate)),
      save_payloads_loop_(std::make_unique<SavePayloadsLoop>(
          save_payloads_api_.get(), database, delegate, metrics_.get())),
      metrics_loop_(std::make_unique<MetricsLoop>(api, metrics_.get())),
      bulk_download_loop_(std::make_unique<BulkDownloadLoop>(
          api, database, delegate, checksum_loop_.get())),
      parcels_loop_(std::make_unique<ParcelsLoop>(api, database, delegate)),
      pending_parcels_loop_(std::make_unique<PendingParcelsLoop>(
          api, database, delegate, element_resource_store_.get())),
      backlog_loop_(std::make_unique<BacklogLoop>(api, database, delegate)),
      partial_handler_(std::make_unique<PartialHandler>(this, metrics_.get())),
      updater_(std::make_unique<Updater>(this, metrics_.get())) {
  // Comes last because the database may wake loops and record metrics through this pointer, and by
  // now they all exist.
  database_->SetNetworkDelegate(this);
}

Application::~Application() {
  // Everything stops while the database can still call back; only then is the pointer to this
  // object withdrawn.
  StopUpdating(false, false);
  database_->SetNetworkDelegate(nullptr);
}

void Application::StartUpdating(bool update_inbox) {
  Lock lock(&start_stop_mutex_);
  handlers_->Start();
  save_payloads_loop_->Start();
  // Edits start to go out before the inbox update below, which can block for long.
  save_payloads_loop_->WakeNow();
  backlog_loop_->Stop();
  partial_handler_->Start();
  updater_->Resume();
  // The updater or the partial handler may do this work, so both are started above. The result is
  // ignored: the loops below start even if the inbox could not be fetched.
  if (update_inbox) UpdateInbox(false);

  // Takes back the ban that StopUpdating sets, before the bulk download loop runs and may start
  // the checksum loop.
  bulk_download_loop_->AllowChecksums(true);
  metrics_loop_->Start();
  parcels_loop_->Start();
  pending_parcels_loop_->Start();
  bulk_download_loop_->Start();

  // It starts the checksum loop once there is nothing to download.
  bulk_download_loop_->ScheduleAgain(0);
  parcels_loop_->WakeNow();
  pending_parcels_loop_->WakeNow();
  metrics_loop_->WakeNow();
}

void Application::StartBackgroundUpdating() {
  Lock lock(&start_stop_mutex_);
  save_payloads_loop_->Start();
  backlog_loop_->Start();
  backlog_loop_->Schedule(60);
  save_payloads_loop_->WakeNow();
}

void Application::StopUpdating(bool continue_saving_payloads,
                               bool continue_background_loops) {
  // Before the lock, to cut short an update of the inbox that a start waits
  // for.
  RefuseRequests();
  Lock lock(&start_stop_mutex_);
  // The ban comes before the stop: the bulk download loop may still be running and could start the
  // checksum loop again.
  bulk_download_loop_->AllowChecksums(false);
  checksum_loop_->Stop();
  handlers_->Stop();
  partial_handler_->Stop();
  updater_->Pause();
  // When background loops go on, the bulk download and both parcel loops are left as they are, and
  // the backlog loop joins them.
  if (continue_background_loops) {
    backlog_loop_->Start();
    backlog_loop_->Schedule(60);
  } else {
    bulk_download_loop_->Stop();
    parcels_loop_->Stop();
    pending_parcels_loop_->Stop();
    backlog_loop_->Stop();
  }
  metrics_loop_->Stop();
  // Only now, after the stops: while the client refuses, a loop's call fails at once and its stop
  // need not wait for the server.
  AcceptRequests();

  if (continue_saving_payloads) {
    SavePayloads();
  } else {
    // The same pattern for the separate client: refuse, stop the loop, then resume so that a later
    // start finds it usable.
    save_payloads_api_->StopAcceptingRequests();
    save_payloads_loop_->Stop();
    save_payloads_api_->ResumeAcceptingRequests();
  }
}

// Counts the stops under way. If two overlap, `refusals_` goes to 1, then 2; the first to finish
// brings it to 1 and the client keeps refusing, the second brings it to 0 and resumes it. Each
// call needs its AcceptRequests.
void Application::RefuseRequests() {
  Lock lock(&refusals_mutex_);
  ++refusals_;
  bulk_download_loop_->Hold();
  api_->StopAcceptingRequests();
}

void Application::AcceptRequests() {
  Lock lock(&refusals_mutex_);
  if (--refusals_ == 0) api_->ResumeAcceptingRequests();
  bulk_download_loop_->Release();
}

bool Application::UpdateInbox(bool user_initiated) {
  // The updater takes precedence over the other two ways and isn't told whether the user asked.
  if (use_updater_) return updater_->Update(15);

  proto::rollouts::RolloutState rollout_state;
  database_->preferences()->GetRolloutState(&rollout_state);
  if (rollout_state.partial_eventual_sync()) {
    return partial_handler_->Await(user_initiated, ID::RandomHexId(), 60);
  }

  proto::api::PartialRequest request;
  database_->FillPartialRequest(&request);
  request.set_user_initiated(user_initiated);
  // Picks the endpoint and the source alike: with 0 or less the request goes to ZeroPartial, with
  // 1 or more to Partial.
  const bool first = request.min_updated_usec() <= 0;
  proto::api::SyncerResponse response;
  if (first ? !api_->ZeroPartial(request, &response)
            : !api_->Partial(request, &response)) {
    return false;
  }
  // A response with an error is applied all the same; the error only turns the answer to false.
  return UpdateFromNetwork(response,
                           first ? Source::ZERO_PARTIAL : Source::PARTIAL) &&
         !response.has_error();
}

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response,
                                    Source_Type source) {
  Changes changes(Changes::SERVER);
  changes.set_cache_policy(Changes::ALL_BUT_SECTIONS);
  // An empty object id has no root, so nothing is marked safe to open.
  return UpdateFromNetwork(response, source, "", &changes);
}

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response,
                                    Source_Type source,
                                    const std::string& object_id,
                                    Changes* changes) {
  const bool applied =
      database_->ApplySyncerResponse(response, changes, source);
  // A root is marked only if the whole response was applied, and before the delegate hears of the
  // changes.
  if (applied) {
    const std::string root_id = LoadedRoot(object_id, database_);
    if (!root_id.empty()) database_->checksum()->MarkRootIdSafeToOpen(root_id);
  }
  changes->Log(source);
  delegate_->ApplyChanges(*changes);
  if (!applied) return false;

  std::vector<std::string> urls;
  // An enum value unknown to this client reads as the field's default, so the type alone could
  // pass for PAYLOADS; the second check leaves such resources out.
  for (const proto::api::SyncerResource& resource : response.resources()) {
    if (resource.type() == proto::api::SyncerResource::PAYLOADS &&
        !HasUnknownValue(resource, resource.kTypeFieldNumber)) {
      urls.push_back(resource.url());
    }
  }
  if (!urls.empty()) {
    LOG(INFO) << "BULK Server sent " << urls.size()
              << " bulk payloads to download";
  }
  bulk_download_loop_->Enqueue(urls);

  const auto& notifications = response.payloads().notifications();
  if (source == notification_source_ && !notifications.empty()) {
    delegate_->ShowNotifications(notifications);
    LOG(DATA) << Source::Type_Name(source) << ": " << notifications.size()
              << " NOTIFICATION";
  }
  return true;
}

bool Application::GetResourceFilePath(const std::string& element_config_id,
                                      const std::string& version,
                                      const std::string& name,
                                      std::string* path) {
  return element_resource_store_->GetLocalResourcePath(element_config_id,
                                                       version, name, path);
}

// The pointers are borrowed and end with the application.
std::vector<Loop*> Application::loops() const {
  return {checksum_loop_.get(), save_payloads_loop_.get(),
          metrics_loop_.get(),  bulk_download_loop_.get(),
          parcels_loop_.get(),  pending_parcels_loop_.get(),
          backlog_loop_.get()};
}

void Application::ScheduleSavePayloads(double seconds) {
  // During a pass too: it may have looked for edits just before this one.
  save_payloads_loop_->ScheduleAgain(seconds);
}

void Application::WakeParcelsLoop() { parcels_loop_->WakeNow(); }

void Application::WakePendingParcelsLoop() { pending_parcels_loop_->WakeNow(); }

void Application::RecordMetric(
    const std::string& name,
    const std::map<std::string, std::string>& arguments) {
  metrics_->Record(name, arguments);
}

void Application::RecordMetric(const std::string& name) {
  metrics_->Record(name);
}

}  // namespace syncer
