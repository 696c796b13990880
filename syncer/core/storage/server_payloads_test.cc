/*
 * Applies server payloads and looks at what is then stored, told to the editor, indexed and left
 * to send. The first two tests go through the rules that decide between a stored copy and the
 * server's, for records and for cells. The others cover what is dropped, what waits for an answer,
 * and how an apply behaves when the disk fails.
 */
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
  // The order of the rules shows in the pairs: with equal sequences, modality 1 against an unset
  // one replaces, but the same pair with `dirty: 6` stays, since edits are asked about first.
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
  // Each case takes the next id, from tttAA100001 on, so that none meets a record or an opened
  // root of an earlier one.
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
    // Expected for kept records too: ApplyPayloadObject marks the root before it returns without
    // writing.
    EXPECT_TRUE(data_.checksum->IsRootIdSafeToOpen(id));
  }
}

TEST_F(ServerPayloadsTest, CellsGoByTheSameRulesWithoutTheOverlay) {
  // The row and the column have to be stored first, or ApplyCellSections would leave out every
  // cell sent.
  EXPECT_TRUE(
      Write(Record<Section>("id: 'rrrAC000001' thread_id: 'tttAA000001'"),
            Record<Section>("id: 'cccAC000001' thread_id: 'tttAA000001'")));
  // ApplyCell compares only sequence and modality, so at sequence 7 on both sides a sent overlay
  // sequence of 4 changes nothing.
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

TEST_F(ServerPayloadsTest, TheEditorIsToldOfRowsWithNewCells) {
  EXPECT_TRUE(Write(Record<Section>("id: 'rrrAC000001'"),
                    Record<Section>("id: 'cccAC000001'")));
  // Takes what the two writes told, so that the first comparison sees its own apply alone.
  Told();
  const auto told = [this](const std::string& cell_id) {
    EXPECT_TRUE(
        Apply("document_cell_sections { thread_id: 'tttAA000001' document_id: "
              "'dddAB000001' spreadsheet_id: 'pppAC000001' cell_sections { "
              "sequence: 1 id: '" +
              cell_id + "' } }"));
    return Told().ShortDebugString();
  };
  const std::string nothing = "data { }";
  EXPECT_EQ(told("s:rrrAC000001;cccAC000001"),
            "data { } cell_sections { document_id: \"dddAB000001\" "
            "changed_rows { row_id: \"rrrAC000001\" } "
            "container_id: \"pppAC000001\" }");
  // The same cell again: sequence and modality are equal, so ApplyCell answers false and no row
  // counts as changed.
  EXPECT_EQ(told("s:rrrAC000001;cccAC000001"), nothing);
  // Cells whose column or row is not here.
  EXPECT_EQ(told("s:rrrAC000001;cccAC000002"), nothing);
  EXPECT_EQ(told("s:rrrAC000002;cccAC000001"), nothing);
}

TEST_F(ServerPayloadsTest, AFolderOpensOnceTheServerSaysThatAllOfItIsHere) {
  const std::string folder =
      "folders { id: 'fffAO000001' root_id: 'fffAO000001' sequence: 1 ";
  EXPECT_TRUE(Apply(folder + "}"));
  EXPECT_FALSE(data_.checksum->IsRootIdSafeToOpen("fffAO000001"));
  // This copy is no newer than the stored one and is not written; the flag alone still has its
  // effect.
  EXPECT_TRUE(Apply(folder + "force_root_id_safe_to_open: true }"));
  EXPECT_TRUE(data_.checksum->IsRootIdSafeToOpen("fffAO000001"));
}

TEST_F(ServerPayloadsTest, RecordsMadeHereWaitForTheirAnswer) {
  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 13")));
  const std::string copy =
      "messages { id: 'mmmAD000001' root_id: 'tttAA000001' sequence: 1 "
      "temp_id: 'temp:D1' }";
  // The copy names the record by its temp_id, but that one still has an edit and nothing is stored
  // under the server's id, so the copy is dropped. That is no failure, hence true.
  EXPECT_TRUE(Apply(copy));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/D/temp:D1"});
  EXPECT_TRUE(Answer(Claim(), copy));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/D/mmmAD000001"});
}

// Only a client lists edits, and these are another's.
TEST_F(ServerPayloadsTest, EditsThatTheServerListsAreNotTheUsers) {
  // ApplyRecords strips the thread and the section on copies before it writes them; the cell is
  // cleared by ApplyCell once it has taken the stored one's place.
  EXPECT_TRUE(
      Apply("threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
            "  dirty: 6 } "
            "sections { id: 'rrrAC000001' thread_id: 'tttAA000001' sequence: 1 "
            "  pending: 14 } "
            "sections { id: 'cccAC000001' thread_id: 'tttAA000001' sequence: 1 "
            "} document_cell_sections { thread_id: 'tttAA000001' "
            "  cell_sections { id: 's:rrrAC000001;cccAC000001' sequence: 1 "
            "    dirty: 14 pending: 14 } }"));
  EXPECT_EQ(Claim().ByteSizeLong(), 0u);
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  EXPECT_EQ(data_.Keys("dchunk/"), Texts());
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
  // Eight of the nine threads have a wrong type or lack a sequence or root, the section lacks a
  // root, and one cell entry lacks a thread. The two cells sent for the good thread are dropped
  // unlogged, as their rows and columns are not stored.
  EXPECT_EQ(log_.errors().size(), 10u);
}

TEST_F(ServerPayloadsTest, DamagedRecordsAreReplaced) {
  // A thread with an edit, and then a field of no known kind.
  data_.db->Put("object/A/tttAA000001", "\x0a\x0btttAA000001\x22\x01\x06\x0f");
  data_.db->Put("object/D/temp:D1", "\xff");
  data_.db->Put("dirty/temp:D1", "");
  // The damaged value counts as not stored, so its edit does not hold off the server's copy.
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
      Write(Record<Thread>(thread + "sequence: 1 title: 'mine' dirty: 6"),
            Record<Section>("id: 'rrrAC000001'"),
            Record<Section>("id: 'cccAC000001'")));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  ReopenUnread();
  env_.fails_reads = true;
  // Were the failed read taken for a missing record, sequence 2 would replace the title 'mine' and
  // the edit would be lost.
  EXPECT_FALSE(Apply("threads { " + thread + "sequence: 2 title: 'new' }"));
  EXPECT_FALSE(
      Apply("document_cell_sections { thread_id: 'tttAA000001' "
            "cell_sections { id: 's:rrrAC000001;cccAC000001' } }"));
  EXPECT_FALSE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000002' alt_rtml: 'b' }"));
  EXPECT_TRUE(changes_.leveldb_write_error());
  data_.db->Put("dirty/tttAA000001", "");
  data_.db->Put("dchunk/tttAA000001/rrrAC000001", "");
  // The marks lead to a record and a chunk that cannot be read. Neither is sent, and both edits
  // must outlast this claim for the next one to find them.
  EXPECT_EQ(Claim().ByteSizeLong(), 0u);

  env_.fails_reads = false;
  // Both edits come out as the user left them; the 'b' for the second column, refused while reads
  // failed, is not among the cells.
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
  // Sent as 3, 2, 1 but written by root id in the order of the map: 1 is stored, 2 fails, and 3 is
  // not tried.
  EXPECT_FALSE(Apply(thread("tttAA000003") + thread("tttAA000002") +
                     thread("tttAA000001")));
  EXPECT_TRUE(changes_.leveldb_write_error());
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/A/tttAA000001"});

  // What was written is in the lists.
  const std::string contact =
      "root_id: 'uuuAE000001' sequence: 1 site_invite_candidate: true } ";
  // These share a root, so they go in the order sent, each with its own commit. The second holds
  // tttAA000002 as its user_id, which makes its write fail after the first is stored and indexed.
  EXPECT_FALSE(Apply("contacts { id: 'cccAJ000001' " + contact +
                     "contacts { id: 'cccAJ000002' user_id: 'tttAA000002' " +
                     contact));
  Texts ids;
  EXPECT_TRUE(data_.local_indexes->ReadIndex("Contact/siteInvite", &ids));
  EXPECT_EQ(ids, Texts{"cccAJ000001"});
}

}  // namespace
}  // namespace syncer
