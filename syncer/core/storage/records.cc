/*
 * Checks stored values against their keys and keeps the two lists of edited field numbers, "dirty"
 * and "pending", that a record carries. Lists and flags are reached by field name through protobuf
 * reflection, so the same code serves records of different classes. Numbers enter at "dirty", move
 * to "pending" and can move back, and a move merges them with what the other list already has.
 * Nothing here keeps state or writes to the database: a caller changes the record in memory and
 * stores it itself.
 */
#include "syncer/core/storage/records.h"

#include <string_view>

#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// The bound is inclusive: ClearLocalFields clears field 200 and keeps field 199.
constexpr int kFirstLocalField = 200;

// By name: not every record has its header's fields under the same numbers.
const FieldDescriptor* Field(const AnyRecord& record, const char* name) {
  const FieldDescriptor* field = record.GetDescriptor()->FindFieldByName(name);
  CHECK(field != nullptr);
  return field;
}

std::set<int> Numbers(const AnyRecord& record, const char* list) {
  const FieldDescriptor* field = Field(record, list);
  std::set<int> numbers;
  for (int i = 0; i < record.GetReflection()->FieldSize(record, field); ++i) {
    // The set sorts the numbers and drops repeats, which is what gives Move its ascending list.
    numbers.insert(record.GetReflection()->GetRepeatedInt32(record, field, i));
  }
  return numbers;
}

void Clear(AnyRecord* record, const char* list) {
  record->GetReflection()->ClearField(record, Field(*record, list));
}

void Move(AnyRecord* record, const char* from, const char* to) {
  std::set<int> numbers = Numbers(*record, from);
  // Both lists are read before either is cleared. With 7, 3 in one and 3, 1 in the other, the
  // target ends as 1, 3, 7.
  numbers.merge(Numbers(*record, to));
  Clear(record, from);
  Clear(record, to);
  for (const int number : numbers) {
    record->GetReflection()->AddInt32(record, Field(*record, to), number);
  }
}

}  // namespace

bool ParseRecord(const Type& type, const leveldb::Slice& key,
                 const leveldb::Slice& value, AnyRecord* record) {
  if (ParseValue(value, record)) {
    const std::string id = type.id(*record);
    // The two types of describe views share their keys' beginning.
    if (ID::Type(id) == type.type() &&
        std::string_view(key.data(), key.size()).ends_with(id)) {
      return true;
    }
  }
  // A failed parse can leave some fields filled, and a record with the wrong id is filled
  // entirely.
  record->Clear();
  return false;
}

bool ParseChunk(const leveldb::Slice& key, const leveldb::Slice& value,
                CellChunk* chunk) {
  if (ParseValue(value, chunk) && !chunk->rows().empty()) {
    leveldb::Slice rest = key;
    rest.remove_prefix(6);  // "chunk/"
    const auto [thread_id, row_id] = SplitChunkKey(rest);
    const std::string& stored_id = chunk->rows(0).row_id();
    // Ids may differ if exactly one is temporary: temp:C1 under the key of rrrAC000001 passes, two
    // different server ids do not.
    const bool is_row =
        stored_id == row_id || ID::IsTempId(stored_id) != ID::IsTempId(row_id);
    if (!is_row) {
      LOG(ERROR) << "Found unexpected row mismatch " << stored_id << " "
                 << row_id;
    }
    if (is_row && ID::Type(thread_id) == proto::id::THREAD) return true;
  }
  chunk->Clear();
  return false;
}

bool HasEdits(const Type& type, const AnyRecord& record) {
  return type.dirty(record) || type.pending(record);
}

bool IsLeftOut(const Type& type, const AnyRecord& record) {
  return type.deleted(record) && !HasEdits(type, record) &&
         ID::IsTempId(type.id(record));
}

bool IsNewer(const Type& type, const AnyRecord& copy, const AnyRecord& stored) {
  const int64_t sequence = type.sequence(copy);
  const int64_t stored_sequence = type.sequence(stored);
  // The sequence decides alone unless it is equal. At equal sequences a different modality counts
  // in both directions, so each copy is then newer than the other.
  if (sequence != stored_sequence) return sequence > stored_sequence;
  return type.modality(copy) != type.modality(stored) ||
         type.overlay_sequence(copy) > type.overlay_sequence(stored);
}

std::set<int> DirtyFields(const AnyRecord& record) {
  return Numbers(record, "dirty");
}

void MarkDirty(AnyRecord* record, int field_number) {
  if (DirtyFields(*record).contains(field_number)) return;
  record->GetReflection()->AddInt32(record, Field(*record, "dirty"),
                                    field_number);
}

void MoveDirtyToPending(AnyRecord* record) { Move(record, "dirty", "pending"); }

bool MovePendingToDirty(AnyRecord* record) {
  // Moving an empty list would still rewrite "dirty" in ascending order.
  if (Numbers(*record, "pending").empty()) return false;
  Move(record, "pending", "dirty");
  return true;
}

void ClearDirty(AnyRecord* record) { Clear(record, "dirty"); }
void ClearPending(AnyRecord* record) { Clear(record, "pending"); }

void ClearEdits(AnyRecord* record) {
  ClearDirty(record);
  ClearPending(record);
}

void ClearLocalFields(AnyRecord* record) {
  const auto* descriptor = record->GetDescriptor();
  for (int i = 0; i < descriptor->field_count(); ++i) {
    if (descriptor->field(i)->number() >= kFirstLocalField) {
      record->GetReflection()->ClearField(record, descriptor->field(i));
    }
  }
}

void SetDeleted(AnyRecord* record) {
  // This does not list the field as dirty, which is why ClearUneditedDeleted can tell it from a
  // deletion that is an edit.
  record->GetReflection()->SetBool(record, Field(*record, "deleted"), true);
}

void ClearUneditedDeleted(AnyRecord* record) {
  const int number = Field(*record, "deleted")->number();
  if (!Numbers(*record, "dirty").contains(number) &&
      !Numbers(*record, "pending").contains(number)) {
    Clear(record, "deleted");
  }
}

}  // namespace syncer
