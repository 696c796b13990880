/*
 * Checks how edits sent as text protos end up in a store that is then read back. A test first
 * writes records with Store, Write or Apply, then calls UpdateFromEditor, and reads the result
 * from storage or from the raw keys in data_. The fixture members thread_id_, document_id_ and
 * rollout_state_ shape the update, so a test sets them before the call that depends on them.
 * Timestamps are compared exactly, so the tests need a clock that stands still while they run.
 */
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class EditorMergeTest : public StorageTest {
 protected:
  // Puts the section into the thread and document that most tests edit. A test that needs other
  // ids there, such as 'temp:B1', writes the whole record itself.
  bool Store(const std::string& section) {
    return Write(
        Record<Section>("thread_id: 'tttAA000001' document_id: "
                        "'dddAB000001' " +
                        section));
  }
};

TEST_F(EditorMergeTest, EditedFieldsReplaceTheStoredOnes) {
  // Field 8 is dirty beforehand, to show that an edit adds to the dirty fields instead of
  // replacing them.
  EXPECT_TRUE(Store(
      "id: 'sssAC000001' sequence: 7 alt_rtml: 'a' position: 'm' dirty: 8 "
      "edited_by_user_ids: 'u1' parents { ids: 'p1' ids: 'p2' }"));
  // Carries bookkeeping fields next to the changes. Neither sequence, local_sequence nor pending
  // may become dirty; local_sequence is still merged, while pending is dropped.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'sssAC000001' sequence: 7 local_sequence: 3 pending: 1 "
      "alt_rtml: 'b' edited_by_user_ids: 'u2' parents { ids: 'p3' } }"));
  const std::string now = std::to_string(timestamp());
  // The two kinds of fields merge differently. The repeated edited_by_user_ids grows to 'u1',
  // 'u2', since MergeFrom appends, but parents is a message and is cleared first, so 'p1' and 'p2'
  // are gone and only 'p3' is left. The three changed fields add 13, 14 and 31 to the dirty 8.
  EXPECT_EQ(Stored<Section>("sssAC000001"),
            Record<Section>(
                "thread_id: 'tttAA000001' document_id: 'dddAB000001' "
                "id: 'sssAC000001' sequence: 7 alt_rtml: 'b' position: 'm' "
                "dirty: [8, 13, 14, 31] edited_by_user_ids: ['u1', 'u2'] "
                "parents { ids: 'p3' } local_sequence: 3 merged_state: LOCAL "
                "updated_usec: " +
                now)
                .ShortDebugString());

  // This id has exactly 11 characters, the least that CanMerge accepts for a new section.
  EXPECT_TRUE(UpdateFromEditor("sections { id: 'temp:C:ab01' alt_rtml: 'a' }"));
  // Only a new section gets created_usec, and it has no sequence yet. The thread and document ids
  // come from the update, as the edit names neither.
  EXPECT_EQ(
      Stored<Section>("temp:C:ab01"),
      Record<Section>("thread_id: 'tttAA000001' document_id: 'dddAB000001' "
                      "id: 'temp:C:ab01' alt_rtml: 'a' merged_state: LOCAL "
                      "dirty: 14 created_usec: " +
                      now + " updated_usec: " + now)
          .ShortDebugString());
}

// The server merges by the sequence that the edit began with.
TEST_F(EditorMergeTest, TheEditsSequenceStaysWhereTheServerNeedsIt) {
  // The stored sequence is 7 in each case, and the third column is what must be stored afterwards.
  // An older 6 survives when the stored state is NETWORK or missing, and gives way to 7 when it is
  // LOCAL. An edit without a sequence counts as 0 and leaves the 7 alone. The last two cases log
  // an error but are merged all the same, with the sequence of the edit.
  const struct {
    std::string stored;
    std::string edit;
    int sequence;
    std::string error;
  } cases[] = {{"merged_state: NETWORK", "sequence: 7", 7, ""},
               {"merged_state: NETWORK", "sequence: 6", 6, ""},
               {"merged_state: LOCAL", "sequence: 6", 7, ""},
               {"merged_state: MERGED_FROM_LOCAL", "", 7, ""},
               {"source: LISTEN", "sequence: 6", 6,
                "BUG: Sequence number skip-ahead race condition when saving "
                "section, but local section has source LISTEN and is missing "
                "merged_state(). This will result in duplicated data."},
               {"merged_state: LOCAL", "sequence: 8", 8,
                "SERIOUS ERROR: Input section has a _greater_ sequence number "
                "than the local DB. This should not be possible. "
                "id=sssAC000001 local=7 input=8"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.stored + " / " + c.edit);
    // Collects anew in each turn, so that the error of one case isn't counted in the next.
    const LogLines log;
    // Storing the section again also removes the merged_state that the turn before left behind,
    // which the LISTEN case needs to be absent.
    EXPECT_TRUE(
        Store("id: 'sssAC000001' sequence: 7 part_checksum: 1 " + c.stored));
    EXPECT_TRUE(UpdateFromEditor("sections { id: 'sssAC000001' alt_rtml: 'b' " +
                                 c.edit + " }"));
    EXPECT_EQ(storage()->Read<Section>("sssAC000001")->sequence(), c.sequence);
    EXPECT_EQ(log.errors(), c.error.empty() ? Texts() : Texts{c.error});
  }
}

TEST_F(EditorMergeTest, EditsOfOneSectionAddUp) {
  EXPECT_TRUE(
      Write(Record<Section>("id: 'temp:C1' thread_id: 'tttAA000001' "
                            "document_id: 'dddAB000001' dirty: 1")));
  // From here on the section is stored as 'sssAC000001' but can still be read as 'temp:C1'.
  EXPECT_TRUE(Answer(Claim(),
                     "sections { id: 'sssAC000001' sequence: 1 temp_id: "
                     "'temp:C1' thread_id: 'tttAA000001' }"));
  // Each pair must meet in one copy before anything is written. The first pair names one section
  // by its old and its new id, which works because Find keeps it under the id it is stored with.
  // The second edit of 'temp:C:new1' finds the section that the first one added in memory.
  // 'temp:C1' is too short for a new section, but CanMerge measures the stored id.
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: 'temp:C1' alt_rtml: 'a' } "
                       "sections { id: 'sssAC000001' trace_id: 'b' } "
                       "sections { id: 'temp:C:new1' alt_rtml: 'a' } "
                       "sections { id: 'temp:C:new1' trace_id: 'b' } "
                       "sections { id: 's:r1;c1aaaaaaaa' alt_rtml: 'a' } "
                       "sections { id: 's:r1;c1aaaaaaaa' trace_id: 'b' }"));
  for (const char* id : {"sssAC000001", "temp:C:new1"}) {
    const auto section = storage()->Read<Section>(id);
    EXPECT_EQ(section->alt_rtml() + section->trace_id(), "ab");
    EXPECT_EQ(section->dirty_size(), 2);
  }
  CellChunk chunk;
  EXPECT_TRUE(storage()->ReadCellChunk("tttAA000001", "r1", &chunk, false));
  ASSERT_EQ(chunk.rows(0).cells_size(), 1);
  EXPECT_EQ(chunk.rows(0).cells(0).cell_section().dirty_size(), 2);
  // The cell isn't among these keys, as it is kept in the chunk of its row.
  EXPECT_EQ(data_.Keys("object/C/"),
            (Texts{"object/C/sssAC000001", "object/C/temp:C:new1"}));
}

TEST_F(EditorMergeTest, MalformedEditsAreLeftOut) {
  EXPECT_TRUE(Store("id: 'sssAC000001' sequence: 7 part_checksum: 1"));
  const Texts keys = data_.Keys();
  // Eight edits give seven errors: the first one names a stored section and changes nothing, which
  // is skipped silently. The others fail for having no changed field, an id that is too short, an
  // id of another type or none, or a cell id without a column.
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: 'sssAC000001' sequence: 7 } "
                       "sections { id: 'sssAC000002' local_sequence: 1 } "
                       "sections { id: 'temp:C:ab' alt_rtml: 'a' } "
                       "sections { id: 'tttAA000001' alt_rtml: 'a' } "
                       "sections { alt_rtml: 'a' } "
                       "sections { id: 's:r;c' alt_rtml: 'a' } "
                       "sections { id: 's:r0000000000' alt_rtml: 'a' } "
                       "sections { id: 's:rrrAC000001;cccAC000001' }"));
  EXPECT_EQ(log_.errors().size(), 7u);
  // Cells that the server could place nowhere would keep it from saving.
  for (const char* thread_id : {"", "dddAB000001"}) {
    // A cell needs a thread id of type THREAD. Neither the empty id nor that of a document is one,
    // so each turn adds one error, from 7 to 9.
    thread_id_ = thread_id;
    EXPECT_TRUE(UpdateFromEditor(
        "sections { id: 's:rrrAC000001;cccAC000001' alt_rtml: 'a' }"));
  }
  // Compares all keys with those from before the edits, so a rejected edit may not leave even an
  // index entry behind.
  EXPECT_EQ(data_.Keys(), keys);
  EXPECT_EQ(log_.errors().size(), 9u);
}

TEST_F(EditorMergeTest, APathFollowsThePositionsAboveIt) {
  rollout_state_.set_syncer_position_path_update(true);
  EXPECT_TRUE(
      Store("id: 'lllAC000001' type: LIST_TYPE position: 'b' "
            "position_path: 'b'"));
  EXPECT_TRUE(
      Store("id: 'iiiAC000001' position: 'c' position_path: 'b-c' "
            "parents { ids: 'lllAC000001' "
            "container_id: 'lllAC000001' }"));
  EXPECT_TRUE(
      Store("id: 'iiiAC000002' position: 'd' position_path: 'b-d' "
            "parents { ids: 'lllAC000001' "
            "container_id: 'lllAC000001' }"));
  const auto path = [this](const std::string& id) {
    return storage()->Read<Section>(id)->position_path();
  };

  // Typing looks at no other section than those above.
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: 'iiiAC000001' alt_rtml: 'a' } "
                       "sections { id: 'temp:C:new1' position: 'e' "
                       "  parents { ids: 'iiiAC000002' } }"));
  // No stored container was edited, so the ids of all sections aren't asked for. The path 'b-d-e'
  // comes from following the parents upwards, from 'iiiAC000002' to the list.
  EXPECT_EQ(section_ids_calls_, 0);
  EXPECT_EQ(path("iiiAC000001"), "b-c");
  EXPECT_EQ(path("temp:C:new1"), "b-d-e");

  // Moving the list touches its container, which is the list itself as the edit names no parents.
  // 'iiiAC000001' gets its path as an edited section, after all edits are merged, so it sees both
  // 'x' and 'z'. 'iiiAC000002' wasn't edited and is reached only through the ids of all sections.
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: 'lllAC000001' position: 'x' } "
                       "sections { id: 'iiiAC000001' position: 'z' }"));
  EXPECT_EQ(section_ids_calls_, 1);
  EXPECT_EQ(path("iiiAC000001"), "x-z");
  EXPECT_EQ(path("iiiAC000002"), "x-d");
  EXPECT_EQ(storage()->Read<Section>("iiiAC000002")->dirty(0),
            Section::kPositionPathFieldNumber);
  EXPECT_EQ(data_.Ids("Section/dddAB000001").size(), 4u);

  // A section may name its parent by the id that this one had before.
  data_.db->Put("tempid/temp:C1", "iiiAC000001");
  EXPECT_TRUE(
      Store("id: 'iiiAC000003' position: 'y' parents { ids: 'temp:C1' }"));
  EXPECT_TRUE(UpdateFromEditor("sections { id: 'iiiAC000003' alt_rtml: 'a' }"));
  // The parent has to be found under 'temp:C1' as well as under its present id, or 'x-z' would be
  // missing here.
  EXPECT_EQ(path("iiiAC000003"), "x-z-y");

  // The server may send an id that is too short for an edit.
  EXPECT_TRUE(
      Apply("sections { id: 'temp:C:ab' sequence: 1 part_checksum: 1 "
            "  thread_id: 'tttAA000001' document_id: 'dddAB000001' "
            "  parents { ids: 'lllAC000001' container_id: 'lllAC000001' } }"));
  // The short id has 9 characters and must be passed over when the paths below the list are
  // renewed: MergeEditorSections ends the process by a CHECK on ids under 11.
  EXPECT_TRUE(UpdateFromEditor("sections { id: 'lllAC000001' position: 'v' }"));
  EXPECT_EQ(path("iiiAC000002"), "v-d");
  EXPECT_EQ(path("temp:C:ab"), "");

  // A highlight that was deleted before it was saved, and that an answer left
  // out, stays as it is.
  EXPECT_TRUE(
      Store("id: 'temp:C2000000' section_class: CONTROL_CLASS deleted: true "
            "type: CONTROL_HIGHLIGHT_TYPE "
            "parents { ids: 'lllAC000001' container_id: 'lllAC000001' }"));
  // This id is long enough, so only the IsLeftOut check keeps the highlight out. Merging a path
  // into it would clear deleted and mark it dirty.
  EXPECT_TRUE(UpdateFromEditor("sections { id: 'lllAC000001' position: 'u' }"));
  EXPECT_EQ(path("iiiAC000002"), "u-d");
  EXPECT_EQ(path("temp:C2000000"), "");
  EXPECT_EQ(data_.Keys("dirty/temp:C2000000"), Texts());
  EXPECT_TRUE(storage()->Read<Section>("temp:C2000000")->deleted());

  // A list may name its document by the id that this one had before.
  data_.db->Put("tempid/temp:B1", "dddAB000001");
  EXPECT_TRUE(
      Write(Record<Section>("id: 'lllAC000002' position: 'k' "
                            "thread_id: 'tttAA000001' document_id: 'temp:B1'"),
            Record<Section>("id: 'iiiAC000004' position: 'l' "
                            "thread_id: 'tttAA000001' document_id: 'temp:B1' "
                            "parents { ids: 'lllAC000002' }")));
  // LoadParents takes a parent only from the edited document, and compares by the present id.
  // Comparing 'temp:B1' as it stands would leave the list, and its 'k', out of the path.
  EXPECT_TRUE(UpdateFromEditor("sections { id: 'iiiAC000004' alt_rtml: 'a' }"));
  EXPECT_EQ(path("iiiAC000004"), "k-l");

  // Two sections that are each other's parent.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'iiiAC000001' parents { ids: 'iiiAC000002' } } "
      "sections { id: 'iiiAC000002' parents { ids: 'iiiAC000001' } }"));
}

TEST_F(EditorMergeTest, ItemsFollowAListThatMovesWithinItsContainer) {
  rollout_state_.set_syncer_position_path_update(true);
  // Closes the parents message too, so the edit below adds one more brace for its section.
  const std::string in_table = "container_id: 'bbbAC000001' } ";
  EXPECT_TRUE(
      Store("id: 'bbbAC000001' type: TABLE_BODY_TYPE position: 'b' "
            "position_path: 'b'"));
  EXPECT_TRUE(
      Store("id: 'lllAC000001' type: LIST_TYPE position: 'c' "
            "position_path: 'b-c' parents { ids: 'bbbAC000001' " +
            in_table));
  EXPECT_TRUE(
      Store("id: 'iiiAC000001' position: 'd' position_path: 'b-c-d' "
            "parents { ids: 'lllAC000001' " +
            in_table));
  // The item's parent is the list, but its container is the table body. The edit of the list
  // therefore has to mark 'bbbAC000001' as touched, taken from its own parents; marking the list
  // would miss the item.
  EXPECT_TRUE(
      UpdateFromEditor("sections { id: 'lllAC000001' position: 'x' "
                       "parents { ids: 'bbbAC000001' " +
                       in_table + "}"));
  EXPECT_EQ(storage()->Read<Section>("iiiAC000001")->position_path(), "b-x-d");
}

// The editor may know a document that was saved by its temporary ids.
TEST_F(EditorMergeTest, EditsGoToTheIdsThatTheServerGave) {
  const auto answer = [](const std::string& field, const std::string& id,
                         const std::string& temp_id) {
    return field + " { id: '" + id + "' temp_id: '" + temp_id +
           "' sequence: 1 root_id: 'tttAA000001' thread_id: 'tttAA000001' } ";
  };
  EXPECT_TRUE(Write(Record<Thread>("id: 'temp:A1' dirty: 1"),
                    Record<Document>("id: 'temp:B1' dirty: 1"),
                    Record<Section>("id: 'temp:C1' dirty: 1")));
  EXPECT_TRUE(Answer(Claim(),
                     "threads { id: 'tttAA000001' root_id: 'tttAA000001' "
                     "  sequence: 1 temp_id: 'temp:A1' }" +
                         answer("documents", "dddAB000001", "temp:B1") +
                         answer("sections", "rrrAC000001", "temp:C1")));
  thread_id_ = "temp:A1";
  document_id_ = "temp:B1";
  // Old ids appear in every place where an edit can hold one: as a parent, as the section's own
  // id, as its document and as the row within a cell id. The checks below look at the index and
  // chunk keys, where an old id left in place would file the record apart from the others.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:C:new1' parents { ids: 'temp:C1' } } "
      "sections { id: 'temp:C1' document_id: 'temp:B1' alt_rtml: 'a' } "
      "sections { id: 'temp:s:temp:C1;cccAC000001' alt_rtml: 'a' }"));
  EXPECT_EQ(data_.Keys("chunk/"), Texts{"chunk/tttAA000001/rrrAC000001"});
  EXPECT_EQ(storage()->Read<Section>("temp:C:new1")->thread_id(),
            "tttAA000001");
  EXPECT_EQ(data_.Ids("Section/dddAB000001"),
            (Texts{"rrrAC000001", "temp:C:new1"}));
  EXPECT_EQ(data_.Ids("Section/child/rrrAC000001"), Texts{"temp:C:new1"});
}

// A cell typed while its row and column were being saved keeps their old ids.
TEST_F(EditorMergeTest, CellsAreFoundByTheIdsThatTheirRowAndColumnGot) {
  EXPECT_TRUE(Write(
      Record<Section>("id: 'temp:C1' thread_id: 'tttAA000001' dirty: 1"),
      Record<Section>("id: 'temp:C2' thread_id: 'tttAA000001' dirty: 1")));
  const Payload sent = Claim();
  // Comes between the claim and the answer, so the cell is stored under a row and a column that
  // have only temporary ids.
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'temp:s:temp:C1;temp:C2' alt_rtml: 'a' }"));
  EXPECT_TRUE(Answer(sent,
                     "sections { id: 'rrrAC000001' temp_id: 'temp:C1' "
                     "  sequence: 1 thread_id: 'tttAA000001' } "
                     "sections { id: 'cccAC000001' temp_id: 'temp:C2' "
                     "  sequence: 1 thread_id: 'tttAA000001' }"));
  CellChunk chunk;
  EXPECT_TRUE(
      storage()->ReadCellChunk("tttAA000001", "rrrAC000001", &chunk, true));
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 's:rrrAC000001;cccAC000001' trace_id: 'b' } "
      "sections { id: 's:rrrAC000001;cccAC000002' alt_rtml: 'c' }"));
  EXPECT_EQ(data_.Keys("chunk/"), Texts{"chunk/tttAA000001/rrrAC000001"});
  EXPECT_TRUE(
      storage()->ReadCellChunk("tttAA000001", "rrrAC000001", &chunk, false));
  // Two cells, not three: the edit by the new ids joined the cell typed before, and only
  // 'cccAC000002' is new.
  ASSERT_EQ(chunk.rows(0).cells_size(), 2);
  const Section& cell = chunk.rows(0).cells(0).cell_section();
  EXPECT_EQ(cell.alt_rtml() + cell.trace_id(), "ab");
}

TEST_F(EditorMergeTest, EditingBringsAPersonalDocumentUpOnceADay) {
  const auto position = [this](int64_t age_usec, bool personal) {
    // Written anew on each call, so that the position raised by one call doesn't carry over to the
    // next.
    Thread thread = Record<Thread>("id: 'tttAA000001' sequence: 1");
    thread.set_personal(personal);
    thread.set_inbox_position(timestamp() - age_usec);
    EXPECT_TRUE(Write(thread));
    EXPECT_TRUE(
        UpdateFromEditor("sections { id: 'temp:C:new1' alt_rtml: 'a' }"));
    // The age of the position after the edit: 0 if the edit raised it, otherwise the age that was
    // passed in.
    return timestamp() -
           storage()->Read<Thread>("tttAA000001")->inbox_position();
  };
  constexpr int64_t kDay = 86'400'000'000;
  EXPECT_EQ(position(kDay + 1, true), 0);
  // The limit is strict: at exactly one day the position stays, and one microsecond more raises
  // it.
  EXPECT_EQ(position(kDay, true), kDay);
  EXPECT_EQ(position(kDay + 1, false), kDay + 1);
}

}  // namespace
}  // namespace syncer
