#include "syncer/core/storage/records.h"

#include <google/protobuf/message.h>
#include <google/protobuf/unknown_field_set.h>

#include <algorithm>
#include <set>

#include "syncer/core/log.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using Numbers = google::protobuf::RepeatedField<int32_t>;

constexpr int kFirstLocalField = 200;

// By name: not every record has its header's fields under the same numbers.
const FieldDescriptor* Field(const Message& record, const char* name) {
  const FieldDescriptor* field = record.GetDescriptor()->FindFieldByName(name);
  CHECK(field != nullptr);
  return field;
}

Numbers* MutableDirty(Message* record) {
  return record->GetReflection()->MutableRepeatedField<int32_t>(
      record, Field(*record, "dirty"));
}

Numbers* MutablePending(Message* record) {
  return record->GetReflection()->MutableRepeatedField<int32_t>(
      record, Field(*record, "pending"));
}

void Move(Numbers* from, Numbers* to) {
  std::set<int32_t> numbers(from->begin(), from->end());
  numbers.insert(to->begin(), to->end());
  from->Clear();
  to->Assign(numbers.begin(), numbers.end());
}

}  // namespace

bool ParseValue(const leveldb::Slice& value,
                google::protobuf::MessageLite* message) {
  return message->ParsePartialFromArray(value.data(),
                                        static_cast<int>(value.size()));
}

bool HasUnknownValue(const Message& message, int field_number) {
  const auto& fields = message.GetReflection()->GetUnknownFields(message);
  for (int i = 0; i < fields.field_count(); ++i) {
    if (fields.field(i).number() == field_number) return true;
  }
  return false;
}

bool HasEdits(const Type& type, const Message& record) {
  return type.dirty(record) || type.pending(record);
}

std::vector<int> DirtyFields(const Message& record) {
  const auto& numbers = record.GetReflection()->GetRepeatedField<int32_t>(
      record, Field(record, "dirty"));
  return {numbers.begin(), numbers.end()};
}

void MarkDirty(Message* record, int field_number) {
  Numbers* dirty = MutableDirty(record);
  if (std::find(dirty->begin(), dirty->end(), field_number) == dirty->end()) {
    dirty->Add(field_number);
  }
}

void MoveDirtyToPending(Message* record) {
  Move(MutableDirty(record), MutablePending(record));
}

bool MovePendingToDirty(Message* record) {
  Numbers* pending = MutablePending(record);
  if (pending->empty()) return false;
  Move(pending, MutableDirty(record));
  return true;
}

void ClearDirty(Message* record) { MutableDirty(record)->Clear(); }

void ClearPending(Message* record) { MutablePending(record)->Clear(); }

void ClearLocalFields(Message* record) {
  const auto* descriptor = record->GetDescriptor();
  for (int i = 0; i < descriptor->field_count(); ++i) {
    if (descriptor->field(i)->number() >= kFirstLocalField) {
      record->GetReflection()->ClearField(record, descriptor->field(i));
    }
  }
}

void SetDeleted(Message* record) {
  record->GetReflection()->SetBool(record, Field(*record, "deleted"), true);
}

}  // namespace syncer
