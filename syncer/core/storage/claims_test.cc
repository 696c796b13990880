/*
 * Tests how edits are claimed for sending and given back when no answer came. A claim copies
 * edited records and cells into a payload and turns their dirty fields into pending ones in the
 * store; UnclaimDirtyObjects turns them back. The tests write through the fixture, claim, and then
 * look at the payload, the stored records or the raw keys. Reopening the store stands in for a new
 * process, and env_ makes reads or writes fail.
 */
#include <leveldb/write_batch.h>

#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class ClaimsTest : public StorageTest {
 protected:
  // The sequence of the next request; 0 when there is nothing to send.
  int64_t ClaimSequence() {
    // The payload is thrown away, but the claim still takes effect in the store. The sequence
    // stays 0 when there is nothing to write, because ClaimDirtyObjects returns before it sets
    // one.
    Payload payload;
    int64_t sequence = 0;
    storage()->ClaimDirtyObjects(&payload, &client_id_, &sequence, &changes_);
    return sequence;
  }

  // Not a possible id, so a test can tell that a claim left it alone.
  std::string client_id_ = "none";
};

TEST_F(ClaimsTest, EditsMoveToPendingAndBack) {
  EXPECT_TRUE(Write(Record<Thread>(
      "id: 'tttAA000001' sequence: 1 dirty: [16, 13, 16] pending: [13, 29] "
      "source: LOCAL fallback_title: 'a'")));
  const Payload sent = Claim();
  // As it was, without what is the client's own.
  EXPECT_EQ(sent.threads(0).ShortDebugString(),
            Record<Thread>("id: 'tttAA000001' sequence: 1 dirty: [16, 13, 16] "
                           "pending: [13, 29]")
                .ShortDebugString());
  const auto stored = [this] {
    const auto thread = storage()->Read<Thread>("tttAA000001");
    // Dirty fields are compared by their number only, pending ones by value.
    return std::pair(
        Texts(thread->dirty_size(), "dirty"),
        std::vector<int>(thread->pending().begin(), thread->pending().end()));
  };
  // Dirty 16, 13, 16 joined the pending 13, 29, sorted and each kept once. The mark stays, so the
  // next claim sends the record again although nothing is dirty.
  EXPECT_EQ(stored(), std::pair(Texts(), std::vector<int>{13, 16, 29}));
  // What was not answered is sent again.
  EXPECT_EQ(Claim().threads(0).pending_size(), 3);
  // All three pending fields become dirty again, and none stays pending.
  EXPECT_TRUE(storage()->UnclaimDirtyObjects());
  EXPECT_EQ(stored(), std::pair(Texts(3, "dirty"), std::vector<int>()));
}

TEST_F(ClaimsTest, CellsAreSentWithTheirThreadAndDocument) {
  std::string expected;
  // Both threads get a cell with the same id, so only the thread tells them apart. The numbers
  // rise because marks are read in key order, which is also the order of the entries in the
  // payload.
  for (const std::string number : {"1", "2"}) {
    thread_id_ = "tttAA00000" + number;
    document_id_ = "dddAB00000" + number;
    EXPECT_TRUE(
        UpdateFromEditor("sections { id: 's:rrrAC000001;cccAC000001' "
                         "alt_rtml: 'a' source: LOCAL }"));
    expected += "document_id: \"" + document_id_ + "\" thread_id: \"" +
                thread_id_ + "\"\n";
  }
  Payload payload = Claim();
  std::string sent;
  for (auto& entry : *payload.mutable_document_cell_sections()) {
    ASSERT_EQ(entry.cell_sections_size(), 1);
    EXPECT_FALSE(entry.cell_sections(0).has_source()) << "the client's own";
    // With the cells taken out, just the two ids are left to compare as text.
    entry.clear_cell_sections();
    sent += entry.ShortDebugString() + "\n";
  }
  EXPECT_EQ(sent, expected);
}

TEST_F(ClaimsTest, WhatWasSentWhenTheProcessEndedIsSentAgain) {
  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 13")));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' } "
      "sections { id: 's:rrrAC000002;cccAC000001' alt_rtml: 'a' }"));
  const Payload sent = Claim();
  // Both rows belong to one thread, so they share an entry; ClaimCells starts a new one only when
  // the thread changes.
  EXPECT_EQ(sent.document_cell_sections_size(), 1);
  EXPECT_EQ(sent.document_cell_sections(0).cell_sections_size(), 2);
  data_.Reopen();
  // Cells need this step: a claim passes over those with nothing dirty, so pending ones would
  // otherwise stay unsent.
  EXPECT_TRUE(storage()->UnclaimDirtyObjects());
  const Payload again = Claim();
  EXPECT_EQ(again.messages(0).text(), "a");
  EXPECT_EQ(again.document_cell_sections(0).cell_sections_size(), 2);
}

TEST_F(ClaimsTest, AFailureToMarkItAsUnsentIsMadeUpFor) {
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  EXPECT_EQ(Claim().document_cell_sections_size(), 1);
  ReopenUnread();
  // A failed read leaves must_unclaim_ set. The next claim then unclaims first, which is why the
  // cell is sent below without another call.
  env_.fails_reads = true;
  EXPECT_FALSE(storage()->UnclaimDirtyObjects());
  env_.fails_reads = false;
  EXPECT_EQ(Claim().document_cell_sections(0).cell_sections_size(), 1);

  // Now the reads succeed but the write of the batch fails, which must have the same effect.
  env_.fails = [](const leveldb::Slice&) { return true; };
  EXPECT_FALSE(storage()->UnclaimDirtyObjects());
  env_.fails = nullptr;
  EXPECT_EQ(Claim().document_cell_sections(0).cell_sections_size(), 1);
}

TEST_F(ClaimsTest, MarksWithoutEditsAreDeleted) {
  // Marks are put in by hand for each way to have no edits: records and a row that are not stored,
  // an id of an unfamiliar kind, and a record and a row that are stored but unedited.
  data_.db->Put("dirty/tttAA000001", "");
  data_.db->Put("dirty/uuuAE000002", "");
  data_.db->Put("dirty/zz:new-kind", "");
  data_.db->Put("dchunk/tttAA000001/rrrAC000001", "");
  EXPECT_TRUE(Write(Record<User>("id: 'uuuAE000003' sequence: 1")));
  data_.db->Put("dirty/uuuAE000003", "");
  // A repair may bring the row back as it was before it was edited.
  EXPECT_TRUE(
      Apply("sections { id: 'rrrAC000002' thread_id: 'tttAA000001' sequence: 1 "
            "} sections { id: 'cccAC000001' thread_id: 'tttAA000001' sequence: "
            "1 } document_cell_sections { thread_id: 'tttAA000001' "
            "cell_sections { id: 's:rrrAC000002;cccAC000001' sequence: 1 } }"));
  data_.db->Put("dchunk/tttAA000001/rrrAC000002", "");
  Payload payload;
  std::string client_id;
  int64_t sequence = 0;
  // False although the claim writes a batch, since that batch only deletes marks and keeps the
  // sequence.
  EXPECT_FALSE(
      storage()->ClaimDirtyObjects(&payload, &client_id, &sequence, &changes_));
  EXPECT_EQ(payload.ByteSizeLong(), 0u);
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  EXPECT_EQ(data_.Keys("dchunk/"), Texts());
  // Only the stored user without edits is reported as a metric; the other marks are just logged.
  EXPECT_EQ(data_.delegate.metrics.size(), 1u);
}

// Their answers could not be merged, and nothing else would be saved.
TEST_F(ClaimsTest, CellsInAPlaceThatIsNoneAreNotSent) {
  // The row in the key and the one in the record may differ only if exactly one of them is
  // temporary. The last two cases fail on the thread id instead.
  const struct {
    const char* thread_id;
    const char* key_row;
    const char* stored_row;
    bool is_sent;
  } cases[] = {{"tttAA000001", "rrrAC000001", "rrrAC000001", true},
               {"tttAA000001", "rrrAC000001", "temp:C1", true},
               {"tttAA000001", "temp:C1", "rrrAC000001", true},
               {"tttAA000001", "rrrAC000001", "rrrAC000002", false},
               {"tttAA000001", "temp:C1", "temp:C2", false},
               {"dddAB000001", "rrrAC000001", "rrrAC000001", false},
               {"", "rrrAC000001", "rrrAC000001", false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.thread_id) + " " + c.key_row + " " +
                 c.stored_row);
    const std::string place =
        "chunk/" + std::string(c.thread_id) + "/" + c.key_row;
    // The mark's key is the row's key with a "d" in front: chunk/tttAA000001/temp:C1 is marked by
    // dchunk/tttAA000001/temp:C1.
    data_.db->Put("d" + place, "");
    data_.db->Put(place, Record<CellChunk>(
                             "thread_id: '" + std::string(c.thread_id) +
                             "' rows { row_id: '" + c.stored_row +
                             "' cells { col_id: 'cccAC000001' cell_section { "
                             "id: 's:rrrAC000001;cccAC000001' dirty: 14 } } }")
                             .SerializeAsString());
    // The bool stands for a count of 1 or 0. A row that was sent keeps its mark while it is
    // pending; one that was refused loses it.
    EXPECT_EQ(Claim().document_cell_sections_size(), c.is_sent);
    EXPECT_EQ(data_.Keys("dchunk/").size(), c.is_sent);
    // Takes away the mark of a sent row, so that the next case counts only its own.
    storage()->WriteKeys(
        [&](leveldb::WriteBatch* batch) { batch->Delete("d" + place); },
        nullptr);
  }

  // Such a row counts as not stored for an edit too.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  // The fourth case was the last to write chunk/tttAA000001/rrrAC000001, so the record there named
  // rrrAC000002 before this edit.
  EXPECT_EQ(Claim().document_cell_sections(0).cell_sections(0).alt_rtml(), "a");
}

TEST_F(ClaimsTest, SequencesGrowForTheLifeOfTheStore) {
  const int64_t start = timestamp();
  EXPECT_EQ(ClaimSequence(), 0);
  EXPECT_EQ(client_id_, "none");

  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 13")));
  EXPECT_EQ(ClaimSequence(), start);
  EXPECT_EQ(client_id_.size(), 32u);
  EXPECT_EQ(data_.Value("preference/client_id"), client_id_);
  // The mark is 300 seconds ahead, cut down to a whole second; the sum is exact because start
  // falls on one.
  EXPECT_EQ(data_.Value("preference/max_client_sequence"),
            std::to_string(start + 300'000'000));

  // With the clock five seconds back, one more than the last sequence wins. The message is still
  // pending, so there is something to send each time.
  clock_.SetWall(start - 5'000'000);
  EXPECT_EQ(ClaimSequence(), start + 1);

  const std::string client_id = client_id_;
  data_.Reopen();
  // The new process knows only the stored mark, start + 300'000'000, and goes on one above it,
  // past whatever was handed out before.
  EXPECT_EQ(ClaimSequence(), start + 300'000'001);
  EXPECT_EQ(client_id_, client_id);
}

}  // namespace
}  // namespace syncer
