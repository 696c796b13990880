// Sending edits. A request to the server is named by the client's id and a
// sequence, which grows for the life of the store: it is the time, or one more
// than the last one where the clock stands or goes back. So that a new process
// goes on above the last one without a write for every request, the store keeps
// a mark that no sequence handed out has reached:
//
//   preference/client_id             9f86d081884c7d659a2feaa0c55ad015
//   preference/max_client_sequence   1700000300000000

#include <algorithm>
#include <cstdlib>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/preferences.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

constexpr int64_t kUsecPerSecond = 1'000'000;
constexpr int64_t kSequencesPerMark = 300 * kUsecPerSecond;

}  // namespace

bool Storage::ClaimDirtyObjects(Payload* payload, std::string* client_id,
                                int64_t* sequence, Changes* changes) {
  CHECK(client_id);
  CHECK(sequence);
  const Lock lock(&mutex_);
  // Cells that are marked as sent would not be sent again.
  if (must_unclaim_) UnclaimDirtyObjects();
  leveldb::WriteBatch batch;
  const bool claimed_records = ClaimRecords(payload, &batch);
  const bool claimed_cells = ClaimCells(payload, &batch);
  // Marks without edits are deleted also when there is nothing to send.
  if (db::IsEmpty(batch)) return false;

  std::string used_client_id = client_id_;
  int64_t mark = max_client_sequence_;
  *sequence = std::max(timestamp(), last_client_sequence_ + 1);
  if (*sequence >= mark) {
    if (used_client_id.empty() &&
        !ReadClientId(&used_client_id, sequence, &batch)) {
      return false;
    }
    mark = (*sequence + kSequencesPerMark) / kUsecPerSecond * kUsecPerSecond;
    batch.Put(Preferences::Key("max_client_sequence"), std::to_string(mark));
  }
  last_client_sequence_ = *sequence;
  if (!CommitMarks(&batch, changes)) {
    LOG(ERROR) << "Could not write SavePayloads";
    return false;
  }
  client_id_ = used_client_id;
  max_client_sequence_ = mark;
  *client_id = client_id_;
  return claimed_records || claimed_cells;
}

// Unlike other writes these go on when the disk fails a read: they change only
// what they have seen, and one unreadable record must not keep all other edits
// from the server.
bool Storage::CommitMarks(leveldb::WriteBatch* batch, Changes* changes) {
  return CheckWriteStatus(db_->Write(batch), changes, network_delegate_);
}

// Fills in the id of the store's client and raises the sequence above the
// stored mark. A new store gets an id.
bool Storage::ReadClientId(std::string* client_id, int64_t* sequence,
                           leveldb::WriteBatch* batch) const {
  const std::string key = Preferences::Key("client_id");
  leveldb::Status status = db_->Get(key, client_id);
  if (status.IsNotFound()) {
    *client_id = ID::RandomHexId();
    batch->Put(key, *client_id);
    return true;
  }
  if (!status.ok()) {
    LOG(ERROR) << "Could not read client_id: " << status.ToString();
    return false;
  }
  std::string mark;
  status = db_->Get(Preferences::Key("max_client_sequence"), &mark);
  if (status.ok()) {
    *sequence = std::max(*sequence, int64_t{std::atoll(mark.c_str())} + 1);
  } else if (!status.IsNotFound()) {
    LOG(ERROR) << "Could not read max_client_sequence: " << status.ToString();
    return false;
  }
  return true;
}

bool Storage::ClaimRecords(Payload* payload, leveldb::WriteBatch* batch) {
  bool claimed = false;
  ForEachDirtyKey([&](const leveldb::Slice& dirty_id) {
    const std::string id = dirty_id.ToString();
    const Type& type = Type::Get(id);
    const db::ReadWatch reads;
    const auto record = ReadStored(id);
    if (reads.failed()) {
      LOG(ERROR) << "Could not read " << id << ", which waits to be sent";
      return true;
    }
    if (!record) {
      LOG(ERROR) << "ERROR Dirty ID " << id << " no longer in database";
      batch->Delete(DirtyKey(id));
      return true;
    }
    if (!HasEdits(type, *record)) {
      LOG(ERROR) << "ID " << id
                 << " is not actually dirty but it was claimed to be as such "
                    "via the DirtyKey prefix scan, removing.";
      batch->Delete(DirtyKey(id));
      if (NetworkDelegate* delegate = network_delegate_) {
        delegate->RecordMetric("dropped_questionable_syncer_dirty_key",
                               {{"object_id", id}});
      }
      return true;
    }
    claimed = true;
    AnyRecord* sent = AddPayloadObject(payload, id);
    sent->CopyFrom(*record);
    ClearLocalFields(sent);
    // One that an answer left out is hidden here, but not deleted by the user.
    if (ID::IsTempId(id)) ClearUneditedDeleted(sent);
    MoveDirtyToPending(record.get());
    batch->Put(ObjectKey(id), ToBytes(*record));
    return true;
  });
  return claimed;
}

bool Storage::ClaimCells(Payload* payload, leveldb::WriteBatch* batch) {
  bool claimed = false;
  std::string last_thread_id;
  Payload::DocumentCellSections* entry = nullptr;
  ForEachDirtyChunkKey(
      [&](const leveldb::Slice& thread_id, const leveldb::Slice& row_id) {
        CellChunk chunk;
        const db::ReadWatch reads;
        if (!ReadCellChunk(thread_id, row_id, &chunk, /*follow=*/false)) {
          if (reads.failed()) return true;  // stays marked
          LOG(ERROR) << "ERROR Dirty chunk " << thread_id.ToString() << " "
                     << row_id.ToString() << " no longer in database";
          batch->Delete(DirtyChunkKey(thread_id, row_id));
          return true;
        }
        if (!ChunkHasDirtyCells(chunk)) {
          LOG(ERROR) << "Dirty chunk " << thread_id.ToString() << " "
                     << row_id.ToString() << " is not actually dirty, removing";
          batch->Delete(DirtyChunkKey(thread_id, row_id));
          return true;
        }
        if (entry == nullptr || thread_id != last_thread_id) {
          last_thread_id = thread_id.ToString();
          entry = payload->add_document_cell_sections();
          entry->set_document_id(chunk.document_id());
          entry->set_thread_id(chunk.thread_id());
        }
        bool changed = false;
        ForEachCell(&chunk, [&](Section* cell) {
          if (cell->dirty().empty()) return;
          Section* sent = entry->add_cell_sections();
          *sent = *cell;
          ClearLocalFields(sent);
          MoveDirtyToPending(cell);
          changed = true;
        });
        if (changed) batch->Put(ChunkKey(thread_id, row_id), ToBytes(chunk));
        claimed |= changed;
        return true;
      });
  return claimed;
}

bool Storage::UnclaimDirtyObjects() {
  const Lock lock(&mutex_);
  const db::ReadWatch reads;
  leveldb::WriteBatch batch;
  ForEachDirtyKey([&](const leveldb::Slice& id) {
    const auto record = ReadStored(id);
    if (record && MovePendingToDirty(record.get())) {
      batch.Put(ObjectKey(id), ToBytes(*record));
    }
    return true;
  });
  ForEachDirtyChunkKey([&](const leveldb::Slice& thread_id,
                           const leveldb::Slice& row_id) {
    CellChunk chunk;
    if (!ReadCellChunk(thread_id, row_id, &chunk, /*follow=*/false)) {
      return true;
    }
    bool changed = false;
    ForEachCell(&chunk,
                [&](Section* cell) { changed |= MovePendingToDirty(cell); });
    if (changed) batch.Put(ChunkKey(thread_id, row_id), ToBytes(chunk));
    return true;
  });
  must_unclaim_ = !CommitMarks(&batch, nullptr) || reads.failed();
  return !must_unclaim_;
}

}  // namespace syncer
