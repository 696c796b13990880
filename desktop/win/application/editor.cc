/*
 * Turns protobuf messages into the text of JavaScript calls. Both kinds of call go through
 * WriteCall, which builds the text apart, has OutputBinary append the message as a literal, and
 * touches the caller's string only once that has succeeded.
 */
#include "desktop/win/application/editor.h"

#include <modp_b64.h>

#include "bridge.pb.h"
#include "syncer/core/base/bytes.h"

namespace syncer {
namespace {

bool WriteCall(const std::string& beginning,
               const google::protobuf::MessageLite& argument, std::string* js) {
  std::string call = beginning;
  if (!Editor::OutputBinary(argument, &call)) return false;
  call += ')';
  *js = std::move(call);
  return true;
}

}  // namespace

bool Editor::OutputBinary(const google::protobuf::MessageLite& proto,
                          std::string* js) {
  const std::string bytes = ToBytes(proto);
  // No bytes despite a size means that serializing failed. A message without content has size 0
  // and gives an empty literal.
  if (bytes.empty() && proto.ByteSizeLong() > 0) return false;
  const size_t begin = js->size() + 1;
  // Large messages are common: they are written where they belong, with room
  // for the rest of the call.
  js->reserve(begin + modp_b64_encode_len(bytes.size()) + 2);
  *js += '"';
  // The encoder writes straight into the string and adds a terminator, so it first gets the upper
  // bound. The second resize cuts to what was written: 2 bytes give 4 characters, without the
  // terminator.
  js->resize(begin + modp_b64_encode_len(bytes.size()));
  js->resize(begin +
             modp_b64_encode(js->data() + begin, bytes.data(), bytes.size()));
  *js += '"';
  return true;
}

bool Editor::GetJavaScriptBinary(const proto::bridge::ToJs& message,
                                 std::string* js) {
  return WriteCall("platform.native.bridge.handleToJsMessageBinary(", message,
                   js);
}

bool Editor::GetJavaScriptBinary(int request_id,
                                 const proto::bridge::FromJsResponse& response,
                                 std::string* js) {
  return WriteCall("platform.native.bridge.invokeResponseCallbackBinary(" +
                       std::to_string(request_id) + ",",
                   response, js);
}

}  // namespace syncer
