// The records and cells with unsaved edits, and the references among them.
//
// Records made here refer to each other by temporary ids. When the server names
// one of them, the others that were not sent yet must follow:
//
//   temp:A1 -> tttAA000001   in   temp:D2 {thread_id: "temp:A1"}

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// The text fields by which records refer to others. With the two that
// ForEachReference adds, they are all in which the types' ReplaceId hooks can
// find a temporary id.
constexpr const char* kReferenceFields[] = {
    "thread_id", "document_id", "folder_id", "workgroup_id",
    "object_id", "root_id",     "parent_id", "full_path"};

bool IsMadeHere(const leveldb::Slice& id) {
  return ID::IsTempId(id) || ID::IsNewSectionId(id);
}

bool IsReferenceField(const std::string& name) {
  return std::ranges::count(kReferenceFields, name) > 0;
}

// Hands over ids as they stand: also those given by the server, an empty one for a message without
// an annotation, and the same one twice if two fields hold it. The callback has to pick.
void ForEachReference(
    const AnyRecord& record,
    const std::function<void(const std::string& id)>& callback) {
  const auto* descriptor = record.GetDescriptor();
  const auto* reflection = record.GetReflection();
  for (const char* name : kReferenceFields) {
    const auto* field = descriptor->FindFieldByName(name);
    if (field != nullptr && reflection->HasField(record, field)) {
      callback(reflection->GetString(record, field));
    }
  }
  if (descriptor == Section::descriptor()) {
    const auto& section = static_cast<const Section&>(record);
    for (const std::string& id : section.parents().ids()) callback(id);
  } else if (descriptor == Message::descriptor()) {
    callback(static_cast<const Message&>(record).annotation().id());
  }
}

}  // namespace

void Storage::ForEachDirtyKey(
    const std::function<bool(const leveldb::Slice& id)>& callback) const {
  for (db::Scan scan(db_, "dirty/"); scan.Valid(); scan.Next()) {
    if (!callback(scan.rest())) return;
  }
}

void Storage::ForEachDirtyChunkKey(
    const std::function<bool(const leveldb::Slice& thread_id,
                             const leveldb::Slice& row_id)>& callback) const {
  for (db::Scan scan(db_, "dchunk/"); scan.Valid(); scan.Next()) {
    const auto [thread_id, row_id] = SplitChunkKey(scan.rest());
    if (!callback(thread_id, row_id)) return;
  }
}

// Collects roots from two places: the stored record of each dirty id, whose root id goes through
// PresentId, and the thread id in each dirty chunk key. Records that have a temporary id or are
// not found on the disk add nothing.
std::set<std::string> Storage::DirtyRootIds() const {
  std::set<std::string> root_ids;
  ForEachDirtyKey([&](const leveldb::Slice& id) {
    const auto record = ID::IsTempId(id) ? nullptr : ReadStored(id);
    if (record) root_ids.insert(PresentId(Type::Get(id).root_id(*record)));
    return true;
  });
  ForEachDirtyChunkKey(
      [&](const leveldb::Slice& thread_id, const leveldb::Slice& /*row_id*/) {
        root_ids.insert(thread_id.ToString());
        return true;
      });
  return root_ids;
}

// Looks first at what the current write holds, so that one step sees what an earlier one is about
// to store. Outside a write, or for an id that the write does not hold, it reads the storage.
bool Storage::ReadWritten(const leveldb::Slice& id, AnyRecord* record) const {
  const AnyRecord* written =
      write_state_ ? write_state_->Find(id.ToString()) : nullptr;
  if (written == nullptr) return Read(id, record, /*follow=*/true);
  // In protobuf, CopyFrom between two different message classes is a fatal error, so a mismatch
  // has to end here.
  if (written->GetDescriptor() != record->GetDescriptor()) return false;
  record->CopyFrom(*written);
  return true;
}

std::vector<std::string> Storage::DirtyRecordsNaming(
    const std::string& temp_id) {
  // This needs write_state_ to be set, so it may be called only during a write.
  return write_state_->DirtyRecordsNaming(temp_id);
}

std::vector<std::string> Storage::WriteState::DirtyRecordsNaming(
    const std::string& temp_id) {
  // One look at all of them serves the whole write: what it stores later names
  // no temporary id that was not named before.
  if (!naming_) {
    // Maps each temporary id to the records that name it: a dirty temp:D2 {thread_id: "temp:A1"}
    // puts temp:D2 under temp:A1. The map is set before the scan, so even when nothing is found,
    // later calls in the same write do not scan again.
    naming_.emplace();
    storage_->ForEachDirtyKey([this](const leveldb::Slice& id) {
      const auto record = IsMadeHere(id) ? storage_->ReadStored(id) : nullptr;
      if (record) {
        ForEachReference(*record, [&](const std::string& named_id) {
          // A record that names itself is not listed under its own id.
          if (ID::IsTempId(named_id) && named_id != id) {
            (*naming_)[named_id].insert(id.ToString());
          }
        });
      }
      return true;
    });
  }
  const auto found = naming_->find(temp_id);
  if (found == naming_->end()) return {};
  return {found->second.begin(), found->second.end()};
}

void Storage::ReplaceIdInDirtyObjects(leveldb::WriteBatch* batch,
                                      const std::string& old_id,
                                      const std::string& new_id,
                                      const std::set<proto::id::Type>& types,
                                      const std::vector<std::string>& fields) {
  // DirtyRecordsNaming finds records by the fields in kReferenceFields. With any other field name
  // some records would be missed silently, so such a call fails at once.
  CHECK(std::ranges::all_of(fields, IsReferenceField));
  for (const std::string& id : DirtyRecordsNaming(old_id)) {
    if (!types.contains(ID::Type(id))) continue;
    const auto record = ReadStored(id);
    if (!record) continue;
    const auto* reflection = record->GetReflection();
    bool changed = false;
    for (const std::string& name : fields) {
      const auto* field = record->GetDescriptor()->FindFieldByName(name);
      // Only a field that equals the old id as a whole is replaced. A longer text that merely
      // contains it stays as it is.
      if (field == nullptr || reflection->GetString(*record, field) != old_id) {
        continue;
      }
      reflection->SetString(record.get(), field, new_id);
      changed = true;
    }
    if (changed) UpdateDirtyObject(id, *record, batch);
  }
}

// Replaces the stored record and nothing else: this puts no dirty key and no index entry into the
// batch. For a cell it only logs a warning and writes nothing.
void Storage::UpdateDirtyObject(const leveldb::Slice& id,
                                const AnyRecord& record,
                                leveldb::WriteBatch* batch) {
  if (ID::Type(id) == proto::id::CELL_SECTION) {
    LOG(WARN) << "Did not save write to cell: " << id.ToString();
    return;
  }
  batch->Put(ObjectKey(id), ToBytes(record));
}

}  // namespace syncer
