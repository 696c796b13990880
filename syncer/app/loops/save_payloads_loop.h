#ifndef SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_
#define SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_

#include <string>

#include "syncer/app/loops/loop.h"

namespace proto::api {
class SavePayloadsRequest;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

class API;
class Database;
class Delegate;
class Metrics;
class UnsavedChanges;

// Sends what the user changed to the server, again and again until the server
// has taken it. From the third failure in a row on the host is told which
// documents and chats hold unsaved changes.
class SavePayloadsLoop : public Loop {
 public:
  // Everything is borrowed. The client serves this loop alone: a save must
  // neither end with the other requests nor end them.
  SavePayloadsLoop(API* api, Database* database, Delegate* delegate,
                   Metrics* metrics)
      : api_(api),
        database_(database),
        delegate_(delegate),
        metrics_(metrics) {}
  ~SavePayloadsLoop() override { Stop(); }

 protected:
  void ExecuteUpdate() override;
  void Reset() override;
  std::string Name() const override { return "SavePayloadsLoop"; }

 private:
  // Whether the server took the request, and the database the answer.
  bool Save(const proto::api::SavePayloadsRequest& request, int* status_code);

  void HandleFailure(const proto::api::SavePayloadsRequest& request,
                     int status_code);
  void TakeReportBack();
  void BuildUnsavedChanges(const proto::api::SavePayloadsRequest& request,
                           UnsavedChanges* unsaved_changes);
  void SetSaving(bool saving);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  Metrics* const metrics_;

  // Only the loop's own thread uses the rest.
  bool saving_ = false;  // as the host knows it
  bool reported_unsaved_changes_ = false;
  int consecutive_failures_ = 0;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_
