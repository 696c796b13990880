/*
 * Turns a save request into its answer by copying the payloads and rewriting the copy in place.
 * Take walks the message tree through protobuf reflection, so it needs no code for single record
 * types, and ServerId maps the temporary ids found in text fields. The id table and the sequence
 * counter live on between answers, under the mutex that Answer holds for the whole walk.
 */
#include "testing/save_echo.h"

#include <google/protobuf/message.h>

#include <algorithm>

#include "api.pb.h"
#include "id.pb.h"
#include "syncer/core/base/id.h"

namespace syncer {

using google::protobuf::FieldDescriptor;
using google::protobuf::Reflection;

void SaveEcho::Answer(const proto::api::SavePayloadsRequest& request,
                      proto::api::SyncerResponse* response) {
  Lock lock(&mutex_);
  *response->mutable_payloads() = request.payloads();
  Take(response->mutable_payloads());
}

// Goes through a message and all that it holds.
void SaveEcho::Take(AnyRecord* message) {
  const Reflection* reflection = message->GetReflection();
  const auto find = [message](const char* name) {
    return message->GetDescriptor()->FindFieldByName(name);
  };
  const FieldDescriptor* temp_id = find("temp_id");
  if (temp_id != nullptr && find("dirty") != nullptr) {  // a record
    // Must come before the loop below, which replaces the id. That loop leaves temp_id out, so the
    // client's own id survives there.
    const std::string id = reflection->GetString(*message, find("id"));
    if (ID::IsTempId(id)) reflection->SetString(message, temp_id, id);
    const FieldDescriptor* sequence = find("sequence");
    // Goes above both the counter and the record's own number: with the counter at 3, a record
    // that brings 10 gets 11, and the counter moves there too.
    sequence_ = std::max(sequence_, reflection->GetInt64(*message, sequence));
    reflection->SetInt64(message, sequence, ++sequence_);
    if (const FieldDescriptor* checksum = find("part_checksum")) {
      reflection->SetUInt64(message, checksum, 1000 + sequence_);
    }
    for (const char* name : {"dirty", "pending", "merged_state"}) {
      const FieldDescriptor* mark = find(name);
      if (mark != nullptr) reflection->ClearField(message, mark);
    }
  }

  std::vector<const FieldDescriptor*> fields;
  reflection->ListFields(*message, &fields);
  for (const FieldDescriptor* field : fields) {
    const bool is_message =
        field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
    const bool is_text =
        field->type() == FieldDescriptor::TYPE_STRING && field != temp_id;
    if (!field->is_repeated()) {
      if (is_message) Take(reflection->MutableMessage(message, field));
      if (is_text) {
        reflection->SetString(message, field,
                              ServerId(reflection->GetString(*message, field)));
      }
      continue;
    }
    for (int i = 0; i < reflection->FieldSize(*message, field); ++i) {
      if (is_message) {
        Take(reflection->MutableRepeatedMessage(message, field, i));
      }
      if (is_text) {
        reflection->SetRepeatedString(
            message, field, i,
            ServerId(reflection->GetRepeatedString(*message, field, i)));
      }
    }
  }
}

// Other texts stay as they are.
std::string SaveEcho::ServerId(const std::string& id) {
  if (!ID::IsTempId(id)) return id;
  const proto::id::Type type = ID::Type(id);
  if (type == ID::UNKNOWN_TYPE_) return id;
  if (type == proto::id::CELL_SECTION) {
    // Of an id that names no column, GetColId answers all.
    if (id.find(';') == std::string::npos) return id;
    // "temp:s:temp:C01;colAC000001" becomes "s:srvAC000003;colAC000001" if the row's id is the
    // third one mapped; the column's id isn't temporary and stays.
    return "s:" + ServerId(ID::GetRowId(id)) + ";" + ServerId(ID::GetColId(id));
  }
  std::string& server_id = server_ids_[id];
  if (server_id.empty()) {
    // The lookup above has already added the entry, so the first id counts as 1: 1000001 without
    // its first digit gives "000001".
    const std::string number = std::to_string(1000000 + server_ids_.size());
    server_id = std::string("srvA") + ID::CharFromType(type) + number.substr(1);
  }
  return server_id;
}

}  // namespace syncer
