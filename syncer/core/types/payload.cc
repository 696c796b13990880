// How payloads carry the records: a field for each type.

#include <google/protobuf/descriptor.h>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// Pairs a record type with the number of its repeated field in Payload. The table holds plain
// numbers, which keeps it constexpr, and the descriptor is looked up when it is needed.
struct TypeField {
  proto::id::Type type;
  int number;

  const FieldDescriptor* descriptor() const {
    return Payload::descriptor()->FindFieldByNumber(number);
  }
};

// Records are visited, and so applied, in this order.
constexpr TypeField kFields[] = {
    {proto::id::THREAD, Payload::kThreadsFieldNumber},
    {proto::id::DOCUMENT, Payload::kDocumentsFieldNumber},
    {proto::id::SECTION, Payload::kSectionsFieldNumber},
    {proto::id::MESSAGE, Payload::kMessagesFieldNumber},
    {proto::id::THREAD_MEMBER, Payload::kThreadMembersFieldNumber},
    {proto::id::INVITED_THREAD_MEMBER,
     Payload::kInvitedThreadMembersFieldNumber},
    {proto::id::FOLDER_OBJECT, Payload::kFolderObjectsFieldNumber},
    {proto::id::FOLDER, Payload::kFoldersFieldNumber},
    {proto::id::FOLDER_MEMBER, Payload::kFolderMembersFieldNumber},
    {proto::id::INVITED_FOLDER_MEMBER,
     Payload::kInvitedFolderMembersFieldNumber},
    {proto::id::FOLDER_USER, Payload::kFolderUsersFieldNumber},
    {proto::id::USER, Payload::kUsersFieldNumber},
    {proto::id::SIGNAL, Payload::kSignalsFieldNumber},
    {proto::id::CONTACT, Payload::kContactsFieldNumber},
    {proto::id::USER_REQUEST, Payload::kUserRequestsFieldNumber},
    {proto::id::SERVICE_IMPORT, Payload::kServiceImportsFieldNumber},
    {proto::id::WORKGROUP, Payload::kWorkgroupsFieldNumber},
    {proto::id::WORKGROUP_MEMBER, Payload::kWorkgroupMembersFieldNumber},
    {proto::id::COMPANY, Payload::kCompaniesFieldNumber},
    {proto::id::COMPANY_MEMBER, Payload::kCompanyMembersFieldNumber},
    {proto::id::INVITED_COMPANY_MEMBER,
     Payload::kInvitedCompanyMembersFieldNumber},
    {proto::id::ELEMENT_CONFIG, Payload::kElementConfigsFieldNumber},
    {proto::id::TAVREL_RECORD, Payload::kTavrelRecordsFieldNumber},
    {proto::id::TAVREL_RECORD_VIEW, Payload::kTavrelRecordViewsFieldNumber},
    {proto::id::TAVREL_RECORD_DESCRIBE_VIEW,
     Payload::kTavrelRecordDescribeViewsFieldNumber},
    {proto::id::TAVREL_RECORD_DESCRIBE_LAYOUTS_VIEW,
     Payload::kTavrelRecordDescribeLayoutsViewsFieldNumber},
    {proto::id::USER_DOCUMENT_OVERLAY,
     Payload::kUserDocumentOverlaysFieldNumber},
};

}  // namespace

// Walks the table field by field and, within a field, in the order in which the records were
// added. The callback can end the walk by returning false, and the function then returns false as
// well. An empty payload returns true without a single call.
bool ForEachPayloadObject(
    const Payload& payload,
    const std::function<bool(const std::string& id, const Type& type,
                             const AnyRecord& record)>& callback) {
  const auto* reflection = payload.GetReflection();
  for (const TypeField& field : kFields) {
    const FieldDescriptor* descriptor = field.descriptor();
    // FieldSize and GetRepeatedMessage work on repeated fields only, so a singular field must not
    // be put in the table.
    const int size = reflection->FieldSize(payload, descriptor);
    if (size == 0) continue;
    const Type& type = Type::Get(field.type);
    for (int i = 0; i < size; ++i) {
      // The record is a reference into the payload, not a copy. A callback that wants to keep it
      // must copy it.
      const AnyRecord& record =
          reflection->GetRepeatedMessage(payload, descriptor, i);
      if (!callback(type.id(record), type, record)) return false;
    }
  }
  return true;
}

// A type that has no row in the table gives null, and callers must be ready for that.
const FieldDescriptor* PayloadField(proto::id::Type type) {
  for (const TypeField& field : kFields) {
    if (field.type == type) return field.descriptor();
  }
  return nullptr;
}

// The id serves only to choose the field. The new record is appended empty and belongs to the
// payload, so the caller still has to fill it, its id included. The result is null, and the
// payload unchanged, when the type of the id has no field.
AnyRecord* AddPayloadObject(Payload* payload, const leveldb::Slice& id) {
  const FieldDescriptor* field = PayloadField(ID::Type(id));
  return field ? payload->GetReflection()->AddMessage(payload, field) : nullptr;
}

}  // namespace syncer
