#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class ServerPayloadsTest : public StorageTest {};

// What becomes of a stored record when the server sends a copy.
struct Copies {
  const char* stored;
  const char* sent;
  bool is_replaced;
};

TEST_F(ServerPayloadsTest, EditsAndNewerCopiesStay) {
  const Copies cases[] = {
      {"sequence: 7", "sequence: 6", false},
      {"sequence: 7", "sequence: 8", true},
      {"sequence: 7 dirty: 6", "sequence: 8", false},
      {"sequence: 7 pending: 6", "sequence: 8", false},
      {"sequence: 7", "sequence: 7", false},
      {"sequence: 7 modality: 1", "sequence: 7", true},
      {"sequence: 7 overlay_sequence: 3", "sequence: 7 overlay_sequence: 3",
       false},
      {"sequence: 7 overlay_sequence: 3", "sequence: 7 overlay_sequence: 4",
       true},
      {"sequence: 7 overlay_sequence: 3 pending: 6",
       "sequence: 7 overlay_sequence: 4", false},
      {"sequence: 7 modality: 1 dirty: 6", "sequence: 7", false}};
  int number = 100000;
  for (const Copies& c : cases) {
    SCOPED_TRACE(std::string(c.stored) + " / " + c.sent);
    const std::string id = "tttAA" + std::to_string(++number);
    const std::string header = "id: '" + id + "' root_id: '" + id + "' ";
    EXPECT_TRUE(Write(Record<Thread>(header + "title: 'old' " + c.stored)));
    EXPECT_TRUE(
        Apply("threads { title: 'new' force_root_id_safe_to_open: true " +
              header + c.sent + "}"));
    EXPECT_EQ(storage()->Read<Thread>(id)->title(),
              c.is_replaced ? "new" : "old");
    EXPECT_TRUE(data_.checksum->IsRootIdSafeToOpen(id));
  }
}

TEST_F(ServerPayloadsTest, CellsGoByTheSameRulesWithoutTheOverlay) {
  EXPECT_TRUE(
      Write(Record<Section>("id: 'rrrAC000001' thread_id: 'tttAA000001'"),
            Record<Section>("id: 'cccAC000001' thread_id: 'tttAA000001'")));
  const Copies cases[] = {
      {"sequence: 7", "sequence: 6", false},
      {"sequence: 7", "sequence: 8", true},
      {"sequence: 7", "sequence: 7", false},
      {"sequence: 7 modality: 1", "sequence: 7", true},
      {"sequence: 7", "sequence: 7 overlay_sequence: 4", false},
      {"sequence: 7 pending: 14", "sequence: 8", false},
      {"sequence: 7 dirty: 14", "sequence: 8", false}};
  for (const Copies& c : cases) {
    SCOPED_TRACE(std::string(c.stored) + " / " + c.sent);
    data_.db->Put(
        "chunk/tttAA000001/rrrAC000001",
        Record<CellChunk>(
            "thread_id: 'tttAA000001' rows { row_id: 'rrrAC000001' cells { "
            "col_id: 'cccAC000001' cell_section { alt_rtml: 'old' "
            "id: 's:rrrAC000001;cccAC000001' " +
            std::string(c.stored) + " } } }")
            .SerializeAsString());
    EXPECT_TRUE(Apply(
        "document_cell_sections { thread_id: 'tttAA000001' cell_sections { "
        "id: 's:rrrAC000001;cccAC000001' alt_rtml: 'new' " +
        std::string(c.sent) + " } }"));
    CellChunk chunk;
    storage()->ReadCellChunk("tttAA000001", "rrrAC000001", &chunk, false);
    ASSERT_EQ(chunk.rows(0).cells_size(), 1);
    EXPECT_EQ(chunk.rows(0).cells(0).cell_section().alt_rtml(),
              c.is_replaced ? "new" : "old");
  }
}

TEST_F(ServerPayloadsTest, RecordsMadeHereWaitForTheirAnswer) {
  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 13")));
  const std::string copy =
      "messages { id: 'mmmAD000001' root_id: 'tttAA000001' sequence: 1 "
      "temp_id: 'temp:D1' }";
  EXPECT_TRUE(Apply(copy));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/D/temp:D1"});
  EXPECT_TRUE(Answer(Claim(), copy));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/D/mmmAD000001"});
}

TEST_F(ServerPayloadsTest, MalformedRecordsAreLeftOut) {
  EXPECT_TRUE(
      Apply("threads { id: 'x' } threads { id: 'mmmAD000001' } "
            "threads { id: 'uuuAE000001' sequence: 1 } "
            "threads { id: 'zz:new-kind' } threads { id: 'navigation:inbox' } "
            "threads { id: 's:rrrAC000001;cccAC000001' } "
            "threads { id: 'tttAA000002' } "
            "threads { id: 'tttAA000003' sequence: 1 root_id: '' } "
            "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
            "  part_checksum: 1 } "
            "sections { id: 'sssAC000001' sequence: 1 } "
            "document_cell_sections { thread_id: 'tttAA000001' "
            "  cell_sections { sequence: 1 } cell_sections { id: 's:' } } "
            "document_cell_sections { cell_sections { id: 's:a;b' } }"));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/A/tttAA000001"});
  EXPECT_EQ(data_.Keys("chunk/"), Texts());
  EXPECT_EQ(log_.errors().size(), 10u);
}

TEST_F(ServerPayloadsTest, DamagedRecordsAreReplaced) {
  // A thread with an edit, and then a field of no known kind.
  data_.db->Put("object/A/tttAA000001", "\x0a\x0btttAA000001\x22\x01\x06\x0f");
  data_.db->Put("object/D/temp:D1", "\xff");
  data_.db->Put("dirty/temp:D1", "");
  EXPECT_TRUE(Apply(
      "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 }"));
  EXPECT_TRUE(storage()->Read<Thread>("tttAA000001"));
  EXPECT_TRUE(Answer(Claim(),
                     "messages { id: 'mmmAD000001' root_id: 'tttAA000001' "
                     "sequence: 1 temp_id: 'temp:D1' }"));
  EXPECT_TRUE(storage()->Read<Message>("mmmAD000001"));
}

TEST_F(ServerPayloadsTest, EditsThatTheDiskFailsToReadStay) {
  const std::string thread = "id: 'tttAA000001' root_id: 'tttAA000001' ";
  EXPECT_TRUE(
      Write(Record<Thread>(thread + "sequence: 1 title: 'mine' dirty: 6")));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  // Fills the part of the table that is read, and cached, when it is opened.
  data_.db->Put("checksum/~", std::string(5000, 'x'));
  data_.Reopen();
  env_.fails_reads = true;
  EXPECT_FALSE(Apply("threads { " + thread + "sequence: 2 title: 'new' }"));
  EXPECT_FALSE(
      Apply("document_cell_sections { thread_id: 'tttAA000001' "
            "cell_sections { id: 's:rrrAC000001;cccAC000001' } }"));
  EXPECT_FALSE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000002' alt_rtml: 'b' }"));
  EXPECT_TRUE(changes_.leveldb_write_error());
  data_.db->Put("dirty/tttAA000001", "");
  data_.db->Put("dchunk/tttAA000001/rrrAC000001", "");
  EXPECT_EQ(Claim().ByteSizeLong(), 0u);

  env_.fails_reads = false;
  const Payload sent = Claim();
  ASSERT_EQ(sent.threads_size(), 1);
  EXPECT_EQ(sent.threads(0).title(), "mine");
  ASSERT_EQ(sent.document_cell_sections_size(), 1);
  ASSERT_EQ(sent.document_cell_sections(0).cell_sections_size(), 1);
  EXPECT_EQ(sent.document_cell_sections(0).cell_sections(0).alt_rtml(), "a");
}

TEST_F(ServerPayloadsTest, AFailureEndsTheApplyAndKeepsWhatWasWritten) {
  env_.fails = [](const leveldb::Slice& data) {
    return data.ToString().find("tttAA000002") != std::string::npos;
  };
  const auto thread = [](const std::string& id) {
    return "threads { id: '" + id + "' root_id: '" + id + "' sequence: 1 } ";
  };
  EXPECT_FALSE(Apply(thread("tttAA000003") + thread("tttAA000002") +
                     thread("tttAA000001")));
  EXPECT_TRUE(changes_.leveldb_write_error());
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/A/tttAA000001"});

  // What was written is in the lists.
  const std::string contact =
      "root_id: 'uuuAE000001' sequence: 1 site_invite_candidate: true } ";
  EXPECT_FALSE(Apply("contacts { id: 'cccAJ000001' " + contact +
                     "contacts { id: 'cccAJ000002' user_id: 'tttAA000002' " +
                     contact));
  Texts ids;
  EXPECT_TRUE(data_.local_indexes->ReadIndex("Contact/siteInvite", &ids));
  EXPECT_EQ(ids, Texts{"cccAJ000001"});
}

TEST_F(ServerPayloadsTest, Tombstones) {
  std::string payload;
  for (const int sequence : {98, 99, 100, 101, 102}) {
    const std::string text = std::to_string(sequence);
    const std::string number = std::to_string(1000 + sequence).substr(1);
    payload += "messages { id: 'tttAD000" + number + "' sequence: " + text +
               " thread_id: 'tttAA000001' root_id: 'tttAA000001' } ";
  }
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
  data_.db->Put("dirty/tttAD000099", "");
  EXPECT_TRUE(
      data_.db->leveldb()->Delete({}, "checksum/object/tttAD000098").ok());

  const auto withdraw = [this](const std::string& tombstone) {
    const LogLines log;
    storage()->Tombstone(Record<proto::id::GroupTombstone>(tombstone),
                         &changes_);
    return log.Of(LogMessage::DATA);
  };
  const std::string thread = "root_id: 'tttAA000001' ";
  EXPECT_EQ(withdraw(thread + "group_id_type: MESSAGE sequence: 100 "
                              "tombstone_type: MAX_SEQUENCE"),
            Texts{"TOMBSTONE 1 (tttAD000099) in 0ms"});
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  EXPECT_EQ(withdraw(thread + "group_id_type: MESSAGE tombstone_type: ALL"),
            Texts{"TOMBSTONE 3 (tttAD000100...tttAD000102) in 0ms"});
  EXPECT_EQ(data_.Keys("object/D/"),
            (Texts{"object/D/tttAD000098", "object/D/tttAD000200"}));
  EXPECT_EQ(data_.Ids("Message/tttAA000001"), Texts{"tttAD000098"});
  EXPECT_EQ(changes_.tombstoned_ids().size(), 4u);

  // Types without records, and what a newer server may send.
  const Texts keys = data_.Keys();
  for (const char* type : {"TASK", "TAVREL_RECORD_DESCRIBE_VIEW"}) {
    withdraw(thread + "tombstone_type: ALL group_id_type: " + type);
  }
  proto::id::GroupTombstone newer;
  newer.ParseFromString("\x0a\x0btttAA000001\x10\x61\x18\x01");
  storage()->Tombstone(newer, &changes_);
  EXPECT_EQ(data_.Keys(), keys);

  withdraw(thread + "group_id_type: THREAD tombstone_type: ALL");
  EXPECT_FALSE(storage()->Read<Thread>("tttAA000001"));
  EXPECT_EQ(found_chats(), 0);
  EXPECT_EQ(data_.local_indexes->NumUnreadChats(), 0u);
}

TEST_F(ServerPayloadsTest, TombstonesOfCells) {
  for (const char* key : {"chunk/tttAA000001/r1", "chunk/tttAA000001/r2",
                          "dchunk/tttAA000001/r2", "chunk/tttAA000002/r1"}) {
    data_.db->Put(key, "");
  }
  auto tombstone = Record<proto::id::GroupTombstone>(
      "root_id: 'tttAA000001' group_id_type: CELL_SECTION");
  storage()->Tombstone(tombstone, &changes_);
  EXPECT_EQ(log_.errors(),
            Texts{"Received non-ALL GroupTombstone for cell sections"});
  tombstone.set_tombstone_type(proto::id::GroupTombstone::ALL);
  storage()->Tombstone(tombstone, &changes_);
  EXPECT_EQ(Keys(), Texts{"chunk/tttAA000002/r1"});
  EXPECT_EQ(log_.Of(LogMessage::DATA),
            Texts{"TOMBSTONE 2 ROWS  (tttAA000001)"});
}

TEST_F(ServerPayloadsTest, RewrittenRecordsAreSentAgain) {
  EXPECT_TRUE(
      Apply("companies { id: 'cccAc000001' root_id: 'cccAc000001' sequence: 1 "
            "part_checksum: 5 } "
            "companies { id: 'cccAc000002' root_id: 'cccAc000002' sequence: 1 "
            "part_checksum: 5 }"));
  data_.db->Put("object/c/damaged", "\xff");
  EXPECT_TRUE(storage()->RewriteObjectsOfType(
      proto::id::COMPANY, [](const google::protobuf::Message& record) {
        return static_cast<const Company&>(record).id() == "cccAc000002";
      }));
  EXPECT_EQ(storage()->Read<Company>("cccAc000001")->part_checksum(), 5u);
  const auto company = storage()->Read<Company>("cccAc000002");
  EXPECT_EQ(company->part_checksum(), 666u);
  EXPECT_EQ(company->modality(), 666u);
  EXPECT_EQ(data_.Value("object/c/damaged"), "\xff");
  EXPECT_EQ(log_.errors().size(), 1u);
}

}  // namespace
}  // namespace syncer
