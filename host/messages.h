#ifndef HOST_MESSAGES_H_
#define HOST_MESSAGES_H_

#include <google/protobuf/descriptor.h>
#include <google/protobuf/dynamic_message.h>

#include <memory>
#include <string>

namespace host {

using google::protobuf::Message;

// The engine's messages by their names, and as text. The classes of the
// editor's messages are lite ones, which can do neither; so these are made from
// the descriptor set that the build writes beside the program. Any thread may
// call.
class Messages {
 public:
  // False when the file holds no descriptor set.
  bool Load(const std::string& path);

  // By the full name, such as "syncer.Thread". Null when there is no such
  // message, or when the text or the bytes are none. `error` tells why.
  std::unique_ptr<Message> FromText(const std::string& name,
                                    const std::string& text,
                                    std::string* error);
  std::unique_ptr<Message> FromBytes(const std::string& name,
                                     const std::string& bytes);

 private:
  std::unique_ptr<Message> New(const std::string& name);

  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_;
};

// The payload of operation N is field N of its envelope. Null when it has none.
const Message* GetPayload(const Message& envelope, int operation);

// On one line.
std::string ToText(const Message& message);

// The records in a message by their titles, and the temporary ids that were
// replaced; all of it where there is neither:
//
//   threads "Trip to Rome", sections "Monday" "Tuesday", 2 thread_members
std::string Summarize(const Message& message);

}  // namespace host

#endif  // HOST_MESSAGES_H_
