// The binary forms that the server, the editor and stored databases rely on.

#include <gtest/gtest.h>

#include "api.pb.h"
#include "bridge.pb.h"
#include "handlers.pb.h"
#include "id.pb.h"
#include "js_gen.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"

namespace syncer {
namespace {

// Writes each byte as two capital digits and a space, for example "t" as "74 ". The loop variable
// is unsigned because a signed char above 7F would be widened to a negative int and print as eight
// digits, of which the buffer keeps three.
std::string Hex(const std::string& bytes) {
  std::string hex;
  for (unsigned char byte : bytes) {
    char digits[4];
    std::snprintf(digits, sizeof(digits), "%02X ", byte);
    hex += digits;
  }
  return hex;
}

// Parses without asking for required fields, so short samples will do. Malformed bytes fail the
// test but don't end it: the caller still gets the record with whatever was read.
template <typename Record>
Record Parse(const std::string& bytes) {
  Record record;
  EXPECT_TRUE(record.ParsePartialFromString(bytes));
  return record;
}

// Both records have the two header fields, but under swapped numbers: the overlay keeps `deleted`
// in field 2 and `sequence` in field 3, the thread the other way round. The bytes follow the field
// numbers, not the order of the setters.
TEST(Schema, RecordHeaderOnTheWire) {
  UserDocumentOverlay overlay;
  overlay.set_deleted(true);
  overlay.set_sequence(5);
  EXPECT_EQ(Hex(ToBytes(overlay)), "10 01 18 05 ");

  Thread thread;
  thread.set_deleted(true);
  thread.set_sequence(5);
  EXPECT_EQ(Hex(ToBytes(thread)), "10 05 18 01 ");

  // Tags from field 16 on take two bytes, seven bits each, the low ones first. A2 06 is 0x22 + 6 *
  // 128 = 802 = 100 * 8 + 2, so field 100 with a length; 8A 01 is 10 + 128 = 138 = 17 * 8 + 2, so
  // field 17.
  Thread temp_thread;
  temp_thread.set_temp_id("t");
  EXPECT_EQ(Hex(ToBytes(temp_thread)), "A2 06 01 74 ");
  Section temp_section;
  temp_section.set_temp_id("t");
  EXPECT_EQ(Hex(ToBytes(temp_section)), "8A 01 01 74 ");
}

// Below, a line of bytes is a field: its number times 8 plus its wire type,
// then its value, or its length and content. Nested fields are indented.

TEST(Schema, SaveRequestOnTheWire) {
  proto::api::SavePayloadsRequest request;
  request.mutable_device_version()->set_version("v");
  Payload* payload = request.mutable_payloads();
  payload->add_threads()->set_id("t");
  payload->add_sections()->set_id("s");
  auto* cells = payload->add_document_cell_sections();
  cells->set_document_id("d");
  cells->set_thread_id("t");
  cells->add_cell_sections()->set_id("c");
  auto* secret_path = request.add_secret_paths();
  secret_path->set_thread_id("t");
  secret_path->set_secret_path("p");
  request.set_client_sequence_id("i");
  // Above 127, so that the value needs a second byte: AC 02 is 0x2C + 2 * 128 = 300.
  request.set_client_sequence(300);
  request.set_compress_request(true);

  // A length counts everything nested below it. The payloads have 0x18 = 24 bytes: 5 for the
  // thread, 5 for the section, and 3 + 11 for the cell sections with their tag and length.
  EXPECT_EQ(Hex(ToBytes(request)),
            "0A 03 "           // 1 device_version
            "12 01 76 "        //   2 version
            "12 18 "           // 2 payloads
            "1A 03 0A 01 74 "  //   3 threads, with its id
            "3A 03 0A 01 73 "  //   7 sections, with its id
            "F2 02 0B "        //   46 document_cell_sections
            "0A 01 64 "        //     1 document_id
            "12 01 74 "        //     2 thread_id
            "22 03 0A 01 63 "  //     4 cell_sections, with its id
            "1A 06 "           // 3 secret_paths
            "0A 01 74 "        //   1 thread_id
            "12 01 70 "        //   2 secret_path
            "22 01 69 "        // 4 client_sequence_id
            "28 AC 02 "        // 5 client_sequence
            "30 01 ");         // 6 compress_request
}

TEST(Schema, CallOfTheEditorOnTheWire) {
  proto::handlers::SendMessage::Request send;
  send.mutable_message()->set_thread_id("t");
  send.mutable_message()->set_text("x");
  proto::bridge::FromJs call;
  call.set_op(proto::bridge::FromJs::CALL_HANDLER);
  call.set_request_id(7);
  call.mutable_call_handler()->set_handler(proto::handlers::SEND_MESSAGE);
  // The inner request travels as finished bytes, so the outer message parses without knowing its
  // type; the handler number beside it tells which request it is.
  call.mutable_call_handler()->set_request_binary(ToBytes(send));

  EXPECT_EQ(Hex(ToBytes(call)),
            "08 56 "       // 1 op, 86
            "10 07 "       // 2 request_id
            "B2 05 0C "    // 86 call_handler
            "08 0B "       //   1 handler, 11
            "2A 08 "       //   5 request_binary
            "0A 06 "       //     1 message
            "42 01 74 "    //       8 thread_id
            "6A 01 78 ");  //       13 text
}

TEST(Schema, AnswerToTheEditorOnTheWire) {
  proto::handlers::SendMessage::Response sent;
  sent.set_message_id("m");
  proto::bridge::FromJsResponse answer;
  CallHandler::Response* result = answer.mutable_call_handler();
  result->set_success(true);
  result->set_response_binary(ToBytes(sent));
  ChangesData* changes = result->mutable_changes();
  changes->add_ids("m");
  ChangesData::Index* index = changes->add_indexes();
  index->set_index_id("i");
  index->set_in_place(true);
  ChangesData::TempId* temp_id = changes->add_temp_ids();
  temp_id->set_temp_id("a");
  temp_id->set_real_id("b");
  // Set last but written before `response_binary`, since `changes` has the lower number. Its 0x19
  // = 25 bytes are 3 for the id, 7 for the index, 8 for the temp id and 7 for the data.
  changes->mutable_data()->add_messages()->set_id("m");

  EXPECT_EQ(Hex(ToBytes(answer)),
            "B2 05 22 "        // 86 call_handler
            "08 01 "           //   1 success
            "1A 19 "           //   3 changes
            "0A 01 6D "        //     1 ids
            "12 05 "           //     2 indexes
            "0A 01 69 "        //       1 index_id
            "10 01 "           //       2 in_place
            "1A 06 "           //     3 temp_ids
            "0A 01 61 "        //       1 temp_id
            "12 01 62 "        //       2 real_id
            "3A 05 "           //     7 data
            "2A 03 0A 01 6D "  //       5 messages, with its id
            "22 03 "           //   4 response_binary
            "12 01 6D ");      //     2 message_id
}

TEST(Schema, UnknownValuesSurvive) {
  // The source 15 is no value of the enum.
  const std::string bytes = "\xE0\x12\x0F";
  // The bytes are field 300 (0x60 + 18 * 128 = 2400 = 300 * 8) with the value 15. The parser puts
  // it among the unknown fields: the field counts as unset and reads as its default, yet
  // serialising gives the value back.
  const Signal signal = Parse<Signal>(bytes);
  EXPECT_FALSE(signal.has_source());
  EXPECT_EQ(signal.source(), Source::CHECKSUM);
  EXPECT_EQ(ToBytes(signal), bytes);
  EXPECT_FALSE(proto::id::Type_IsValid(97));
}

TEST(Schema, DirtyReadsPackedAndUnpacked) {
  // Field 4 with 16 and 13: once as a single run of two bytes (tag 22), once with a tag 20 before
  // each value. Either form must parse, and the packed one is written.
  const std::string packed = "\x22\x02\x10\x0D", unpacked = "\x20\x10\x20\x0D";
  for (const std::string& bytes : {packed, unpacked}) {
    const Thread thread = Parse<Thread>(bytes);
    ASSERT_EQ(thread.dirty_size(), 2);
    EXPECT_EQ(thread.dirty(1), 13);
    EXPECT_EQ(ToBytes(thread), packed);
  }
}

TEST(Schema, Defaults) {
  EXPECT_EQ(Document().country_code(), "us");
  EXPECT_FALSE(Document().has_country_code());
  // An enum without a declared default reads its first value, not its zero.
  EXPECT_EQ(Workgroup().member_level(),
            proto::teams::WorkgroupMemberEnum::REMOVED);
}

TEST(Schema, OptionsStandInTheDescriptors) {
  const auto* thread = Thread::descriptor();
  EXPECT_EQ(thread->options().GetExtension(js_gen::super_class), "ModelObject");
  // FindFieldByName gives null for a name that the message lacks, so the names passed here must be
  // fields of Thread.
  const auto omitted = [thread](const char* name) {
    return thread->FindFieldByName(name)->options().GetExtension(
        js_gen::omit_field);
  };
  EXPECT_TRUE(omitted("temp_id"));
  EXPECT_FALSE(omitted("is_guest"));
}

TEST(Bytes, MissingRequiredFieldIsNoEndOfTheProcess) {
  proto::section::Section_ContentLayoutGrid_Layer_LayerSection incomplete;
  // Makes sure that the sample still lacks a required field; otherwise the next line would prove
  // nothing.
  ASSERT_FALSE(incomplete.IsInitialized());
  EXPECT_EQ(ToBytes(incomplete), "");
}

}  // namespace
}  // namespace syncer
