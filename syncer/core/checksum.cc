//   checksum/object/tttAA000001   the record's part checksum, and who sent it
//   checksum/root/tttAA000001     the server's receipt for the root; whether
//                                 it is deleted or open to guests
//   checksum/safe/tttAA000001     the root may be shown
//   checksum/fresh/tttAA000001    a record of the root was written
//   checksum/opened/tttAA000001   the thread was opened in the editor
//
// The first two hold a ChecksumValue, the others nothing.

#include "syncer/core/checksum.h"

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/db.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

constexpr char kRootPrefix[] = "checksum/root/";
constexpr char kSafePrefix[] = "checksum/safe/";
constexpr char kFreshPrefix[] = "checksum/fresh/";

constexpr size_t kProgressInterval = 100000;  // records that Verify reads

// With an empty id this is the prefix of the whole group, which Withdraw scans.
std::string ChecksumObjectKey(const std::string& id) {
  return "checksum/object/" + id;
}
std::string ChecksumRootKey(const std::string& id) { return kRootPrefix + id; }
std::string ChecksumSafeKey(const std::string& id) { return kSafePrefix + id; }
std::string ChecksumFreshKey(const std::string& id) {
  return kFreshPrefix + id;
}
std::string ChecksumOpenedKey(const std::string& id) {
  return "checksum/opened/" + id;
}

// Leaves the value as it was when there is no entry.
bool ReadEntry(const db::DB* db, const std::string& key, ChecksumValue* value,
               const leveldb::ReadOptions& options = {}) {
  std::string bytes;
  // A missing entry and a failed read both answer false. A caller that must tell them apart
  // watches the read, as WriteRootReceipt does.
  if (!db->Get(key, &bytes, options).ok()) return false;
  ParseValue(bytes, value);
  return true;
}

std::set<std::string> ReadMarks(const db::DB* db, const char* prefix) {
  std::set<std::string> ids;
  for (db::Scan scan(db, prefix); scan.Valid(); scan.Next()) {
    // The scan runs in key order, so the end is the right place for the next id and the hint
    // spares a search.
    ids.insert(ids.end(), scan.rest().ToString());
  }
  return ids;
}

template <typename Target>
void CopyReceipt(const ChecksumValue& value, Target* target) {
  // Without a receipt the target's field is not touched, so a request shows that none is held.
  if (value.has_receipt()) *target->mutable_receipt() = value.receipt();
}

// The server gives such sections no checksum.
bool IsAntimatterSection(const Type& type, const AnyRecord& record) {
  // The type has to be tested first: the cast is valid for a section record alone.
  return type.type() == proto::id::SECTION &&
         static_cast<const Section&>(record).is_antimatter_section();
}

// Has the server compare roots by receipt instead of checksum.
template <typename Request>
void UseReceipts(Request* request) {
  request->set_use_receipt(true);
  request->set_eliminate_checksums(true);
}

// What the entries of the stored records should hold, by the records' ids.
std::map<std::string, ChecksumValue> ReadPartChecksums(
    const Storage& storage, const std::string& id_prefix) {
  std::map<std::string, ChecksumValue> values;
  storage.ForEachObject(
      [&values](const Type& type, const leveldb::Slice& id,
                const AnyRecord& record) {
        // Update refuses temporary ids, so such objects have no entry to compare with.
        if (ID::IsTempId(id) || !type.keeps_checksums()) return;
        const uint64_t part_checksum = type.part_checksum(record);
        if (part_checksum == 0 && !IsAntimatterSection(type, record)) {
          LOG(ERROR) << "Part checksum is 0 for " << id.ToString();
        }
        // Cells have their checksum tested for zero but are not returned. An entry stored for a
        // cell would therefore count as extra in Verify.
        if (type.type() == proto::id::CELL_SECTION) return;
        values[id.ToString()].set_hash(part_checksum);
        if (values.size() % kProgressInterval == 0) {
          LOG(INFO) << "Read " << values.size() << " objects...";
        }
      },
      id_prefix);
  LOG(INFO) << "Read " << values.size() << " total objects";
  return values;
}

}  // namespace

// Adds the record's own entry, the entry of its root and the root's fresh mark to the caller's
// batch; they take effect when the caller writes it. The record needs a permanent id, a root and a
// sequence other than 0, which the CHECKs enforce.
void Checksum::Update(leveldb::WriteBatch* batch, const Type& type,
                      const AnyRecord& record, Source_Type source) {
  const std::string id = type.id(record);
  const std::string root_id = type.root_id(record);
  const int64_t sequence = type.sequence(record);
  const uint64_t part_checksum = type.part_checksum(record);
  CHECK(!ID::IsTempId(id));
  CHECK(!id.empty());
  CHECK(!root_id.empty());
  CHECK(sequence != 0);
  // A zero is reported and stored all the same. For antimatter sections it is expected.
  if (part_checksum == 0 && !IsAntimatterSection(type, record)) {
    LOG(ERROR) << "part_checksum for " << id << " is zero";
  }

  ChecksumValue object;
  object.set_hash(part_checksum);
  object.set_source(source);
  batch->Put(ChecksumObjectKey(id), ToBytes(object));

  // The root's own record tells whether it is deleted or open to guests.
  // Another record keeps the first of the two; the second is lost until the
  // root is written again.
  ChecksumValue root;
  ChecksumValue stored;
  // A root without an entry leaves `stored` empty, so its first entry starts without flags or
  // receipt.
  ReadEntry(db_, ChecksumRootKey(root_id), &stored);
  const bool is_root = id == root_id;
  if (is_root ? type.deleted(record) : stored.deleted()) root.set_deleted(true);
  if (is_root && type.is_guest(record)) root.set_is_guest(true);
  // Without a receipt the server sends the root again.
  if (part_checksum != CHECKSUM_MARKER_) CopyReceipt(stored, &root);
  batch->Put(ChecksumRootKey(root_id), ToBytes(root));
  // PromoteFreshRoots later turns this mark into a safe one.
  batch->Put(ChecksumFreshKey(root_id), "");
}

// Answers whether there was an entry to delete. The root's entry and its receipt stay as they are.
bool Checksum::Tombstone(leveldb::WriteBatch* batch, const Type& type,
                         const AnyRecord& record) {
  const std::string id = type.id(record);
  const std::string root_id = type.root_id(record);
  CHECK(!ID::IsTempId(id));
  CHECK(!id.empty());
  CHECK(!root_id.empty());
  ChecksumValue value;
  if (!ReadEntry(db_, ChecksumObjectKey(id), &value)) return false;
  batch->Delete(ChecksumObjectKey(id));
  return true;
}

// Adds to the batch what makes the stored checksums void: the object entries and safe marks go,
// and the roots lose their receipts. Fresh and opened marks stay. The safe ids held in memory are
// not changed here.
void Checksum::Withdraw(leveldb::WriteBatch* batch) const {
  for (const std::string& prefix :
       {ChecksumObjectKey(""), ChecksumSafeKey("")}) {
    for (db::Scan scan(db_, prefix); scan.Valid(); scan.Next()) {
      batch->Delete(scan.key());
    }
  }
  for (db::Scan scan(db_, kRootPrefix); scan.Valid(); scan.Next()) {
    ChecksumValue value;
    ParseValue(scan.value(), &value);
    // The entry is written back and not deleted, because it also holds the deleted and guest
    // flags.
    value.clear_receipt();
    batch->Put(scan.key(), ToBytes(value));
  }
}

void Checksum::ForEachRoot(
    const std::function<void(const std::string& root_id,
                             const ChecksumValue& value)>& callback) const {
  std::set<std::string> destroyed;
  {
    Lock lock(&destroyed_mutex_);
    // A copy, so that the lock is not held during the scan and the callback may itself change the
    // destroyed ids. Such a change counts from the next call on.
    destroyed = destroyed_root_ids_;
  }
  for (db::Scan scan(db_, kRootPrefix); scan.Valid(); scan.Next()) {
    const std::string root_id = scan.rest().ToString();
    ChecksumValue value;
    ParseValue(scan.value(), &value);
    // Roots open to guests and destroyed ones are passed over, so AddAllRootData does not name
    // them to the server.
    if (!value.is_guest() && !destroyed.contains(root_id)) {
      callback(root_id, value);
    }
  }
}

void Checksum::AddAllRootData(proto::api::ChecksumRequest* request) const {
  UseReceipts(request);
  ForEachRoot(
      [request](const std::string& root_id, const ChecksumValue& value) {
        proto::api::RootData* root_data = request->add_root_data();
        root_data->set_root_id(root_id);
        // A root without a receipt is still listed, by its id alone.
        CopyReceipt(value, root_data);
      });
}

void Checksum::AddRootData(proto::api::ChecksumRequest* request,
                           const Ids& root_ids) const {
  UseReceipts(request);
  // One snapshot for the whole loop: the receipts belong to the same state of the database even if
  // another thread writes meanwhile.
  const db::Snapshot snapshot(db_);
  // Takes the ids as given. Unlike AddAllRootData it lists guest and destroyed roots too, and
  // roots that have no entry.
  for (const std::string& root_id : root_ids) {
    proto::api::RootData* root_data = request->add_root_data();
    root_data->set_root_id(root_id);
    ChecksumValue value;
    ReadEntry(db_, ChecksumRootKey(root_id), &value, snapshot.read_options());
    CopyReceipt(value, root_data);
  }
}

void Checksum::FillObjectRequest(const std::string& root_id,
                                 proto::api::ObjectRequest* request) const {
  request->set_id(root_id);
  UseReceipts(request);
  ChecksumValue value;
  ReadEntry(db_, ChecksumRootKey(root_id), &value);
  CopyReceipt(value, request);
}

void Checksum::ReadRootReceipt(const std::string& root_id, Root* root) const {
  ChecksumValue value;
  ReadEntry(db_, ChecksumRootKey(root_id), &value);
  CopyReceipt(value, root);
}

bool Checksum::WriteRootReceipt(const proto::api::RootData& root_data,
                                Changes* changes) {
  // Nothing to store counts as success, and the stored receipt stays.
  if (!root_data.has_receipt()) return true;
  const std::string key = ChecksumRootKey(root_data.root_id());
  ChecksumValue value;
  // Has to stand before the read that it watches. ReadEntry answers false for a missing entry as
  // well, and that is no reason to stop: the root then gets its first entry.
  const db::ReadWatch reads;
  ReadEntry(db_, key, &value);
  if (reads.failed()) return false;  // the entry's flags would be lost
  *value.mutable_receipt() = root_data.receipt();
  return Storage::CheckWriteStatus(db_->Put(key, ToBytes(value)), changes,
                                   network_delegate_);
}

void Checksum::ClearRootReceipt(const std::string& root_id, Changes* changes) {
  const std::string key = ChecksumRootKey(root_id);
  ChecksumValue value;
  ReadEntry(db_, key, &value);
  // Also covers a root without an entry, which would otherwise get an empty one.
  if (!value.has_receipt()) return;
  value.clear_receipt();
  Storage::CheckWriteStatus(db_->Put(key, ToBytes(value)), changes,
                            network_delegate_);
}

bool Checksum::ReadObjectChecksum(const std::string& id,
                                  ChecksumValue* value) const {
  return !ID::IsCellSectionId(id) &&
         ReadEntry(db_, ChecksumObjectKey(id), value);
}

void Checksum::ReadObjectHashes(const Ids& ids,
                                std::map<std::string, uint64_t>* hashes) const {
  const db::Snapshot snapshot(db_);
  for (const std::string& id : ids) {
    ChecksumValue value;
    // An id without an entry is left out of `hashes`, so the caller can tell it from a stored hash
    // of zero.
    if (!ID::IsCellSectionId(id) &&
        ReadEntry(db_, ChecksumObjectKey(id), &value,
                  snapshot.read_options())) {
      (*hashes)[id] = value.hash();
    }
  }
}

// Kept in memory, with no entry in the database. ForEachRoot passes over a root for as long as its
// id is in the set.
void Checksum::AddDestroyedRootIds(const Ids& root_ids) {
  Lock lock(&destroyed_mutex_);
  destroyed_root_ids_.insert(root_ids.begin(), root_ids.end());
}

void Checksum::RemoveDestroyedRootIds(const Ids& root_ids) {
  Lock lock(&destroyed_mutex_);
  for (const std::string& root_id : root_ids) {
    destroyed_root_ids_.erase(root_id);
  }
}

bool Checksum::MarkRootIdSafeToOpen(const std::string& root_id) {
  CHECK(!ID::IsTempId(root_id));
  // Takes the lock and lets it go again, so the write below holds up no reader. Two threads may
  // both get past this line; they write the same empty mark, and the set takes the id once.
  if (IsRootIdSafeToOpen(root_id)) return true;
  if (!db_->Put(ChecksumSafeKey(root_id), "").ok()) return false;
  Lock lock(&safe_mutex_);
  // Comes after the write, so that a failed one leaves the id out of memory too.
  safe_root_ids_.insert(root_id);
  return true;
}

void Checksum::MarkRootIdSafeToOpen(const std::string& root_id,
                                    leveldb::WriteBatch* batch) {
  CHECK(!ID::IsTempId(root_id));
  // Here the mark reaches the database when the caller writes the batch, while the set in memory
  // takes the id at once.
  batch->Put(ChecksumSafeKey(root_id), "");
  Lock lock(&safe_mutex_);
  safe_root_ids_.insert(root_id);
}

bool Checksum::IsRootIdSafeToOpen(const std::string& root_id) const {
  Lock lock(&safe_mutex_);
  // Answers from memory without reading the database, so marks stored by an earlier run count once
  // LoadSafeRootIds has been called.
  return safe_root_ids_.contains(root_id);
}

void Checksum::LoadSafeRootIds() {
  // Read before the lock is taken, so that nobody waits for the scan. The merge keeps ids that
  // were marked in the meantime.
  std::set<std::string> stored = ReadMarks(db_, kSafePrefix);
  Lock lock(&safe_mutex_);
  safe_root_ids_.merge(stored);
}

bool Checksum::PromoteFreshRoots(Changes* changes) {
  std::set<std::string> fresh = ReadMarks(db_, kFreshPrefix);
  if (fresh.empty()) return true;
  // One batch for both steps: a root cannot lose its fresh mark without getting the safe one.
  leveldb::WriteBatch batch;
  for (const std::string& root_id : fresh) {
    batch.Delete(ChecksumFreshKey(root_id));
    batch.Put(ChecksumSafeKey(root_id), "");
  }
  if (!Storage::CheckWriteStatus(db_->Write(&batch), changes,
                                 network_delegate_)) {
    // The fresh marks are still stored, so a later call can try again.
    return false;
  }
  Lock lock(&safe_mutex_);
  safe_root_ids_.merge(fresh);
  return true;
}

bool Checksum::HasOpened(const std::string& root_id) const {
  std::string value;
  // The entry has no content; that it exists is the answer. A failed read counts as not opened.
  return db_->Get(ChecksumOpenedKey(root_id), &value).ok();
}

bool Checksum::MarkOpened(const std::string& root_id) {
  return db_->Put(ChecksumOpenedKey(root_id), "").ok();
}

// Compares the stored part checksums with ones computed anew from the records. Each stored entry
// that has a computed partner strikes it from `computed`, so what is left at the end lacks an
// entry. Answers true when nothing was extra, different or missing.
bool Checksum::Verify(Storage* storage, const std::string& id_prefix) const {
  const db::Snapshot snapshot(db_);
  std::map<std::string, ChecksumValue> computed =
      ReadPartChecksums(*storage, id_prefix);
  size_t examined = 0;
  size_t mismatches = 0;
  for (db::Scan scan(db_, snapshot, ChecksumObjectKey(id_prefix)); scan.Valid();
       scan.Next()) {
    ++examined;
    ChecksumValue stored;
    ParseValue(scan.value(), &stored);
    // The scan's prefix includes `id_prefix`, which has to be put back: for "ttt" the key
    // "checksum/object/tttAA000001" leaves "AA000001".
    const std::string id = id_prefix + scan.rest().ToString();
    const auto match = computed.find(id);
    if (match == computed.end()) {
      ++mismatches;
      LOG(WARN) << "Extra part checksum in storage with none computed for "
                << id << " " << stored.ShortDebugString();
      continue;
    }
    // Update stores no sequence, so an entry that has one does not match even if the hashes agree.
    if (match->second.hash() != stored.hash() || stored.sequence() != 0) {
      ++mismatches;
      LOG(WARN) << "Mismatched part checksum for " << id << ": computed "
                << match->second.ShortDebugString() << " but found "
                << stored.ShortDebugString() << " in storage";
    }
    // Done for a mismatch as well, so that it is not counted again as missing.
    computed.erase(match);
  }
  for (const auto& [id, value] : computed) {
    ++mismatches;
    LOG(WARN) << "Missing part checksum for " << id << ", computed "
              << value.ShortDebugString();
  }
  LOG(INFO) << "Examined " << examined << " part checksums";
  return mismatches == 0;
}

}  // namespace syncer
