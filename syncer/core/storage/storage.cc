/*
 * Sets up the storage and gives its writes one way to report failure: a status that is not OK is
 * logged, counted and marked in the change set by CheckWriteStatus, and CheckReads turns a failed
 * read into an I/O error that takes the same path.
 */
#include "syncer/core/storage/storage.h"

#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/write_state.h"

namespace syncer {

Storage::Storage(db::DB* db, Checksum* checksum, LocalIndexes* local_indexes,
                 Presence* presence, uint64_t snapshot_storage_limit)
    : db_(db),
      checksum_(checksum),
      local_indexes_(local_indexes),
      presence_(presence),
      snapshot_storage_limit_(snapshot_storage_limit) {}

Storage::~Storage() = default;

bool Storage::CheckWriteStatus(const leveldb::Status& status, Changes* changes,
                               NetworkDelegate* delegate) {
  if (status.ok()) return true;
  const std::string text = status.ToString();
  LOG(ERROR) << "DB write error: " << text;
  // A full disk fails every write: the first ones tell enough.
  static std::atomic<int> error_count{0};
  // Counted for the whole process and by an atomic increment, so that each failure has its own
  // number; only the first ten are sent as metrics, while every one is logged.
  const int count = ++error_count;
  if (delegate != nullptr && count <= 10) {
    delegate->RecordMetric(
        "leveldb_write_error",
        {{"error_message", text}, {"error_count", std::to_string(count)}});
  }
  if (changes != nullptr) changes->set_leveldb_write_error();
  return false;
}

bool Storage::CheckReads(const db::ReadWatch& reads, Changes* changes) const {
  return !reads.failed() ||
         CheckWriteStatus(leveldb::Status::IOError("stored data unreadable"),
                          changes, network_delegate_);
}

bool Storage::WriteKeys(
    const std::function<void(leveldb::WriteBatch* batch)>& fill,
    Changes* changes) {
  WriteState write(this, changes);
  fill(write.batch());
  return write.Commit();
}

}  // namespace syncer
