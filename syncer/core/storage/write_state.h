#ifndef SYNCER_CORE_STORAGE_WRITE_STATE_H_
#define SYNCER_CORE_STORAGE_WRITE_STATE_H_

#include <leveldb/write_batch.h>

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/any_record.h"

namespace syncer {

// One write of records in progress, and what follows from it.
//
//   WriteState write(storage, changes);
//   write.OverwriteExisting(type, record, stored);
//   write.WriteObject(type, record, source);
//   return write.Commit();
//
// It may commit several batches, one after the other. It holds the storage lock
// from its construction to its end, so there is one at a time; the record
// types' hooks reach it through storage.
//
// Its operations on replaced ids are in replaced_ids.cc, those on parcels in
// parcels.cc, DirtyRecordsNaming is in dirty_records.cc, and all others are in
// write_state.cc.
class Storage::WriteState {
 public:
  // `changes` may be null when no records are written.
  WriteState(Storage* storage, Changes* changes);
  // Brings the lists in memory up to date that depend on all records of a type,
  // and wakes the loops that got something to do.
  ~WriteState();

  WriteState(const WriteState&) = delete;
  WriteState& operator=(const WriteState&) = delete;

  leveldb::WriteBatch* batch() { return &batch_; }
  Changes* changes() { return changes_; }

  // What the operations below put into the batch is stored by Commit() alone.
  // Records must live until then.

  // The record with its index entries, its mark when it has unsaved edits, and
  // its checksum when it has none.
  void WriteObject(const Type& type, const AnyRecord& record,
                   Source_Type source);

  // Removes what the stored copy would leave behind when it is written anew.
  // Comes first.
  void OverwriteExisting(const Type& type, const AnyRecord& incoming,
                         const AnyRecord& existing);

  // The record made here to which `incoming` gives its id, while it stands
  // under the temporary one; or null.
  std::unique_ptr<AnyRecord> ReadMadeHere(const Type& type,
                                          const AnyRecord& incoming) const;

  // In place of OverwriteExisting for that record: nothing stays under the
  // temporary id, and what refers to it follows.
  void ReplaceTempId(const Type& type, const AnyRecord& incoming,
                     const AnyRecord& made_here);

  // Moves the cells of a row whose thread or own id was replaced. `document_id`
  // may be empty.
  void MoveChunk(const std::string& old_thread_id,
                 const std::string& old_row_id, const std::string& thread_id,
                 const std::string& row_id, const std::string& document_id);

  // Deletes a record that the server withdrew, and marks this copy as deleted.
  void RemoveObject(const Type& type, AnyRecord* record);

  void WriteCellChunk(const CellChunk& chunk);

  // Stores all of it or nothing, and begins a new batch. After a success the
  // change set and the data in memory are brought up to date, record by record.
  // Once the disk has failed a read under this write every commit fails, that
  // of an empty batch too: edits that were not seen could be overwritten, and
  // work that was not seen is not done. So a write that finds nothing to do
  // still answers with Commit(). What is read for the data in memory, once a
  // batch is stored, does not count.
  bool Commit();

  // The record as the open batch leaves it, or null.
  const AnyRecord* Find(const std::string& id) const;

  // Parcels: has one fetched unless a version as new is here; forgets the
  // requests for one up to a version, or all with an empty one; has one deleted
  // with this batch, unless it is queued again.
  void QueueParcelDownload(Parcel_Type type, const std::string& key,
                           const std::string& version);
  void RemoveParcelDownloads(Parcel_Type type, const std::string& key,
                             const std::string& version);
  void DereferenceParcel(Parcel_Type type, const std::string& key);
  void WakePendingParcelsLoop() { wake_pending_parcels_loop_ = true; }

  // See Storage for these two.
  std::vector<std::string> DirtyRecordsNaming(const std::string& temp_id);
  bool IsAnyListed(proto::id::Type type, const std::string& name_prefix);

 private:
  struct Written {
    const Type* type;
    const AnyRecord* record;
    bool removed;
  };

  void AddWritten(const Type& type, const std::string& id,
                  const AnyRecord& record, bool removed);
  void RemoveDereferencedParcels();
  void UpdateLocalIndexes();

  Storage* const storage_;
  const Lock lock_;
  Changes* const changes_;
  leveldb::WriteBatch batch_;
  db::ReadWatch reads_;
  std::vector<Written> written_;  // in the open batch
  std::map<std::string, const AnyRecord*> written_by_id_;
  std::map<std::string, std::string> replaced_ids_;  // in the open batch
  std::set<proto::id::Type> committed_types_;
  std::set<std::pair<Parcel_Type, std::string>> dereferenced_parcels_;
  bool wake_parcels_loop_ = false;
  bool wake_pending_parcels_loop_ = false;
  // The unsaved records made here, by the temporary ids that they name.
  std::optional<std::map<std::string, std::set<std::string>>> naming_;
  // The answers of IsAnyListed.
  std::map<proto::id::Type, std::map<std::string, bool>> any_listed_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_WRITE_STATE_H_
