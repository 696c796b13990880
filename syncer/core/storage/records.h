// What storage does to records of any class.

#ifndef SYNCER_CORE_STORAGE_RECORDS_H_
#define SYNCER_CORE_STORAGE_RECORDS_H_

#include <leveldb/slice.h>

#include <set>

#include "syncer/core/types/any_record.h"

namespace syncer {

class CellChunk;
class Type;

// Whether the value is the whole record of this type that its key stands for.
// If not, the record is left empty.
bool ParseRecord(const Type& type, const leveldb::Slice& key,
                 const leveldb::Slice& value, AnyRecord* record);

// The same for the cells of a row. The key or the value may name the row by the
// temporary id that it had.
bool ParseChunk(const leveldb::Slice& key, const leveldb::Slice& value,
                CellChunk* chunk);

// Whether the record has edits that were not sent or not answered.
bool HasEdits(const Type& type, const AnyRecord& record);

// Whether an answer left out this record, which was made here. It stays hidden
// until the server names it after all; an edit is sent without that.
bool IsLeftOut(const Type& type, const AnyRecord& record);

// Whether the server's copy of a record is newer than the stored one, edits
// left aside.
bool IsNewer(const Type& type, const AnyRecord& copy, const AnyRecord& stored);

// The numbers of the fields with edits that were not sent.
std::set<int> DirtyFields(const AnyRecord& record);

// Lists a field as edited, once.
void MarkDirty(AnyRecord* record, int field_number);

// Both leave an ascending list without repeats. MovePendingToDirty answers
// whether there was something to move, and else changes nothing.
void MoveDirtyToPending(AnyRecord* record);
bool MovePendingToDirty(AnyRecord* record);

void ClearDirty(AnyRecord* record);
void ClearPending(AnyRecord* record);
void ClearEdits(AnyRecord* record);  // both lists

// Clears the fields that are the client's own, which are never sent.
void ClearLocalFields(AnyRecord* record);

void SetDeleted(AnyRecord* record);

// Takes that back unless it is listed as an edit.
void ClearUneditedDeleted(AnyRecord* record);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_RECORDS_H_
