#ifndef SYNCER_CORE_BASE_BYTES_H_
#define SYNCER_CORE_BASE_BYTES_H_

#include <leveldb/slice.h>

#include <string>

namespace google::protobuf {
class MessageLite;
class UnknownFieldSet;
}  // namespace google::protobuf

namespace syncer {

// The binary form of a message. All of the engine serializes through this: the
// library's own SerializeToString ends the process when a required field is
// missing, and what a server, an editor or a disk sent may lack one.
std::string ToBytes(const google::protobuf::MessageLite& message);

// Whether a stored value could be read. If not, the message has what was read
// of it.
bool ParseValue(const leveldb::Slice& value,
                google::protobuf::MessageLite* message);

// Whether the `unknown_fields()` of a message hold this one. Lite classes keep
// them as bytes.
bool HasField(const google::protobuf::UnknownFieldSet& fields, int number);
bool HasField(const std::string& fields, int number);

// Whether the message has this field with a value that this engine does not
// know, as a newer server or editor may send it: such a field reads as if it
// were not set.
template <typename T>
bool HasUnknownValue(const T& message, int field_number) {
  return HasField(message.unknown_fields(), field_number);
}

// The standard Base64 text of bytes.
std::string ToBase64(const std::string& bytes);

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_BYTES_H_
