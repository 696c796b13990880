/*
 * Wraps the calls that turn protobuf messages into bytes and back, look for a field among the
 * unknown ones, and write bytes as Base64.
 */
#include "syncer/core/base/bytes.h"

#include <google/protobuf/message_lite.h>
#include <google/protobuf/unknown_field_set.h>
#include <modp_b64.h>

namespace syncer {

std::string ToBytes(const google::protobuf::MessageLite& message) {
  return message.SerializePartialAsString();
}

bool ParseValue(const leveldb::Slice& value,
                google::protobuf::MessageLite* message) {
  // Missing required fields do not make this fail, malformed bytes do.
  return message->ParsePartialFromArray(value.data(),
                                        static_cast<int>(value.size()));
}

// Looks only at the top level, not inside groups or nested messages.
bool HasField(const google::protobuf::UnknownFieldSet& fields, int number) {
  for (int i = 0; i < fields.field_count(); ++i) {
    if (fields.field(i).number() == number) return true;
  }
  return false;
}

bool HasField(const std::string& fields, int number) {
  google::protobuf::UnknownFieldSet parsed;
  parsed.ParseFromString(fields);
  return HasField(parsed, number);
}

std::string ToBase64(const std::string& bytes) {
  return modp::b64_encode(bytes.data(), bytes.size());
}

}  // namespace syncer
