/*
 * Plays the saving of edits from end to end: records or cells with edits are stored, Claim() takes
 * these as the payload to be sent, and Answer() merges a server's answer, written as text, to that
 * payload. The order of the calls is what is tested: an edit made between Claim() and Answer() is
 * unknown to the server and has to outlive the answer, while a claimed one is settled by it. The
 * checks look at the stored keys and records, at the ids told through changes_ and at the log. A
 * further Claim() often shows what would be sent next. After some failed answers
 * UnclaimDirtyObjects() comes first, and what was claimed must then be there to claim again.
 */
#include "autocomplete.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/storage/edit.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

using namespace std::string_literals;

class AnswersTest : public StorageTest {
 protected:
  // A spreadsheet of one row and one column, both stored.
  void StoreRowAndColumn(const std::string& row, const std::string& column) {
    // None of the three is marked as dirty unless the caller's text does so, so they add nothing
    // to a later Claim(): what that has to send comes from the test's own edits.
    EXPECT_TRUE(Write(
        Record<Thread>("id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1"),
        Record<Section>(row + " thread_id: 'tttAA000001'"),
        Record<Section>(column + " thread_id: 'tttAA000001'")));
  }
};

TEST_F(AnswersTest, NewFolderMovesToItsIdWhole) {
  const std::string temp_id = "temp:O0123456789abcdef0123456789abcde";
  EXPECT_TRUE(Write(Record<Folder>("id: '" + temp_id + "' full_path: '" +
                                   temp_id + "' title: 'a' dirty: 1")));
  const Payload sent = Claim();
  EXPECT_EQ(sent.folders(0).full_path(), temp_id);
  // The answer names the folder as its own root. With a copy made here and an id that is not
  // temporary, this is what lets MergeRecord mark the root as safe to open.
  EXPECT_TRUE(Answer(sent,
                     "folders { id: 'xyzAO000001' root_id: 'xyzAO000001' "
                     "title: 'a' sequence: 7 part_checksum: 5 temp_id: '" +
                         temp_id + "' }"));
  // One match and not two: the entry under the temporary id has to go when the one under the
  // server's id comes.
  EXPECT_EQ(data_.local_indexes->autocomplete()->CountMatches(
                "a", proto::autocomplete::FOLDER),
            1);
  // The list is compared as a whole, so it also shows what is gone: there is no object under the
  // temporary id and no dirty/ key. The tempid/ key is all that leads from the old id to the new
  // one.
  EXPECT_EQ(Keys(),
            (Texts{"checksum/fresh/xyzAO000001", "checksum/object/xyzAO000001",
                   "checksum/root/xyzAO000001", "checksum/safe/xyzAO000001",
                   "object/O/xyzAO000001", "tempid/" + temp_id}));
  EXPECT_EQ(data_.Value("tempid/" + temp_id), "xyzAO000001");
  EXPECT_EQ(data_.Value("checksum/object/xyzAO000001"),
            "\x09\x05\0\0\0\0\0\0\0\x58\x05"s);
  EXPECT_EQ(changes_.temp_ids().at(temp_id), "xyzAO000001");
  EXPECT_EQ(storage()->Read<Folder>(temp_id)->id(), "xyzAO000001");
  std::string known_temp_id;
  // The way back, from the server's id to the temporary one, is kept by the local indexes.
  EXPECT_TRUE(data_.local_indexes->GetTempId("xyzAO000001", &known_temp_id));
  EXPECT_EQ(known_temp_id, temp_id);
}

TEST_F(AnswersTest, EditsMadeMeanwhileStay) {
  EXPECT_TRUE(Write(Record<Thread>(
      "id: 'tttAA000001' root_id: 'tttAA000001' sequence: 5 title: 'a' "
      "part_checksum: 3")));
  // Taken before the first edit, to be compared after the answer. It must not change then, though
  // the answer brings a part_checksum of 4 in place of 3, as the record still has an unsent edit.
  const std::string checksum = data_.Value("checksum/object/tttAA000001");
  {
    Edit edit(storage(), &changes_);
    Thread* thread = edit.Read<Thread>("tttAA000001");
    thread->set_starred(true);
    // The title is marked too, though its value stays 'a'. So it is sent once and then edited
    // again, which makes it both pending and dirty when the answer comes.
    edit.Changed(thread,
                 {Thread::kTitleFieldNumber, Thread::kStarredFieldNumber});
    EXPECT_TRUE(edit.Commit());
  }
  const Payload sent = Claim();
  {
    Edit edit(storage(), &changes_);
    Thread* thread = edit.Read<Thread>("tttAA000001");
    thread->set_title("b");
    edit.Changed(thread, {Thread::kTitleFieldNumber});
    EXPECT_TRUE(edit.Commit());
  }
  // The marks 9 in the answer must have no effect: Merge calls ClearEdits on the server's copy
  // before it looks at the local one.
  EXPECT_TRUE(Answer(sent,
                     "threads { id: 'tttAA000001' root_id: 'tttAA000001' "
                     "sequence: 6 title: 'a' unread_count: 3 dirty: 9 "
                     "pending: 9 part_checksum: 4 }"));
  // The title was edited after the claim, so 'b' wins over the answer's 'a', and its number 6 is
  // the one mark left. The star was claimed and not touched again, so the server's copy counts:
  // the answer has no star, and it is gone. The rest, such as sequence 6 and unread_count 3, is
  // the server's.
  EXPECT_EQ(Stored<Thread>("tttAA000001"),
            Record<Thread>("id: 'tttAA000001' root_id: 'tttAA000001' "
                           "sequence: 6 title: 'b' unread_count: 3 dirty: 6 "
                           "part_checksum: 4 source: SAVE_PAYLOADS")
                .ShortDebugString());
  EXPECT_EQ(data_.Value("checksum/object/tttAA000001"), checksum);
  EXPECT_EQ(data_.Keys("dirty/"), Texts{"dirty/tttAA000001"});
  EXPECT_EQ(Claim().threads(0).title(), "b");
}

// Some edits are marked by one field and made in others.
TEST_F(AnswersTest, EditsMadeMeanwhileStayWhole) {
  const std::string temp_id = "temp:D0123456789abcdef0123456789abcde";
  EXPECT_TRUE(Write(
      Record<Message>("id: '" + temp_id + "' text: 'helo' dirty: 1"),
      Record<User>("id: 'uuuAE000001' sequence: 1 language: 'en' dirty: 51")));
  const Payload sent = Claim();
  {
    Edit edit(storage(), &changes_);
    auto* message = edit.Read<Message>(temp_id);
    message->set_text("hello");
    // The text itself is not marked. UnsentFields has to derive it from the mark of the bundle, or
    // the answer's 'helo' would replace 'hello' while the bundle stayed marked.
    edit.Changed(message, {Message::kEditMessageBundleFieldNumber});
    auto* user = edit.Read<User>("uuuAE000001");
    user->add_element_preferences()->set_element_config_id("e");
    user->add_dirty_element_preferences()->add_keys("k");
    // The same for the user: the list of the changed keys has no mark of its own, and is kept
    // because the preferences are marked.
    edit.Changed(user, {User::kElementPreferencesFieldNumber});
    EXPECT_TRUE(edit.Commit());
  }
  EXPECT_TRUE(Answer(sent,
                     "messages { id: 'mmmAD000001' sequence: 7 text: 'helo' "
                     "temp_id: '" +
                         temp_id +
                         "' } "
                         "users { id: 'uuuAE000001' sequence: 7 }"));
  // Both records must be claimed again, the message now under the server's id, with what the
  // answers did not have: the corrected text and the changed keys.
  const Payload next = Claim();
  EXPECT_EQ(next.messages(0).id(), "mmmAD000001");
  EXPECT_EQ(next.messages(0).text(), "hello");
  EXPECT_EQ(next.users(0).dirty_element_preferences_size(), 1);
}

TEST_F(AnswersTest, WhatIsLeftOutIsSettled) {
  // This id also begins with "temp:", yet Revert treats it as one that is there to stay: it just
  // clears the marks of the paragraph. The message under temp:D1 is deleted, as a record made here
  // that the server ignored.
  const std::string paragraph = "temp:C:abc0123456789abcdef0123456789abcdef";
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: '" + paragraph + "' alt_rtml: 'a' }"));
  EXPECT_TRUE(
      Write(Record<Message>("id: 'temp:D1' thread_id: 'tttAA000001' "
                            "text: 'secret' dirty: 13")));
  EXPECT_TRUE(Answer(Claim(), ""));

  const auto section = storage()->Read<Section>(paragraph);
  EXPECT_EQ(section->dirty_size() + section->pending_size(), 0);
  EXPECT_EQ(section->alt_rtml(), "a");
  EXPECT_FALSE(section->deleted());
  EXPECT_TRUE(storage()->Read<Message>("temp:D1")->deleted());
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  // The lines are compared in full, so this also shows that a record is logged by its id alone,
  // without its text.
  EXPECT_EQ(
      log_.errors(),
      (Texts{"Save payloads did not send back a response for " + paragraph +
                 ". We are clearing pending bits on our local copy in hopes "
                 "the server will eventually send us the update.",
             "Save payloads did not send back a response for temp:D1. This is "
             "a bad bug - the network ignored our object and we have to delete "
             "the local copy."}));
}

// What is hidden here since an answer left it out is not deleted for others.
TEST_F(AnswersTest, WhatWasLeftOutIsSentAsTheUserLeftIt) {
  const std::string paragraph = "temp:C:abc0123456789abcdef0123456789abcdef";
  // The pointer only tells the lambda which type to read and is never followed, so null will do. A
  // field other than the deletion is just marked, with its value left as it is.
  const auto edit = [this]<typename T>(T*, const std::string& id, int field) {
    Edit edit(storage(), &changes_);
    auto* record = edit.Read<T>(id);
    if (field == T::kDeletedFieldNumber) record->set_deleted(true);
    edit.Changed(record, {field});
    EXPECT_TRUE(edit.Commit());
  };
  EXPECT_TRUE(
      Write(Record<Thread>("id: 'temp:A1' title: 'a' dirty: 1"),
            Record<Message>("id: 'temp:D1' thread_id: 'temp:A1' dirty: 1")));
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: '" + paragraph + "' alt_rtml: 'a' }"));
  // From here on the three records differ: the message and the paragraph are edited again before
  // the answer, the thread is not. So Revert moves the sent marks of the first two back to dirty,
  // and deletes the thread.
  const Payload sent = Claim();
  edit((Message*)nullptr, "temp:D1", Message::kTextFieldNumber);
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: '" + paragraph + "' position: 'b' }"));
  EXPECT_TRUE(Answer(sent, ""));

  // What was edited meanwhile goes out as new again.
  Payload next = Claim();
  // The thread is deleted in the store by now, but Revert does not mark that as an edit, so there
  // is nothing to send.
  EXPECT_EQ(next.threads_size(), 0);
  // Two marks are the one that was sent before and the one made meanwhile. With the newer one
  // alone, the server would get a new record that lacks the earlier edit.
  EXPECT_EQ(next.messages(0).dirty_size(), 2);
  EXPECT_EQ(next.sections(0).dirty_size(), 2);

  edit((Thread*)nullptr, "temp:A1", Thread::kTitleFieldNumber);
  next = Claim();
  // An edit of the title sends the thread again. The deletion is held back from the payload, while
  // the store keeps it: it came from Revert and not from the user.
  EXPECT_EQ(next.threads(0).title(), "a");
  EXPECT_FALSE(next.threads(0).deleted());
  EXPECT_TRUE(storage()->Read<Thread>("temp:A1")->deleted());
  // Now the deletion is marked as an edit, so it has to be sent along.
  edit((Thread*)nullptr, "temp:A1", Thread::kDeletedFieldNumber);
  EXPECT_TRUE(Claim().threads(0).deleted());
  EXPECT_TRUE(Claim().threads(0).deleted());  // it is still unanswered
}

TEST_F(AnswersTest, AnswersThatTellNothingNewAreDropped) {
  const std::string thread =
      "id: 'tttAA000001' root_id: 'tttAA000001' modality: 2 ";
  // MergeRecord drops an answer only if it is not newer and nothing is pending, as in the first
  // case. In the second the sequences are equal, but the higher overlay_sequence makes it newer.
  // In the last two it is not newer, but the pending mark 6 has to be settled, so it is written
  // even when its sequence is 8 against 9. The warnings are for records without edits, so these
  // two have none.
  const struct {
    std::string stored;
    std::string answer;
    bool is_written;
    Texts warnings;
  } cases[] = {
      {"sequence: 9",
       "sequence: 8",
       false,
       {"ID tttAA000001 was sent in a save-payloads but is now neither dirty "
        "nor pending",
        "ID tttAA000001 will not be saved"}},
      {"sequence: 9 overlay_sequence: 1",
       "sequence: 9 overlay_sequence: 2",
       true,
       {"ID tttAA000001 was sent in a save-payloads but is now neither dirty "
        "nor pending",
        "ID tttAA000001 will be saved with data syncer.Thread of 47 bytes"}},
      {"sequence: 9 pending: 6", "sequence: 9", true, {}},
      {"sequence: 9 pending: 6", "sequence: 8", true, {}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.stored + " / " + c.answer);
    const LogLines log;
    EXPECT_TRUE(Write(Record<Thread>(thread + c.stored)));
    Payload sent;
    // The id is enough here: it enters sent_ids_, without which MergeRecord would not warn about a
    // record that has no edits.
    sent.add_threads()->set_id("tttAA000001");
    EXPECT_TRUE(
        Answer(sent, "threads { title: 'new' " + thread + c.answer + "}"));
    EXPECT_EQ(storage()->Read<Thread>("tttAA000001")->title(),
              c.is_written ? "new" : "");
    EXPECT_EQ(log.warnings(), c.warnings);
  }
  // Two cases have an older answer, but only the last one is counted. In the first nothing is
  // pending, so TellsMore returns before it compares the sequences.
  ASSERT_EQ(data_.delegate.metrics.size(), 1u);
  EXPECT_EQ(data_.delegate.metrics[0].first,
            "save_payloads_older_sequence_number_error");
  EXPECT_EQ(data_.delegate.metrics[0].second,
            (TestDelegate::Arguments{{"object_id", "tttAA000001"},
                                     {"local_seq", "9"},
                                     {"response_seq", "8"}}));
}

TEST_F(AnswersTest, CellsOfNoThreadFailTheAnswerAndStayClaimed) {
  const std::string cell = "{ id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }";
  EXPECT_TRUE(UpdateFromEditor("sections " + cell));
  // The entry has no thread_id, so MergeCells finds a row whose thread id is not that of a thread.
  // Run then returns before RevertCells, which would otherwise take the cell for one left out and
  // clear its pending mark.
  EXPECT_FALSE(
      Answer(Claim(), "document_cell_sections { cell_sections " + cell + " }"));
  EXPECT_EQ(data_.Keys("chunk/"), Texts{"chunk/tttAA000001/rrrAC000001"});
  EXPECT_TRUE(storage()->UnclaimDirtyObjects());
  EXPECT_EQ(Claim().document_cell_sections_size(), 1);
}

TEST_F(AnswersTest, RecordsUnderForeignIdsFailTheAnswerAndStayClaimed) {
  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 13")));
  const Payload sent = Claim();
  // The first message comes under an id of another type. MergeRecord skips it and goes on, so the
  // third one is stored all the same, and the failure is only returned at the end of Run.
  EXPECT_FALSE(Answer(sent,
                      "messages { id: 'uuuAE000002' temp_id: 'temp:D1' } "
                      "messages { id: 'temp:D2' temp_id: 'temp:D2' } "
                      "messages { id: 'mmmAD000001' text: 'b' }"));
  // What came without a sequence is kept, but not counted.
  EXPECT_EQ(storage()->Read<Message>("mmmAD000001")->text(), "b");
  EXPECT_EQ(data_.Keys("checksum/"), Texts());
  // The temporary id is noted as answered before the type of the new id is checked. Without that,
  // RevertRecord would delete the message as one left out, and the edit could not be sent again.
  EXPECT_EQ(storage()->Read<Message>("temp:D1")->pending_size(), 1);
  EXPECT_EQ(data_.Keys("object/E/"), Texts());
  EXPECT_TRUE(storage()->UnclaimDirtyObjects());
  EXPECT_EQ(Claim().messages(0).text(), "a");
}

TEST_F(AnswersTest, CellsFollowTheirThreadRowAndColumn) {
  // A new document with a cell, and another row that is edited while the first
  // one is saved.
  thread_id_ = "temp:A1";
  // The editor's updates below are for this thread and document, both still under temporary ids. A
  // cell's id holds the ids of its row and its column, so it changes along with them.
  document_id_ = "temp:B1";
  EXPECT_TRUE(
      Write(Record<Thread>("id: 'temp:A1' document_id: 'temp:B1' dirty: 1"),
            Record<Section>("id: 'temp:C1' thread_id: 'temp:A1' dirty: 1"),
            Record<Section>("id: 'temp:C2' thread_id: 'temp:A1' dirty: 1")));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:s:temp:C1;temp:C2' alt_rtml: 'a' }"));
  const Payload sent = Claim();
  ASSERT_EQ(sent.document_cell_sections(0).cell_sections_size(), 1);
  // Row temp:C3 is neither stored as a section nor part of the payload. Its cell must still move
  // to the new thread when the answer comes, and stay unsent.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:s:temp:C3;temp:C2' alt_rtml: 'b' }"));

  EXPECT_TRUE(Answer(
      sent,
      "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
      "  document_id: 'dddAB000001' temp_id: 'temp:A1' } "
      "sections { id: 'rrrAC000001' thread_id: 'tttAA000001' sequence: 1 "
      "  temp_id: 'temp:C1' } "
      "sections { id: 'cccAC000001' thread_id: 'tttAA000001' sequence: 1 "
      "  temp_id: 'temp:C2' } "
      "document_cell_sections { thread_id: 'tttAA000001' "
      "  document_id: 'dddAB000001' cell_sections { sequence: 1 "
      "    id: 's:rrrAC000001;cccAC000001' temp_id: 'temp:s:temp:C1;temp:C2' "
      "    parents { ids: 'rrrAC000001' ids: 'cccAC000001' } } }"));
  // Row temp:C1 has moved to its new id. The other one moved to the new thread but keeps its
  // temporary row id, as the answer has none for it. It is also the only row still marked as
  // having edits.
  EXPECT_EQ(data_.Keys("chunk/"), (Texts{"chunk/tttAA000001/rrrAC000001",
                                         "chunk/tttAA000001/temp:C3"}));
  EXPECT_EQ(data_.Keys("dchunk/"), Texts{"dchunk/tttAA000001/temp:C3"});
  CellChunk chunk;
  // The old ids of the thread and the row still lead to the chunk when they are followed.
  EXPECT_TRUE(
      storage()->ReadCellChunk("temp:A1", "temp:C1", &chunk, /*follow=*/true));
  EXPECT_EQ(chunk.document_id(), "dddAB000001");
  EXPECT_EQ(chunk.rows(0).row_id(), "rrrAC000001");
  // The answered cell has to take the place of the one under temp:C2. Otherwise the row would have
  // the same cell twice, once for each id of the column.
  ASSERT_EQ(chunk.rows(0).cells_size(), 1);
  EXPECT_EQ(chunk.rows(0).cells(0).col_id(), "cccAC000001");
  EXPECT_EQ(chunk.rows(0).cells(0).cell_section().id(),
            "s:rrrAC000001;cccAC000001");
  EXPECT_TRUE(changes_.temp_ids().contains("temp:s:temp:C1;temp:C2"));
  EXPECT_TRUE(
      storage()->ReadCellChunk("tttAA000001", "temp:C3", &chunk, false));
  EXPECT_EQ(chunk.document_id(), "dddAB000001");

  // The editor still names the column as it knew it.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:s:temp:C1;temp:C2' alt_rtml: 'c' }"));
  // The edit 'c' is not sent yet, so an update must not replace it with 'd', even at sequence 9.
  EXPECT_TRUE(
      Apply("document_cell_sections { thread_id: 'tttAA000001' cell_sections { "
            "  id: 's:rrrAC000001;cccAC000001' sequence: 9 alt_rtml: 'd' } }"));
  EXPECT_TRUE(storage()->ReadCellChunk("tttAA000001", "rrrAC000001", &chunk,
                                       /*follow=*/false));
  // Still one cell: the edit that named temp:C2 went into the cell of cccAC000001 and did not make
  // a second one.
  ASSERT_EQ(chunk.rows(0).cells_size(), 1);
  EXPECT_EQ(chunk.rows(0).cells(0).col_id(), "cccAC000001");
  EXPECT_EQ(chunk.rows(0).cells(0).cell_section().alt_rtml(), "c");

  // Whoever typed in a cell before may have left it any id as its former one.
  EXPECT_TRUE(Answer(Claim(),
                     "document_cell_sections { thread_id: 'tttAA000001' "
                     "  cell_sections { sequence: 9 temp_id: 'tttAA000002' "
                     "    id: 's:rrrAC000001;cccAC000001' } }"));
  // MergeRow tells the editor of a former id only if it has the prefix of a temporary cell. Else
  // the id of a thread would be announced as replaced by that of a cell.
  EXPECT_FALSE(changes_.temp_ids().contains("tttAA000002"));
}

// Cells that were typed while their thread and row were saved go with these at
// once, and of what fails the editor hears nothing.
TEST_F(AnswersTest, AFailureLeavesNothingBetweenOldAndNewIds) {
  thread_id_ = "temp:A1";
  EXPECT_TRUE(
      Write(Record<Thread>("id: 'temp:A1' dirty: 1"),
            Record<Section>("id: 'temp:C1' thread_id: 'temp:A1' dirty: 1"),
            Record<Section>("id: 'temp:C2' thread_id: 'temp:A1' dirty: 1")));
  const Payload sent = Claim();
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:s:temp:C1;temp:C2' alt_rtml: 'a' }"));
  // Only writes with the column's new id fail. The thread and the row come before it and are each
  // committed by themselves, so the failure strikes with two of three ids replaced.
  env_.fails = [](const leveldb::Slice& data) {
    return data.ToString().find("cccAC000001") != std::string::npos;
  };
  // Starts afresh, so that the counts below are of what this answer tells and not of the earlier
  // writes.
  changes_ = Changes(Changes::SERVER);
  EXPECT_FALSE(Answer(sent,
                      "threads { id: 'tttAA000001' root_id: 'tttAA000001' "
                      "  sequence: 1 temp_id: 'temp:A1' } "
                      "sections { id: 'rrrAC000001' thread_id: 'tttAA000001' "
                      "  sequence: 1 temp_id: 'temp:C1' } "
                      "sections { id: 'cccAC000001' thread_id: 'tttAA000001' "
                      "  sequence: 1 temp_id: 'temp:C2' }"));
  // The row with the unsent cell is already under both new ids, and its mark has moved with it.
  // Nothing is left under the old ones.
  EXPECT_EQ(data_.Keys("chunk/"), Texts{"chunk/tttAA000001/rrrAC000001"});
  EXPECT_EQ(data_.Keys("dchunk/"), Texts{"dchunk/tttAA000001/rrrAC000001"});
  ChangesData told;
  changes_.SerializeForJs(&told);
  // Two are the thread and the row. The column could not be stored, so the editor must not learn
  // of its new id.
  EXPECT_EQ(told.ids_size(), 2);
  EXPECT_EQ(told.temp_ids_size(), 2);
  for (const auto& name : told.index_temp_ids()) {
    EXPECT_FALSE(name.temp_id().ends_with("temp:C2")) << name.temp_id();
  }
}

// The server left a record out of an answer, and sent it after all.
TEST_F(AnswersTest, EditsOfARecordStoredTwiceStay) {
  const std::string message =
      "messages { id: 'mmmAD000001' root_id: 'tttAA000001' text: 'a' "
      "temp_id: 'temp:D1' sequence: ";
  EXPECT_TRUE(Write(Record<Message>("id: 'temp:D1' text: 'a' dirty: 1")));
  EXPECT_TRUE(Answer(Claim(), ""));
  // The message now comes as an update under the server's id, after the answer without it had the
  // copy under temp:D1 deleted.
  EXPECT_TRUE(Apply(message + "1 }"));
  const auto edit_text = [this](const std::string& text) {
    Edit edit(storage(), &changes_);
    auto* stored = edit.Read<Message>("mmmAD000001");
    stored->set_text(text);
    edit.Changed(stored, {Message::kTextFieldNumber});
    EXPECT_TRUE(edit.Commit());
  };
  edit_text("b");
  const Payload sent = Claim();
  edit_text("c");
  // Three texts meet here: 'a' in the answer, 'b' that was claimed and 'c' that is still unsent.
  // If MergeRecord finds a copy under the temporary id as well, Merge works from that one, which
  // has no 'c'. KeepEdits has to take it from the copy under the server's id.
  EXPECT_TRUE(Answer(sent, message + "2 }"));
  EXPECT_EQ(data_.Keys("object/"), Texts{"object/D/mmmAD000001"});
  const Payload next = Claim();
  ASSERT_EQ(next.messages_size(), 1);
  EXPECT_EQ(next.messages(0).text(), "c");
}

TEST_F(AnswersTest, CellsThatAreLeftOutAreSettled) {
  StoreRowAndColumn("id: 'rrrAC000001'", "id: 'cccAC000001'");
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  Payload sent = Claim();
  // Stands for a cell that was sent but is no longer in the store. RevertCells gets an empty cell
  // for it and returns false, so that it is not created: the row has one cell at the end, not two.
  Section* unknown =
      sent.mutable_document_cell_sections(0)->add_cell_sections();
  unknown->set_id("s:rrrAC000001;cccAC000002");
  EXPECT_TRUE(Answer(sent, ""));
  EXPECT_EQ(data_.Keys("dchunk/"), Texts());
  CellChunk chunk;
  EXPECT_TRUE(
      storage()->ReadCellChunk("tttAA000001", "rrrAC000001", &chunk, false));
  EXPECT_EQ(chunk.rows(0).cells_size(), 1);
}

TEST_F(AnswersTest, AFailedCellRowFailsTheAnswerButNotTheRest) {
  StoreRowAndColumn("id: 'rrrAC000001'", "id: 'cccAC000001'");
  EXPECT_TRUE(Write(Record<Message>(
      "id: 'mmmAD000001' thread_id: 'tttAA000001' sequence: 1 dirty: 13")));
  const std::string cell =
      "id: 's:rrrAC000001;cccAC000001' parents { ids: 'rrrAC000001' "
      "ids: 'cccAC000001' } alt_rtml: 'a'";
  EXPECT_TRUE(UpdateFromEditor("sections { " + cell + " }"));
  const Payload sent = Claim();
  // This also matches the keys that begin with "dchunk/", so neither a row nor its mark can be
  // written, while other records can.
  env_.fails = [](const leveldb::Slice& data) {
    return data.ToString().find("chunk/") != std::string::npos;
  };
  // The message is left out of the answer and the row cannot be stored. Run remembers the failed
  // row, still settles the message, and only then returns false.
  EXPECT_FALSE(Answer(sent,
                      "document_cell_sections { thread_id: 'tttAA000001' "
                      "cell_sections { sequence: 2 " +
                          cell + " } }"));
  EXPECT_TRUE(changes_.leveldb_write_error());
  // The message was settled in spite of the failure.
  EXPECT_EQ(data_.Keys("dirty/"), Texts());
  env_.fails = nullptr;
  EXPECT_TRUE(storage()->UnclaimDirtyObjects());
  // The failed cell was not taken for one left out, so its edit is still there to be sent again.
  EXPECT_EQ(Claim().document_cell_sections(0).cell_sections_size(), 1);
}

}  // namespace
}  // namespace syncer
