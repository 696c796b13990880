#include "syncer/app/server_message.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/message.h>

#include <climits>
#include <cstdint>
#include <memory>
#include <vector>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using AnyMessage = google::protobuf::Message;

// In levels below the message itself. Parsers take 100 by default, and the
// editor gets its records four levels down.
constexpr int kDeepestRecord = 90;
constexpr int kDeepestMessage = kDeepestRecord + 3;  // it shows what it is on
constexpr int kDeepestThread = kDeepestMessage + 2;  // it shows a message
// What is no deeper has no such record: a payload holds them one level down.
constexpr int kDeepestAnswer = kDeepestRecord + 1;
// More than any server can relay that parses what it is sent.
constexpr int kDeepestReadable = 200;

bool Parse(const std::string& bytes, int deepest, AnyMessage* message) {
  if (bytes.size() > INT_MAX) return false;
  google::protobuf::io::CodedInputStream input(
      reinterpret_cast<const uint8_t*>(bytes.data()),
      static_cast<int>(bytes.size()));
  input.SetRecursionLimit(deepest);
  return message->ParsePartialFromCodedStream(&input) &&
         input.ConsumedEntireMessage();
}

// Whether a message of the class is only the way to records. All others stay or
// go whole.
bool HoldsRecords(const Descriptor* type) {
  return type == proto::api::SyncerResponse::descriptor() ||
         type == proto::api::ImportAddressBookResponse::descriptor() ||
         type == Payload::descriptor() ||
         type == Payload::DocumentCellSections::descriptor() ||
         type == DocumentData::descriptor();
}

void LeaveOutTooDeep(AnyMessage* holder);

int DeepestOf(const Descriptor* type) {
  if (type == Message::descriptor()) return kDeepestMessage;
  if (type == Thread::descriptor()) return kDeepestThread;
  return kDeepestRecord;
}

// Whether `part` can stay, if need be without some of the records it holds.
bool CanStay(AnyMessage* part) {
  const Descriptor* type = part->GetDescriptor();
  if (HoldsRecords(type)) {
    LeaveOutTooDeep(part);
    return true;
  }
  const std::string bytes = ToBytes(*part);
  const std::unique_ptr<AnyMessage> copy(part->New());
  if (Parse(bytes, DeepestOf(type), copy.get())) return true;
  LOG(ERROR) << "Left out a " << type->full_name() << " of " << bytes.size()
             << " bytes: it is nested too deep";
  return false;
}

void LeaveOutTooDeep(AnyMessage* holder) {
  const auto* reflection = holder->GetReflection();
  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(*holder, &fields);
  for (const FieldDescriptor* field : fields) {
    if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
    if (!field->is_repeated()) {
      if (!CanStay(reflection->MutableMessage(holder, field))) {
        reflection->ClearField(holder, field);
      }
      continue;
    }
    const int size = reflection->FieldSize(*holder, field);
    int kept = 0;
    for (int i = 0; i < size; ++i) {
      if (CanStay(reflection->MutableRepeatedMessage(holder, field, i))) {
        reflection->SwapElements(holder, field, i, kept++);
      }
    }
    for (int i = kept; i < size; ++i) reflection->RemoveLast(holder, field);
  }
}

}  // namespace

bool ParseServerMessage(const std::string& bytes, AnyMessage* message) {
  if (Parse(bytes, kDeepestAnswer, message)) return true;
  if (!Parse(bytes, kDeepestReadable, message)) return false;
  LeaveOutTooDeep(message);
  return true;
}

}  // namespace syncer
