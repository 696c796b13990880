// What a batch stores for one record:
//
//   object/A/tttAA000001   the record
//   index/...              its places in lists; what the stored copy had is
//                          deleted first
//   dirty/tttAA000001      while it has unsaved edits
//   checksum/...           once it has none
//   tempid/temp:A...       where it was stored under a temporary id before

#include "syncer/core/storage/write_state.h"

#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/types/type.h"

namespace syncer {

// Gathers the writes of one batch in memory and stores them together in Commit(), which then
// passes the records on to the change set and the lists in memory. The storage lock is a member,
// so it is held before this body runs and until after the destructor's body, and write_state_ is
// set within that span. OverwriteExisting() has to precede WriteObject(), because a batch applies
// its operations in order and a later delete would take out index entries just put. Records are
// kept by pointer, so a change made to one before Commit() shows in what follows from it.
Storage::WriteState::WriteState(Storage* storage, Changes* changes)
    : storage_(storage), lock_(storage->mutex()), changes_(changes) {
  CHECK(storage_->write_state_ == NULL);
  storage_->write_state_ = this;
}

Storage::WriteState::~WriteState() {
  CHECK(storage_->write_state_ == this);
  // While write_state_ still points here, since a hook that asks Storage::IsAnyListed() is
  // answered through it.
  if (!committed_types_.empty()) UpdateLocalIndexes();
  if (!dereferenced_parcels_.empty()) {
    LOG(ERROR) << dereferenced_parcels_.size()
               << " dereferenced parcels remaining in WriteState object when "
                  "deleted.";
  }
  if (NetworkDelegate* delegate = storage_->network_delegate_) {
    if (wake_parcels_loop_) delegate->WakeParcelsLoop();
    if (wake_pending_parcels_loop_) delegate->WakePendingParcelsLoop();
  }
  storage_->write_state_ = nullptr;
}

void Storage::WriteState::WriteObject(const Type& type, const AnyRecord& record,
                                      Source_Type source) {
  const std::string id = type.id(record);
  // Cells are stored with their row through WriteCellChunk(). One that comes as a record of its
  // own puts nothing into the batch and is not counted as written.
  if (ID::Type(id) == proto::id::CELL_SECTION) {
    LOG(WARN) << "Did not save write to cell: " << id;
    return;
  }
  batch_.Put(ObjectKey(id), ToBytes(record));
  type.UpdateIndexes(&batch_, storage_, storage_->local_indexes_->user_id(),
                     record, /*remove=*/false, changes_);
  type.DereferenceParcels(storage_, record, /*removing=*/false);
  if (HasEdits(type, record)) {
    batch_.Put(DirtyKey(id), "");
  } else {
    batch_.Delete(DirtyKey(id));
    // A new paragraph that the server left out of its answer is settled and yet
    // has no sequence.
    if (!ID::IsTempId(id) && type.sequence(record) != 0 &&
        !type.root_id(record).empty()) {
      type.UpdateChecksum(&batch_, record, storage_->checksum_, source);
    }
  }
  AddWritten(type, id, record, /*removed=*/false);
}

void Storage::WriteState::OverwriteExisting(const Type& type,
                                            const AnyRecord& incoming,
                                            const AnyRecord& existing) {
  const std::string id = type.id(incoming);
  const std::string old_id = type.id(existing);
  if (ID::Type(id) == proto::id::CELL_SECTION) {
    LOG(WARN) << "Did not overwrite cell: " << old_id;
    return;
  }
  // Worked out from the stored copy, because another sort key makes another index key: a section
  // moved from path a to b would otherwise stay listed under a too.
  type.UpdateIndexes(&batch_, storage_, storage_->local_indexes_->user_id(),
                     existing, /*remove=*/true, changes_);
  // Under the same id WriteObject() puts the record over the old one and settles its dirty mark.
  // Under another id the old keys would stay behind.
  if (id == old_id) return;
  batch_.Delete(ObjectKey(old_id));
  batch_.Delete(DirtyKey(old_id));
  if (ID::IsTempId(old_id)) batch_.Put(TempIdKey(old_id), id);
}

void Storage::WriteState::RemoveObject(const Type& type, AnyRecord* record) {
  const std::string id = type.id(*record);
  type.UpdateIndexes(&batch_, storage_, storage_->local_indexes_->user_id(),
                     *record, /*remove=*/true, changes_);
  type.DereferenceParcels(storage_, *record, /*removing=*/true);
  batch_.Delete(ObjectKey(id));
  batch_.Delete(DirtyKey(id));
  // Marked after the steps above, so that they work from the record as it was passed in.
  SetDeleted(record);
  AddWritten(type, id, *record, /*removed=*/true);
}

// The chunk needs at least one row, as the change set is told of it by the id of the first.
void Storage::WriteState::WriteCellChunk(const CellChunk& chunk) {
  PutCellChunk(chunk, &batch_);
  changes_->AddCellSectionRow(chunk.document_id(), chunk.container_id(),
                              chunk.rows(0).row_id());
}

bool Storage::WriteState::Commit() {
  RemoveDereferencedParcels();
  // A failed read stops the write before it begins. An empty batch skips the disk, but not that
  // check.
  const bool committed =
      storage_->CheckReads(reads_, changes_) &&
      (db::IsEmpty(batch_) ||
       CheckWriteStatus(storage_->db_->Write(&batch_), changes_,
                        storage_->network_delegate_));
  // Emptied after a failure too, so the next Commit() does not try the same operations again. With
  // the written records moved to a local list, Find() gives null while the hooks below run.
  batch_.Clear();
  const std::vector<Written> written = std::move(written_);
  written_.clear();
  written_by_id_.clear();
  // First, so that no record counts under two ids.
  for (const auto& [temp_id, id] : std::exchange(replaced_ids_, {})) {
    if (committed) {
      storage_->local_indexes_->SetTempId(temp_id, id);
    } else {
      changes_->RemoveTempId(temp_id);
    }
  }
  if (committed) {
    for (const auto& [type, record, removed] : written) {
      if (!removed) changes_->AddObject(*type, *record, false);
      type->AddToLocalIndexes(*record, storage_, storage_->local_indexes_,
                              changes_);
      // The destructor brings the lists of these types up to date. The remembered answers for the
      // type go, as this batch may have filled or emptied a list.
      committed_types_.insert(type->type());
      any_listed_.erase(type->type());
    }
    // What the hooks read was for memory alone.
    reads_ = db::ReadWatch();
  }
  return committed;
}

void Storage::WriteState::UpdateLocalIndexes() {
  for (const proto::id::Type type : committed_types_) {
    Type::Get(type).UpdateLocalIndexes(storage_, storage_->local_indexes_,
                                       changes_);
  }
  storage_->local_indexes_->autocomplete()->RemoveObjects(changes_->temp_ids());
}

// Null also for a record that is on disk but not in the open batch. Of two writes under one id the
// later is found, and so is a removed record.
const AnyRecord* Storage::WriteState::Find(const std::string& id) const {
  const auto found = written_by_id_.find(id);
  return found == written_by_id_.end() ? nullptr : found->second;
}

bool Storage::IsAnyListed(proto::id::Type type,
                          const std::string& name_prefix) {
  return write_state_->IsAnyListed(type, name_prefix);
}

// Asks the disk once for a type and prefix and remembers the answer until a batch with that type
// is stored. Entries in the open batch are not seen. The type has no part in the search itself; it
// tells Commit() which answers to drop.
bool Storage::WriteState::IsAnyListed(proto::id::Type type,
                                      const std::string& name_prefix) {
  const auto [answer, is_new] = any_listed_[type].try_emplace(name_prefix);
  if (is_new) answer->second = Index(storage_->db_).AnyHasEntries(name_prefix);
  return answer->second;
}

void Storage::WriteState::AddWritten(const Type& type, const std::string& id,
                                     const AnyRecord& record, bool removed) {
  written_.push_back({&type, &record, removed});
  written_by_id_[id] = &record;
}

}  // namespace syncer
