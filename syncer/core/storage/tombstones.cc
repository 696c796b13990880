/*
 * Takes off this device what the server withdraws as a group, named by a root id and an id type.
 * Tombstone scans the object keys of the root, keeps what fails a check and commits each removal
 * by itself. Cell sections go to TombstoneCellSections instead, which deletes the rows of the root
 * in a single commit. Both tell Changes only of ids whose removal was committed, and return false
 * when a commit failed.
 */
#include "id.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using proto::id::GroupTombstone;

// A newer server may withdraw what this engine does not know, which would read
// as something that it does.
bool IsKnown(const GroupTombstone& tombstone) {
  return !HasUnknownValue(tombstone, GroupTombstone::kGroupIdTypeFieldNumber) &&
         !HasUnknownValue(tombstone, GroupTombstone::kTombstoneTypeFieldNumber);
}

// A record with a temp id stays, whatever the tombstone says. Unless the type is ALL, the bound is
// exclusive: with sequence 100 a record at 99 goes and one at 100 stays.
bool IsWithdrawn(const GroupTombstone& tombstone, const Type& type,
                 const AnyRecord& record) {
  return !ID::IsTempId(type.id(record)) &&
         type.root_id(record) == tombstone.root_id() &&
         (tombstone.tombstone_type() == GroupTombstone::ALL ||
          type.sequence(record) < tombstone.sequence());
}

}  // namespace

bool Storage::Tombstone(const GroupTombstone& tombstone, Changes* changes) {
  const proto::id::Type id_type = tombstone.group_id_type();
  // A tombstone that can't be applied counts as handled: the result is true and nothing changes.
  if (!IsKnown(tombstone) || tombstone.root_id().empty()) return true;
  if (id_type == proto::id::CELL_SECTION) {
    return TombstoneCellSections(tombstone, changes);
  }
  const Type& type = Type::Get(id_type);
  const auto record = type.New();
  if (!record || !HasObjectKey(id_type)) return true;

  const int64_t start_usec = steady_timestamp();
  std::vector<std::string> ids;
  bool complete = true;
  WriteState write(this, changes);
  // One snapshot serves all prefixes, so the removals committed inside the loop don't shift what
  // the scans see.
  const db::Snapshot snapshot(db_);
  for (const auto& prefix : RootObjectPrefixes(id_type, tombstone.root_id())) {
    for (db::Scan scan(db_, snapshot, prefix, /*fill_cache=*/false);
         scan.Valid(); scan.Next()) {
      // What the checksums don't count, the server did not mean.
      if (!ParseRecord(type, scan.key(), scan.value(), record.get()) ||
          !IsWithdrawn(tombstone, type, *record) ||
          !checksum_->Tombstone(write.batch(), type, *record)) {
        continue;
      }
      write.RemoveObject(type, record.get());
      // A removal that fails makes the result false, but the loop goes on and the records already
      // removed stay removed and are still told.
      if (write.Commit()) {
        ids.push_back(type.id(*record));
      } else {
        complete = false;
      }
    }
  }
  // Runs even when nothing was removed: a failed read can leave the scans empty, and this commit
  // is then what turns the result false.
  complete &= write.Commit();
  if (ids.empty()) return complete;
  changes->AddTombstonedIds(ids);
  LOG(DATA) << "TOMBSTONE " << ids.size() << " ("
            << (ids.size() == 1 ? ids[0] : ids.front() + "..." + ids.back())
            << ") in " << MillisecondsSince(start_usec) << "ms";
  return complete;
}

bool Storage::TombstoneCellSections(const GroupTombstone& tombstone,
                                    Changes* changes) {
  // Rows are deleted by key without being parsed, so there is no sequence to hold against a bound.
  if (tombstone.tombstone_type() != GroupTombstone::ALL) {
    LOG(ERROR) << "Received non-ALL GroupTombstone for cell sections";
    return true;
  }
  WriteState write(this, changes);
  std::vector<std::string> row_ids;
  for (db::Scan scan(db_, ChunkPrefix(tombstone.root_id()),
                     /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    // The rest of the key after the prefix is the row id: r1 for chunk/tttAA000001/r1.
    row_ids.push_back(scan.rest().ToString());
    write.batch()->Delete(scan.key());
    // The dirty mark goes in the same batch, so that no mark outlives its row.
    write.batch()->Delete(DirtyChunkKey(tombstone.root_id(), scan.rest()));
  }
  if (!write.Commit()) return false;
  if (row_ids.empty()) return true;
  changes->AddTombstonedIds(row_ids);
  LOG(DATA) << "TOMBSTONE " << row_ids.size() << " ROWS  ("
            << tombstone.root_id() << ")";
  return true;
}

}  // namespace syncer
