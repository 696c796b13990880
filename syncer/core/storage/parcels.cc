// A parcel's way:
//
//   parcel/download/C/KEY/VERSION   wanted
//   parcel/pending/C/KEY            fetched, its content still to be processed;
//                                   manifests of elements alone
//   parcel/data/C/KEY               held
//
// The value of a held parcel leaves out its type and key, except for what was
// pending before.

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/changes.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using leveldb::Slice;

// False stands for a missing key as well as for a value that does not parse. The read leaves
// LevelDB's block cache as it is, so that the contents of parcels do not push other blocks out of
// it.
bool ReadValue(const db::DB* db, const std::string& key, Parcel* parcel) {
  leveldb::ReadOptions options;
  options.fill_cache = false;
  std::string value;
  return db->Get(key, &value, options).ok() && ParseValue(value, parcel);
}

// Appends to what `parcels` already holds. The size taken beforehand makes the result tell whether
// this scan added anything.
bool ReadWithPrefix(const db::DB* db, const std::string& prefix,
                    std::vector<Parcel>* parcels) {
  const size_t count = parcels->size();
  for (db::Scan scan(db, prefix); scan.Valid(); scan.Next()) {
    // Parses straight into a new last element, which has to go again when the value is damaged.
    if (!ParseValue(scan.value(), &parcels->emplace_back()))
      parcels->pop_back();
  }
  return parcels->size() > count;
}

}  // namespace

// Fills type and key in again from the arguments, as values written by ApplyParcels lack them.
bool Storage::ReadParcel(Parcel_Type type, const Slice& key,
                         Parcel* parcel) const {
  if (!ReadValue(db_, ParcelKey(type, key), parcel)) return false;
  parcel->set_type(type);
  parcel->set_key(key.ToString());
  return true;
}

// Nothing to fill in here: QueuePendingParcel stores the parcel whole, with its type and key.
bool Storage::ReadPendingParcel(Parcel_Type type, const Slice& key,
                                Parcel* parcel) const {
  return ReadValue(db_, ParcelPendingKey(type, key), parcel);
}

bool Storage::ReadPendingParcels(std::vector<Parcel>* parcels) const {
  return ReadWithPrefix(db_, "parcel/pending/", parcels);
}

bool Storage::ReadParcelsOfType(Parcel_Type type,
                                std::vector<Parcel>* parcels) const {
  const size_t count = parcels->size();
  // The empty key makes this the prefix of the type, so what follows it in a stored key is the key
  // of the parcel.
  for (db::Scan scan(db_, ParcelKey(type, "")); scan.Valid(); scan.Next()) {
    Parcel parcel;
    if (!ParseValue(scan.value(), &parcel)) continue;
    parcel.set_type(type);
    parcel.set_key(scan.rest().ToString());
    parcels->push_back(std::move(parcel));
  }
  return parcels->size() > count;
}

bool Storage::ReadParcelDownloads(
    google::protobuf::RepeatedPtrField<Parcel>* parcels) const {
  std::vector<Parcel> downloads;
  const bool found = ReadWithPrefix(db_, "parcel/download/", &downloads);
  // Replaces the former content of `parcels`, unlike the readers that fill a vector, which append
  // to it.
  parcels->Assign(downloads.begin(), downloads.end());
  return found;
}

bool Storage::QueueParcelDownloads(
    const std::set<std::tuple<int, std::string, std::string>>& parcels) {
  WriteState write(this, nullptr);
  for (const auto& [type, key, version] : parcels) {
    write.QueueParcelDownload(static_cast<Parcel_Type>(type), key, version);
  }
  return write.Commit();
}

// Ends the processing of a manifest. `parcel` must have the version that is still pending: if "10"
// has taken the place of "9" meanwhile, finishing "9" returns false before anything is put into
// the batch.
bool Storage::FinalizePendingParcel(const Parcel& parcel, Changes* changes) {
  const Parcel_Type type = parcel.type();
  WriteState write(this, changes);
  Parcel pending;
  if (!ReadPendingParcel(type, parcel.key(), &pending) ||
      pending.version() != parcel.version()) {
    return false;
  }
  // Goes even if the held parcel turns out not to be older, or the manifest would stay pending for
  // good.
  write.batch()->Delete(ParcelPendingKey(type, parcel.key()));
  Parcel held;
  // With "12" held and "10" finished, "12" stays and no change is told.
  if (!ReadParcel(type, parcel.key(), &held) ||
      ParcelType::KeyLess(held.version(), parcel.version())) {
    write.batch()->Put(ParcelKey(type, parcel.key()), ToBytes(parcel));
    changes->AddParcel(parcel);
  }
  return write.Commit();
}

bool Storage::ApplyParcels(const Payload& payload, Changes* changes) {
  if (payload.parcels().empty()) return true;
  WriteState write(this, changes);
  // The newest manifests of the payload, which the store does not show yet.
  std::map<std::string, std::string> pending_versions;
  for (const Parcel& parcel : payload.parcels()) {
    const Parcel_Type type = parcel.type();
    const std::string& key = parcel.key();
    // Such a parcel would read as the default type and be stored under a key of that type. It is
    // passed over before its downloads are touched.
    if (HasUnknownValue(parcel, Parcel::kTypeFieldNumber)) continue;
    // Comes before the check for data, so that a parcel that arrives empty ends its download too.
    write.RemoveParcelDownloads(type, key, parcel.version());
    if (parcel.data().empty()) continue;
    if (type == Parcel::ELEMENT_RESOURCE_MANIFEST) {
      // QueuePendingParcel compares with the store alone. If a payload brings "10" and then "9" of
      // one key, the store shows neither, and without this map "9" would overwrite "10" in the
      // batch.
      const auto pending = pending_versions.find(key);
      const bool is_newest =
          pending == pending_versions.end() ||
          ParcelType::KeyLess(pending->second, parcel.version());
      if (is_newest && QueuePendingParcel(parcel, write.batch())) {
        pending_versions[key] = parcel.version();
        changes->AddPendingParcel(type);
      }
      write.WakePendingParcelsLoop();
      continue;
    }
    // A copy, because the changes below need the parcel with its type and key.
    Parcel value = parcel;
    value.clear_type();
    value.clear_key();
    write.batch()->Put(ParcelKey(type, key), ToBytes(value));
    changes->AddParcel(parcel);
  }
  return write.Commit();
}

// Puts the parcel into the batch if it is newer than both the held and the pending one, and tells
// whether it did. An equal version counts as not newer, so a manifest that comes twice is
// processed once.
bool Storage::QueuePendingParcel(const Parcel& parcel,
                                 leveldb::WriteBatch* batch) const {
  const auto is_older = [&parcel](const Parcel& stored) {
    return ParcelType::KeyLess(stored.version(), parcel.version());
  };
  Parcel stored;
  if (ReadParcel(parcel.type(), parcel.key(), &stored) && !is_older(stored)) {
    return false;
  }
  if (ReadPendingParcel(parcel.type(), parcel.key(), &stored) &&
      !is_older(stored)) {
    return false;
  }
  batch->Put(ParcelPendingKey(parcel.type(), parcel.key()), ToBytes(parcel));
  return true;
}

// Needs `write_state_` to be set. The parcel is merely noted there; RemoveDereferencedParcels puts
// the deletion into the batch.
void Storage::DereferenceParcel(Parcel_Type type, const std::string& key) {
  write_state_->DereferenceParcel(type, key);
}

bool Storage::DereferenceDeletedDocumentThumbnails(Changes* changes) {
  // Made before the walk, since DereferenceParcels is given the storage and not this object.
  WriteState write(this, changes);
  ReadType(proto::id::DOCUMENT,
           [this](const Slice& /*id*/, const AnyRecord& document) {
             Type::Get(proto::id::DOCUMENT)
                 .DereferenceParcels(this, document, /*removing=*/false);
           });
  return write.Commit();
}

void Storage::WriteState::QueueParcelDownload(Parcel_Type type,
                                              const std::string& key,
                                              const std::string& version) {
  // Stands before the checks below, so that a parcel that is wanted again is kept even if the held
  // version is new enough and nothing gets queued.
  dereferenced_parcels_.erase({type, key});
  if (!ParcelType::IsKnown(type)) return;
  Parcel held;
  const bool is_held = storage_->ReadParcel(type, key, &held);
  // With "9" held, "0" and "9" end here and "10" goes on.
  if (is_held && !ParcelType::KeyLess(held.version(), version)) return;
  Parcel download;
  download.set_type(type);
  download.set_key(key);
  download.set_version(version);
  if (is_held) download.set_hash(held.hash());
  // The version is part of the key, so downloads of "10" and "12" can wait side by side.
  batch_.Put(ParcelDownloadKey(type, key, version), ToBytes(download));
  wake_parcels_loop_ = true;
}

// Deletes the downloads of the key up to and including `version`, or of every version if it is
// empty. For "11", a download of "10" goes and one of "12" stays.
void Storage::WriteState::RemoveParcelDownloads(Parcel_Type type,
                                                const std::string& key,
                                                const std::string& version) {
  if (!ParcelType::IsKnown(type)) return;
  Parcel download;
  // For key "k" the prefix also covers version "1" of key "k/10", which is stored under "k/10/1".
  for (db::Scan scan(storage_->db_, ParcelDownloadKey(type, key, ""));
       scan.Valid(); scan.Next()) {
    ParseValue(scan.value(), &download);
    // Another key may go on after a "/" where this one ends.
    if (download.key() != key) continue;
    if (version.empty() || !ParcelType::KeyLess(version, download.version())) {
      batch_.Delete(scan.key());
    }
  }
}

void Storage::WriteState::DereferenceParcel(Parcel_Type type,
                                            const std::string& key) {
  dereferenced_parcels_.emplace(type, key);
}

// Empties the set afterwards, so that a second call does not delete parcels that were stored in
// between.
void Storage::WriteState::RemoveDereferencedParcels() {
  for (const auto& [type, key] : dereferenced_parcels_) {
    batch_.Delete(ParcelKey(type, key));
    RemoveParcelDownloads(type, key, "");
  }
  dereferenced_parcels_.clear();
}

}  // namespace syncer
