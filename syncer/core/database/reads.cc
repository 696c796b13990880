/*
 * Answers the editor's reads from storage and from the indexes, and reports a sample of the record
 * loads to the network delegate. The typed LoadObject of the header ends in the one here, so loads
 * through either may be reported, as is the row that a cell lookup loads. HasObject goes to
 * storage directly and is not reported. Index reads ask the indexes in memory first and turn to
 * the stored ones only when those decline.
 */
#include <set>

#include "fragments.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/random.h"
#include "syncer/core/database/database.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/types/type.h"

namespace syncer {

bool Database::LoadObject(const std::string& id, AnyRecord* record,
                          bool follow) {
  // Read once into a local, since another thread may set the delegate to null between the test and
  // the use.
  if (NetworkDelegate* const delegate = network_delegate_) {
    RecordLoadMetric(id, delegate);
  }
  return storage_->Read(id, record, follow);
}

void Database::RecordLoadMetric(const std::string& id,
                                NetworkDelegate* delegate) {
  const proto::id::Type type = ID::Type(id);
  // Chosen before the checksum is read, which spares that read for the other loads. A load of
  // unknown source is not reported, yet it has used its type's turn.
  if (!ShouldRecordLoadMetric(type)) return;
  ChecksumValue value;
  checksum_->ReadObjectChecksum(id, &value);
  if (value.source() == Source::UNKNOWN) return;
  delegate->RecordMetric("load_object_db",
                         {{"source", Source::Type_Name(value.source())},
                          {"id_type", proto::id::Type_Name(type)}});
}

// Once a second at most, once in ten minutes at least, and in between the more
// likely the longer ago the last time is.
bool Database::ShouldRecordLoadMetric(proto::id::Type type) {
  constexpr int64_t kMinUsec = 1'000'000, kMaxUsec = 600'000'000;
  const int64_t now = steady_timestamp();
  Lock lock(&mutex_);
  // emplace leaves an existing time alone, so the first load of a type is reported and later ones
  // are measured against the last report.
  const auto [last, is_first] = load_object_metric_times_.emplace(type, now);
  if (is_first) return true;
  const int64_t elapsed = now - last->second;
  // `now` was taken before the lock, so another thread may have stored a later time. The negative
  // difference is refused here too.
  if (elapsed < kMinUsec) return false;
  // After 300.5 seconds the chance is 299.5 / 599, or one half, for each load. From 600 seconds on
  // it is at least 1, above any random value, so the load is reported. A refused load keeps the
  // old time and the chance goes on growing.
  const double chance =
      static_cast<double>(elapsed - kMinUsec) / (kMaxUsec - kMinUsec);
  if (chance < RandomUint32() % 100'000 / 100'000.0) return false;
  last->second = now;
  return true;
}

bool Database::HasObject(const std::string& id, bool follow) const {
  static const std::set<proto::id::Type> included = {
      proto::id::THREAD,  proto::id::FOLDER,  proto::id::USER,
      proto::id::MESSAGE, proto::id::SECTION, proto::id::CONTACT};
  const Type& type = Type::Get(id);
  if (!included.count(type.type())) {
    LOG(ERROR) << "Type is not included.";
    return false;
  }
  // Reads the whole record into a scratch object that is then dropped.
  return storage_->Read(id, type.New().get(), follow);
}

bool Database::LoadCellSection(const std::string& id, Section* section) {
  if (ID::Type(id) != proto::id::CELL_SECTION) {
    LOG(WARN) << "Invalid cell section id: " << id;
    return false;
  }
  const std::string row_id = ID::GetRowId(id);
  const std::string col_id = storage_->PresentId(ID::GetColId(id));
  // The row comes first because its thread id is needed to find the chunk with the cells.
  // `section` stays untouched unless a cell is found.
  const auto row = LoadObject<Section>(row_id);
  CellChunk chunk;
  if (!row || !storage_->ReadCellChunk(row->thread_id(), row_id, &chunk,
                                       /*follow=*/true)) {
    return false;
  }
  for (const auto& chunk_row : chunk.rows()) {
    for (const auto& cell : chunk_row.cells()) {
      if (cell.col_id() != col_id) continue;
      *section = cell.cell_section();
      return true;
    }
  }
  return false;
}

void Database::ReadIndex(const std::string& name,
                         std::vector<std::string>* ids) const {
  if (!local_indexes_->ReadIndex(name, ids)) index_->Read(name, ids);
}

void Database::ReadIndexEntries(
    const std::string& name,
    std::vector<std::pair<std::string, std::string>>* entries) const {
  if (!local_indexes_->Read(name, entries)) index_->ReadEntries(name, entries);
}

size_t Database::CountFragments(const std::string& collection_id) const {
  std::map<std::string, proto::fragments::Fragment> fragments;
  storage_->ReadFragments("fragment/" + collection_id, &fragments);
  // Loads the fragments themselves to count them, so the cost grows with their size.
  return fragments.size();
}

}  // namespace syncer
