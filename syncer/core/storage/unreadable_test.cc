// What storage does with values that are damaged, and with those that the disk
// fails to give.

#include <functional>

#include "syncer/core/storage/edit.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

// The thread, the paragraph and the cell each hold " of a " in their text, which is where Damage
// cuts.
constexpr char kThread[] =
    "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
    "  title: 'stump of a thread' } ";
// The row and the columns have no such text and stay whole throughout.
constexpr char kSections[] =
    "sections { id: 'tttAC000001' thread_id: 'tttAA000001' sequence: 1 "
    "  position: 'p' alt_rtml: 'stump of a paragraph' } "
    "sections { id: 'tttAC00row1' thread_id: 'tttAA000001' sequence: 1 } "
    "sections { id: 'tttAC00col1' thread_id: 'tttAA000001' sequence: 1 } "
    "sections { id: 'tttAC00col2' thread_id: 'tttAA000001' sequence: 1 } ";
constexpr char kCells[] =
    "document_cell_sections { thread_id: 'tttAA000001' "
    "  document_id: 'dddAB000001' cell_sections { "
    "    id: 's:tttAC00row1;tttAC00col1' sequence: 1 "
    "    alt_rtml: 'stump of a cell' } } ";

class UnreadableTest : public StorageTest {
 protected:
  bool ApplyAll() { return Apply(std::string(kThread) + kSections + kCells); }

  // Has a stored value break off inside its text.
  void Damage(const std::string& key) {
    // The thread's value then ends in "stump", while the length stored before the text promises
    // more, so it no longer parses. A value without " of a " would be put back whole, so the key
    // must be one of a record that has it.
    const std::string value = data_.Value(key);
    data_.db->Put(key, value.substr(0, value.find(" of a ")));
  }

  // All keys with their values, so that two states of the storage can be compared at once.
  std::map<std::string, std::string> Everything() {
    std::map<std::string, std::string> values;
    for (const std::string& key : data_.Keys()) values[key] = data_.Value(key);
    return values;
  }

  bool Withdraw(const std::string& type) {
    return storage()->Tombstone(
        Record<proto::id::GroupTombstone>(
            "root_id: 'tttAA000001' tombstone_type: ALL group_id_type: " +
            type),
        &changes_);
  }
};

// Damages a thread, a paragraph and a row of cells, and expects each to be treated as absent, not
// as a record with fewer fields.
TEST_F(UnreadableTest, NothingIsMadeOfTheReadableHalf) {
  const std::string keys[] = {ObjectKey("tttAA000001"),
                              ObjectKey("tttAC000001"),
                              ChunkKey("tttAA000001", "tttAC00row1")};
  ASSERT_TRUE(ApplyAll());
  // Kept to compare with after the server's copies have come in again.
  const auto whole = Everything();
  for (const std::string& key : keys) Damage(key);

  EXPECT_EQ(Edit(storage(), &changes_).Read<Thread>("tttAA000001"), nullptr);
  Payload loaded;
  storage()->LoadType(proto::id::THREAD, &loaded);
  EXPECT_EQ(loaded.threads_size(), 0);
  // The server is not told that they are here, and its copies heal them.
  Root root;
  storage()->ReadRoot("tttAA000001", &root);
  EXPECT_EQ(root.elements_size(), 3);  // the row and the columns
  // The same payload with the same sequence 1 is taken once more, since a damaged copy doesn't
  // count as having that sequence already.
  EXPECT_TRUE(ApplyAll());
  for (const std::string& key : keys)
    EXPECT_EQ(data_.Value(key), whole.at(key));

  // Damaged again, this time to let the editor write over the remains.
  for (const std::string& key : keys) Damage(key);
  EXPECT_TRUE(UpdateFromEditor(
      "sections { id: 'tttAC000001' sequence: 1 style: TEXT_H1_STYLE } "
      "sections { id: 's:tttAC00row1;tttAC00col2' alt_rtml: 'typed' }"));
  const Payload sent = Claim();
  // The editor set only a style. Position and text could only come from the damaged record, and
  // must not be sent as if the user had entered them.
  EXPECT_FALSE(sent.sections(0).has_position());
  EXPECT_FALSE(sent.sections(0).has_alt_rtml());
  CellChunk row;
  ASSERT_TRUE(
      storage()->ReadCellChunk("tttAA000001", "tttAC00row1", &row, false));
  // The damaged row held the cell of col1; the new one holds just the typed cell of col2.
  ASSERT_EQ(row.rows(0).cells_size(), 1);
  EXPECT_EQ(row.rows(0).cells(0).cell_section().alt_rtml(), "typed");
}

// A record that can't be read looks like one that doesn't exist. Acting on that could overwrite or
// drop good data, so each write here must return false and leave the stored values as they were.
TEST_F(UnreadableTest, AWriteFailsWhenAReadUnderItDid) {
  // The writes are only built here; the loop below runs them once reads fail. The name tells which
  // one broke an expectation.
  const struct {
    const char* name;
    std::function<bool()> write;
  } cases[] = {
      {"an edit that finds nothing to do",
       [this] {
         // The edit has nothing to write, but its commit must still report the failed read.
         Edit edit(storage(), &changes_);
         edit.Read<Thread>("tttAA000001");
         return edit.Commit();
       }},
      {"an edit that makes what it did not find",
       [this] {
         // Reads work again before the commit, so the edit must remember the earlier failure.
         // Otherwise it would store a new thread beside the one it couldn't see.
         Edit edit(storage(), &changes_);
         if (!edit.Read<Thread>("tttAA000001")) edit.Create<Thread>("temp:A1");
         env_.fails_reads = false;
         return edit.Commit();
       }},
      {"typing",
       [this] {
         return UpdateFromEditor(
             "sections { id: 'tttAC000001' alt_rtml: 'a' }");
       }},
      {"typing that changes nothing",
       [this] { return UpdateFromEditor("sections { id: 'tttAC000001' }"); }},
      {"the server's record", [this] { return Apply(kThread); }},
      {"the server's cell", [this] { return Apply(kCells); }},
      {"an answer that leaves out what was sent",
       [this] { return Answer(Record<Payload>(kThread), ""); }},
      {"withdrawn records", [this] { return Withdraw("SECTION"); }},
      {"withdrawn cells", [this] { return Withdraw("CELL_SECTION"); }},
      {"a new snapshot",
       [this] {
         return storage()->SaveLocalDocumentSnapshot(
             "dddAB000001", LocalDocumentSnapshot(), "1", &changes_);
       }},
      {"purged snapshots",
       [this] { return storage()->PurgeLocalDocumentSnapshots(); }},
  };
  ASSERT_TRUE(ApplyAll());
  // Reopens first, so that the values come from the database and not from records in memory. This
  // also puts in the filler key, which is thus in both states that are compared.
  const auto stored = [this] {
    ReopenUnread();
    return Everything();
  };
  const auto before = stored();
  for (const auto& c : cases) {
    // With records still in memory the write could do without the disk, and the case would prove
    // nothing.
    ReopenUnread();
    env_.fails_reads = true;
    EXPECT_FALSE(c.write()) << c.name;
    // Must come before the comparison, which reads every value.
    env_.fails_reads = false;
    EXPECT_EQ(stored(), before) << c.name;
  }
}

TEST_F(UnreadableTest, AfterAFailedReadNothingMoreOfTheWriteIsStored) {
  ASSERT_TRUE(ApplyAll());
  // Answers for two rows, the first of which won't be readable while the second will.
  const std::string answer =
      "document_cell_sections { thread_id: 'tttAA000001' "
      "  cell_sections { id: 's:tttAC00row1;tttAC00col1' sequence: 2 } "
      "  cell_sections { id: 's:tttAC00row2;tttAC00col1' sequence: 2 } }";
  ASSERT_TRUE(UpdateFromEditor(
      "sections { id: 's:tttAC00row1;tttAC00col1' alt_rtml: 'a' } "
      "sections { id: 's:tttAC00row2;tttAC00col1' alt_rtml: 'b' }"));
  const Payload sent = Claim();
  const std::string readable = ChunkKey("tttAA000001", "tttAC00row2");
  const std::string row = data_.Value(readable);
  ReopenUnread();
  // Written after the reopening, this row is served from the memory of leveldb, while row1 lies
  // only on disk.
  data_.db->Put(readable, row);
  env_.fails_reads = true;
  EXPECT_FALSE(Answer(sent, answer));
  // The second row could have been read and saved, but the failure on the first holds it back.
  EXPECT_EQ(data_.Value(readable), row);
}

// Here the company, whose domains tell who is a colleague in the address book.
TEST_F(UnreadableTest, AReadForWhatIsInMemoryFailsNoWrite) {
  ASSERT_TRUE(Apply("companies { id: 'cccAc000001' sequence: 1 }"));
  // So that no look at the marks before it brings the company into memory.
  data_.db->Put("dirty0", std::string(5000, 'x'));
  // The company is now only on disk, while the user written next is in memory.
  ReopenUnread();
  ASSERT_TRUE(Write(Record<User>(
      "id: 'uuuAE000001' company_id: 'cccAc000001' sequence: 1 dirty: 6")));
  const Payload sent = Claim();
  env_.fails_reads = true;
  // The address book wants the company's domains, which can't be read now. That lookup is not part
  // of a write's own data, so the writes below succeed.
  data_.local_indexes->SetDeviceContacts({}, storage(), &changes_);

  EXPECT_TRUE(Answer(sent,
                     "users { id: 'uuuAE000001' sequence: 2 "
                     "company_id: 'cccAc000001' }"));
  Edit edit(storage(), &changes_);
  edit.Changed(edit.Read<User>("uuuAE000001"), {User::kNameFieldNumber});
  EXPECT_TRUE(edit.Commit());
  // A second commit with nothing added succeeds as well.
  EXPECT_TRUE(edit.Commit());
  // Here the edit itself asks for the company, so the failure counts against it, and a repeated
  // commit doesn't clear it.
  EXPECT_FALSE(edit.Read<Company>("cccAc000001"));
  EXPECT_FALSE(edit.Commit());
  EXPECT_FALSE(edit.Commit());
}

// A scan that cannot read the newer table finds the older copy beneath it.
TEST_F(UnreadableTest, AFailedReadIsKnownBeforeItsScanEnds) {
  ASSERT_TRUE(ApplyAll());
  ReopenUnread();
  env_.fails_reads = true;
  // Must exist before the scan, since a watch knows only of failures after its own start. The one
  // made in the last line, after the failure, therefore reports none.
  const db::ReadWatch reads;
  // Still open when the watch is asked, so the failure is known without waiting for the scan to be
  // destroyed.
  const db::Scan scan(data_.db.get(), "object/");
  EXPECT_TRUE(reads.failed());
  EXPECT_FALSE(db::ReadWatch().failed());
}

}  // namespace
}  // namespace syncer
