// What becomes of cells and lists when the server replaces temporary ids.

#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

// Its cells are readable, what follows breaks off.
std::string Damaged(const std::string& chunk) { return chunk + "\x4a\x7fx"; }

// Of the server.
constexpr char kThread[] =
    "threads { id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
    "document_id: 'dddAB000001' temp_id: 'temp:A1' } ";

// A section of the server in text format. With a temp_id it is the record that replaces a
// temporary id, without one it is a plain update. Tests look for the words "sequence: 1" in it to
// raise the number, so they have to stay as they are.
std::string Saved(const std::string& id, const std::string& temp_id = "") {
  return "sections { id: '" + id + "' thread_id: 'tttAA000001' " +
         "document_id: 'dddAB000001' sequence: 1 " +
         (temp_id.empty() ? "" : "temp_id: '" + temp_id + "'") + " } ";
}

std::string SavedCell(const std::string& fields,
                      const std::string& thread_id = "tttAA000001") {
  return "document_cell_sections { thread_id: '" + thread_id +
         "' document_id: 'dddAB000001' cell_sections { " + fields + " } } ";
}

// A client that has the thread, a row and the columns 1 to 3 of a spreadsheet.
// Each case of a table makes its own.
class Client : public StorageTest {
 public:
  using StorageTest::Answer, StorageTest::Apply, StorageTest::Claim;
  using StorageTest::changes_, StorageTest::data_, StorageTest::env_;
  using StorageTest::ReopenUnread, StorageTest::storage, StorageTest::Write;
  using StorageTest::rollout_state_, StorageTest::thread_id_;
  using StorageTest::Texts;

  // The row and the columns come as an update, so they have server ids from the start and nothing
  // of them waits to be sent.
  Client() {
    EXPECT_TRUE(Apply(Saved("rrrAC000001") + Saved("cccAC000001") +
                      Saved("cccAC000002") + Saved("cccAC000003")));
  }

  // The clock moves before each edit, so no two edits of a test are made at the same time and the
  // later one can be told.
  void Edit(const std::string& section) {
    clock_.Advance(1);
    EXPECT_TRUE(UpdateFromEditor("sections { " + section + " }"));
  }

  void Type(const std::string& row, const std::string& column,
            const std::string& text) {
    // A cell is itself temporary as soon as its row or its column is. Row rrrAC000001 with column
    // temp:C100009 gives temp:s:rrrAC000001;temp:C100009, while two server ids give
    // s:rrrAC000001;cccAC000001.
    const bool is_new = row.starts_with("temp:") || column.starts_with("temp:");
    Edit(std::string("id: '") + (is_new ? "temp:" : "") + "s:" + row + ";" +
         column + "' alt_rtml: '" + text + "'");
  }

  // What is on the disk: the keys of the rows and their marks, and in the order
  // of the columns what each cell says and waits for.
  Texts Rows() {
    Texts rows = data_.Keys("chunk/");
    for (std::string& row : rows) {
      CellChunk chunk;
      // The row is still the bare key here. Text is added to it only after the value was read by
      // it.
      if (!chunk.ParseFromString(data_.Value(row))) {
        row += " damaged";
        continue;
      }
      // Each text begins with the column's id, so sorting the texts sorts the columns. A multiset
      // keeps equal texts, so a column that has the same cell twice shows up twice instead of
      // passing for one.
      std::multiset<std::string> cells;
      for (const auto& cell : chunk.rows(0).cells()) {
        const Section& section = cell.cell_section();
        cells.insert(" " + cell.col_id() + "=" + section.alt_rtml() +
                     (section.dirty().empty() ? "" : ",dirty") +
                     (section.pending().empty() ? "" : ",pending") +
                     (section.deleted() ? ",deleted" : ""));
      }
      for (const std::string& cell : cells) row += cell;
    }
    // The marks come after all the rows, and the expected lists have to name them in that order.
    for (const std::string& mark : data_.Keys("dchunk/")) rows.push_back(mark);
    return rows;
  }

 private:
  // The test framework leaves this pure virtual. Defining it lets a test make a Client as a local
  // object, with a store of its own for each case.
  void TestBody() override {}
};

using Texts = Client::Texts;

constexpr char kRow[] = "chunk/tttAA000001/rrrAC000001";
constexpr char kMark[] = "dchunk/tttAA000001/rrrAC000001";

// The two ways in which the cells of a row come to another key.
const struct {
  // In the first move the thread is temporary and its row is not, so ReplaceTempId scans all
  // chunks of the thread. In the second the row is temporary and a single chunk moves within the
  // thread.
  const char* thread_id;
  const char* row_id;
  std::string answer;  // that names the one which is temporary
} kMoves[] = {
    {"temp:A1", "rrrAC000001", kThread},
    {"tttAA000001", "temp:C100001", Saved("rrrAC000001", "temp:C100001")}};

// Makes the thing that has a temporary id and leaves it unsent. For a temporary thread the row_id
// is not used, as the row is already there. Otherwise the id may be that of a column as well as of
// a row. The thread_id_ set here is the one under which the client types from then on.
void MakeNew(const std::string& thread_id, const std::string& row_id,
             Client* client) {
  client->thread_id_ = thread_id;
  if (thread_id == "temp:A1") {
    EXPECT_TRUE(client->Write(Record<Thread>("id: 'temp:A1' dirty: 1")));
  } else {
    client->Edit("id: '" + row_id + "' position: 'a'");
  }
}

TEST(ReplacedIds, ARowThatMovesIsMergedByColumn) {
  // Before the answer: the server sends a cell, or one is typed by the old ids
  // or by the server's. The first cell, "sent", is in column 1.
  enum Source { kUpdate, kOldIds, kNewIds };
  struct Step {
    Source source;
    const char* column;
    const char* text;
  };
  // The answer confirms "sent", so that text ends without a mark, while whatever was typed after
  // the claim stays dirty. In the last two cases one column is typed under both keys, and the
  // later text wins whichever key it stood under.
  const struct {
    std::vector<Step> steps;
    std::string cells;
  } cases[] = {
      {{{kUpdate, "cccAC000002", "theirs"}},
       " cccAC000001=sent cccAC000002=theirs"},
      {{{kUpdate, "cccAC000001", "sent"}, {kOldIds, "cccAC000001", "newer"}},
       " cccAC000001=newer,dirty"},
      {{{kUpdate, "cccAC000001", "sent"}, {kNewIds, "cccAC000001", "newer"}},
       " cccAC000001=newer,dirty"},
      {{{kNewIds, "cccAC000002", "b"}, {kOldIds, "cccAC000003", "c"}},
       " cccAC000001=sent cccAC000002=b,dirty cccAC000003=c,dirty"},
      {{{kNewIds, "cccAC000002", "first"}, {kOldIds, "cccAC000002", "last"}},
       " cccAC000001=sent cccAC000002=last,dirty"},
      {{{kOldIds, "cccAC000002", "first"}, {kNewIds, "cccAC000002", "last"}},
       " cccAC000001=sent cccAC000002=last,dirty"},
  };
  for (const auto& move : kMoves) {
    for (const auto& c : cases) {
      SCOPED_TRACE(move.answer + c.cells);
      Client client;
      MakeNew(move.thread_id, move.row_id, &client);
      client.Type(move.row_id, "cccAC000001", "sent");
      // Claimed before the steps run, so the answer below speaks only of the first cell and not of
      // what the steps type.
      const Payload sent = client.Claim();
      for (const auto& [source, column, text] : c.steps) {
        // Typing by the old ids needs both the old thread and the old row. In each move only one
        // of the two really differs from the server's.
        client.thread_id_ = source == kOldIds ? move.thread_id : "tttAA000001";
        if (source == kUpdate) {
          EXPECT_TRUE(client.Apply(
              SavedCell(std::string("sequence: 2 id: 's:rrrAC000001;") +
                        column + "' alt_rtml: '" + text + "'")));
        } else {
          client.Type(source == kOldIds ? move.row_id : "rrrAC000001", column,
                      text);
        }
      }
      // One answer both names the temporary id and confirms the cell, so the row moves and is
      // merged while that cell is being answered.
      EXPECT_TRUE(client.Answer(
          sent, move.answer + SavedCell("id: 's:rrrAC000001;cccAC000001' "
                                        "sequence: 2 alt_rtml: 'sent'")));
      Texts rows = {kRow + c.cells};
      // A row has one mark however many of its cells are dirty, as in the case with both b and c.
      // The mark must stand under the new key, and none may remain under the old one.
      if (c.cells.find("dirty") != std::string::npos) rows.push_back(kMark);
      EXPECT_EQ(client.Rows(), rows);
    }
  }
}

TEST(ReplacedIds, WhatWasLeftOutAndCameLaterKeepsItsCells) {
  for (const auto& move : kMoves) {
    SCOPED_TRACE(move.answer);
    Client client;
    MakeNew(move.thread_id, move.row_id, &client);
    client.Type(move.row_id, "cccAC000001", "left out");
    client.Type(move.row_id, "cccAC000002", "left out");
    // The empty answer leaves out the new thread or row together with both cells.
    EXPECT_TRUE(client.Answer(client.Claim(), ""));
    client.thread_id_ = "tttAA000001";
    client.Type("rrrAC000001", "cccAC000001", "typed");
    std::string newer = move.answer;
    // 11 is the length of "sequence: 1".
    newer.replace(newer.find("sequence: 1"), 11, "sequence: 2");
    EXPECT_TRUE(client.Apply(
        newer + SavedCell("id: 's:rrrAC000001;cccAC000002' sequence: 2 "
                          "alt_rtml: 'theirs'")));

    // The same record comes once more when its temporary id is already replaced, and the rows are
    // compared only after that. Column 1 keeps what was typed by the new ids, column 2 takes the
    // server's text, and "left out" survives in neither.
    EXPECT_TRUE(client.Answer({}, newer));
    EXPECT_EQ(client.Rows(),
              (Texts{std::string(kRow) +
                         " cccAC000001=typed,dirty cccAC000002=theirs",
                     kMark}));
  }
}

// An answer leaves out a new thread, row or column, and an update brings it.
TEST(ReplacedIds, WhatAnUpdateNamesHasTheCellsTypedMeanwhile) {
  // Each case has one temporary id among the three, and the update is the record that replaces it.
  const struct {
    const char* thread_id;
    const char* row_id;
    const char* column_id;
    std::string update;
  } cases[] = {{"temp:A1", "rrrAC000001", "cccAC000001", kThread},
               {"tttAA000001", "temp:C100001", "cccAC000001",
                Saved("rrrAC000001", "temp:C100001")},
               {"tttAA000001", "rrrAC000001", "temp:C100009",
                Saved("cccAC000009", "temp:C100009")}};
  // The cell is typed by the (o)ld ids or by the (n)ew ones, all is (s)ent, the
  // answer (l)eaves out everything, and the (u)pdate comes.
  const char* const orders[] = {"slous",  "slosu",  "sluos",  "sluns",
                                "slouos", "slouns", "osolus", "oslous",
                                "osluos", "osluns"};
  for (const auto& c : cases) {
    for (const std::string order : orders) {
      SCOPED_TRACE(c.update + order);
      // Only a temporary id starts with t here, since the server's columns start with c.
      const bool is_new_column = c.column_id[0] == 't';
      const std::string column = is_new_column ? "cccAC000009" : c.column_id;
      Client client;
      // MakeNew gets the column in place of the row when the column is the new one, and makes a
      // section of it in the same way.
      MakeNew(c.thread_id, is_new_column ? c.column_id : c.row_id, &client);
      std::string text;
      Payload sent;
      for (const char step : order) {
        if (step == 'o') {
          client.thread_id_ = c.thread_id;
          // The text grows with each typing, so an old one cannot pass for the current one. In
          // "slouns" the old ids get "a" and the new ones "aa", and only "aa" may be sent.
          client.Type(c.row_id, c.column_id, text += "a");
        } else if (step == 'n') {
          client.thread_id_ = "tttAA000001";
          client.Type("rrrAC000001", column, text += "a");
        } else if (step == 's') {
          // A later claim replaces the earlier one. No order types after its last claim, so the
          // payload kept here must hold the final text.
          sent = client.Claim();
        } else if (step == 'l') {
          // Answers the latest claim with nothing, so whatever it held counts as left out: in
          // "slous" only the new record, in "oslous" the cell too.
          EXPECT_TRUE(client.Answer(sent, ""));
        } else {
          std::string update = c.update;
          update.replace(update.find("sequence: 1"), 11, "sequence: 2");
          EXPECT_TRUE(client.Apply(update));
        }
      }
      // The cell may have been typed by the old ids and by the new ones, yet it has to be sent
      // once. These are assertions because the lines below index into the lists.
      ASSERT_EQ(sent.document_cell_sections_size(), 1);
      ASSERT_EQ(sent.document_cell_sections(0).cell_sections_size(), 1);
      const Section& cell = sent.document_cell_sections(0).cell_sections(0);
      EXPECT_EQ(cell.alt_rtml(), text);
      // A cell that an answer left out is marked as deleted. Typing in it again has to take that
      // back, or the new text would be sent as a deletion.
      EXPECT_FALSE(cell.deleted());
      EXPECT_TRUE(client.Answer(
          sent, SavedCell("id: 's:rrrAC000001;" + column +
                          "' sequence: 2 alt_rtml: '" + text + "'")));
      // A single clean row is left: no chunk under the old key, no mark and no second cell for the
      // column.
      EXPECT_EQ(client.Rows(), Texts{kRow + (" " + column) + "=" + text});
    }
  }
}

TEST(ReplacedIds, ADamagedRowIsNeitherRewrittenNorPutOverASoundOne) {
  const struct {
    // A damaged old row moves as it is if the new key is free, and without a mark, since MoveChunk
    // deletes the old one and writes only the value. If a sound row is there already, the old one
    // is dropped. If the row at the new key is the damaged one, it does not count as taken and the
    // old row replaces it.
    bool is_old_damaged;
    bool has_new;  // which is damaged when the old one is not
    Texts rows;
  } cases[] = {
      {true, false, {kRow + std::string(" damaged")}},
      {true, true, {kRow + std::string(" cccAC000002=new,dirty"), kMark}},
      {false, true, {kRow + std::string(" cccAC000001=old,dirty"), kMark}},
  };
  for (const auto& move : kMoves) {
    for (const auto& c : cases) {
      SCOPED_TRACE(move.answer + c.rows[0]);
      Client client;
      MakeNew(move.thread_id, move.row_id, &client);
      // Claimed before anything is typed, so the answer names only the thread or the row and the
      // cells remain dirty.
      const Payload sent = client.Claim();
      client.Type(move.row_id, "cccAC000001", "old");
      client.thread_id_ = "tttAA000001";
      if (c.has_new) client.Type("rrrAC000001", "cccAC000002", "new");
      const std::string key =
          c.is_old_damaged ? ChunkKey(move.thread_id, move.row_id) : kRow;
      // Put straight into the database, past the storage. The cells still come first in the value,
      // so a reader that overlooked the failed parse would find them and write them back without
      // the rest.
      client.data_.db->Put(key, Damaged(client.data_.Value(key)));
      EXPECT_TRUE(client.Answer(sent, move.answer));
      EXPECT_EQ(client.Rows(), c.rows);
    }
  }
}

// A store may hold a row whose id was replaced without its cells.
TEST(ReplacedIds, ARowThatWasLeftBehindFollowsWithItsAnswer) {
  Client client;
  client.Type("temp:C100001", "cccAC000001", "a");
  // Only the entry for the id is written, so the temporary id counts as replaced while the cells
  // still stand under it. The answer below does not name that id again, and the row has to follow
  // all the same.
  client.data_.db->Put(TempIdKey("temp:C100001"), "rrrAC000001");
  const Payload sent = client.Claim();
  EXPECT_TRUE(client.Answer(
      sent,
      SavedCell("id: 's:rrrAC000001;cccAC000001' sequence: 2 alt_rtml: 'a'")));
  EXPECT_EQ(client.Rows(), Texts{kRow + std::string(" cccAC000001=a")});
}

TEST(ReplacedIds, ARowThatStaysBehindFailsTheAnswer) {
  Client client;
  std::string answer;
  for (const std::string number : {"1", "2"}) {
    const std::string row_id = "rrrAC10000" + number;
    client.Type("temp:C10000" + number, "cccAC000001", "a");
    client.data_.db->Put(TempIdKey("temp:C10000" + number), row_id);
    answer += SavedCell("id: 's:" + row_id +
                        ";cccAC000001' sequence: 2 alt_rtml: 'a'");
  }
  const Payload sent = client.Claim();
  bool has_failed = false;
  // The exchange returns false at the first write, which therefore fails, and true from then on,
  // so all later writes succeed.
  client.env_.fails = [&has_failed](const leveldb::Slice&) {
    return !std::exchange(has_failed, true);
  };
  // The same payload is answered twice. The first time must report the failure and keep what the
  // second time needs, after which both rows stand under their new ids with clean cells.
  EXPECT_FALSE(client.Answer(sent, answer));
  EXPECT_TRUE(client.Answer(sent, answer));
  EXPECT_EQ(client.Rows(),
            (Texts{"chunk/tttAA000001/rrrAC100001 cccAC000001=a",
                   "chunk/tttAA000001/rrrAC100002 cccAC000001=a"}));
}

TEST(ReplacedIds, AColumnHasOneCell) {
  // Text b at sequence 3, to compete with the a that is typed here under the temporary column.
  const std::string theirs =
      SavedCell("id: 's:rrrAC000001;cccAC000009' sequence: 3 alt_rtml: 'b'");
  const struct {
    const char* name;
    std::string early_update;
    std::function<void(Client*)> then;
    std::string cell;
  } cases[] = {
      {"typed again", "",
       [](Client* client) { client->Type("rrrAC000001", "cccAC000009", "b"); },
       "b,dirty"},
      {"sent by the server", "",
       [&](Client* client) { EXPECT_TRUE(client->Apply(theirs)); }, "a,dirty"},
      {"sent by the server before the column was named",
       Saved("cccAC000009") + theirs, [](Client*) {}, "a,dirty"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Client client;
    client.Edit("id: 'temp:C100009' position: 'a'");
    const Payload column = client.Claim();
    client.Type("rrrAC000001", "temp:C100009", "a");
    // Empty except in the last case, where the column and its cell arrive before the client knows
    // that they belong to temp:C100009.
    EXPECT_TRUE(client.Apply(c.early_update));
    EXPECT_TRUE(client.Answer(column, Saved("cccAC000009", "temp:C100009")));
    // This names the column by its server id alone, so the tie to temp:C100009 has to be known
    // from the answer before.
    EXPECT_TRUE(
        client.Apply("sections { id: 'cccAC000009' sequence: 2 "
                     "thread_id: 'tttAA000001' }"));
    c.then(&client);

    const Payload sent = client.Claim();
    // One cell is sent though the column had two ids. Typing again makes it b, while the server's
    // b does not displace the unsent a, even at sequence 3.
    ASSERT_EQ(sent.document_cell_sections(0).cell_sections_size(), 1);
    const std::string text = c.cell.substr(0, 1);
    EXPECT_EQ(sent.document_cell_sections(0).cell_sections(0).alt_rtml(), text);
    // The cell is confirmed by the temporary id under which it was first typed, and still ends as
    // the one cell of the saved column.
    EXPECT_TRUE(client.Answer(
        sent, SavedCell("id: 's:rrrAC000001;cccAC000009' sequence: 4 "
                        "temp_id: 'temp:s:rrrAC000001;temp:C100009' "
                        "alt_rtml: '" +
                        text + "'")));
    EXPECT_EQ(client.Rows(), Texts{kRow + (" cccAC000009=" + text)});
  }
}

TEST(ReplacedIds, ACellIsAnsweredOnceItIsMerged) {
  const std::string temp_id = "temp:s:rrrAC000001;temp:C100009";
  const std::string answered = " sequence: 2 temp_id: '" + temp_id + "'";
  const std::string cell = "id: 's:rrrAC000001;cccAC000009'" + answered;
  enum Disk { kSound, kFailsReads, kFailsWrites };
  // An edit that could not be merged must stay pending and make the call false, whether the read
  // or the write failed. A cell that the answer does not give back under its column and thread is
  // deleted instead, and that counts as saved.
  const struct {
    const char* name;
    std::string answer;
    Disk disk;
    const char* stored;  // the call is false while it is pending
    bool is_told;
  } cases[] = {
      {"merged", SavedCell(cell + " alt_rtml: 'a'"), kSound, "=a", true},
      {"not written", SavedCell(cell), kFailsWrites, "=a,pending", false},
      {"not read", SavedCell(cell), kFailsReads, "=a,pending", false},
      {"left out", "", kSound, "=a,deleted", false},
      {"left out and not read", "", kFailsReads, "=a,pending", false},
      {"without a column", SavedCell("id: 's:rrrAC000001;'" + answered), kSound,
       "=a,deleted", false},
      {"under another thread", SavedCell(cell, "tttAA000002"), kSound,
       "=a,deleted", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Client client;
    client.Edit("id: 'temp:C100009' position: 'a'");
    EXPECT_TRUE(
        client.Answer(client.Claim(), Saved("cccAC000009", "temp:C100009")));
    client.Type("rrrAC000001", "temp:C100009", "a");
    const Payload sent = client.Claim();
    // Reopened before the failures are switched on, so that they strike the answer and not the
    // setup.
    client.ReopenUnread();
    client.env_.fails_reads = c.disk == kFailsReads;
    client.env_.fails = [&](const auto&) { return c.disk == kFailsWrites; };
    const bool saved = client.Answer(sent, c.answer);
    // Switched off again before Rows reads the disk.
    client.env_.fails_reads = false;
    client.env_.fails = nullptr;

    EXPECT_EQ(saved, !std::string(c.stored).ends_with("pending"));
    EXPECT_EQ(client.Rows()[0], std::string(kRow) + " cccAC000009" + c.stored);
    // Told for a merged cell and for one that came under another thread, though that one is
    // deleted here. Where the disk failed, nothing may be told, as the cell was not saved.
    EXPECT_EQ(client.changes_.temp_ids().contains(temp_id), c.is_told);
  }
}

TEST(ReplacedIds, AMessageThatWasRepliedToIsListedByItsIdAlone) {
  const std::string thread = " thread_id: 'tttAA000001' ";
  // The thread is part of the result, so the records built from it do not name it a second time.
  const auto reply_to = [&](const std::string& id) {
    return thread + "annotation { is_last_for_annotation: true id: '" + id +
           "' } ";
  };
  const std::string message =
      "messages { id: 'mmmAD000001' temp_id: 'temp:D1'" + thread + "} ";
  const std::string reply =
      "messages { id: 'mmmAD000002' temp_id: 'temp:D2' sent_sequence: 2" +
      reply_to("mmmAD000001") + "} ";
  // The reply may come before the message it points to. Its own record then names mmmAD000001
  // while the store still has temp:D1.
  const struct {
    std::string answer;
    bool is_reply_edited;  // while it is saved
  } cases[] = {{message + reply, false},
               {reply + message, false},
               {reply + message, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.answer);
    Client client;
    const std::string unsaved = "id: 'temp:D2'" + reply_to("temp:D1");
    EXPECT_TRUE(client.Write(Record<Message>("id: 'temp:D1' dirty: 1" + thread),
                             Record<Message>(unsaved + "dirty: 1")));
    const Payload sent = client.Claim();
    if (c.is_reply_edited) {
      // Written between the claim and the answer: field 1 is still pending and another field is
      // dirty. The reply thus keeps its own edit when it is answered, and still points to temp:D1
      // in what was typed.
      EXPECT_TRUE(
          client.Write(Record<Message>(unsaved + "pending: 1 dirty: 22")));
    }
    EXPECT_TRUE(client.Answer(sent, c.answer));
    const std::string chain = "Message/reply-chain/tttAA000001";
    // The message is listed once and by the server's id. An entry left under temp:D1 would show
    // here as a second one.
    EXPECT_EQ(client.data_.Ids(chain), Texts{"mmmAD000001"});

    // Deleting the reply must empty both lists. An entry under an id that the reply no longer
    // names would stay behind.
    Message deleted = *client.storage()->Read<Message>("mmmAD000002");
    deleted.set_deleted(true);
    EXPECT_TRUE(client.Write(deleted));
    EXPECT_EQ(client.data_.Ids(chain), Texts());
    EXPECT_EQ(client.data_.Ids("Message/annotation"), Texts());
  }
}

// A new paragraph that keeps its id, one that does not, and a saved one.
TEST(ReplacedIds, AnItemFollowsAListThatGetsItsId) {
  for (const std::string id :
       {"temp:C:ttt000001", "temp:C100002", "cccAC000001"}) {
    SCOPED_TRACE(id);
    Client client;
    client.rollout_state_.set_syncer_position_path_update(true);
    client.Edit("id: 'temp:C100001' type: LIST_TYPE position: 'a'");
    const Payload sent = client.Claim();
    // Put into the list after the claim, so the item still points to temp:C100001 when the answer
    // gives the list its id.
    client.Edit("id: '" + id + "' position: 'b' parents { " +
                "ids: 'temp:C100001' container_id: 'temp:C100001' }");
    EXPECT_TRUE(client.Answer(
        sent,
        "sections { id: 'lllAC000001' temp_id: 'temp:C100001' sequence: 1 "
        "thread_id: 'tttAA000001' document_id: 'dddAB000001' type: LIST_TYPE "
        "position: 'a' }"));

    client.Edit("id: '" + id + "' position: 'c'");
    // The item is listed once after an edit of its own, so no entry under the list's temporary id
    // is left beside the new one.
    EXPECT_EQ(client.data_.Ids("Section/child"), Texts{id});
    client.Edit("id: 'lllAC000001' sequence: 1 position: 'd'");
    // Moving the list reaches the item by the list's new id: the path is the list's position d and
    // then the item's c.
    EXPECT_EQ(client.storage()->Read<Section>(id)->position_path(), "d-c");
    EXPECT_EQ(client.data_.Ids("Section/child/lllAC000001"), Texts{id});
    client.Edit("id: '" + id + "' deleted: true");
    EXPECT_EQ(client.data_.Ids("Section/child"), Texts());
  }
}

// An update brings a new item before the answer that names it.
TEST(ReplacedIds, AnItemThatIsStoredTwiceStaysWhereItWasMoved) {
  const std::string list =
      "parents { ids: 'lllAC000001' container_id: 'lllAC000001' }";
  // The closing brace is left off so that the update can end the record as it is and the answer
  // can first add a temp_id.
  const std::string item =
      "sections { id: 'iiiAC000001' thread_id: 'tttAA000001' sequence: 1 "
      "document_id: 'dddAB000001' position: 'b' " +
      list;
  for (const bool is_copy_edited : {false, true}) {
    SCOPED_TRACE(is_copy_edited);
    Client client;
    client.rollout_state_.set_syncer_position_path_update(true);
    client.Edit("id: 'lllAC000001' type: LIST_TYPE position: 'a'");
    client.Edit("id: 'temp:C100000' position: 'b' " + list);
    const Payload sent = client.Claim();
    // The update has no temp_id, so nothing ties it to temp:C100000 and the item is stored under
    // both ids until the answer comes.
    EXPECT_TRUE(client.Apply(item + " }"));
    client.Edit("id: 'lllAC000001' position: 'c'");
    client.Edit("id: 'temp:C100000' position: 'd'");
    if (is_copy_edited)
      client.Edit("id: 'iiiAC000001' sequence: 1 position: 'e'");
    EXPECT_TRUE(client.Answer(sent, item + " temp_id: 'temp:C100000' }"));
    const auto moved = client.storage()->Read<Section>("iiiAC000001");
    // The list was moved to c. The item keeps d, typed under the temporary id, or e if the copy
    // was edited after that. The b of the server wins in neither case.
    EXPECT_EQ(moved->position_path(), is_copy_edited ? "c-e" : "c-d");
    EXPECT_EQ(moved->dirty_size(), 2);
  }
}

TEST(ReplacedIds, AFailureLeavesNoItemWithoutItsList) {
  Client client;
  client.rollout_state_.set_syncer_position_path_update(true);
  client.Edit("id: 'temp:C200000' position: 'a'");
  client.Edit(
      "id: 'temp:C100000' position: 'b' parents { ids: 'temp:C200000' }");
  const Payload sent = client.Claim();
  // Fails just the writes that contain the list's new key. The answer names the item first, with a
  // parent that could then not be found.
  client.env_.fails = [](const leveldb::Slice& data) {
    return data.ToString().find("object/C/lllAC000001") != std::string::npos;
  };
  EXPECT_FALSE(client.Answer(
      sent,
      "sections { id: 'iiiAC000001' temp_id: 'temp:C100000' position: 'b' "
      "parents { ids: 'lllAC000001' } } " +
          Saved("lllAC000001", "temp:C200000")));
  client.env_.fails = nullptr;
  client.Edit("id: 'temp:C100000' alt_rtml: 'typed'");
  // The item is still under its temporary id and finds its list: a is the list's position and b
  // its own.
  EXPECT_EQ(client.storage()->Read<Section>("temp:C100000")->position_path(),
            "a-b");
}

TEST(ReplacedIds, AThreadHasUnsavedEditsUnderItsId) {
  Client client;
  // The row id is empty because MakeNew does not use it for a temporary thread.
  MakeNew("temp:A1", "", &client);
  const Payload sent = client.Claim();
  // Typed after the claim and while the thread is still temp:A1, so the edit outlives the answer.
  // The thread must then be listed by its new id and no longer by the old one.
  client.Edit("id: 'temp:C:ttt000001' alt_rtml: 'a'");
  EXPECT_TRUE(client.Answer(sent, kThread));
  EXPECT_EQ(client.storage()->DirtyRootIds(),
            std::set<std::string>{"tttAA000001"});
}

}  // namespace
}  // namespace syncer
