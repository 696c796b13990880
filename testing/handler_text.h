// Requests and responses of the editor's calls as text. Their classes are lite
// ones, which can't do that by themselves.

#ifndef TESTING_HANDLER_TEXT_H_
#define TESTING_HANDLER_TEXT_H_

#include <google/protobuf/message_lite.h>

#include <string>

#include "syncer/core/base/log.h"

namespace syncer {

// Ends the process when the text is no such message.
std::string HandlerBytes(const std::string& type_name, const std::string& text);

// On one line.
std::string HandlerText(const google::protobuf::MessageLite& message);

// HandlerMessage<Star_Request>("object_id: 'tttAA000001'")
template <typename T>
T HandlerMessage(const std::string& text) {
  T message;
  CHECK(message.ParsePartialFromString(
      HandlerBytes(message.GetTypeName(), text)));
  return message;
}

}  // namespace syncer

#endif  // TESTING_HANDLER_TEXT_H_
