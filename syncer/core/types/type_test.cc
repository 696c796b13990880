/*
 * Checks how a Type is found from an id, a number or a record, and what it then reads, makes and
 * refuses. One payload makes a round trip: records are appended by id, given that id, and visited
 * again in a fixed order. Header reads are compared between a type with a record class and one
 * that goes by field numbers, and messages that don't fit are handed to types without a class.
 */
#include "syncer/core/types/type.h"

#include <gtest/gtest.h>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "testing/log_lines.h"
#include "testing/record.h"

namespace syncer {
namespace {

// An id of every type that payloads carry.
std::vector<std::string> PayloadIds() {
  // Ids of other shapes are written out by hand; the loop below adds those that hold their type as
  // one character, for type numbers under 62.
  std::vector<std::string> ids = {
      "tr:record", "tr-v:organization000/object_record00/uuuAE000001",
      "trd-v:a/b/c", "trd-v:a/b/c/d/e"};
  Type::ForEachType([&ids](const Type& type) {
    if (type.prototype() && type.type() < 62) {
      ids.push_back(std::string("xxxA") + ID::CharFromType(type.type()) +
                    "000001");
    }
  });
  return ids;
}

TEST(TypeTest, PayloadsCarryTheRecordsOfEveryType) {
  Payload payload;
  const std::vector<std::string> ids = PayloadIds();
  // Four ids come from the list and 23 from the loop, so a new type with a record class and a
  // number under 62 changes this count.
  EXPECT_EQ(ids.size(), 27u);
  for (const std::string& id : ids) {
    SCOPED_TRACE(id);
    const Type& type = Type::Get(id);
    AnyRecord* record = AddPayloadObject(&payload, id);
    ASSERT_NE(record, nullptr);
    EXPECT_TRUE(type.IsRecord(*record));
    EXPECT_TRUE(type.IsRecord(*type.New()));
    const auto* field = record->GetDescriptor()->FindFieldByName("id");
    record->GetReflection()->SetString(record, field, id);
    // Addresses are compared: a type has to be one and the same object, whether it is looked up by
    // an id or by a record.
    EXPECT_EQ(&Type::Get(*record), &type);
  }

  std::vector<proto::id::Type> visited;
  EXPECT_TRUE(ForEachPayloadObject(
      payload,
      [&](const std::string& id, const Type& type, const AnyRecord& record) {
        EXPECT_EQ(&Type::Get(id), &type);
        EXPECT_EQ(type.id(record), id);
        visited.push_back(type.type());
        return true;
      }));
  EXPECT_EQ(visited.size(), ids.size());
  visited.resize(4);
  EXPECT_EQ(visited, (std::vector{proto::id::THREAD, proto::id::DOCUMENT,
                                  proto::id::SECTION, proto::id::MESSAGE}));

  int calls = 0;
  // The first call answers 1 < 2, true, and the second 2 < 2, false; the visit ends there, with
  // the other records unvisited.
  EXPECT_FALSE(ForEachPayloadObject(
      payload,
      [&calls](const auto&, const auto&, const auto&) { return ++calls < 2; }));
  EXPECT_EQ(calls, 2);

  // Even an empty record would add its tag and length to the payload, so an equal size shows that
  // refused ids left nothing behind.
  const size_t size = payload.ByteSizeLong();
  for (const char* id : {"s:row;col", "zz:new-kind", "", "xxxAG000001"}) {
    EXPECT_EQ(AddPayloadObject(&payload, id), nullptr) << id;
  }
  EXPECT_EQ(payload.ByteSizeLong(), size);
}

TEST(TypeTest, ReadsTheHeader) {
  // The same fields by the class's accessors and by their numbers.
  const Type* const types[] = {&Type::Get(proto::id::THREAD),
                               &Type::Get(static_cast<proto::id::Type>(6))};
  for (const Type* type : types) {
    EXPECT_FALSE(type->dirty(Thread()) || type->pending(Thread()));
  }
  // The fields dirty and pending hold 6 and 7, and both read as true. No root_id is set, so the
  // thread's own id is expected for it.
  auto thread = Record<Thread>(
      "id: 'tttAA000001' sequence: -2 deleted: true dirty: 6 pending: 7 "
      "temp_id: 'temp:A1' part_checksum: 3 modality: 4 is_guest: true "
      "overlay_sequence: 5");
  for (const Type* type : types) {
    SCOPED_TRACE(type->type());
    EXPECT_EQ(type->id(thread), "tttAA000001");
    EXPECT_EQ(type->sequence(thread), -2);
    EXPECT_EQ(type->overlay_sequence(thread), 5);
    EXPECT_EQ(type->temp_id(thread), "temp:A1");
    EXPECT_EQ(type->part_checksum(thread), 3u);
    EXPECT_EQ(type->modality(thread), 4u);
    EXPECT_TRUE(type->deleted(thread) && type->is_guest(thread));
    EXPECT_TRUE(type->dirty(thread) && type->pending(thread));
    EXPECT_EQ(type->root_id(thread), "tttAA000001");
  }
  // An empty root_id that is set differs from one left out: the type with a class now answers the
  // empty string, while the one that reads by numbers still falls back to the id.
  thread.set_root_id("");
  EXPECT_EQ(types[0]->root_id(thread), "");
  EXPECT_EQ(types[1]->root_id(thread), "tttAA000001");

  types[0]->SetChecksumMarker(&thread);
  EXPECT_EQ(thread.part_checksum(), 666u);
  EXPECT_EQ(thread.modality(), 666u);
}

TEST(TypeTest, SectionsBelongToTheirThread) {
  Section section;
  section.set_id("s:row;col");
  section.set_thread_id("tttAA000001");
  section.set_root_id("dddAB000001");
  section.set_temp_id("temp:C1");
  section.set_part_checksum(7);
  const Type& type = Type::Get(proto::id::SECTION);
  EXPECT_EQ(type.root_id(section), "tttAA000001");
  EXPECT_EQ(type.temp_id(section), "temp:C1");
  EXPECT_EQ(type.part_checksum(section), 7u);
  section.set_is_antimatter_section(true);
  EXPECT_EQ(type.part_checksum(section), 0u);

  const LogLines log;
  // The id decides, not the class: the same Section message counts as a cell section here because
  // of how its id is written.
  const Type& cell_type = Type::Get(section);
  EXPECT_EQ(cell_type.type(), proto::id::CELL_SECTION);
  EXPECT_EQ(cell_type.root_id(section), "");
  EXPECT_EQ(log.warnings(),
            std::vector<std::string>{
                "root_id should not be called on cell section s:row;col"});
}

// Outside data may bring any record under any id.
TEST(TypeTest, TypesWithoutAClassTakeAnyMessage) {
  const Type& type = Type::Get("zz:new-kind");
  EXPECT_EQ(type.New(), nullptr);
  EXPECT_EQ(Type::Get(static_cast<proto::id::Type>(6)).type(), 6);
  // The number -1 ends at the very object that serves the unknown id, while 6 above gets a type
  // that keeps its number.
  EXPECT_EQ(&Type::Get(static_cast<proto::id::Type>(-1)), &type);

  Section section;  // has its temporary id elsewhere
  section.set_temp_id("temp:C1");
  EXPECT_EQ(type.temp_id(section), "");
  UserDocumentOverlay overlay;  // has `deleted` where others have a sequence
  overlay.set_deleted(true);
  EXPECT_EQ(type.sequence(overlay), 0);
  Payload payload;  // has records where others have the header
  payload.add_users()->set_id("uuuAE000001");
  EXPECT_EQ(type.id(payload), "");
  EXPECT_FALSE(type.dirty(payload));
  type.SetChecksumMarker(&payload);

  EXPECT_FALSE(Type::Get(proto::id::USER).IsRecord(Thread()));
}

TEST(TypeTest, LongerVersionsOfParcelsAreNewer) {
  EXPECT_TRUE(ParcelType::KeyLess("9", "10"));
  EXPECT_FALSE(ParcelType::KeyLess("10", "9"));
  EXPECT_TRUE(ParcelType::KeyLess("10", "11"));
  EXPECT_FALSE(ParcelType::KeyLess("10", "10"));
  EXPECT_TRUE(ParcelType::IsKnown(Parcel::THUMBNAIL));
  EXPECT_FALSE(ParcelType::IsKnown(1));
}

}  // namespace
}  // namespace syncer
