// Merging the server's answer to the edits that were sent. What is stored of a
// record afterwards:
//
//   answered                       the server's copy
//   answered, edited meanwhile     the same with the newer edits, to be sent
//   answered with an older copy    what was stored
//   left out                       what was stored, counted as saved
//   left out and made here         the same, deleted
//
// Each is written by itself, so that a failure leaves the others as they are.

#include <set>

#include "syncer.pb.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/clock.h"
#include "syncer/core/id.h"
#include "syncer/core/local_indexes.h"
#include "syncer/core/log.h"
#include "syncer/core/network_delegate.h"
#include "syncer/core/storage/cells.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/records.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/storage/write_state.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;

// The fields that were edited here: those that are marked, and what some edits
// change beside the field that marks them.
std::set<int> EditedFields(const AnyRecord& record) {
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
  for (const int number : EditedFields(*local)) {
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
  merged->MergeFrom(*local);
}

// The server's copy with what was edited here since it was sent. `local` is
// null when there is no local copy; it is used up.
std::unique_ptr<AnyRecord> Merge(const Type& type, const AnyRecord& answer,
                                 AnyRecord* local) {
  std::unique_ptr<AnyRecord> merged(answer.New());
  merged->CopyFrom(answer);
  ClearDirty(merged.get());
  ClearPending(merged.get());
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
void Revert(const std::string& id, AnyRecord* record) {
  ClearPending(record);
  const bool is_temp = ID::IsTempId(id);
  LOG(ERROR) << "Save payloads did not send back a response for " << id
             << (is_temp
                     ? ". This is a bad bug - the network ignored our object "
                       "and we have to delete the local copy."
                     : ". We are clearing pending bits on our local copy in "
                       "hopes the server will eventually send us the update.");
  if (is_temp) SetDeleted(record);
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
  bool MergeRecord(const std::string& id, const Type& type,
                   const Message& answer);
  bool TellsMore(const Type& type, const Message& answer,
                 const Message& local) const;
  void ReplaceTempId(const Type& type, const Message& answer,
                     const Message& local);
  void MergeCells(const Payload::DocumentCellSections& entry);
  void MoveChunks(const std::string& temp_thread_id, const Thread& thread);
  void MoveChunk(const std::string& old_key, const leveldb::Slice& value,
                 const std::string& thread_id, const std::string& document_id,
                 const std::string& row_id);
  bool RevertRecord(const std::string& id, const Type& type);
  bool RevertCells(const Payload::DocumentCellSections& entry);

  Storage* const storage_;
  const Payload& sent_;
  const Payload& answer_;
  Changes* const changes_;
  WriteState write_;
  std::set<std::string> sent_ids_;
  std::set<std::string> answered_ids_;  // of records and cells, temporary too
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
      sent_, [this](const std::string& id, const Type&, const Message&) {
        sent_ids_.insert(id);
        return true;
      });
  if (!ForEachPayloadObject(answer_,
                            [this](const std::string& id, const Type& type,
                                   const Message& answer) {
                              return MergeRecord(id, type, answer);
                            })) {
    return false;
  }
  for (const auto& entry : answer_.document_cell_sections()) MergeCells(entry);
  if (!ForEachPayloadObject(
          sent_, [this](const std::string& id, const Type& type,
                        const Message&) { return RevertRecord(id, type); })) {
    return false;
  }
  for (const auto& entry : sent_.document_cell_sections()) {
    if (!RevertCells(entry)) return false;
  }
  return write_.Commit() && complete_;
}

bool Storage::AnswerMerge::MergeRecord(const std::string& id, const Type& type,
                                       const Message& answer) {
  const std::string temp_id = type.temp_id(answer);
  answered_ids_.insert(id);
  if (!temp_id.empty()) answered_ids_.insert(temp_id);
  if (ID::Type(id) != type.type()) {
    LOG(ERROR) << "The server answered with a " << answer.GetTypeName()
               << " under the ID '" << id << "'";
    complete_ = false;
    return true;
  }

  const bool may_be_renamed = IsTypedTempId(temp_id) &&
                              ID::Type(temp_id) == type.type() && temp_id != id;
  const auto made_here =
      may_be_renamed ? storage_->ReadStored(temp_id) : nullptr;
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

  if (local) write_.OverwriteExisting(type, answer, *local);
  if (made_here) ReplaceTempId(type, answer, *made_here);
  const auto merged =
      Merge(type, answer, (made_here ? made_here : local).get());
  // The server may have sent a record that it had refused before.
  if (made_here && local && type.dirty(*local)) {
    KeepEdits(local.get(), merged.get());
  }
  write_.WriteObject(type, *merged, Source::SAVE_PAYLOADS);
  if (!write_.Commit()) {
    changes_->RemoveTempId(temp_id);
    return false;
  }
  if (made_here) storage_->local_indexes_->SetTempId(temp_id, id);
  return true;
}

// Whether the answer has something for a record that is stored under its own
// id.
bool Storage::AnswerMerge::TellsMore(const Type& type, const Message& answer,
                                     const Message& local) const {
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

// The server gave a record made here its id: nothing stays under the old one,
// and what refers to it follows.
void Storage::AnswerMerge::ReplaceTempId(const Type& type,
                                         const Message& answer,
                                         const Message& local) {
  const std::string id = type.id(answer);
  const std::string temp_id = type.id(local);
  changes_->AddTempId(temp_id, id);
  write_.OverwriteExisting(type, answer, local);
  type.ReplaceId(write_.batch(), storage_, temp_id, id, changes_);
  if (type.root_id(answer) == id && !ID::IsTempId(id)) {
    storage_->checksum_->MarkRootIdSafeToOpen(id, write_.batch());
  }
  if (type.type() == proto::id::THREAD) {
    MoveChunks(temp_id, static_cast<const Thread&>(answer));
  } else if (type.type() == proto::id::SECTION) {
    const auto& row = static_cast<const Section&>(answer);
    const std::string key = ChunkKey(row.thread_id(), temp_id);
    std::string value;
    if (storage_->db_->Get(key, &value).ok()) {
      MoveChunk(key, value, row.thread_id(), row.document_id(), id);
    }
  }
}

void Storage::AnswerMerge::MergeCells(
    const Payload::DocumentCellSections& entry) {
  const Type& cell_type = Type::Get(proto::id::CELL_SECTION);
  std::map<std::string, CellRow> rows;
  CellParents parents(storage_);
  parents.Find(entry.thread_id());
  for (const Section& cell : entry.cell_sections()) {
    const std::string row_id = RowIdOf(cell);
    const std::string col_id = ColIdOf(cell);
    if (row_id.empty()) {
      LOG(ERROR) << "No row_id for " << cell.id();
      continue;
    }
    answered_ids_.insert(cell.id());
    if (!cell.temp_id().empty()) {
      changes_->AddTempId(cell.temp_id(), cell.id());
      answered_ids_.insert(cell.temp_id());
    }
    if (col_id.empty()) {
      LOG(ERROR) << "Not enough parents for " << cell.id();
      continue;
    }
    parents.Find(row_id);
    parents.Find(col_id);
    rows[row_id].cells[col_id].push_back(&cell);
  }
  if (!rows.empty() && ID::Type(entry.thread_id()) != proto::id::THREAD) {
    LOG(ERROR) << "The server answered with cells of '" << entry.thread_id()
               << "'";
    complete_ = false;
    return;
  }
  for (auto& [row_id, row] : rows) {
    row.thread_id = entry.thread_id();
    row.document_id = entry.document_id();
    row.container_id = entry.spreadsheet_id();
    row.row_id = row_id;
    const auto chunk = UpdateCellChunk(
        *storage_, row, parents.former_ids(),
        [&](const Section& answer, Section* stored) {
          const bool found = stored->has_id();
          if (found && !TellsMore(cell_type, answer, *stored)) return false;
          const auto merged =
              Merge(cell_type, answer, found ? stored : nullptr);
          *stored = static_cast<const Section&>(*merged);
          return true;
        },
        write_.batch());
    if (!chunk) continue;
    write_.WriteCellChunk(*chunk);
    complete_ &= write_.Commit();
  }
}

void Storage::AnswerMerge::MoveChunks(const std::string& temp_thread_id,
                                      const Thread& thread) {
  for (db::Scan scan(storage_->db_, ChunkPrefix(temp_thread_id)); scan.Valid();
       scan.Next()) {
    MoveChunk(scan.key().ToString(), scan.value(), thread.id(),
              thread.document_id(), scan.rest().ToString());
  }
}

// Moves the cells of a row when its thread or the row itself gets its id, in
// one batch with that: nobody would find what is left behind. They did not
// change for the editor.
void Storage::AnswerMerge::MoveChunk(const std::string& old_key,
                                     const leveldb::Slice& value,
                                     const std::string& thread_id,
                                     const std::string& document_id,
                                     const std::string& row_id) {
  write_.batch()->Delete(old_key);
  write_.batch()->Delete("d" + old_key);  // its mark, if it has one
  CellChunk chunk;
  if (!ParseValue(value, &chunk) || chunk.rows().empty()) {
    LOG(ERROR) << "Moved a damaged row of " << thread_id << " as it is";
    write_.batch()->Put(ChunkKey(thread_id, row_id), value);
    return;
  }
  chunk.set_thread_id(thread_id);
  if (!document_id.empty()) chunk.set_document_id(document_id);
  chunk.mutable_rows(0)->set_row_id(row_id);
  PutCellChunk(chunk, write_.batch());
}

bool Storage::AnswerMerge::RevertRecord(const std::string& id,
                                        const Type& type) {
  const auto local =
      answered_ids_.contains(id) ? nullptr : storage_->ReadStored(id);
  if (!local) return true;
  Revert(id, local.get());
  write_.WriteObject(type, *local, Source::SAVE_PAYLOADS);
  return write_.Commit();
}

bool Storage::AnswerMerge::RevertCells(
    const Payload::DocumentCellSections& entry) {
  std::map<std::string, CellRow> rows;
  FormerIds former_ids;  // of the columns
  for (const Section& cell : entry.cell_sections()) {
    if (answered_ids_.contains(cell.id())) continue;
    const std::string row_id = RowIdOf(cell);
    const std::string col_id = ColIdOf(cell);
    if (row_id.empty() || col_id.empty()) {
      LOG(ERROR) << "No parent ids for " << cell.id();
      continue;
    }
    std::string new_col_id;
    if (ID::IsTempId(col_id) &&
        storage_->db_->Get(TempIdKey(col_id), &new_col_id).ok()) {
      former_ids[new_col_id] = col_id;
    }
    rows[row_id].cells[col_id].push_back(&cell);
  }
  for (auto& [row_id, row] : rows) {
    row.thread_id = entry.thread_id();
    row.document_id = entry.document_id();
    row.row_id = row_id;
    const auto chunk = UpdateCellChunk(
        *storage_, row, former_ids,
        [](const Section& /*sent*/, Section* stored) {
          if (!stored->has_id()) return false;
          Revert(stored->id(), stored);
          return true;
        },
        write_.batch());
    if (!chunk) continue;
    write_.WriteCellChunk(*chunk);
    if (!write_.Commit()) return false;
  }
  return true;
}

}  // namespace syncer
