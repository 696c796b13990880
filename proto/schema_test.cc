// The binary forms that the server and stored databases rely on.

#include <gtest/gtest.h>

#include "id.pb.h"
#include "js_gen.pb.h"
#include "syncer.pb.h"
#include "syncer/core/bytes.h"

namespace syncer {
namespace {

std::string Hex(const std::string& bytes) {
  std::string hex;
  for (unsigned char byte : bytes) {
    char digits[4];
    std::snprintf(digits, sizeof(digits), "%02X ", byte);
    hex += digits;
  }
  return hex;
}

template <typename Record>
Record Parse(const std::string& bytes) {
  Record record;
  EXPECT_TRUE(record.ParsePartialFromString(bytes));
  return record;
}

TEST(Schema, RecordHeaderOnTheWire) {
  UserDocumentOverlay overlay;
  overlay.set_deleted(true);
  overlay.set_sequence(5);
  EXPECT_EQ(Hex(ToBytes(overlay)), "10 01 18 05 ");

  Thread thread;
  thread.set_deleted(true);
  thread.set_sequence(5);
  EXPECT_EQ(Hex(ToBytes(thread)), "10 05 18 01 ");

  Thread temp_thread;
  temp_thread.set_temp_id("t");
  EXPECT_EQ(Hex(ToBytes(temp_thread)), "A2 06 01 74 ");
  Section temp_section;
  temp_section.set_temp_id("t");
  EXPECT_EQ(Hex(ToBytes(temp_section)), "8A 01 01 74 ");
}

TEST(Schema, UnknownValuesSurvive) {
  // The source 15 is no value of the enum.
  const std::string bytes = "\xE0\x12\x0F";
  const Signal signal = Parse<Signal>(bytes);
  EXPECT_FALSE(signal.has_source());
  EXPECT_EQ(signal.source(), Source::CHECKSUM);
  EXPECT_EQ(ToBytes(signal), bytes);
  EXPECT_FALSE(proto::id::Type_IsValid(97));
}

TEST(Schema, DirtyReadsPackedAndUnpacked) {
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
  const auto omitted = [thread](const char* name) {
    return thread->FindFieldByName(name)->options().GetExtension(
        js_gen::omit_field);
  };
  EXPECT_TRUE(omitted("temp_id"));
  EXPECT_FALSE(omitted("is_guest"));
}

TEST(Bytes, MissingRequiredFieldIsNoEndOfTheProcess) {
  proto::section::Section_ContentLayoutGrid_Layer_LayerSection incomplete;
  ASSERT_FALSE(incomplete.IsInitialized());
  EXPECT_EQ(ToBytes(incomplete), "");
}

}  // namespace
}  // namespace syncer
