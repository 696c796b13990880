// What storage does to records of any class.

#ifndef SYNCER_CORE_STORAGE_RECORDS_H_
#define SYNCER_CORE_STORAGE_RECORDS_H_

#include <leveldb/slice.h>

#include <vector>

namespace google::protobuf {
class Message;
class MessageLite;
}  // namespace google::protobuf

namespace syncer {

class Type;

// Whether a stored value could be read. If not, the message has what was read
// of it.
bool ParseValue(const leveldb::Slice& value,
                google::protobuf::MessageLite* message);

// Whether the message has this field with a value that this engine does not
// know: such a field reads as if it were not set.
bool HasUnknownValue(const google::protobuf::Message& message,
                     int field_number);

// Whether the record has edits that were not sent or not answered.
bool HasEdits(const Type& type, const google::protobuf::Message& record);

std::vector<int> DirtyFields(const google::protobuf::Message& record);

// Lists a field as edited, once.
void MarkDirty(google::protobuf::Message* record, int field_number);

// Both leave an ascending list without repeats. MovePendingToDirty answers
// whether there was something to move, and else changes nothing.
void MoveDirtyToPending(google::protobuf::Message* record);
bool MovePendingToDirty(google::protobuf::Message* record);

void ClearDirty(google::protobuf::Message* record);
void ClearPending(google::protobuf::Message* record);

// Clears the fields that are the client's own, which are never sent.
void ClearLocalFields(google::protobuf::Message* record);

void SetDeleted(google::protobuf::Message* record);

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_RECORDS_H_
