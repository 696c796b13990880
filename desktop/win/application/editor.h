#ifndef DESKTOP_WIN_APPLICATION_EDITOR_H_
#define DESKTOP_WIN_APPLICATION_EDITOR_H_

#include <string>

namespace google::protobuf {
class MessageLite;
}
namespace proto::bridge {
class FromJsResponse;
class ToJs;
}  // namespace proto::bridge

namespace syncer {

// Writes messages for the JavaScript editor. They reach it as calls that carry
// the binary message as Base64:
//
//   platform.native.bridge.handleToJsMessageBinary("CEg=")
//   platform.native.bridge.invokeResponseCallbackBinary(7,"+gUCCAA=")
//
// The host gets the text of such a call as Base64 once more.
//
// All answer false, and write nothing, when the message has 2 GB or more.
class Editor {
 public:
  // Appends the message alone, as a string literal.
  static bool OutputBinary(const google::protobuf::MessageLite& proto,
                           std::string* js);

  // The call for a message, and the one for the answer to a request.
  static bool GetJavaScriptBinary(const proto::bridge::ToJs& message,
                                  std::string* js);
  static bool GetJavaScriptBinary(int request_id,
                                  const proto::bridge::FromJsResponse& response,
                                  std::string* js);
};

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_EDITOR_H_
