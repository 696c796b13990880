/*
 * Builds protobuf messages at run time from a descriptor set and renders them as text. Load must
 * succeed first, as names are looked up in the pool it fills. FromText and FromBytes both create
 * an empty message through New and parse into it. The summary walks a message by reflection, so it
 * knows records by the shape of their types and not by their classes.
 */
#include "host/messages.h"

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/io/tokenizer.h>
#include <google/protobuf/text_format.h>

#include <fstream>
#include <set>
#include <utility>
#include <vector>

namespace host {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Reflection;
using google::protobuf::TextFormat;

// Keeps the first error only. The string must be empty at the start, or its old content stays.
class FirstError : public google::protobuf::io::ErrorCollector {
 public:
  explicit FirstError(std::string* text) : text_(text) {}

  void AddError(int, int, const std::string& message) override {
    if (text_->empty()) *text_ = message;
  }

 private:
  std::string* const text_;
};

// The messages in a field, be it repeated or not.
std::vector<const Message*> GetMessages(const Message& message,
                                        const FieldDescriptor* field) {
  // The pointers belong to `message` and hold only as long as it lives unchanged.
  const Reflection* reflection = message.GetReflection();
  if (!field->is_repeated()) return {&reflection->GetMessage(message, field)};
  std::vector<const Message*> messages;
  for (int i = 0; i < reflection->FieldSize(message, field); ++i) {
    messages.push_back(&reflection->GetRepeatedMessage(message, field, i));
  }
  return messages;
}

std::vector<const FieldDescriptor*> GetFields(const Message& message) {
  std::vector<const FieldDescriptor*> fields;
  // Lists only fields that are set, in the order of their numbers.
  message.GetReflection()->ListFields(message, &fields);
  return fields;
}

std::string GetString(const Message& message, const char* name) {
  const FieldDescriptor* field = message.GetDescriptor()->FindFieldByName(name);
  // Reflection aborts the program when a field is read as the wrong type, so anything but a single
  // string counts as having no title or id.
  if (field == nullptr || field->is_repeated() ||
      field->cpp_type() != FieldDescriptor::CPPTYPE_STRING) {
    return "";
  }
  return message.GetReflection()->GetString(message, field);
}

// What people know a record by: its own title, else one further in.
std::string GetTitle(const Message& record) {
  // The order is the precedence: a record with both "title" and "text" goes by its title.
  for (const char* name : {"title", "effective_title", "name", "text"}) {
    const std::string title = GetString(record, name);
    if (!title.empty()) return title;
  }
  // Depth first: a record without a title, whose first part holds the text "Hello", is called
  // "Hello".
  for (const FieldDescriptor* field : GetFields(record)) {
    if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
    for (const Message* part : GetMessages(record, field)) {
      const std::string title = GetTitle(*part);
      if (!title.empty()) return title;
    }
  }
  return "";
}

// Adds what the message holds to `parts`, and the ids of its records to `ids`.
void Summarize(const Message& message, std::vector<std::string>* parts,
               std::set<std::string>* ids) {
  // Sets apart three kinds of message fields: replaced ids, records, which are types with both
  // "sequence" and "id", and wrappers, which are searched further in. Plain values are skipped.
  for (const FieldDescriptor* field : GetFields(message)) {
    if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
    const std::vector<const Message*> messages = GetMessages(message, field);
    const auto* type = field->message_type();
    if (field->name() == "temp_ids") {
      for (const Message* replaced : messages) {
        parts->push_back(GetString(*replaced, "temp_id") + " is now " +
                         GetString(*replaced, "real_id"));
      }
    } else if (type->FindFieldByName("sequence") != nullptr &&
               type->FindFieldByName("id") != nullptr) {  // records
      std::string titles;
      for (const Message* record : messages) {
        // Noted even for a record without a title, so that it is not listed again as changed.
        ids->insert(GetString(*record, "id"));
        const std::string title = GetTitle(*record);
        if (!title.empty()) titles += " \"" + title + "\"";
      }
      // The count appears only if no record has a title. Of three records with two titles, just
      // the two titles are shown.
      parts->push_back(titles.empty() ? std::to_string(messages.size()) + " " +
                                            field->name()
                                      : field->name() + titles);
    } else {
      for (const Message* part : messages) Summarize(*part, parts, ids);
    }
  }
  // Must come after the loop, which has by then collected the ids of the records sent in full.
  // With ids "a" and "b" and a record "a", this adds "changed b".
  if (message.GetDescriptor()->full_name() != "syncer.ChangesData") return;
  // What the editor is only told to load again.
  const FieldDescriptor* changed =
      message.GetDescriptor()->FindFieldByName("ids");
  const Reflection* reflection = message.GetReflection();
  std::string others;
  for (int i = 0; i < reflection->FieldSize(message, changed); ++i) {
    const std::string id = reflection->GetRepeatedString(message, changed, i);
    if (!ids->contains(id)) others += " " + id;
  }
  if (!others.empty()) parts->push_back("changed" + others);
}

}  // namespace

bool Messages::Load(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  google::protobuf::FileDescriptorSet files;
  if (!file || !files.ParseFromIstream(&file)) return false;
  for (const auto& proto : files.file()) {
    // Fails when an import is not in the pool yet, so the set must list each file after those it
    // imports.
    if (pool_.BuildFile(proto) == nullptr) return false;
  }
  // An empty file parses as a set without files, hence the count.
  return files.file_size() > 0;
}

std::unique_ptr<Message> Messages::New(const std::string& name) {
  const auto* type = pool_.FindMessageTypeByName(name);
  if (type == nullptr) return nullptr;
  // The message uses types held by pool_ and factory_, so it must be destroyed before this object.
  return std::unique_ptr<Message>(factory_.GetPrototype(type)->New());
}

std::unique_ptr<Message> Messages::FromText(const std::string& name,
                                            const std::string& text,
                                            std::string* error) {
  std::unique_ptr<Message> message = New(name);
  if (!message) {
    *error = "There is no " + name;
    return nullptr;
  }
  FirstError first_error(error);
  TextFormat::Parser parser;
  parser.RecordErrorsTo(&first_error);
  // Lets required fields be missing, so an incomplete message can be written too.
  parser.AllowPartialMessage(true);
  return parser.ParseFromString(text, message.get()) ? std::move(message)
                                                     : nullptr;
}

std::unique_ptr<Message> Messages::FromBytes(const std::string& name,
                                             const std::string& bytes) {
  std::unique_ptr<Message> message = New(name);
  return message && message->ParsePartialFromString(bytes) ? std::move(message)
                                                           : nullptr;
}

const Message* GetPayload(const Message& envelope, int operation) {
  const FieldDescriptor* field =
      envelope.GetDescriptor()->FindFieldByNumber(operation);
  const Reflection* reflection = envelope.GetReflection();
  // An unset field must be ruled out first: GetMessage would give a default instance for it, not
  // null. The result points into the envelope.
  return field != nullptr && reflection->HasField(envelope, field)
             ? &reflection->GetMessage(envelope, field)
             : nullptr;
}

std::string ToText(const Message& message) {
  TextFormat::Printer printer;
  printer.SetSingleLineMode(true);
  // Keeps letters such as "é" readable instead of printing them as octal escapes.
  printer.SetUseUtf8StringEscaping(true);
  std::string text;
  printer.PrintToString(message, &text);
  // A message with no fields set prints nothing, and pop_back on an empty string is undefined.
  if (!text.empty()) text.pop_back();  // a blank
  return text;
}

std::string Summarize(const Message& message) {
  std::vector<std::string> parts;
  std::set<std::string> ids;
  Summarize(message, &parts, &ids);
  // Happens when there are only plain values, for example.
  if (parts.empty()) return ToText(message);
  std::string text;
  for (const std::string& part : parts) {
    text += (text.empty() ? "" : ", ") + part;
  }
  return text;
}

}  // namespace host
