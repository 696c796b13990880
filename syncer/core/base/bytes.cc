#include "syncer/core/base/bytes.h"

#include <google/protobuf/message_lite.h>
#include <modp_b64.h>

namespace syncer {

std::string ToBytes(const google::protobuf::MessageLite& message) {
  return message.SerializePartialAsString();
}

std::string ToBase64(const std::string& bytes) {
  return modp::b64_encode(bytes.data(), bytes.size());
}

}  // namespace syncer
