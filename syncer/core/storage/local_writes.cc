/*
 * Writes locally edited records and spreadsheet chunks in one commit, then asks the network
 * delegate to send the unsaved edits. Both forms of Write end in WriteLocalObjects, which checks
 * all records, merges each with what exists, and gathers on the way whether anything is dirty,
 * whether only content is, and in which roots. These three decide after the commit if and how soon
 * a save is scheduled.
 */
#include <algorithm>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/presence.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Whether only what a section says was edited, not how it looks or where it
// stands.
bool OnlyContentIsDirty(const Section& section) {
  static const std::set<int> kContentFields = {
      Section::kTypeFieldNumber,     Section::kContentFieldNumber,
      Section::kStatusFieldNumber,   Section::kMergedStateFieldNumber,
      Section::kModifiedFieldNumber, Section::kLocalSequenceFieldNumber};
  // True as well when nothing is dirty, so callers check for dirty fields separately.
  return std::all_of(section.dirty().begin(), section.dirty().end(),
                     [](int field) { return kContentFields.contains(field); });
}

// A record of another class than its id's would be taken for what it is not.
bool CanWrite(const AnyRecord& record) {
  const Type& type = Type::Get(record);
  // A type without a prototype has no class to compare with, so only its id is checked. Cell
  // sections are admitted by name, apart from the types with object keys.
  if (type.prototype() == nullptr || type.IsRecord(record)) {
    const proto::id::Type id_type = ID::Type(type.id(record));
    if (HasObjectKey(id_type) || id_type == proto::id::CELL_SECTION) {
      return true;
    }
  }
  LOG(ERROR) << "Did not write a " << record.GetTypeName()
             << " under an ID of type " << type.type();
  return false;
}

// Typing is sent now and then, and more often while somebody else looks at the
// document. Any other edit is sent at once.
double SaveDelay(int64_t since_last_save_usec, bool content_only,
                 const std::set<std::string>& root_ids, Presence* presence) {
  const double elapsed = static_cast<double>(since_last_save_usec) / 1000000.0;
  // Ten seconds is the longest wait, so beyond it presence need not be asked.
  if (!content_only || elapsed >= 10.0) return 0;
  const bool watched = std::any_of(root_ids.begin(), root_ids.end(),
                                   [presence](const std::string& id) {
                                     return presence->HasActiveSession(id);
                                   });
  // In seconds: typing 4 seconds after the last save waits 10 - 4 = 6 more. If watched, it is sent
  // at once, as 3 - 4 is below 0.
  return std::max(0.0, (watched ? 3.0 : 10.0) - elapsed);
}

}  // namespace

bool Storage::Write(AnyRecord* record, Changes* changes) {
  return Write(std::vector<AnyRecord*>{record}, changes);
}

bool Storage::Write(const std::vector<AnyRecord*>& records, Changes* changes) {
  WriteState write(this, changes);
  return WriteLocalObjects(records, {}, &write);
}

bool Storage::WriteLocalObjects(const std::vector<AnyRecord*>& records,
                                const std::vector<CellChunk>& chunks,
                                WriteState* write) {
  // This pass comes before any writing, so one refused record keeps the whole list out.
  for (const AnyRecord* record : records) {
    if (!CanWrite(*record)) return false;
  }
  const Source_Type source = write->changes()->origin() == Changes::EDITOR
                                 ? Source::LOCAL
                                 : Source::UNKNOWN;
  bool any_dirty = false;
  // One dirty record or chunk with another kind of edit turns this off for good, and everything is
  // then sent without delay.
  bool content_only = true;
  std::set<std::string> root_ids;

  for (const AnyRecord* record : records) {
    const Type& type = Type::Get(*record);
    const std::string id = type.id(*record);
    const auto stored = ReadStored(id);
    const AnyRecord* existing = write->Find(id);
    // What this write already holds under the id goes before the stored record, so a second record
    // with the same id builds on the first. "stored" owns what "existing" may point to and must
    // outlive its use.
    if (existing == nullptr) existing = stored.get();
    if (existing != nullptr) write->OverwriteExisting(type, *record, *existing);
    write->WriteObject(type, *record, source);
    if (!type.dirty(*record)) continue;
    any_dirty = true;
    // The type is tested first because the cast is valid only for sections.
    content_only &= type.type() == proto::id::SECTION &&
                    OnlyContentIsDirty(static_cast<const Section&>(*record));
    root_ids.insert(type.root_id(*record));
  }
  for (const CellChunk& chunk : chunks) {
    write->WriteCellChunk(chunk);
    // A chunk without dirty cells is still written, but has no say in the save.
    if (!ChunkHasDirtyCells(chunk)) continue;
    any_dirty = true;
    content_only &= !AnyCellSection(
        chunk, [](const Section& cell) { return !OnlyContentIsDirty(cell); });
    root_ids.insert(chunk.thread_id());
  }
  // After a failed commit nothing is scheduled.
  if (!write->Commit()) return false;

  NetworkDelegate* const delegate = network_delegate_;
  if (any_dirty && delegate != nullptr) {
    // Both times must come from the steady clock, so that setting the wall clock does not shift
    // the delay.
    delegate->ScheduleSavePayloads(
        SaveDelay(steady_timestamp() - last_save_payloads_usec_, content_only,
                  root_ids, presence_));
  }
  return true;
}

}  // namespace syncer
