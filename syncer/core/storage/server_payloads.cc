// Applying what the server sends. A record that is stored already is kept or
// replaced by these rules; the first that applies decides:
//
//   it has unsaved edits                             kept
//   its sequence is greater                          kept
//   the server's sequence is greater                 replaced
//   the modalities differ                            replaced
//   the server's overlay sequence is greater         replaced, cells excepted
//   otherwise                                        kept

#include <map>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

struct TypedRecord {
  const Type* type;
  const AnyRecord* message;
};

// Whether the checksums can count the record, if it is one that they do.
bool IsComplete(const Type& type, const AnyRecord& record) {
  return ID::IsTempId(type.id(record)) || !type.keeps_checksums() ||
         (type.sequence(record) != 0 && !type.root_id(record).empty());
}

// Replaces a stored cell by the server's, or fills a new one.
bool ApplyCell(const Section& cell, Section* stored) {
  const bool keep = stored->has_id() &&
                    (stored->sequence() > cell.sequence() ||
                     (stored->sequence() == cell.sequence() &&
                      stored->modality() == cell.modality()) ||
                     !stored->dirty().empty() || !stored->pending().empty());
  if (keep) return false;
  *stored = cell;
  ClearEdits(stored);
  return true;
}

bool ForcesSafeToOpen(const AnyRecord& record) {
  if (record.GetDescriptor() == Thread::descriptor()) {
    return static_cast<const Thread&>(record).force_root_id_safe_to_open();
  }
  return record.GetDescriptor() == Folder::descriptor() &&
         static_cast<const Folder&>(record).force_root_id_safe_to_open();
}

}  // namespace

bool Storage::ApplyPayload(const Payload& payload, Changes* changes,
                           Source_Type source) {
  return ApplyRecords(payload, changes, source) &&
         ApplyCellSections(payload, changes) &&
         ApplyFragmentCollections(payload, changes) &&
         ApplyParcels(payload, changes);
}

bool Storage::ApplyRecords(const Payload& payload, Changes* changes,
                           Source_Type source) {
  // The records of one root are written without a break.
  std::map<std::string, std::vector<TypedRecord>> roots;
  std::vector<std::unique_ptr<AnyRecord>> unmarked;
  ForEachPayloadObject(payload, [&](const std::string& id, const Type& type,
                                    const AnyRecord& record) {
    if (ID::Type(id) != type.type()) {
      LOG(ERROR) << "The server sent a " << record.GetTypeName()
                 << " under the ID '" << id << "'";
      return true;
    }
    const AnyRecord* sent = &record;
    if (HasEdits(type, record)) {  // which are not this user's
      sent = unmarked.emplace_back(record.New()).get();
      unmarked.back()->CopyFrom(record);
      ClearEdits(unmarked.back().get());
    }
    roots[type.root_id(record)].push_back({&type, sent});
    return true;
  });
  for (const auto& [root_id, records] : roots) {
    mutex_.GiveWay();
    WriteState write(this, changes);
    for (const auto& [type, record] : records) {
      ApplyPayloadObject(*type, *record, source, &write);
      if (!write.Commit()) return false;
    }
  }
  return true;
}

void Storage::ApplyPayloadObject(const Type& type, const AnyRecord& record,
                                 Source_Type source, WriteState* write) {
  const std::string id = type.id(record);
  const auto stored = ReadStored(id);
  if (stored && (HasEdits(type, *stored) || !IsNewer(type, record, *stored))) {
    if (ForcesSafeToOpen(record) && !ID::IsTempId(id)) {
      checksum_->MarkRootIdSafeToOpen(id);
    }
    return;
  }
  auto made_here = write->ReadMadeHere(type, record);
  if (made_here && HasEdits(type, *made_here)) {
    // It waits for the answer to these, which names it.
    if (!stored) return;
    made_here = nullptr;
  }
  if (!IsComplete(type, record)) {
    LOG(ERROR) << "The server sent " << id << " without a sequence or a root";
    return;
  }
  if (stored) write->OverwriteExisting(type, record, *stored);
  // An answer left that one out.
  if (made_here) write->ReplaceTempId(type, record, *made_here);
  write->WriteObject(type, record, source);
}

bool Storage::ApplyCellSections(const Payload& payload, Changes* changes) {
  std::map<std::string, bool> stored_parents;  // each is read once
  const auto is_stored = [&](const std::string& id) {
    const auto [parent, is_new] = stored_parents.try_emplace(id);
    if (is_new) parent->second = ReadStored(id) != nullptr;
    return parent->second;
  };
  for (const auto& entry : payload.document_cell_sections()) {
    if (ID::Type(entry.thread_id()) != proto::id::THREAD) {
      LOG(ERROR) << "The server sent cells of '" << entry.thread_id() << "'";
      continue;
    }
    mutex_.GiveWay();
    WriteState write(this, changes);
    CellRows rows(this, entry.thread_id(), entry.document_id(),
                  entry.spreadsheet_id());
    for (const Section& cell : entry.cell_sections()) {
      if (is_stored(RowIdOf(cell)) && is_stored(ColIdOf(cell))) rows.Add(&cell);
    }
    for (const auto& [row_id, row] : rows) {
      const auto chunk = UpdateCellChunk(*this, row, ApplyCell);
      if (!chunk) continue;
      write.WriteCellChunk(*chunk);
      if (!write.Commit()) return false;
    }
    if (!write.Commit()) return false;
  }
  return true;
}

}  // namespace syncer
