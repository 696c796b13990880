/*
 * Turns stored keys and values back into records, one by ID or many by a scan. Most types have one
 * entry per object under "object/", while cells lie together in chunks under "chunk/", which is
 * why cells have code of their own here. A lookup may follow a temporary ID to the one that
 * replaced it. Values that do not parse are passed over as if they were absent.
 */
#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using leveldb::Slice;

// Whether records of the type stand together in the store.
bool CanScan(proto::id::Type type) {
  if (type == proto::id::CELL_SECTION) {
    LOG(WARN) << "Not implemented for cell sections";
  }
  return type != proto::id::CELL_SECTION;
}

// False for a missing key and for a value that does not parse alike.
bool GetRecord(const db::DB* db, const Type& type, const Slice& id,
               AnyRecord* record) {
  const std::string key = ObjectKey(type.type(), id);
  std::string value;
  return db->Get(key, &value).ok() && ParseRecord(type, key, value, record);
}

}  // namespace

// Reads one record into `record`, which must be of the type that the ID stands for. With `follow`,
// a temporary ID that has no record of its own is tried once more under its replacement.
bool Storage::Read(const Slice& id, AnyRecord* record, bool follow) const {
  // Returns before the checks below, which would log an error for it.
  if (ID::IsNavigationId(id)) return false;
  const proto::id::Type id_type = ID::Type(id);
  if (id_type == proto::id::CELL_SECTION) {
    LOG(WARN) << "Cell " << id.ToString() << " should not be read directly.";
    return false;
  }
  if (!HasObjectKey(id_type)) {
    LOG(ERROR) << "Attempt to read an invalid object ID '" << id.ToString()
               << "'";
    return false;
  }
  const Type& type = Type::Get(id_type);
  // Without a prototype there is nothing to compare the record with, so the check is left out.
  if (type.prototype() != nullptr && !type.IsRecord(*record)) {
    LOG(ERROR) << "Attempt to read " << id.ToString() << " as "
               << record->GetTypeName();
    return false;
  }
  if (GetRecord(db_, type, id, record)) return true;
  const auto new_id = follow ? ReplacementOf(id) : std::nullopt;
  return new_id && GetRecord(db_, type, *new_id, record);
}

// Gives the ID that took the place of a temporary one. The stored value counts if it has the same
// type as `id`, so a damaged entry gives no replacement.
std::optional<std::string> Storage::ReplacementOf(const Slice& id) const {
  std::string new_id;
  if (ID::IsTempId(id) && db_->Get(TempIdKey(id), &new_id).ok() &&
      ID::Type(new_id) == ID::Type(id)) {
    return new_id;
  }
  return std::nullopt;
}

// Does the same for a name that ends with an ID: in "a/b/temp:A1" the part from offset 4 is
// replaced and "a/b/" is kept.
std::optional<std::string> Storage::ReplacementOfIndex(
    const std::string& name) const {
  // If there is no "/", rfind gives npos, and adding 1 wraps to 0: the whole name is taken as the
  // ID.
  const size_t id_begin = name.rfind('/') + 1;
  const auto new_id =
      ReplacementOf(Slice(name.data() + id_begin, name.size() - id_begin));
  if (!new_id) return std::nullopt;
  return name.substr(0, id_begin) + *new_id;
}

// The caller owns the result. Null means that the type has no object key or no record class, or
// that no readable record is stored.
std::unique_ptr<AnyRecord> Storage::ReadStored(const Slice& id) const {
  const Type& type = Type::Get(id);
  auto record = HasObjectKey(type.type()) ? type.New() : nullptr;
  if (!record || !GetRecord(db_, type, id, record.get())) return nullptr;
  return record;
}

void Storage::ReadType(
    proto::id::Type id_type,
    const std::function<void(const Slice& id, const AnyRecord& record)>&
        callback) const {
  const Type& type = Type::Get(id_type);
  if (!CanScan(id_type) || type.prototype() == nullptr) return;
  // One record serves the whole scan, so the callback must copy what it wants to keep.
  const auto record = type.New();
  for (db::Scan scan(db_, ObjectKey(id_type, ""), /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    if (ParseRecord(type, scan.key(), scan.value(), record.get())) {
      callback(type.id(*record), *record);
    }
  }
}

// Appends to what the payload already holds. A type that has no field in the payload adds nothing.
void Storage::LoadType(proto::id::Type id_type, Payload* payload) const {
  const google::protobuf::FieldDescriptor* field = PayloadField(id_type);
  if (!CanScan(id_type) || field == nullptr) return;
  const Type& type = Type::Get(id_type);
  const auto* reflection = payload->GetReflection();
  for (db::Scan scan(db_, ObjectKey(id_type, ""), /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    // Parses in place, which saves a copy but means that a failed record must be taken off again.
    AnyRecord* record = reflection->AddMessage(payload, field);
    if (!ParseRecord(type, scan.key(), scan.value(), record)) {
      reflection->RemoveLast(payload, field);
    }
  }
}

void Storage::ForEachObject(
    const std::function<void(const Type& type, const Slice& id,
                             const AnyRecord& record)>& callback,
    const std::string& id_prefix) const {
  // Both scans below read this snapshot, so a write made by the callback or in between does not
  // show in one half alone.
  const db::Snapshot snapshot(db_);
  for (db::Scan scan(db_, snapshot, "object/", /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    Slice id = scan.rest();
    if (id.size() < 2) continue;
    id.remove_prefix(2);  // the type's letter
    // Keys sort by type before ID, so the prefix cannot narrow the scan and is checked for each
    // object.
    if (!id.starts_with(id_prefix)) continue;
    const Type& type = Type::Get(id);
    const auto record = type.New();
    if (record && ParseRecord(type, scan.key(), scan.value(), record.get())) {
      callback(type, id, *record);
    }
  }
  const Type& cell_type = Type::Get(proto::id::CELL_SECTION);
  CellChunk chunk;
  // Chunk keys begin with the thread's ID. For cells `id_prefix` is therefore matched against the
  // thread, not the cell: "tttA" also finds a cell "s:rrrAC000001;cccAC000001" of such a thread.
  for (db::Scan scan(db_, snapshot, "chunk/" + id_prefix, /*fill_cache=*/false);
       scan.Valid(); scan.Next()) {
    Slice rest = scan.key();
    rest.remove_prefix(6);  // "chunk/"
    const std::string thread_id = SplitChunkKey(rest).first;
    if (!ParseChunk(scan.key(), scan.value(), &chunk)) continue;
    ForEachCell(&chunk, [&](Section* cell) {
      // Taken from the key of the chunk, before the callback sees the cell.
      cell->set_thread_id(thread_id);
      callback(cell_type, cell->id(), *cell);
    });
  }
}

bool Storage::ReadCellChunk(const Slice& thread_id, const Slice& row_id,
                            CellChunk* chunk, bool follow) const {
  std::string key = ChunkKey(thread_id, row_id);
  std::string value;
  // The row may move between two reads: with its thread, and again by itself.
  for (int moves = 0; !db_->Get(key, &value).ok(); ++moves) {
    // At most three lookups: the key as given and two replaced ones.
    if (!follow || moves == 2) return false;
    std::string present_key =
        ChunkKey(PresentId(thread_id.ToString()), PresentId(row_id.ToString()));
    // The IDs have no newer form, so another lookup would miss in the same way.
    if (present_key == key) return false;
    key = std::move(present_key);
  }
  if (!ParseChunk(key, value, chunk)) return false;
  ReplaceColumnIds(*this, chunk);
  return true;
}

// Appends ID, type and sequence of the records of a root, then those of its cells if the root is a
// thread.
void Storage::ReadRoot(const std::string& root_id, Root* root) const {
  const auto add = [root](const std::string& id, proto::id::Type type,
                          int64_t sequence) {
    Root::Element* element = root->add_elements();
    element->set_id(id);
    element->set_id_type(type);
    element->set_sequence(sequence);
  };
  const db::Snapshot snapshot(db_);
  for (const proto::id::Type id_type : ID::TypesForRoot(root_id)) {
    const Type& type = Type::Get(id_type);
    const auto record = type.New();
    for (const std::string& prefix : RootObjectPrefixes(id_type, root_id)) {
      for (db::Scan scan(db_, snapshot, prefix, false); scan.Valid();
           scan.Next()) {
        // A prefix may bring up records of another root, so the root in the record itself decides.
        if (ParseRecord(type, scan.key(), scan.value(), record.get()) &&
            type.root_id(*record) == root_id) {
          add(type.id(*record), id_type, type.sequence(*record));
        }
      }
    }
  }
  if (ID::Type(root_id) != proto::id::THREAD) return;
  CellChunk chunk;
  for (db::Scan scan(db_, snapshot, ChunkPrefix(root_id), false); scan.Valid();
       scan.Next()) {
    if (!ParseChunk(scan.key(), scan.value(), &chunk)) continue;
    ForEachCell(&chunk, [&](Section* cell) {
      // Leaves the callback for this cell alone. Cells with temporary IDs are not listed, though
      // other records with such IDs are.
      if (ID::IsTempId(cell->id())) return;
      add(cell->id(), proto::id::CELL_SECTION, cell->sequence());
    });
  }
}

}  // namespace syncer
