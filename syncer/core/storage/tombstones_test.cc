/*
 * Applies group tombstones to a filled storage and checks what is left: keys, index counts, log
 * lines and the ids told to Changes. One test withdraws messages and then their thread, the other
 * withdraws rows of cells. The steps of a test build on each other, so their order matters.
 */
#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class TombstonesTest : public StorageTest {};

TEST_F(TombstonesTest, WithdrawnRecordsAreGoneButNotDeleted) {
  std::string payload;
  for (const int sequence : {98, 99, 100, 101, 102}) {
    const std::string text = std::to_string(sequence);
    // Pads to three digits: 1000 + 98 is 1098, and without its first digit 098.
    const std::string number = std::to_string(1000 + sequence).substr(1);
    payload += "messages { id: 'tttAD000" + number + "' sequence: " + text +
               " thread_id: 'tttAA000001' root_id: 'tttAA000001' } ";
  }
  // This message has another root and must outlast every tombstone below.
  payload +=
      "messages { id: 'tttAD000200' root_id: 'tttAA000002' sequence: 1 }";
  payload +=
      "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
      "  thread_class: TWO_PERSON_CHAT unread_count: 1 inbox_position: 1 }";
  EXPECT_TRUE(Apply(payload));
  const auto found_chats = [this] {
    return data_.local_indexes->autocomplete()->CountMatches(
        "", proto::autocomplete::TWO_PERSON_CHAT);
  };
  EXPECT_EQ(found_chats(), 1);
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 1u);
  // A dirty mark for message 99, to see that it leaves together with the record.
  data_.db->Put("dirty/tttAD000099", "");
  // Without its checksum entry message 98 isn't counted, so it stays although its sequence is
  // below 100, and stays under ALL too.
  EXPECT_TRUE(
      data_.db->leveldb()->Delete({}, "checksum/object/tttAD000098").ok());

  // Empties the changes, so that what is told later comes from the tombstones alone.
  Told();
  const auto withdraw = [this](const std::string& tombstone) {
    // A fresh log for each call, which then returns only the lines of its own tombstone.
    const LogLines log;
    EXPECT_TRUE(storage()->Tombstone(
        Record<proto::id::GroupTombstone>(tombstone), &changes_))
        << tombstone;
    return log.Of(LogMessage::DATA);
  };
  const std::string thread = "root_id: 'tttAA000001' ";
  // Of 98 to 102 only 99 goes: 98 has no checksum, and 100 is not below the bound.
  EXPECT_EQ(withdraw(thread + "group_id_type: MESSAGE sequence: 100 "
                              "tombstone_type: MAX_SEQUENCE"),
            Texts{"TOMBSTONE 1 (tttAD000099) in 0ms"});
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  // ALL ignores the sequence and takes the remaining 100, 101 and 102; the log names the first and
  // the last.
  EXPECT_EQ(withdraw(thread + "group_id_type: MESSAGE tombstone_type: ALL"),
            Texts{"TOMBSTONE 3 (tttAD000100...tttAD000102) in 0ms"});
  EXPECT_EQ(data_.Keys("object/D/"),
            (Texts{"object/D/tttAD000098", "object/D/tttAD000200"}));
  EXPECT_EQ(data_.Ids("Message/tttAA000001"), Texts{"tttAD000098"});
  // One from the first tombstone and three from the second.
  EXPECT_EQ(changes_.tombstoned_ids().size(), 4u);
  // They leave this device, and nobody deleted them.
  EXPECT_EQ(Told().ids_size(), 0);

  // Types without records, and what a newer server may send.
  const Texts keys = data_.Keys();
  for (const char* type : {"TASK", "TAVREL_RECORD_DESCRIBE_VIEW"}) {
    withdraw(thread + "tombstone_type: ALL group_id_type: " + type);
  }
  proto::id::GroupTombstone newer;
  newer.ParseFromString("\x0a\x0btttAA000001\x10\x61\x18\x01");
  EXPECT_TRUE(storage()->Tombstone(newer, &changes_));
  EXPECT_EQ(data_.Keys(), keys);

  // Withdrawing the thread must also take it out of autocomplete and the unread count, which both
  // stood at 1.
  withdraw(thread + "group_id_type: THREAD tombstone_type: ALL");
  EXPECT_FALSE(storage()->Read<Thread>("tttAA000001"));
  EXPECT_EQ(found_chats(), 0);
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 0u);
}

TEST_F(TombstonesTest, CellsAreWithdrawnAllTogether) {
  // Two rows of the thread, one of them marked dirty, and a row of another thread that must stay.
  for (const char* key : {"chunk/tttAA000001/r1", "chunk/tttAA000001/r2",
                          "dchunk/tttAA000001/r2", "chunk/tttAA000002/r1"}) {
    data_.db->Put(key, "");
  }
  // No tombstone type is set, so this isn't ALL: it is logged as an error, returns true and
  // deletes nothing.
  auto tombstone = Record<proto::id::GroupTombstone>(
      "root_id: 'tttAA000001' group_id_type: CELL_SECTION");
  EXPECT_TRUE(storage()->Tombstone(tombstone, &changes_));
  EXPECT_EQ(log_.errors(),
            Texts{"Received non-ALL GroupTombstone for cell sections"});
  tombstone.set_tombstone_type(proto::id::GroupTombstone::ALL);
  // While writes fail the result is false and no id is told. The retry still finds both rows, as
  // its log line shows.
  env_.fails = [](const leveldb::Slice&) { return true; };
  EXPECT_FALSE(storage()->Tombstone(tombstone, &changes_));
  EXPECT_TRUE(changes_.tombstoned_ids().empty());
  env_.fails = nullptr;
  EXPECT_TRUE(storage()->Tombstone(tombstone, &changes_));
  EXPECT_EQ(Keys(), Texts{"chunk/tttAA000002/r1"});
  EXPECT_EQ(log_.Of(LogMessage::DATA),
            Texts{"TOMBSTONE 2 ROWS  (tttAA000001)"});
}

}  // namespace
}  // namespace syncer
