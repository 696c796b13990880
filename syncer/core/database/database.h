#ifndef SYNCER_CORE_DATABASE_DATABASE_H_
#define SYNCER_CORE_DATABASE_DATABASE_H_

#include <leveldb/status.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/mutex.h"
#include "syncer/core/checksum.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/preferences.h"
#include "syncer/core/presence.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/any_record.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf
namespace proto {
namespace api {
class BacklogRequest;
class ChecksumRequest;
class DebugRootRequest;
class ElementData;
class GetParcelsRequest;
class LoadObjectState;
class PartialRequest;
class RestoreVersionRequest;
class SavePayloadsRequest;
class SyncerResponse;
class UpdateRequest;
}  // namespace api
namespace id {
enum Type : int;
}
}  // namespace proto

namespace syncer {

class Autocomplete;
class Changes;
class NetworkDelegate;
class Parcel;
class Payload;
class Section;

// The local database of one signed-in user: the store on disk and everything
// built over it.
//
//   Database database;
//   if (!database.Open(user_id, folder, api_url, ...)) ...
//   database.EnableThumbnailParcels();
//   auto* primed = Arena::CreateMessage<Payload>(&arena);  // may be large
//   if (!database.InitializeObjects(primed)) ...
//   database.InitializeIndexes(*primed, &changes);
//
// After that any thread may call. The objects it hands out after
// InitializeObjects live as long as it does.
class Database {
 public:
  Database();
  // With a limit of its own, in bytes, for the snapshots of documents.
  explicit Database(int64_t snapshot_capacity);
  ~Database();

  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  // --- Start -----------------------------------------------------------------

  // Opens the user's store for this server in the folder `directory`; once for
  // each object. A damaged store is repaired. False when it can't be opened, so
  // also while somebody else has it open. The statuses, which may be null, get
  // what the first opening said, and the repair with the opening after it.
  bool Open(const std::string& user_id, const std::string& directory,
            const std::string& api_base_url, bool wipe_first,
            bool create_if_missing, bool /*unused*/,
            leveldb::Status* open_status, leveldb::Status* repair_status);

  // Deletes the user's stores for this server; one store.
  static bool WipeDatabase(const std::string& user_id,
                           const std::string& directory,
                           const std::string& api_base_url);
  static bool WipeDatabase(const std::string& path);

  // Keeps thumbnails as parcels. Called at every start.
  void EnableThumbnailParcels();

  // Brings the stored data up to date with this engine, once for each database,
  // and fills `primed` with the records that are held in memory. A store in
  // which the start meets a bad block is repaired here, and its parts are made
  // anew. `repair_status`, which may be null, gets what the repair said, as
  // from Open. After false the object is only to be destroyed.
  bool InitializeObjects(Payload* primed,
                         leveldb::Status* repair_status = nullptr);

  // Makes them and the stored fragments searchable. `changes` may be null.
  bool InitializeIndexes(const Payload& primed, Changes* changes);

  // Both at once.
  bool Initialize();

  // Borrowed; null ends it. Whoever is told of it now is told of edits to send
  // and parcels to fetch.
  void SetNetworkDelegate(NetworkDelegate* delegate);

  // --- Parts -----------------------------------------------------------------

  const std::string& user_id() const { return user_id_; }
  Storage* storage() const { return storage_.get(); }
  Checksum* checksum() const { return checksum_.get(); }
  Preferences* preferences() const { return preferences_.get(); }
  Index* index() const { return index_.get(); }
  Presence* presence() const { return presence_.get(); }
  LocalIndexes* local_indexes() const { return local_indexes_.get(); }
  Autocomplete* autocomplete() const { return local_indexes_->autocomplete(); }

  // --- Synchronisation -------------------------------------------------------

  // Whether nothing was ever synchronised into it.
  bool Empty() const;

  // Applies what the server sent, by whatever request. The one road from the
  // server into the database. False when a write failed: what was written
  // before it stays, `changes` has it, and no checkpoint moves, so that the
  // server sends the rest again.
  bool ApplySyncerResponse(const proto::api::SyncerResponse& response,
                           Changes* changes, Source_Type source);

  // Fill in where this client stands.
  void FillPartialRequest(proto::api::PartialRequest* request) const;
  void FillUpdateRequest(proto::api::UpdateRequest* request) const;
  void FillBacklogRequest(proto::api::BacklogRequest* request) const;
  void FillRestoreVersionRequest(proto::api::RestoreVersionRequest* request,
                                 const std::string& message_id) const;
  void FillChecksumRequest(
      proto::api::ChecksumRequest* request, const Checksum::Ids& root_ids,
      const google::protobuf::RepeatedPtrField<proto::api::LoadObjectState>&
          load_object_states) const;
  void FillReceiptChecksumRequest(proto::api::ChecksumRequest* request) const;

  // Appends the part checksums held of these elements of a root.
  void FillElementData(
      const std::string& root_id, const Checksum::Ids& element_ids,
      google::protobuf::RepeatedPtrField<proto::api::ElementData>* element_data)
      const;

  // Claims all unsaved edits into the request. False when there are none.
  bool FillSavePayloadsRequest(proto::api::SavePayloadsRequest* request,
                               Changes* changes);
  // Then one of these, when it was answered or failed.
  bool SavePayloads(const proto::api::SavePayloadsRequest& request,
                    const proto::api::SyncerResponse& response,
                    Changes* changes);
  bool UnclaimDirtyObjects() { return storage_->UnclaimDirtyObjects(); }

  // Whether there are unsaved edits.
  bool IsDirty() const;

  // Queued downloads with what the server needs to allow them. False when there
  // are none.
  bool FillGetParcelsRequest(proto::api::GetParcelsRequest* request) const;
  bool ReadElementResourceManifestParcels(std::vector<Parcel>* parcels) const;

  // Whether a checksum exchange found nothing to mend since it was asked to
  // tell.
  void ExpectChecksumsInSync();
  void NoteChecksumsInSync();
  bool ChecksumsInSync() const { return checksums_in_sync_; }

  // Drops what the server said it sent of a root, so that it sends all again.
  void ClearRootReceipt(const std::string& root_id, Changes* changes);

  // What is held of one root; of all, serialized.
  void AddDebugRoot(const std::string& root_id,
                    proto::api::DebugRootRequest* request) const;
  std::string SerializeDebugRootRequest() const;
  bool VerifyRoot(const std::string& root_id) const;

  // --- Reading for the editor ------------------------------------------------

  // A record by its id, or by the temporary id that it had. Reports now and
  // then how the record came here.
  template <typename T>
  std::optional<T> LoadObject(const std::string& id) {
    T record;
    if (!LoadObject(id, &record, true) || record.id().empty()) {
      return std::nullopt;
    }
    return record;
  }
  bool LoadObject(const std::string& id, AnyRecord* record, bool follow);

  bool HasObject(const std::string& id, bool follow) const;

  // One cell of a spreadsheet by its id.
  bool LoadCellSection(const std::string& id, Section* section);

  // The ids of an index, held in memory or stored; with their sort keys.
  void ReadIndex(const std::string& name, std::vector<std::string>* ids) const;
  void ReadIndexEntries(
      const std::string& name,
      std::vector<std::pair<std::string, std::string>>* entries) const;

  // How many stored fragments have keys that begin with this collection's.
  size_t CountFragments(const std::string& collection_id) const;

  // --- Maintenance -----------------------------------------------------------

  // Writes all stored indexes anew. `changes` may be null.
  bool RebuildIndexes(Changes* changes);

  // Takes signals and threads anew into what is held in memory.
  bool ReloadSignalsAndThreads();

 private:
  struct IndexUpgrade;

  // The name of the one upgrade that deletes what the server does not have.
  static constexpr char kSnapshotsPurged[] =
      "local_document_snapshots_prelaunch_purge";

  // Opens the store at `path_`, after a repair if it needs one to open.
  bool OpenStore(leveldb::Status* open_status, leveldb::Status* repair_status);
  bool RepairStore(leveldb::Status* repair_status);
  // Closes the store, repairs it if it can, and opens it again.
  bool ReopenRepaired(leveldb::Status* repair_status);
  void MakeParts();

  // In repair.cc.
  void DropOutdatedEdits(leveldb::WriteBatch* batch) const;
  bool RecoverFromRepair();

  // Does what each database needs once, and notes under `name` when it was
  // done. Failed work is done again at the next call.
  bool DoOnce(const std::string& name,
              const std::function<bool()>& work = nullptr);

  bool LoadObjects(Payload* primed);
  void InitializeLocalIndexes(const Payload& payload);
  void StoreCheckpoints(const Payload& payload, Source_Type source);

  // In upgrades.cc.
  bool PerformUpgrades();
  bool UpgradeIndexes(const IndexUpgrade& upgrade);
  bool ForceResyncForType(
      proto::id::Type type,
      const std::function<bool(const AnyRecord&)>& selected = nullptr);

  // In reads.cc.
  void RecordLoadMetric(const std::string& id, NetworkDelegate* delegate);
  bool ShouldRecordLoadMetric(proto::id::Type type);

  const std::optional<int64_t> snapshot_capacity_;
  std::string user_id_;
  std::string path_;
  std::atomic<NetworkDelegate*> network_delegate_{nullptr};
  std::atomic<bool> checksums_in_sync_expected_{false};
  std::atomic<bool> checksums_in_sync_{false};

  // Null until the store is open. Destroyed from the last to the first: each
  // uses those before it.
  std::unique_ptr<db::Options> options_;
  std::unique_ptr<db::DB> db_;
  std::unique_ptr<Preferences> preferences_;
  std::unique_ptr<LocalIndexes> local_indexes_;
  std::unique_ptr<Presence> presence_;
  std::unique_ptr<Checksum> checksum_;
  std::unique_ptr<Storage> storage_;
  std::unique_ptr<Index> index_;

  // When a load of a type was last reported, in microseconds.
  Mutex mutex_;
  std::map<proto::id::Type, int64_t> load_object_metric_times_;
};

// Whether the address is that of a server on this machine or in development.
// Its data is kept apart.
bool IsLocalServer(const std::string& api_base_url);

}  // namespace syncer

#endif  // SYNCER_CORE_DATABASE_DATABASE_H_
