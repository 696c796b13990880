/*
 * Takes a server's answer into the local store. ApplySyncerResponse hands its parts to the
 * checksum, preference, presence and storage objects in a fixed order, and gives up before
 * StoreCheckpoints when storage fails, so that a checkpoint does not get ahead of its records.
 * StoreCheckpoints in turn asks Empty, which reads the same preferences that it writes, whether a
 * message about a single change may move them. The checksum flags need ExpectChecksumsInSync
 * before NoteChecksumsInSync.
 */
#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"

namespace syncer {

// A stored "0" counts as a mark, since the test is for empty text and not for the number.
bool Database::Empty() const {
  for (const char* mark : {"min_updated_usec", "update_checkpoint_usec",
                           "update_inbox_first_response_complete"}) {
    if (!preferences_->Get(mark).empty()) return false;
  }
  return true;
}

bool Database::ApplySyncerResponse(const proto::api::SyncerResponse& response,
                                   Changes* changes, Source_Type source) {
  // In this order: a root that both lists name is kept.
  checksum_->AddDestroyedRootIds(response.root_ids_to_destroy());
  checksum_->RemoveDestroyedRootIds(response.root_ids_to_sync());

  const Payload& payload = response.payloads();
  if (source == Source::ZERO_PARTIAL) DoOnce("zero_partial_usec");
  if (payload.sessions_size() > 0 || payload.presence_updates_size() > 0) {
    presence_->UpdateFromPayload(payload.sessions(), payload.presence_updates(),
                                 changes);
  }
  if (payload.has_rollout_state()) {
    preferences_->SetRolloutState(payload.rollout_state(), changes);
  }
  // Withdrawals go before the payload: a message that comes along with the tombstone of its own
  // group would otherwise be stored and then removed.
  for (const auto& tombstone : response.group_tombstones()) {
    if (!storage_->Tombstone(tombstone, changes)) return false;
  }
  if (!storage_->ApplyPayload(payload, changes, source)) return false;

  StoreCheckpoints(payload, source);
  // A receipt that fails does not stop the rest. The result is then false although records and
  // checkpoints have already been taken.
  bool stored = true;
  for (const auto& root_data : response.group_marker_updates()) {
    Lock lock(storage_->mutex());
    stored &= checksum_->WriteRootReceipt(root_data, changes);
  }
  return stored;
}

// ForgetCheckpoints (repair.cc) must list each of them.
void Database::StoreCheckpoints(const Payload& payload, Source_Type source) {
  // The first checkpoints must come from an answer that brings everything up to
  // them. A message that only tells of the latest change must not set them.
  const bool is_full =
      source == Source::PARTIAL || source == Source::ZERO_PARTIAL ||
      source == Source::USER_ACTION || source == Source::LOAD_OBJECT;
  if (payload.has_min_updated_usec() && (is_full || !Empty())) {
    preferences_->Set("min_updated_usec",
                      std::to_string(payload.min_updated_usec()));
  }
  if (payload.has_update_checkpoint_usec() && (is_full || !Empty())) {
    preferences_->Set("update_checkpoint_usec",
                      std::to_string(payload.update_checkpoint_usec()));
  }
  // Taken from any source, even on an empty store. Empty() does not look at this key, so it does
  // not open the way for the two above.
  if (payload.has_backlog_updated_usec()) {
    preferences_->Set("backlog_updated_usec",
                      std::to_string(payload.backlog_updated_usec()));
  }
}

bool Database::SavePayloads(const proto::api::SavePayloadsRequest& request,
                            const proto::api::SyncerResponse& response,
                            Changes* changes) {
  const Payload& answer = response.payloads();
  if (answer.has_rollout_state()) {
    preferences_->SetRolloutState(answer.rollout_state(), changes);
  }
  return storage_->SavePayloads(request.payloads(), answer, changes);
}

void Database::ClearRootReceipt(const std::string& root_id, Changes* changes) {
  Lock lock(storage_->mutex());
  checksum_->ClearRootReceipt(root_id, changes);
}

void Database::ExpectChecksumsInSync() {
  checksums_in_sync_ = false;
  checksums_in_sync_expected_ = true;
}

void Database::NoteChecksumsInSync() {
  if (checksums_in_sync_expected_) checksums_in_sync_ = true;
}

}  // namespace syncer
