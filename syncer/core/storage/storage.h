// The local database of records: every document, chat, folder and person that
// the signed-in user may see, with every edit that the server has not
// confirmed.
//
// Its one rule: what the user did is never overwritten by what the server says.
// A record lists the numbers of its fields that were edited here in `dirty`;
// when it is sent they move to `pending`, and the server's answer clears them:
//
//   edit          dirty {6}   pending {}     Write, UpdateFromEditor
//   claimed       dirty {}    pending {6}    ClaimDirtyObjects
//   edited again  dirty {6}   pending {6}
//   answered      dirty {6}   pending {}     SavePayloads keeps the field 6 as
//                                            edited, takes the rest of the
//                                            answer
//   not answered  dirty {6}   pending {}     UnclaimDirtyObjects
//
// While either list holds something, a copy from the server is not applied.
// Fields numbered 200 and above are the client's own and never sent.
//
// The cells of a spreadsheet are no records of their own: all cells of a row
// are stored together, as a CellChunk.
//
// An object made here has a temporary id until the server names it. The editor
// and other records may go on using that one for as long as they like:
// ReplacementOf is the one look-up that leads from it to the present id, under
// which the record, its cells and the lists named after it stand.
//
// What the disk gives back may be damaged. A value that is not the whole record
// of its key counts as not stored, for every read, so that no stump is written
// back or sent and the server's copy can take its place. What the disk fails to
// give at all may well be there: a write fails when a read under it did, also
// when it found nothing to do.
//
// Any thread may call. Reads take no lock, but for those of fragments: each
// sees a write wholly or not at all. Writes hold the storage lock from their
// first read to the last of their batches.

#ifndef SYNCER_CORE_STORAGE_STORAGE_H_
#define SYNCER_CORE_STORAGE_STORAGE_H_

#include <leveldb/slice.h>
#include <leveldb/status.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/db.h"
#include "syncer/core/types/any_record.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf
namespace proto {
namespace fragments {
class CollectionData;
class Fragment;
}  // namespace fragments
namespace id {
class GroupTombstone;
enum Type : int;
}  // namespace id
namespace rollouts {
class RolloutState;
}
}  // namespace proto

namespace syncer {

class CellChunk;
class Changes;
class Checksum;
class DocumentData;
class LocalDocumentSnapshot;
class LocalDocumentSnapshots;
class LocalIndexes;
class NetworkDelegate;
class Parcel;
class Payload;
class Presence;
class Root;
class Type;
enum Parcel_Type : int;
enum Source_Type : int;

class Storage {
 public:
  // Everything is borrowed. The limit is for the snapshots of documents, in
  // bytes.
  Storage(db::DB* db, Checksum* checksum, LocalIndexes* local_indexes,
          Presence* presence, uint64_t snapshot_storage_limit = 100 << 20);
  ~Storage();

  Storage(const Storage&) = delete;
  Storage& operator=(const Storage&) = delete;

  // Who is told of edits to send and parcels to fetch. May be null.
  void set_network_delegate(NetworkDelegate* delegate) {
    network_delegate_ = delegate;
  }

  db::DB* db() const { return db_; }
  LocalIndexes* local_indexes() const { return local_indexes_; }

  // Held by whoever reads, decides and then writes. Edit (edit.h) does so.
  Mutex* mutex() { return &mutex_; }

  // --- Reading ---------------------------------------------------------------

  // A record by its id. With `follow` a temporary id that the server has
  // replaced leads to the record. Nothing when T is no class for records of
  // this id, or when none is stored.
  template <typename T>
  std::optional<T> Read(const leveldb::Slice& id, bool follow = true) const {
    T record;
    if (!Read(id, &record, follow)) return std::nullopt;
    return record;
  }

  // The same into a message. False, and logged, when the id is malformed or the
  // message of another class than the id's records. A damaged value leaves the
  // message empty.
  bool Read(const leveldb::Slice& id, AnyRecord* record, bool follow) const;

  // The id that the server gave in place of a temporary one, if it has. Reads
  // nothing for any other id.
  std::optional<std::string> ReplacementOf(const leveldb::Slice& id) const;

  // The id that an object has by now: that one, or the id itself.
  std::string PresentId(const std::string& id) const {
    return ReplacementOf(id).value_or(id);
  }

  // The new name of an index that is named after a replaced id.
  std::optional<std::string> ReplacementOfIndex(const std::string& name) const;

  // Calls back for every record of a type, in the order of their ids.
  void ReadType(
      proto::id::Type type,
      const std::function<void(const leveldb::Slice& id,
                               const AnyRecord& record)>& callback) const;

  // Appends every record of a type to the payload.
  void LoadType(proto::id::Type type, Payload* payload) const;

  // Calls back for every record whose id begins so, and for every cell of the
  // threads whose ids do. Tavrel records and their views are left out.
  void ForEachObject(
      const std::function<void(const Type& type, const leveldb::Slice& id,
                               const AnyRecord& record)>& callback,
      const std::string& id_prefix) const;

  // The cells of a row, each under the present id of its column. With `follow`
  // also the thread and the row may be given by replaced ids.
  bool ReadCellChunk(const leveldb::Slice& thread_id,
                     const leveldb::Slice& row_id, CellChunk* chunk,
                     bool follow) const;

  // Appends an element for every record of a root, and for every cell of a
  // thread.
  void ReadRoot(const std::string& root_id, Root* root) const;

  // --- Edits made here -------------------------------------------------------

  // Writes records as they are, in one batch, and has those with edits sent.
  // False, and nothing is written, when the disk fails or when a record's class
  // is not that of its id. A record that was read before the call may have
  // changed since: edit through Edit (edit.h).
  bool Write(AnyRecord* record, Changes* changes);
  bool Write(const std::vector<AnyRecord*>& records, Changes* changes);

  // Merges the sections that the editor changed into the stored ones.
  // `section_ids` answers the ids of all sections of the document; it is called
  // only when an edit moves others.
  bool UpdateFromEditor(
      const std::string& thread_id, const std::string& document_id,
      const DocumentData& data, Changes* changes,
      const std::function<std::vector<std::string>()>& section_ids,
      const proto::rollouts::RolloutState& rollout_state);

  // --- Sending them ----------------------------------------------------------

  // Appends everything that has edits to the payload, and marks the edits as
  // sent. False when there is nothing to send. The client's id and the sequence
  // name the request to the server.
  bool ClaimDirtyObjects(Payload* payload, std::string* client_id,
                         int64_t* sequence, Changes* changes);

  // Marks what was sent and not answered as to be sent again. After a failure
  // the next claim does so.
  bool UnclaimDirtyObjects();

  // Merges the server's answer to what was sent. Records that the answer leaves
  // out count as answered, and so do cells for whose place it has none; those
  // with a temporary id as refused: they stay as deleted ones until the server
  // names them, unless they were edited meanwhile. False when not all of it
  // could be merged: the rest stays marked as sent.
  bool SavePayloads(const Payload& sent, const Payload& answer,
                    Changes* changes);

  // The ids of records, and the thread and row of cells, that have unsaved
  // edits. A callback that answers false ends the walk.
  void ForEachDirtyKey(
      const std::function<bool(const leveldb::Slice& id)>& callback) const;
  void ForEachDirtyChunkKey(
      const std::function<bool(const leveldb::Slice& thread_id,
                               const leveldb::Slice& row_id)>& callback) const;

  // The roots of all of them, but for records that the server has not named.
  std::set<std::string> DirtyRootIds() const;

  // --- What the server sends -------------------------------------------------

  // Applies records, cells, fragments and parcels. Malformed ones are logged
  // and left out. False as soon as a write failed.
  bool ApplyPayload(const Payload& payload, Changes* changes,
                    Source_Type source);

  // Deletes the records of one type and root that the server withdrew. False
  // when a write failed.
  bool Tombstone(const proto::id::GroupTombstone& tombstone, Changes* changes);

  // Marks all records of a type, or those selected, so that the server sends
  // them again.
  bool RewriteObjectsOfType(
      proto::id::Type type,
      const std::function<bool(const AnyRecord& record)>& selected = nullptr);

  // --- Fragments: search entries that the server prepared --------------------

  // Fills the map with those that are not deleted, by key, of all keys that
  // begin so ("fragment/" begins them all).
  void ReadFragments(
      const std::string& key_prefix,
      std::map<std::string, proto::fragments::Fragment>* fragments) const;

  // Appends what is held of each collection. The four root collections are
  // always among them.
  void ReadFragmentCollections(
      std::vector<proto::fragments::CollectionData>* collections) const;

  // --- Parcels ---------------------------------------------------------------

  bool ReadParcel(Parcel_Type type, const leveldb::Slice& key,
                  Parcel* parcel) const;
  bool ReadPendingParcel(Parcel_Type type, const leveldb::Slice& key,
                         Parcel* parcel) const;

  // Append; false when there is none.
  bool ReadPendingParcels(std::vector<Parcel>* parcels) const;
  bool ReadParcelsOfType(Parcel_Type type, std::vector<Parcel>* parcels) const;
  // Replaces the content.
  bool ReadParcelDownloads(
      google::protobuf::RepeatedPtrField<Parcel>* parcels) const;

  // Has parcels fetched, by type, key and version, unless a version as new is
  // here.
  bool QueueParcelDownloads(
      const std::set<std::tuple<int, std::string, std::string>>& parcels);

  // Keeps a pending parcel whose content was processed. False when it is not
  // pending any more in this version.
  bool FinalizePendingParcel(const Parcel& parcel, Changes* changes);

  // Thumbnails of documents are kept as parcels from now on.
  void EnableThumbnailParcels() { thumbnail_parcels_enabled_ = true; }
  bool thumbnail_parcels_enabled() const { return thumbnail_parcels_enabled_; }
  bool DereferenceDeletedDocumentThumbnails(Changes* changes);

  // --- Snapshots of documents, kept here alone -------------------------------

  // Makes room by deleting the oldest ones of any document. `snapshot_ms` is
  // only reported. `changes` may be null.
  bool SaveLocalDocumentSnapshot(const std::string& document_id,
                                 const LocalDocumentSnapshot& snapshot,
                                 const std::string& snapshot_ms,
                                 Changes* changes);
  void ReadLocalDocumentSnapshots(const std::string& document_id,
                                  LocalDocumentSnapshots* snapshots) const;
  bool PurgeLocalDocumentSnapshots();

  // --- For whoever writes batches of their own -------------------------------

  // Stores the batch that `fill` makes of what it reads, under the storage
  // lock. Not for records. `changes` may be null.
  bool WriteKeys(const std::function<void(leveldb::WriteBatch* batch)>& fill,
                 Changes* changes);

  // Whether all reads that the watch saw succeeded. If not, that is reported
  // like a failed write.
  bool CheckReads(const db::ReadWatch& reads, Changes* changes) const;

  // Whether a write succeeded. A failed one is logged, reported, and marked in
  // the change set. Both may be null.
  static bool CheckWriteStatus(const leveldb::Status& status, Changes* changes,
                               NetworkDelegate* delegate);

  // --- For the record types' hooks, within a write ---------------------------

  // The record as the write in progress leaves it: what is already in its
  // batch, else what is stored.
  bool ReadWritten(const leveldb::Slice& id, AnyRecord* record) const;

  // The ids of the unsaved records made here, new sections among them, that
  // name this temporary id of another record in one of the fields by which
  // records refer to each other.
  std::vector<std::string> DirtyRecordsNaming(const std::string& temp_id);

  // Whether records of the type stand in any index whose name begins so. It is
  // looked up anew only after the write has stored such a record: to find
  // nothing, the store must pass all the deleted keys that follow.
  bool IsAnyListed(proto::id::Type type, const std::string& name_prefix);

  // Replaces the id in these text fields of the unsaved records made here, of
  // these types.
  void ReplaceIdInDirtyObjects(leveldb::WriteBatch* batch,
                               const std::string& old_id,
                               const std::string& new_id,
                               const std::set<proto::id::Type>& types,
                               const std::vector<std::string>& fields);

  // Stores a changed record and touches nothing else of it.
  void UpdateDirtyObject(const leveldb::Slice& id, const AnyRecord& record,
                         leveldb::WriteBatch* batch);

  // Has a parcel deleted with this write, unless the write asks for it again.
  void DereferenceParcel(Parcel_Type type, const std::string& key);

 private:
  class WriteState;  // one write of records in progress (write_state.h)

  // As Read without `follow`, for whatever class the id tells. Null when there
  // is none.
  std::unique_ptr<AnyRecord> ReadStored(const leveldb::Slice& id) const;

  bool WriteLocalObjects(const std::vector<AnyRecord*>& records,
                         const std::vector<CellChunk>& chunks,
                         WriteState* write);

  // The parts of ClaimDirtyObjects.
  bool CommitMarks(leveldb::WriteBatch* batch, Changes* changes);
  bool ClaimRecords(Payload* payload, leveldb::WriteBatch* batch);
  bool ClaimCells(Payload* payload, leveldb::WriteBatch* batch);
  bool ReadClientId(std::string* client_id, int64_t* sequence,
                    leveldb::WriteBatch* batch) const;

  class AnswerMerge;  // one call of SavePayloads

  // The parts of ApplyPayload.
  bool ApplyRecords(const Payload& payload, Changes* changes,
                    Source_Type source);
  void ApplyPayloadObject(const Type& type, const AnyRecord& record,
                          Source_Type source, WriteState* write);
  bool ApplyCellSections(const Payload& payload, Changes* changes);
  bool ApplyFragmentCollections(const Payload& payload, Changes* changes);
  bool ApplyParcels(const Payload& payload, Changes* changes);
  bool QueuePendingParcel(const Parcel& parcel,
                          leveldb::WriteBatch* batch) const;

  bool TombstoneCellSections(const proto::id::GroupTombstone& tombstone,
                             Changes* changes);

  // Deletes the oldest snapshots until the total is within the limit. Answers
  // what remains of it.
  uint64_t EvictLocalDocumentSnapshots(uint64_t total,
                                       leveldb::WriteBatch* batch) const;
  bool GenerateLocalDocumentSnapshotsMetadata(uint64_t* total,
                                              WriteState* write);

  db::DB* const db_;
  Checksum* const checksum_;
  LocalIndexes* const local_indexes_;
  Presence* const presence_;
  const uint64_t snapshot_storage_limit_;
  std::atomic<NetworkDelegate*> network_delegate_{nullptr};
  std::atomic<bool> thumbnail_parcels_enabled_{false};

  mutable Mutex mutex_;

  // The members below are guarded by the lock.
  WriteState* write_state_ = nullptr;  // of the write in progress
  // When the last answer was merged, on the steady clock. At first long enough
  // ago to delay nothing.
  int64_t last_save_payloads_usec_ = -10'000'000;
  std::string client_id_;  // empty until the first claim
  int64_t last_client_sequence_ = 0;
  int64_t max_client_sequence_ = 0;
  bool must_unclaim_ = false;  // since that failed
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_STORAGE_H_
