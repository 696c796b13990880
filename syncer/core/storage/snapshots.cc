// Snapshots of documents, kept here alone. All documents share one limit: when
// a new snapshot would exceed it, the oldest ones go. They are found by their
// times, without being read:
//
//   local-document-snapshots/DOCUMENT/TIME    the snapshot
//   local-document-snapshots-metadata/TIME    its key and its size in bytes
//   local-document-snapshots-storage-size/    the sum of the sizes, in decimal

#include <cerrno>
#include <cstdlib>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"

namespace syncer {
namespace {

// The slash at the end keeps a scan of the snapshots away from the keys below, which go on with a
// hyphen there.
constexpr char kSnapshotsPrefix[] = "local-document-snapshots/";
constexpr char kMetadataPrefix[] = "local-document-snapshots-metadata/";
constexpr char kStorageSizeKey[] = "local-document-snapshots-storage-size/";

constexpr char kSaveInfo[] = "local_document_snapshot_save_info";
constexpr char kSaveError[] = "local_document_snapshot_save_error";

std::string SerializeLocalDocumentSnapshotMetadata(const std::string& key,
                                                   size_t size) {
  LocalDocumentSnapshotMetadata metadata;
  metadata.set_snapshot_key(key);
  metadata.set_snapshot_size(static_cast<int64_t>(size));
  return ToBytes(metadata);
}

// Deletes a snapshot by its metadata and answers its size.
uint64_t DeleteSnapshot(const db::Scan& metadata_scan,
                        leveldb::WriteBatch* batch) {
  LocalDocumentSnapshotMetadata metadata;
  ParseValue(metadata_scan.value(), &metadata);
  batch->Delete(metadata.snapshot_key());
  batch->Delete(metadata_scan.key());
  // A negative size counts as 0: cast as it is, -1 would become 18446744073709551615 and use up
  // the whole total in one step.
  return static_cast<uint64_t>(std::max<int64_t>(metadata.snapshot_size(), 0));
}

// Takes plain decimal digits only. By itself strtoull would skip spaces and accept a sign, turning
// "-1" into a huge number. False has the caller count the snapshots anew.
bool ParseSize(const std::string& text, uint64_t* size) {
  if (text.empty() || text.find_first_not_of("0123456789") != text.npos) {
    return false;
  }
  // strtoull sets errno when the number overflows, as for 99999999999999999999, but does not reset
  // it on success.
  errno = 0;
  *size = std::strtoull(text.c_str(), nullptr, 10);
  return errno == 0;
}

}  // namespace

bool Storage::SaveLocalDocumentSnapshot(const std::string& document_id,
                                        const LocalDocumentSnapshot& snapshot,
                                        const std::string& snapshot_ms,
                                        Changes* changes) {
  using Arguments = std::map<std::string, std::string>;
  const auto record = [&](const char* name, Arguments arguments) {
    // Loaded once, so that the null check and the call see the same pointer when another thread
    // sets it.
    NetworkDelegate* const delegate = network_delegate_;
    if (delegate == nullptr) return;
    arguments["snapshot_ms"] = snapshot_ms;
    delegate->RecordMetric(name, arguments);
  };
  const std::string bytes = ToBytes(snapshot);
  const std::string size_text = std::to_string(bytes.size());
  const std::string limit_text = std::to_string(snapshot_storage_limit_);
  // Such a snapshot would not fit even with all the others gone, so it is refused before any is
  // deleted. One of exactly the limit passes.
  if (bytes.size() > snapshot_storage_limit_) {
    LOG(WARN) << "Did not save local document snapshot since snapshot size ("
              << size_text << ") is greater than storage capacity ("
              << limit_text << ").";
    record(kSaveError, {{"error", "snapshot too big"},
                        {"snapshot_size", size_text},
                        {"storage_capacity", limit_text}});
    return false;
  }

  // Begun before the total is read, since a write holds the storage lock from its first read on:
  // two saves cannot add to the same old total.
  WriteState write(this, changes);
  std::string total_text;
  uint64_t total = 0;
  if (!db_->Get(kStorageSizeKey, &total_text).ok() ||
      !ParseSize(total_text, &total)) {
    record(kSaveInfo,
           {{"info", "unable to get storage size. generating metadata."},
            {"document_id", document_id},
            {"snapshot_size", size_text}});
    // This commits on its own. The eviction scans the database, not the batch, so the metadata has
    // to be stored before it runs.
    if (!GenerateLocalDocumentSnapshotsMetadata(&total, &write)) {
      LOG(ERROR) << "Error generating local document snapshots metadata.";
      record(kSaveError, {{"error", "unable to generate metadata"},
                          {"storage_size", std::to_string(total)}});
      return false;
    }
  }

  leveldb::WriteBatch& batch = *write.batch();
  // The new size is counted in first, so that the eviction makes room for it too.
  total += bytes.size();
  if (total > snapshot_storage_limit_) {
    const std::string from_size = std::to_string(total);
    total = EvictLocalDocumentSnapshots(total, &batch);
    record(kSaveInfo, {{"info", "storage clean"},
                       {"from_size", from_size},
                       {"to_size", std::to_string(total)}});
  }
  const int64_t now = timestamp();
  const std::string key = LocalDocumentSnapshotKey(document_id, now);
  batch.Put(key, bytes);
  batch.Put(LocalDocumentSnapshotMetadataKey(now),
            SerializeLocalDocumentSnapshotMetadata(key, bytes.size()));
  // In the same batch as the snapshot, its metadata and the deletions, so that the total changes
  // with them or not at all.
  batch.Put(kStorageSizeKey, std::to_string(total));
  record(kSaveInfo, {{"info", "snapshot save"},
                     {"document_id", document_id},
                     {"snapshot_timestamp", std::to_string(now)},
                     {"snapshot_size", size_text},
                     {"storage_size", std::to_string(total)},
                     {"storage_capacity", limit_text}});
  return write.Commit();
}

// Metadata keys sort by time, so the scan meets the oldest first, of whatever document. With a
// limit of 100, a total of 150 and stored sizes of 30, 40 and 30, the first leaves 120, the second
// 80, and the third stays. The new snapshot is not in the database yet and cannot be met.
uint64_t Storage::EvictLocalDocumentSnapshots(
    uint64_t total, leveldb::WriteBatch* batch) const {
  for (db::Scan scan(db_, kMetadataPrefix);
       scan.Valid() && total > snapshot_storage_limit_; scan.Next()) {
    // Capped, as the total is unsigned and would wrap if the stored sizes added up to more than
    // it.
    total -= std::min(DeleteSnapshot(scan, batch), total);
  }
  return total;
}

bool Storage::GenerateLocalDocumentSnapshotsMetadata(uint64_t* total,
                                                     WriteState* write) {
  *total = 0;
  leveldb::WriteBatch& batch = *write->batch();
  for (db::Scan scan(db_, kSnapshotsPrefix); scan.Valid(); scan.Next()) {
    const std::string rest = scan.rest().ToString();
    // The rest is DOCUMENT/TIME. The time in it also names the metadata, as in a save.
    const int64_t usec = DecodeOrderedInt64(rest.substr(rest.find('/') + 1),
                                            /*descending=*/false);
    const size_t size = scan.value().size();
    *total += size;
    batch.Put(
        LocalDocumentSnapshotMetadataKey(usec),
        SerializeLocalDocumentSnapshotMetadata(scan.key().ToString(), size));
  }
  batch.Put(kStorageSizeKey, std::to_string(*total));
  return write->Commit();
}

void Storage::ReadLocalDocumentSnapshots(
    const std::string& document_id, LocalDocumentSnapshots* snapshots) const {
  for (db::Scan scan(db_, LocalDocumentSnapshotPrefix(document_id),
                     /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    LocalDocumentSnapshot* snapshot = snapshots->add_snapshots();
    ParseValue(scan.value(), snapshot);
    // The time comes from the key: a save serializes the snapshot before it reads the clock.
    snapshot->set_snapshot_time_usec(
        DecodeOrderedInt64(scan.rest(), /*descending=*/false));
  }
}

bool Storage::PurgeLocalDocumentSnapshots() {
  WriteState write(this, nullptr);
  for (db::Scan scan(db_, kMetadataPrefix); scan.Valid(); scan.Next()) {
    DeleteSnapshot(scan, write.batch());
  }
  // The next save counts anew.
  write.batch()->Delete(kStorageSizeKey);
  return write.Commit();
}

}  // namespace syncer
