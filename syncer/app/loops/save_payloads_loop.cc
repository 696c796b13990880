/*
 * Runs the save cycle: a pass claims the edited objects while it builds a request, sends it and
 * merges the answer into the database. A failure on that path gives the claims back, so that a
 * later pass picks up the same objects, and lengthens the wait. Two flags kept between passes
 * mirror what the host was told about saving and about unsaved changes.
 */
#include "syncer/app/loops/save_payloads_loop.h"

#include <map>
#include <set>

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/delegate.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"

namespace syncer {

// Leaves `saving_` and `reported_unsaved_changes_` as they are: they mirror what the host was last
// told, which a restart does not change.
void SavePayloadsLoop::Reset() {
  consecutive_failures_ = 0;
  // The process may have ended between a request and its answer.
  database_->UnclaimDirtyObjects();
}

void SavePayloadsLoop::ExecuteUpdate() {
  // A back-off ends here, before the look for edits: one that comes just after
  // it must be able to ask for the next pass.
  AllowEarlierSchedule();

  proto::api::SavePayloadsRequest request;
  Changes claimed(Changes::EDITOR);
  if (!database_->FillSavePayloadsRequest(&request, &claimed)) {
    SetSaving(false);
    // Having no request can also mean that the claims could not be written. The host learns of
    // that here, and the IsDirty() check below keeps the report while edits remain.
    if (claimed.leveldb_write_error()) delegate_->ApplyChanges(claimed);
    // The server may have withdrawn what it refused to save.
    if (reported_unsaved_changes_ && !database_->IsDirty()) TakeReportBack();
    return ScheduleAgain(60);
  }
  SetSaving(true);

  int status_code = 0;
  if (!Save(request, &status_code)) {
    return HandleFailure(request, status_code);
  }
  if (reported_unsaved_changes_) TakeReportBack();
  consecutive_failures_ = 0;
  // Edits may have come in meanwhile. The pass that finds none left reports the end of saving.
  ScheduleAgain(0);
}

bool SavePayloadsLoop::Save(const proto::api::SavePayloadsRequest& request,
                            int* status_code) {
  proto::api::SyncerResponse response;
  if (!api_->SavePayloads(request, &response, status_code)) return false;
  // What an answer leaves out counts as refused by the server and is given up.
  // An answer that is none must not get that far.
  if (response.has_error() || !response.has_payloads()) return false;
  // Counts as a failure, so the claims are given back and the edits can be sent after the next
  // start.
  if (Stopping()) return false;

  Changes changes(Changes::SERVER);
  changes.set_cache_policy(Changes::ALL_BUT_SECTIONS);
  const bool merged = database_->SavePayloads(request, response, &changes);
  // Passed on even if the merge failed, as the changes also carry write errors.
  delegate_->ApplyChanges(changes);
  changes.Log(Source::SAVE_PAYLOADS);
  return merged;
}

void SavePayloadsLoop::HandleFailure(
    const proto::api::SavePayloadsRequest& request, int status_code) {
  database_->UnclaimDirtyObjects();
  // No later pass will come to say that saving has ended.
  if (Stopping()) SetSaving(false);
  // Counted before the wait is worked out: the first failure gives 1 << 1 = 2 seconds, the fifth
  // 32. From the sixth on the fixed 60 also keeps the shift from overflowing.
  ++consecutive_failures_;
  metrics_->Record("save_payloads_error",
                   {{"status_code", std::to_string(status_code)}});
  if (consecutive_failures_ >= 3) {
    UnsavedChanges unsaved_changes;
    BuildUnsavedChanges(request, &unsaved_changes);
    unsaved_changes.set_most_recent_response_status_code(status_code);
    delegate_->UpdateUnsavedChanges(unsaved_changes);
    reported_unsaved_changes_ = true;
  }
  // 2, 4, 8, 16, 32, 60, 60, ...
  ScheduleAgainNotBefore(consecutive_failures_ < 6 ? 1 << consecutive_failures_
                                                   : 60);
}

void SavePayloadsLoop::TakeReportBack() {
  delegate_->UpdateUnsavedChanges(UnsavedChanges());
  reported_unsaved_changes_ = false;
}

void SavePayloadsLoop::BuildUnsavedChanges(
    const proto::api::SavePayloadsRequest& request,
    UnsavedChanges* unsaved_changes) {
  std::map<std::string, std::set<std::string>> ids_by_thread;
  ForEachPayloadObject(
      request.payloads(),
      [&](const std::string& id, const Type& type, const AnyRecord& record) {
        // A message counts only while its id is temporary: temp:D01 is reported, an edit to
        // mmmAD000001 is not.
        if (type.type() == proto::id::SECTION ||
            (type.type() == proto::id::MESSAGE && ID::IsTempId(id))) {
          ids_by_thread[type.root_id(record)].insert(id);
        }
        return true;
      });
  for (const auto& cells : request.payloads().document_cell_sections()) {
    for (const Section& cell : cells.cell_sections()) {
      ids_by_thread[cells.thread_id()].insert(cell.id());
    }
  }

  for (const auto& [thread_id, ids] : ids_by_thread) {
    const auto thread = database_->storage()->Read<Thread>(thread_id);
    if (!thread || thread->deleted()) continue;
    auto* change = unsaved_changes->add_unsaved_changes();
    change->set_thread_id(thread_id);
    for (const std::string& id : ids) {
      // The set mixes the kinds, so the kind is read back from the id.
      switch (ID::Type(id)) {
        case proto::id::SECTION:
          change->add_section_ids(id);
          break;
        case proto::id::MESSAGE:
          change->add_message_ids(id);
          break;
        case proto::id::CELL_SECTION:
          change->add_cell_section_ids(id);
          break;
        default:
          break;
      }
    }
  }
}

// Tells the host of changes alone, so a row of failed saves with their back-offs is one period of
// saving.
void SavePayloadsLoop::SetSaving(bool saving) {
  if (saving_ == saving) return;
  saving_ = saving;
  delegate_->SavingPayloadsChanged(saving);
}

}  // namespace syncer
