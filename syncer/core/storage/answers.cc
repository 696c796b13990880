// Merging the server's answer to the edits that were sent. What is stored of a
// record afterwards:
//
//   answered                       the server's copy
//   answered, edited meanwhile     the same with the newer edits, to be sent
//   answered with an older copy    what was stored
//   left out                       what was stored, counted as saved
//   left out and made here         the same, deleted (see IsLeftOut)
//   left out, edited meanwhile     what was stored, with these edits to be sent
//   the same, made here            what was stored, with all edits to be sent
//
// Each is written by itself, so that a failure leaves the others as they are.

#include <map>
#include <set>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;

// The fields with edits that are yet to be sent: those that are marked, and
// what some handlers change beside the field that marks them. Each of these
// names the table; handlers/in_flight_test.cc holds the two together.
std::set<int> UnsentFields(const AnyRecord& record) {
  static const struct {
    const Descriptor* type;
    int marked;
    int unmarked;
  } kUnmarked[] = {
      {Message::descriptor(), Message::kEditMessageBundleFieldNumber,
       Message::kTextFieldNumber},
      {Message::descriptor(), Message::kEditMessageBundleFieldNumber,
       Message::kMentionsFieldNumber},
      {Thread::descriptor(), Thread::kDeletedFieldNumber,
       Thread::kDeletionIdFieldNumber},
      {Thread::descriptor(), Thread::kSeenMessageSequenceFieldNumber,
       Thread::kFromMarkAsUnreadFieldNumber},
      {FolderObject::descriptor(), FolderObject::kDeletedFieldNumber,
       FolderObject::kDeletionIdFieldNumber},
      {FolderObject::descriptor(), FolderObject::kDeletedFieldNumber,
       FolderObject::kMoveContextFieldNumber},
      {Folder::descriptor(), Folder::kParentIdFieldNumber,
       Folder::kDeleteAndArchiveFieldNumber},
      {User::descriptor(), User::kElementPreferencesFieldNumber,
       User::kDirtyElementPreferencesFieldNumber},
      {Company::descriptor(), Company::kElementPreferencesFieldNumber,
       Company::kDirtyElementPreferencesFieldNumber},
  };
  std::set<int> fields = DirtyFields(record);
  for (const auto& edit : kUnmarked) {
    if (edit.type == record.GetDescriptor() && fields.contains(edit.marked)) {
      fields.insert(edit.unmarked);
    }
  }
  return fields;
}

// Puts the fields that were edited here, and the list of them, in place of the
// server's. Empties the local copy of all else.
void KeepEdits(AnyRecord* local, AnyRecord* merged) {
  const auto* descriptor = local->GetDescriptor();
  const auto* reflection = local->GetReflection();
  std::set<int> kept;
  for (const int number : UnsentFields(*local)) {
    const FieldDescriptor* field = descriptor->FindFieldByNumber(number);
    // The id is the server's to give.
    if (field == nullptr || field->name() == "id") continue;
    kept.insert(number);
    reflection->ClearField(merged, field);
  }
  ClearPending(local);
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(*local, &fields);
  for (const FieldDescriptor* field : fields) {
    if (field->name() != "dirty" && !kept.contains(field->number())) {
      reflection->ClearField(local, field);
    }
  }
  reflection->MutableUnknownFields(local)->Clear();
  const std::set<int> marked = DirtyFields(*merged);  // by another local copy
  ClearDirty(merged);
  merged->MergeFrom(*local);
  for (const int number : marked) MarkDirty(merged, number);
}

// Whether a section was not edited itself, but moved along with its container.
bool OnlyMovedAlong(const AnyRecord& record) {
  return record.GetDescriptor() == Section::descriptor() &&
         DirtyFields(record) ==
             std::set<int>{Section::kPositionPathFieldNumber};
}

// The server's copy with what was edited here since it was sent. `local` is
// null when there is no local copy; it is used up.
std::unique_ptr<AnyRecord> Merge(const Type& type, const AnyRecord& answer,
                                 AnyRecord* local) {
  std::unique_ptr<AnyRecord> merged(answer.New());
  merged->CopyFrom(answer);
  ClearEdits(merged.get());
  if (const auto* source = merged->GetDescriptor()->FindFieldByName("source")) {
    merged->GetReflection()->SetEnumValue(merged.get(), source,
                                          Source::SAVE_PAYLOADS);
  }
  if (local == nullptr || !HasEdits(type, *local)) return merged;
  if (local->GetDescriptor() == Section::descriptor()) {
    const auto& section = static_cast<const Section&>(*local);
    if (section.has_local_sequence()) {
      static_cast<Section*>(merged.get())
          ->set_local_sequence(section.local_sequence());
    }
  }
  if (type.dirty(*local)) KeepEdits(local, merged.get());
  return merged;
}

// Settles a record that the server left out of its answer.
void Revert(const Type& type, AnyRecord* record) {
  const std::string id = type.id(*record);
  const bool is_temp = ID::IsTempId(id);
  if (type.dirty(*record) && (is_temp || type.sequence(*record) == 0)) {
    MovePendingToDirty(record);  // it is sent again, and as new
    return;
  }
  ClearPending(record);
  LOG(ERROR) << "Save payloads did not send back a response for " << id
             << (is_temp
                     ? ". This is a bad bug - the network ignored our object "
                       "and we have to delete the local copy."
                     : ". We are clearing pending bits on our local copy in "
                       "hopes the server will eventually send us the update.");
  if (is_temp) SetDeleted(record);
}

// The answer's sections, each behind those of its parents that get their ids
// here. Else a failure could leave one naming a parent that is not to be found.
std::vector<const Section*> NewParentsFirst(const Payload& answer) {
  std::unordered_map<std::string_view, const Section*> named;  // by id
  for (const Section& section : answer.sections()) {
    if (section.has_temp_id()) named.emplace(section.id(), &section);
  }
  std::set<const Section*> taken;
  const auto take_parent = [&](const Section& section) -> const Section* {
    for (const std::string& id : section.parents().ids()) {
      const auto parent = named.find(id);
      if (parent != named.end() && taken.insert(parent->second).second) {
        return parent->second;
      }
    }
    return nullptr;
  };
  std::vector<const Section*> ordered;
  std::vector<const Section*> chain;  // each is a parent of the one before
  for (const Section& section : answer.sections()) {
    if (taken.insert(&section).second) chain.push_back(&section);
    while (!chain.empty()) {
      if (const Section* parent = take_parent(*chain.back())) {
        chain.push_back(parent);
      } else {
        ordered.push_back(chain.back());
        chain.pop_back();
      }
    }
  }
  return ordered;
}

}  // namespace

class Storage::AnswerMerge {
 public:
  AnswerMerge(Storage* storage, const Payload& sent, const Payload& answer,
              Changes* changes)
      : storage_(storage),
        sent_(sent),
        answer_(answer),
        changes_(changes),
        write_(storage, changes) {}

  // See Storage::SavePayloads.
  bool Run();

 private:
  bool MergeRecords();
  bool MergeRecord(const std::string& id, const Type& type,
                   const AnyRecord& answer);
  bool TellsMore(const Type& type, const AnyRecord& answer,
                 const AnyRecord& local) const;
  bool MoveChunksLeftBehind();
  bool MergeCells(const Payload::DocumentCellSections& entry);
  bool MergeRow(const CellRow& row);
  bool RevertRecord(const std::string& id, const Type& type);
  bool RevertCells(const Payload::DocumentCellSections& entry);

  Storage* const storage_;
  const Payload& sent_;
  const Payload& answer_;
  Changes* const changes_;
  WriteState write_;
  std::set<std::string> sent_ids_;
  std::set<std::string> answered_ids_;  // of records, temporary too
  // The columns whose cells were merged, by thread and row.
  std::map<std::pair<std::string, std::string>, std::set<std::string>>
      merged_cells_;
  // Whether all that was answered could be merged.
  bool complete_ = true;
};

bool Storage::SavePayloads(const Payload& sent, const Payload& answer,
                           Changes* changes) {
  return AnswerMerge(this, sent, answer, changes).Run();
}

bool Storage::AnswerMerge::Run() {
  storage_->last_save_payloads_usec_ = steady_timestamp();
  ForEachPayloadObject(
      sent_, [this](const std::string& id, const Type&, const AnyRecord&) {
        sent_ids_.insert(id);
        return true;
      });
  if (!MergeRecords()) return false;
  if (!sent_.document_cell_sections().empty() && !MoveChunksLeftBehind()) {
    return false;
  }
  bool merged_cells = true;
  for (const auto& entry : answer_.document_cell_sections()) {
    merged_cells &= MergeCells(entry);
  }
  if (!ForEachPayloadObject(
          sent_, [this](const std::string& id, const Type& type,
                        const AnyRecord&) { return RevertRecord(id, type); })) {
    return false;
  }
  // A cell that could not be stored must not be taken for one left out.
  if (!merged_cells) return false;
  for (const auto& entry : sent_.document_cell_sections()) {
    if (!RevertCells(entry)) return false;
  }
  return write_.Commit() && complete_;
}

bool Storage::AnswerMerge::MergeRecords() {
  const std::vector<const Section*> sections = NewParentsFirst(answer_);
  auto next_section = sections.begin();
  // In the place of each section comes another one: the parents first.
  return ForEachPayloadObject(answer_, [&](const std::string&, const Type& type,
                                           const AnyRecord& next) {
    const AnyRecord& answer =
        type.type() == proto::id::SECTION ? **next_section++ : next;
    return MergeRecord(type.id(answer), type, answer);
  });
}

bool Storage::AnswerMerge::MergeRecord(const std::string& id, const Type& type,
                                       const AnyRecord& answer) {
  const std::string temp_id = type.temp_id(answer);
  answered_ids_.insert(id);
  if (!temp_id.empty()) answered_ids_.insert(temp_id);
  if (ID::Type(id) != type.type()) {
    LOG(ERROR) << "The server answered with a " << answer.GetTypeName()
               << " under the ID '" << id << "'";
    complete_ = false;
    return true;
  }

  const auto made_here = write_.ReadMadeHere(type, answer);
  const auto local = storage_->ReadStored(id);
  if (local && !made_here) {
    const bool is_settled = sent_ids_.contains(id) && !HasEdits(type, *local);
    if (is_settled) {
      LOG(WARN) << "ID " << id
                << " was sent in a save-payloads but is now neither dirty nor "
                   "pending";
    }
    const bool tells_more = TellsMore(type, answer, *local);
    if (is_settled && tells_more) {
      LOG(WARN) << "ID " << id << " will be saved with data "
                << answer.GetTypeName() << " of " << answer.ByteSizeLong()
                << " bytes";
    } else if (is_settled) {
      LOG(WARN) << "ID " << id << " will not be saved";
    }
    if (!tells_more) return true;
  }

  const bool is_in_use = made_here && HasEdits(type, *made_here);
  if (local) write_.OverwriteExisting(type, answer, *local);
  if (made_here) {
    write_.ReplaceTempId(type, answer, *made_here);
    // All of it is here.
    if (type.root_id(answer) == id && !ID::IsTempId(id)) {
      storage_->checksum_->MarkRootIdSafeToOpen(id, write_.batch());
    }
  }
  const auto merged =
      Merge(type, answer, (made_here ? made_here : local).get());
  // An update may have brought the record before this answer, or after one that
  // left it out. That copy's edits stay too, but it does not know where the one
  // made here has gone meanwhile.
  if (made_here && local && type.dirty(*local) &&
      !(is_in_use && OnlyMovedAlong(*local))) {
    KeepEdits(local.get(), merged.get());
  }
  write_.WriteObject(type, *merged, Source::SAVE_PAYLOADS);
  return write_.Commit();
}

// Whether the answer has something for a record that is stored under its own
// id.
bool Storage::AnswerMerge::TellsMore(const Type& type, const AnyRecord& answer,
                                     const AnyRecord& local) const {
  if (IsNewer(type, answer, local)) return true;
  if (!type.pending(local)) return false;
  const int64_t sequence = type.sequence(answer);
  const int64_t local_sequence = type.sequence(local);
  if (local_sequence > sequence) {
    const std::string id = type.id(answer);
    if (NetworkDelegate* delegate = storage_->network_delegate_) {
      delegate->RecordMetric("save_payloads_older_sequence_number_error",
                             {{"object_id", id},
                              {"local_seq", std::to_string(local_sequence)},
                              {"response_seq", std::to_string(sequence)}});
    }
    LOG(ERROR) << "Save payloads response contained an older sequence number "
                  "than our local object (back-in-time error) for id "
               << id
               << ". This should never occur except in forced-failover "
                  "scenarios. Local seq: "
               << local_sequence << ", response seq: " << sequence;
  }
  return true;
}

// A store may hold rows with edits whose ids were replaced without them.
bool Storage::AnswerMerge::MoveChunksLeftBehind() {
  bool moved = true;
  storage_->ForEachDirtyChunkKey([&](const leveldb::Slice& old_thread_id,
                                     const leveldb::Slice& old_row_id) {
    const std::string thread_id = storage_->PresentId(old_thread_id.ToString());
    const std::string row_id = storage_->PresentId(old_row_id.ToString());
    if (thread_id == old_thread_id && row_id == old_row_id) return true;
    write_.MoveChunk(old_thread_id.ToString(), old_row_id.ToString(), thread_id,
                     row_id, /*document_id=*/"");
    return moved = write_.Commit();
  });
  return moved;
}

bool Storage::AnswerMerge::MergeCells(
    const Payload::DocumentCellSections& entry) {
  CellRows rows(storage_, entry.thread_id(), entry.document_id(),
                entry.spreadsheet_id());
  for (const Section& cell : entry.cell_sections()) {
    if (rows.Add(&cell)) continue;
    LOG(ERROR) << (RowIdOf(cell).empty() ? "No row_id for "
                                         : "Not enough parents for ")
               << cell.id();
  }
  bool merged = true;
  for (const auto& [row_id, row] : rows) {
    if (ID::Type(row.thread_id) != proto::id::THREAD) {
      LOG(ERROR) << "The server answered with cells of '" << row.thread_id
                 << "'";
      return false;
    }
    merged &= MergeRow(row);
  }
  return merged;
}

// Its cells count as answered, and the editor learns their ids, once they are
// stored.
bool Storage::AnswerMerge::MergeRow(const CellRow& row) {
  const Type& cell_type = Type::Get(proto::id::CELL_SECTION);
  const auto chunk = UpdateCellChunk(
      *storage_, row, [&](const Section& answer, Section* stored) {
        const bool found = stored->has_id();
        if (found && !TellsMore(cell_type, answer, *stored)) return false;
        const auto merged = Merge(cell_type, answer, found ? stored : nullptr);
        *stored = static_cast<const Section&>(*merged);
        return true;
      });
  if (chunk) write_.WriteCellChunk(*chunk);
  if (!write_.Commit()) return false;
  auto& columns = merged_cells_[{row.thread_id, row.row_id}];
  for (const auto& [col_id, cells] : row.cells) {
    columns.insert(col_id);
    for (const Section* cell : cells) {
      if (ID::HasTempCellSectionPrefix(cell->temp_id())) {
        changes_->AddTempId(cell->temp_id(), cell->id());
      }
    }
  }
  return true;
}

bool Storage::AnswerMerge::RevertRecord(const std::string& id,
                                        const Type& type) {
  const auto local =
      answered_ids_.contains(id) ? nullptr : storage_->ReadStored(id);
  if (!local) return true;
  Revert(type, local.get());
  write_.WriteObject(type, *local, Source::SAVE_PAYLOADS);
  return write_.Commit();
}

bool Storage::AnswerMerge::RevertCells(
    const Payload::DocumentCellSections& entry) {
  CellRows rows(storage_, entry.thread_id(), entry.document_id(),
                /*container_id=*/"");
  for (const Section& cell : entry.cell_sections()) {
    if (!rows.Add(&cell)) LOG(ERROR) << "No parent ids for " << cell.id();
  }
  const Type& cell_type = Type::Get(proto::id::CELL_SECTION);
  for (auto [row_id, row] : rows) {
    for (const std::string& col_id : merged_cells_[{row.thread_id, row_id}]) {
      row.cells.erase(col_id);
    }
    if (row.cells.empty()) continue;
    const auto chunk = UpdateCellChunk(
        *storage_, row, [&](const Section& /*sent*/, Section* stored) {
          if (!stored->has_id()) return false;
          Revert(cell_type, stored);
          return true;
        });
    if (chunk) write_.WriteCellChunk(*chunk);
    if (!write_.Commit()) return false;
  }
  return true;
}

}  // namespace syncer
