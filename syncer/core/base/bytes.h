#ifndef SYNCER_CORE_BASE_BYTES_H_
#define SYNCER_CORE_BASE_BYTES_H_

#include <string>

namespace google::protobuf {
class MessageLite;
}

namespace syncer {

// The binary form of a message. All of the engine serializes through this: the
// library's own SerializeToString ends the process when a required field is
// missing, and what a server, an editor or a disk sent may lack one.
std::string ToBytes(const google::protobuf::MessageLite& message);

// The standard Base64 text of bytes.
std::string ToBase64(const std::string& bytes);

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_BYTES_H_
