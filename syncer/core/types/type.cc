/*
 * Gives one object for each record type and reads the fields that records have in common through
 * protobuf reflection, by number instead of by generated class. Get finds the object by type, by
 * id or by the id inside a record, in a table that is built on first use from the families of
 * types. The virtual methods here do nothing or little by default, so a type overrides just those
 * that concern it. A type without a record class still gets an object, so callers of Get needn't
 * test for null.
 */
#include "syncer/core/types/type.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <array>
#include <typeinfo>

#include "syncer/core/base/id.h"
#include "syncer/core/checksum.h"
#include "syncer/core/types/known_type.h"

namespace syncer {
namespace {

using google::protobuf::FieldDescriptor;

// The numbers of the header's fields. Almost all records have them all.
enum HeaderField {
  kId = 1,
  kSequence = 2,
  kDeleted = 3,
  kDirty = 4,
  kPending = 5,
  kTempId = 100,
  kRootId = 102,
  kPartChecksum = 103,
  kModality = 104,
  kIsGuest = 105,
  kOverlaySequence = 115,
};

// The field, or null when the message has none of this number and kind.
const FieldDescriptor* FindField(const AnyRecord& record, HeaderField number,
                                 FieldDescriptor::CppType type,
                                 bool repeated = false) {
  const FieldDescriptor* field =
      record.GetDescriptor()->FindFieldByNumber(number);
  // The kind is tested along with the number because a record may use the same number for
  // something else, and a reflection getter that is called on a field of the wrong kind ends the
  // process.
  return field != nullptr && field->cpp_type() == type &&
                 field->is_repeated() == repeated
             ? field
             : nullptr;
}

// A record without the field gives the same answer as one that has it empty. The other getters do
// likewise with 0 and false.
std::string GetString(const AnyRecord& record, HeaderField number) {
  const auto* field =
      FindField(record, number, FieldDescriptor::CPPTYPE_STRING);
  return field ? record.GetReflection()->GetString(record, field) : "";
}

int64_t GetInt64(const AnyRecord& record, HeaderField number) {
  const auto* field = FindField(record, number, FieldDescriptor::CPPTYPE_INT64);
  return field ? record.GetReflection()->GetInt64(record, field) : 0;
}

uint64_t GetUInt64(const AnyRecord& record, HeaderField number) {
  const auto* field =
      FindField(record, number, FieldDescriptor::CPPTYPE_UINT64);
  return field ? record.GetReflection()->GetUInt64(record, field) : 0;
}

bool GetBool(const AnyRecord& record, HeaderField number) {
  const auto* field = FindField(record, number, FieldDescriptor::CPPTYPE_BOOL);
  return field && record.GetReflection()->GetBool(record, field);
}

// These header fields are repeated numbers, not flags. This tells only whether there are any, not
// which.
bool HasElements(const AnyRecord& record, HeaderField number) {
  const auto* field = FindField(record, number, FieldDescriptor::CPPTYPE_INT32,
                                /*repeated=*/true);
  return field && record.GetReflection()->FieldSize(record, field) > 0;
}

// A record without the field is left unchanged and nothing is reported.
void SetUInt64(AnyRecord* record, HeaderField number, uint64_t value) {
  const auto* field =
      FindField(*record, number, FieldDescriptor::CPPTYPE_UINT64);
  if (field) record->GetReflection()->SetUInt64(record, field, value);
}

// A type without a record class.
class UnknownType : public Type {
 public:
  explicit UnknownType(proto::id::Type type) : type_(type) {}

  proto::id::Type type() const override { return type_; }

 private:
  const proto::id::Type type_;
};

// By number. The last one stands for all numbers that the ids don't know.
using TypeTable = std::array<const Type*, ID::UNKNOWN_TYPE_ + 1>;

TypeTable MakeTypes() {
  // The table starts with nulls, which is how the second loop finds the types that no family has
  // claimed.
  TypeTable table = {};
  for (const types::Types& family :
       {types::ThreadTypes(), types::DocumentTypes(), types::FolderTypes(),
        types::UserTypes(), types::TeamTypes(), types::ElementTypes()}) {
    // The type's own number decides its place, so the order within a family doesn't matter. Two
    // types with the same number would leave only the later one in the table.
    for (const Type* type : family) table[type->type()] = type;
  }
  // The loop includes the last place, so the fallback that Get returns is there too. Each gap gets
  // an object of its own that reports the right number.
  for (size_t i = 0; i < table.size(); ++i) {
    if (table[i] == nullptr) {
      table[i] = new UnknownType(static_cast<proto::id::Type>(i));
    }
  }
  return table;
}

}  // namespace

const Type& Type::Get(proto::id::Type type) {
  // The table is built at the first call, once even if several threads make that call together,
  // and is only read from then on.
  static const TypeTable types = MakeTypes();
  // Negative numbers and those past the end get the last object, so the array is never read out of
  // range.
  return type >= 0 && type < ID::UNKNOWN_TYPE_ ? *types[type] : *types.back();
}

const Type& Type::Get(const leveldb::Slice& id) { return Get(ID::Type(id)); }

const Type& Type::Get(const AnyRecord& record) {
  const std::string id = GetString(record, kId);
  // An id of five characters or fewer, a missing one included, counts as unknown and isn't passed
  // to ID::Type. The overload that takes an id has no such test.
  return Get(id.size() < 6 ? ID::UNKNOWN_TYPE_ : ID::Type(id));
}

void Type::ForEachType(const std::function<void(const Type&)>& callback) {
  for (int i = 0; i < ID::UNKNOWN_TYPE_; ++i) {
    // The numbers of the enum can have gaps. Their places in the table are filled, but the
    // callback doesn't see them.
    if (proto::id::Type_IsValid(i)) {
      callback(Get(static_cast<proto::id::Type>(i)));
    }
  }
}

std::string Type::id(const AnyRecord& record) const {
  return GetString(record, kId);
}

int64_t Type::sequence(const AnyRecord& record) const {
  return GetInt64(record, kSequence);
}

int64_t Type::overlay_sequence(const AnyRecord& record) const {
  return GetInt64(record, kOverlaySequence);
}

bool Type::deleted(const AnyRecord& record) const {
  return GetBool(record, kDeleted);
}

std::string Type::temp_id(const AnyRecord& record) const {
  return GetString(record, kTempId);
}

std::string Type::root_id(const AnyRecord& record) const {
  const std::string root_id = GetString(record, kRootId);
  // A record without a root is its own root, so callers can group records by this value without a
  // special case.
  return root_id.empty() ? id(record) : root_id;
}

uint64_t Type::part_checksum(const AnyRecord& record) const {
  return GetUInt64(record, kPartChecksum);
}

uint64_t Type::modality(const AnyRecord& record) const {
  return GetUInt64(record, kModality);
}

bool Type::is_guest(const AnyRecord& record) const {
  return GetBool(record, kIsGuest);
}

bool Type::dirty(const AnyRecord& record) const {
  return HasElements(record, kDirty);
}

bool Type::pending(const AnyRecord& record) const {
  return HasElements(record, kPending);
}

// The caller owns the new, empty record. A type without a prototype gives null.
std::unique_ptr<AnyRecord> Type::New() const {
  return std::unique_ptr<AnyRecord>(prototype() ? prototype()->New() : nullptr);
}

bool Type::IsRecord(const AnyRecord& record) const {
  // The exact class is compared, not just the message type. Without a prototype there is nothing
  // to compare with, and any record is accepted.
  return !prototype() || typeid(record) == typeid(*prototype());
}

void Type::UpdateIndexes(leveldb::WriteBatch*, Storage*, const std::string&,
                         const AnyRecord&, bool, Changes*) const {}

void Type::DereferenceParcels(Storage*, const AnyRecord&, bool) const {}

void Type::ReplaceId(leveldb::WriteBatch*, Storage*, const std::string&,
                     const std::string&, Changes*) const {}

void Type::AddToLocalIndexes(const AnyRecord&, Storage*, LocalIndexes*,
                             Changes*) const {}

void Type::UpdateLocalIndexes(Storage*, LocalIndexes*, Changes*) const {}

void Type::InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                                  const Payload&) const {
  // At start-up there is no one to report to, so an override of UpdateLocalIndexes must be able to
  // take null for the changes. A type that overrides this method has to make the call itself if it
  // needs it.
  UpdateLocalIndexes(storage, local_indexes, nullptr);
}

void Type::AddIndexChanges(const AnyRecord&, Changes*) const {}

void Type::UpdateChecksum(leveldb::WriteBatch* batch, const AnyRecord& record,
                          Checksum* checksum, Source_Type source) const {
  if (keeps_checksums()) checksum->Update(batch, *this, record, source);
}

// Both fields get the same marker. A record that lacks one of them still gets the other.
void Type::SetChecksumMarker(AnyRecord* record) const {
  SetUInt64(record, kPartChecksum, CHECKSUM_MARKER_);
  SetUInt64(record, kModality, CHECKSUM_MARKER_);
}

// Memberships of threads and workgroups are not in this set, which is why those two kinds are read
// from the storage when the local indexes are set up.
const std::set<proto::id::Type> PRIMED_TYPES_ = {
    proto::id::THREAD,
    proto::id::DOCUMENT,
    proto::id::USER,
    proto::id::CONTACT,
    proto::id::FOLDER,
    proto::id::FOLDER_MEMBER,
    proto::id::FOLDER_OBJECT,
    proto::id::WORKGROUP,
    proto::id::USER_REQUEST,
    proto::id::COMPANY,
    proto::id::COMPANY_MEMBER,
    proto::id::SIGNAL,
    proto::id::INVITED_COMPANY_MEMBER,
    proto::id::ELEMENT_CONFIG};

bool ParcelType::IsKnown(int type) { return Parcel_Type_IsValid(type); }

bool ParcelType::KeyLess(const std::string& version, const std::string& other) {
  // The shorter version is the lesser, and only equal lengths are compared as text. For numbers
  // without leading zeros this is their numeric order: 9 comes before 10, where plain text would
  // put 10 first.
  return version.size() != other.size() ? version.size() < other.size()
                                        : version < other;
}

}  // namespace syncer
