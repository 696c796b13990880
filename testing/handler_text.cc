/*
 * Converts handler messages between text and wire bytes through dynamic messages built at run
 * time. Lite and dynamic classes meet only in the wire format, so both directions pass through it.
 * Types come from a descriptor set read on first use and are found by full name.
 */
#include "testing/handler_text.h"

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <google/protobuf/text_format.h>

#include <fstream>
#include <memory>

namespace syncer {
namespace {

using AnyMessage = google::protobuf::Message;

// The messages of handlers.proto, known from what protoc wrote about them.
class Messages {
 public:
  Messages() {
    std::ifstream file(HANDLERS_DESCRIPTORS, std::ios::binary);
    google::protobuf::FileDescriptorSet files;
    CHECK(files.ParseFromIstream(&file));
    // BuildFile fails when an import is not in the pool yet, so the set must list dependencies
    // first.
    for (const auto& proto : files.file()) CHECK(pool_.BuildFile(proto));
  }

  std::unique_ptr<AnyMessage> New(const std::string& type_name) {
    const auto* type = pool_.FindMessageTypeByName(type_name);
    CHECK(type != nullptr);
    return std::unique_ptr<AnyMessage>(factory_.GetPrototype(type)->New());
  }

 private:
  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_;
};

std::unique_ptr<AnyMessage> New(const std::string& type_name) {
  // Never deleted, since messages must not outlive the factory that made them.
  static Messages* const messages = new Messages;
  return messages->New(type_name);
}

}  // namespace

std::string HandlerBytes(const std::string& type_name,
                         const std::string& text) {
  const std::unique_ptr<AnyMessage> message = New(type_name);
  CHECK(google::protobuf::TextFormat::ParseFromString(text, message.get()));
  return message->SerializePartialAsString();
}

std::string HandlerText(const google::protobuf::MessageLite& message) {
  const std::unique_ptr<AnyMessage> readable = New(message.GetTypeName());
  // Partial, so that a message without its required fields can still be printed.
  CHECK(readable->ParsePartialFromString(message.SerializePartialAsString()));
  return readable->ShortDebugString();
}

}  // namespace syncer
