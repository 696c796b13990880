/*
 * Stores a server response and spreads what it brought: the change set goes to the delegate,
 * payload urls to the bulk download loop, notifications to the delegate. The short overload
 * supplies a change set of its own and no object id, so it marks no root as safe to open. A
 * response that cannot be stored still reaches the delegate as a change set, but nothing after
 * that happens.
 */
#include <vector>

#include "api.pb.h"
#include "syncer/app/application.h"
#include "syncer/app/delegate.h"
#include "syncer/app/loops/bulk_download_loop.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/id.h"
#include "syncer/core/log.h"

namespace syncer {
namespace {

bool IsServerId(const std::string& id) {
  return id.size() == 11 && !ID::IsTempId(id);
}

// The thread or folder that came whole with this object. Empty when it is not
// known.
std::string LoadedRoot(const std::string& object_id, Database* database) {
  // Anything else, such as the empty id of a plain update, does not get as far as ID::Type.
  if (!IsServerId(object_id)) return "";
  switch (ID::Type(object_id)) {
    case proto::id::THREAD:
    case proto::id::FOLDER:
      return object_id;
    case proto::id::DOCUMENT: {
      // Read after the response was applied, so a document that has just arrived is found.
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

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response,
                                    Source_Type source) {
  Changes changes(Changes::SERVER);
  changes.set_cache_policy(Changes::ALL_BUT_SECTIONS);
  return UpdateFromNetwork(response, source, "", &changes);
}

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response,
                                    Source_Type source,
                                    const std::string& object_id,
                                    Changes* changes) {
  const bool applied =
      database_->ApplySyncerResponse(response, changes, source);
  if (applied) {
    // Only now, since a root marked before its data is stored would pass for complete after a
    // failed write.
    const std::string root_id = LoadedRoot(object_id, database_);
    if (!root_id.empty()) database_->checksum()->MarkRootIdSafeToOpen(root_id);
  }
  changes->Log(source);
  delegate_->ApplyChanges(*changes);
  if (!applied) return false;

  if (!response.resources().empty()) {
    LOG(INFO) << "BULK Server sent " << response.resources_size()
              << " bulk payloads to download";
  }
  std::vector<std::string> urls;
  for (const proto::api::SyncerResource& resource : response.resources()) {
    if (resource.type() == proto::api::SyncerResource::PAYLOADS) {
      urls.push_back(resource.url());
    }
  }
  bulk_download_loop_->Enqueue(urls);

  const auto& notifications = response.payloads().notifications();
  // Notifications that come by another source are dropped here, without a log line.
  if (source == notification_source_ && !notifications.empty()) {
    delegate_->ShowNotifications(notifications);
    LOG(DATA) << Source::Type_Name(source) << ": " << notifications.size()
              << " NOTIFICATION";
  }
  return true;
}

}  // namespace syncer
