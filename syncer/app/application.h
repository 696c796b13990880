#ifndef SYNCER_APP_APPLICATION_H_
#define SYNCER_APP_APPLICATION_H_

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/network_delegate.h"

namespace proto::api {
class SyncerResponse;
}

namespace syncer {

class API;
class BacklogLoop;
class BulkDownloadLoop;
class Changes;
class ChecksumLoop;
class Database;
class Delegate;
class ElementResourceStore;
class Handlers;
class Loop;
class Metrics;
class MetricsLoop;
class ParcelsLoop;
class PartialHandler;
class PendingParcelsLoop;
class SavePayloadsLoop;
class Updater;
enum Source_Type : int;

// Keeps the local database and the server in step while the host runs. It owns
// the background loops, the editor's request handlers and the files of
// elements.
//
// One application exists for each signed-in user; it is made after the database
// is open and destroyed before it. It begins idle. Any thread may call, except
// that a callback of the delegate must neither start nor stop updating, nor
// wait for a thread that does: it would wait for itself.
class Application : public NetworkDelegate {
 public:
  // Everything is borrowed. `resource_directory` is the folder for the files of
  // elements. With `use_updater` the inbox is updated through the updater.
  Application(API* api, Database* database, Delegate* delegate,
              const std::string& resource_directory, bool use_updater);
  virtual ~Application();

  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  // Synchronises everything, as it is right while the user sees the client. It
  // waits for the inbox when that is to be updated.
  void StartUpdating(bool update_inbox);

  // Only sends what the user changed, and now and then fetches the backlog.
  void StartBackgroundUpdating();

  // Returns when everything has stopped that isn't to go on. With
  // `continue_saving_payloads` edits are still sent, the first ones at once.
  void StopUpdating(bool continue_saving_payloads,
                    bool continue_background_loops);

  // Fetches what is new, and waits for it.
  bool UpdateInbox(bool user_initiated);

  // Applies a server response, tells the host what changed and fetches the
  // further payloads that the response names. False when the database did not
  // take all of it; what it took is told to the host all the same.
  bool UpdateFromNetwork(const proto::api::SyncerResponse& response,
                         Source_Type source);
  // With a change set of the caller's, for a response that brings the object
  // `object_id`.
  bool UpdateFromNetwork(const proto::api::SyncerResponse& response,
                         Source_Type source, const std::string& object_id,
                         Changes* changes);

  // Notifications are shown of responses from this source alone.
  void SetNotificationSource(Source_Type source) {
    notification_source_ = source;
  }

  // Has edits sent now, or after the back-off that follows failures.
  void SavePayloads() { ScheduleSavePayloads(0); }

  // The local file of an element's resource; appended to `path`.
  bool GetResourceFilePath(const std::string& element_config_id,
                           const std::string& version, const std::string& name,
                           std::string* path);

  API* api() const { return api_; }
  Database* database() const { return database_; }
  Metrics* metrics() const { return metrics_.get(); }
  Handlers* handlers() const { return handlers_.get(); }
  ElementResourceStore* element_resource_store() const {
    return element_resource_store_.get();
  }

  // For tests, to wait until they are idle.
  std::vector<Loop*> loops() const;

  // NetworkDelegate:
  void ScheduleSavePayloads(double seconds) override;
  void WakeParcelsLoop() override;
  void WakePendingParcelsLoop() override;
  void RecordMetric(
      const std::string& name,
      const std::map<std::string, std::string>& arguments) override;
  void RecordMetric(const std::string& name) override;

 private:
  // For each stop. The client goes on when the last one is done with it.
  void RefuseRequests();
  void AcceptRequests();

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  const bool use_updater_;
  std::atomic<Source_Type> notification_source_;

  // Held while updating starts or stops, so that neither overtakes the other.
  Mutex start_stop_mutex_;

  Mutex refusals_mutex_;  // guards the next, and the client's state with it
  int refusals_ = 0;

  // Stopped on its own, so that edits can still be sent when all else ends.
  std::unique_ptr<API> save_payloads_api_;

  // Destroyed from the last to the first: each uses those before it.
  std::unique_ptr<Metrics> metrics_;
  std::unique_ptr<Handlers> handlers_;
  std::unique_ptr<ElementResourceStore> element_resource_store_;
  std::unique_ptr<ChecksumLoop> checksum_loop_;
  std::unique_ptr<SavePayloadsLoop> save_payloads_loop_;
  std::unique_ptr<MetricsLoop> metrics_loop_;
  std::unique_ptr<BulkDownloadLoop> bulk_download_loop_;
  std::unique_ptr<ParcelsLoop> parcels_loop_;
  std::unique_ptr<PendingParcelsLoop> pending_parcels_loop_;
  std::unique_ptr<BacklogLoop> backlog_loop_;
  std::unique_ptr<PartialHandler> partial_handler_;
  std::unique_ptr<Updater> updater_;
};

}  // namespace syncer

#endif  // SYNCER_APP_APPLICATION_H_
