/*
 * Serializes a message without checking that its required fields are set.
 */
#include "syncer/core/bytes.h"

#include <google/protobuf/message_lite.h>

namespace syncer {

std::string ToBytes(const google::protobuf::MessageLite& message) {
  return message.SerializePartialAsString();
}

}  // namespace syncer
