// What follows the repair of a store. The keys of a bad block are gone, or have
// the values again that older tables held of them, and nothing tells which they
// are. So all that speaks of records is made anew from those that are left:
//
//   dirty/, dchunk/        a mark for each record and row with unsaved edits
//   index/                 the lists
//   checksum/object/       the part checksums
//
// and all that tells the server what it need not send is taken back:
//
//   checksum/root/         the receipts
//   checksum/safe/         which roots are complete
//   preference/            the checkpoints
//   fragment_collection/   how new the fragments are
//
// What the server never had cannot come back: the unsaved edits and the
// snapshots of documents that the block held.

#include <leveldb/write_batch.h>

#include "fragments.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using leveldb::WriteBatch;

void ForEachRecord(
    const Storage& storage,
    const std::function<void(const Type& type, const AnyRecord& record)>&
        callback) {
  Type::ForEachType([&](const Type& type) {
    if (!HasObjectKey(type.type())) return;
    storage.ReadType(type.type(),
                     [&](const leveldb::Slice&, const AnyRecord& record) {
                       callback(type, record);
                     });
  });
}

// Calls back for the records and rows that have edits, marked so or not, with
// their keys and those of their marks.
void ForEachEdited(
    const Storage& storage,
    const std::function<void(const std::string& key, const std::string& mark)>&
        callback) {
  ForEachRecord(storage, [&](const Type& type, const AnyRecord& record) {
    const std::string id = type.id(record);
    if (HasEdits(type, record)) callback(ObjectKey(id), DirtyKey(id));
  });
  CellChunk chunk;
  for (db::Scan scan(storage.db(), "chunk/", /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    if (!ParseChunk(scan.key(), scan.value(), &chunk) ||
        !ChunkHasDirtyCells(chunk)) {
      continue;
    }
    const auto [thread_id, row_id] = SplitChunkKey(scan.rest());
    callback(scan.key().ToString(), DirtyChunkKey(thread_id, row_id));
  }
}

void MarkEdits(const Storage& storage, WriteBatch* batch) {
  ForEachEdited(storage, [batch](const std::string&, const std::string& mark) {
    batch->Put(mark, "");
  });
}

void EnterChecksums(const Storage& storage, Checksum* checksum,
                    WriteBatch* batch) {
  // The last of a root's records decides its entry, and its own knows best.
  WriteBatch roots;
  ForEachRecord(storage, [&](const Type& type, const AnyRecord& record) {
    const std::string id = type.id(record);
    const std::string root_id = type.root_id(record);
    if (type.keeps_checksums() && !ID::IsTempId(id) && !root_id.empty() &&
        type.sequence(record) != 0) {
      checksum->Update(id == root_id ? &roots : batch, type, record,
                       Source::UNKNOWN);
    }
  });
  batch->Append(roots);
}

// The database counts as empty then, so that only a full answer sets them anew.
void ForgetCheckpoints(const db::DB* db, WriteBatch* batch) {
  for (const char* name :
       {"min_updated_usec", "update_checkpoint_usec", "backlog_updated_usec",
        "update_inbox_first_response_complete"}) {
    batch->Delete(Preferences::Key(name));
  }
  proto::fragments::CollectionData collection;
  for (db::Scan scan(db, "fragment_collection/"); scan.Valid(); scan.Next()) {
    ParseValue(scan.value(), &collection);
    collection.set_updated_usec(0);
    batch->Put(scan.key(), ToBytes(collection));
  }
}

}  // namespace

// A walk finds the former value of a key whose present one is in a bad block.
// If that has edits and its mark is known to be gone, they were saved since:
// sent again, they would replace newer text.
void Database::DropOutdatedEdits(WriteBatch* batch) const {
  ForEachEdited(*storage_,
                [&](const std::string& key, const std::string& mark) {
                  std::string value;
                  if (db_->Get(key, &value).IsCorruption() &&
                      db_->Get(mark, &value).IsNotFound()) {
                    batch->Delete(key);
                  }
                });
}

bool Database::RebuildIndexes(Changes* changes) {
  LOG(INFO) << "Upgrading indexes for all types.";
  const int64_t start = steady_timestamp();
  Changes unreported(Changes::EDITOR);
  if (!changes) changes = &unreported;

  const auto write_anew = [&](WriteBatch* batch) {
    index_->ClearAll(batch);
    ForEachRecord(*storage_, [&](const Type& type, const AnyRecord& record) {
      type.UpdateIndexes(batch, storage_.get(), user_id_, record,
                         /*remove=*/false, changes);
    });
  };
  if (!storage_->WriteKeys(write_anew, changes)) return false;
  LOG(INFO) << "Upgraded indexes for all types in " << MillisecondsSince(start)
            << "ms";
  return true;
}

// Each step may be done again, as it is when the process ends before the last.
bool Database::RecoverFromRepair() {
  const auto withdraw = [this](WriteBatch* batch) {
    checksum_->Withdraw(batch);
    ForgetCheckpoints(db_.get(), batch);
  };
  const auto make_anew = [this](WriteBatch* batch) {
    MarkEdits(*storage_, batch);
    EnterChecksums(*storage_, checksum_.get(), batch);
  };
  // The note that snapshots were purged may be among what is lost.
  return DoOnce(kSnapshotsPurged) && storage_->WriteKeys(withdraw, nullptr) &&
         storage_->WriteKeys(make_anew, nullptr) && RebuildIndexes(nullptr) &&
         db_->ForgetRepair().ok();
}

}  // namespace syncer
