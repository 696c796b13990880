/*
 * Checks which objects, indexes and cells the loader answers with, and in what order. A test
 * stores its records, sends a textual request through Load and compares texts taken from
 * response_. Many expected numbers follow from the loader's limits: 100 rows, 30 messages on
 * either side of an anchor, 76 messages searched for the reading position of a channel, and 5
 * replies. Where a test puts a TempIdKey into the database, it imitates an id that a save has
 * replaced.
 */
#include <atomic>
#include <thread>

#include "syncer/app/loader/loader_fixture.h"
#include "syncer/core/base/id.h"
#include "syncer/core/storage/keys.h"

namespace syncer {
namespace {

constexpr char kOpen[] = "bulk_loads { type: THREAD arg0: 'tttAA000001' }";

class ThreadLoadTest : public LoaderTest {
 protected:
  // Messages of the thread in the order of their numbers, which are also their
  // sequences.
  void StoreMessages(int count) {
    // Position in the index, created_usec and sent_sequence all equal i, so the ranges that the
    // tests expect can be read as the positions that LoadMessages computes.
    for (int i = 0; i < count; ++i) {
      const std::string number = std::to_string(i);
      Store<syncer::Message>({"id: '" + Id("mmmAD", i) +
                              "' thread_id: 'tttAA000001' created_usec: " +
                              number + " sent_sequence: " + number});
    }
  }

  // The cells that came, a text for each spreadsheet: its id, then the cells'.
  Texts Cells() const {
    // A group without cells still gives a text, its bare spreadsheet id, so an empty group and no
    // group at all can be told apart.
    Texts texts;
    for (const auto& group : response_.objects().document_cell_sections()) {
      texts.push_back(group.spreadsheet_id());
      for (const Section& cell : group.cell_sections()) {
        texts.back() += " " + cell.id();
      }
    }
    return texts;
  }
};

TEST_F(ThreadLoadTest, ADocumentComesWithAllThatItShows) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'"});
  Store<Document>(
      {"id: 'dddAB000001' thread_id: 'tttAA000001' "
       "user_document_overlay_id: 'ovlAi000001'"});
  const std::string section =
      " thread_id: 'tttAA000001' document_id: 'dddAB000001' ";
  // Stored out of order: position_path puts them as 2, 1, 3. Two of them name the same element
  // config, which LoadDocument keeps in a set and so loads once.
  Store<Section>(
      {"id: 'cccAC000001' position_path: 'b'" + section,
       "id: 'cccAC000002' position_path: 'a' type: ELEMENT_BODY_TYPE content { "
       "element_body { element_config_id: 'eleAj000001' } }" +
           section,
       "id: 'cccAC000003' position_path: 'c' type: ELEMENT_BODY_TYPE content { "
       "element_body { element_config_id: 'eleAj000001' } }" +
           section});
  Store<UserDocumentOverlay>({"id: 'ovlAi000001'"});
  Store<ElementConfig>({"id: 'eleAj000001'"});
  Store<TavrelRecordView>({"id: '" + ViewId(1, "tttAA000001") + "'"});
  Store<syncer::Message>({"id: 'mmmAD000001' thread_id: 'tttAA000001'"});
  Store<ThreadMember>(
      {"id: 'memAF000001' thread_id: 'tttAA000001' user_id: 'uuuAE000001'"});
  Store<Folder>({"id: 'perAO000001'"});
  // LoadThread finds the folder through the index of these links; without this one the folder
  // would not come.
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'perAO000001' object_id: 'tttAA000001'"});
  Store<Signal>({"id: 'sssAe000001' thread_id: 'tttAA000001'"});

  const auto all_ids = [this] {
    Texts ids;
    for (const char* list :
         {"threads", "documents", "sections", "messages", "thread_members",
          "tavrel_record_views", "signals", "user_document_overlays", "folders",
          "folder_objects", "element_configs"}) {
      for (const std::string& id : Loaded(list)) ids.push_back(id);
    }
    return ids;
  };
  MarkSafe("tttAA000001");
  Load(kOpen);
  // The ids follow the order of the lists above, not that of loading. The signal is not among
  // them, though its index is expected below.
  EXPECT_EQ(all_ids(),
            (Texts{"tttAA000001", "dddAB000001", "cccAC000002", "cccAC000001",
                   "cccAC000003", "mmmAD000001", "memAF000001",
                   ViewId(1, "tttAA000001"), "ovlAi000001", "perAO000001",
                   "oooAQ000001", "eleAj000001"}));
  EXPECT_EQ(
      Indexes(),
      (Texts{"Section/dddAB000001", "ThreadRecordView/tttAA000001",
             "Message/tttAA000001", "ThreadMember/tttAA000001",
             "FolderObject/object/tttAA000001", "Signal/thread/tttAA000001"}));
  EXPECT_TRUE(response_.objects().threads(0).is_safe_to_open());
  EXPECT_EQ(response_.parcels_size(), 1);
  EXPECT_EQ(ParcelDownloads(),
            Texts{"ELEMENT_RESOURCE_MANIFEST eleAj000001 0"});

  // A copy is made of it as it is, whether it can be opened or not.
  Load("bulk_loads { type: THREAD_COPY arg0: 'tttAA000001' mobile: true }");
  // The 12 ids from before less the message, since mobile makes LoadThread skip the messages and
  // their annotations.
  EXPECT_EQ(all_ids().size(), 11u);
  EXPECT_EQ(Loaded("messages"), Texts{});
  EXPECT_FALSE(response_.objects().threads(0).has_is_safe_to_open());
}

// The editor opens a new spreadsheet while the server gives everything in it
// another id.
TEST_F(ThreadLoadTest, ADocumentIsWholeWhileItIsSaved) {
  using namespace proto::handlers;  // the requests and responses
  Store<Folder>({"id: 'perAO000001'"});
  CreateDocument_Request spreadsheet;
  // Without this flag LoadDocument does not call LoadRows, and the check for the one cell below
  // would fail.
  spreadsheet.set_has_10x_format(true);
  for (int i = 0; i < 100; ++i) {
    CreateDocument_Response created;
    EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, spreadsheet, &created));
    UpdateFromEditor_Request edit;
    edit.set_thread_id(created.thread_id());
    edit.set_document_id(engine_.Written().documents(0).id());
    const std::string row_id = "temp:C:" + ID::RandomHexId();
    *edit.mutable_document_data() = Record<DocumentData>(
        "sections { type: TABLE_ROW_TYPE position: 'a' id: '" + row_id +
        "' } sections { alt_rtml: 'a' id: 'temp:s:" + row_id +
        ";temp:C:" + ID::RandomHexId() + "' }");
    EXPECT_TRUE(engine_.Call(&Handlers::UpdateFromEditor, edit));

    std::atomic<bool> saved = false;
    std::thread saving([&] {
      Save();
      saved = true;
    });
    while (!saved) {
      // The request keeps the id that the creation gave. Once storage knows another one,
      // LoadThread waits for the storage mutex before it reads on, so the counts below have to
      // hold at every moment of the save.
      Load("bulk_loads { type: THREAD arg0: '" + created.thread_id() + "' }");
      EXPECT_EQ(Loaded("sections").size(), 1u);
      EXPECT_EQ(Loaded("thread_members").size(), 1u);
      EXPECT_EQ(Loaded("folder_objects").size(), 1u);
      const auto& rows = response_.objects().document_cell_sections();
      EXPECT_TRUE(rows.size() == 1 && rows[0].cell_sections_size() == 1);
    }
    // This must be reached, since destroying a joinable std::thread ends the process. The checks
    // above are therefore EXPECT, which goes on after a failure, and not ASSERT, which returns.
    saving.join();
  }
}

TEST_F(ThreadLoadTest, OnlyThreadsAreOpened) {
  Store<Folder>({"id: 'fffAO000001' title: 'F'"});
  for (const char* id : {"fffAO000001", "tttAA000009", "x", ""}) {
    Load(std::string("bulk_loads { type: THREAD arg0: '") + id + "' }");
    // Without a thread LoadDocument does not run, so Section and ThreadRecordView are missing. The
    // four left are Message, ThreadMember, FolderObject/object and Signal/thread.
    EXPECT_EQ(response_.indexes_size(), 4) << id;
    for (const Thread& thread : response_.objects().threads()) {
      EXPECT_EQ(thread.ByteSizeLong(), 0u) << id;
    }
  }
}

TEST_F(ThreadLoadTest, MessagesComeAroundTheOneToShow) {
  StoreMessages(200);
  db::DB* db = engine_.database->storage()->db();
  // From here on temp:D1 stands for message 50. There is no such entry for temp:D2 yet, so in the
  // cases it matches nothing and the newest messages come.
  EXPECT_TRUE(db->Put(TempIdKey("temp:D1"), "mmmAD000050").ok());
  // Without an anchor the newest 30 come, 200 - 30 = 170 to 199. An anchor adds 30 on each side,
  // cut at the ends: 50 gives 20 to 80, 195 gives 165 to 199, 3 gives 0 to 33. In a channel the
  // last 76 messages, 199 down to 124, are searched for a seen one: 124 is just found and gives 94
  // to 154, while 123 is out of reach and the newest come. A message that is asked for goes before
  // the reading position.
  const struct {
    const char* thread;
    const char* message_id;
    int newest, oldest;
  } cases[] = {
      {"", "", 199, 170},
      {"", "mmmAD000050", 80, 20},
      {"", "mmmAD000195", 199, 165},
      {"", "mmmAD000003", 33, 0},
      {"", "mmmAD000900", 199, 170},
      {"", "temp:D1", 80, 20},
      {"", "temp:D2", 199, 170},
      {"seen_message_sequence: 150", "", 199, 170},
      {"thread_class: CHANNEL seen_message_sequence: 150", "", 180, 120},
      {"thread_class: CHANNEL seen_message_sequence: 124", "", 154, 94},
      {"thread_class: CHANNEL seen_message_sequence: 123", "", 199, 170},
      {"thread_class: CHANNEL seen_message_sequence: 150", "mmmAD000050", 80,
       20},
  };
  for (const auto& test : cases) {
    Store<Thread>({std::string("id: 'tttAA000001' ") + test.thread});
    Load(std::string("bulk_loads { type: THREAD arg0: 'tttAA000001' arg1: '") +
         test.message_id + "' }");
    EXPECT_EQ(Loaded("messages"), Ids("mmmAD", test.newest, test.oldest))
        << test.thread << test.message_id;
  }

  // The list may have been read just before the message got its id. It is the
  // newest one, and has 30 before it.
  Store<syncer::Message>(
      {"id: 'temp:D2' thread_id: 'tttAA000001' created_usec: 200"});
  // PresentId now gives mmmAD000900, but the index still lists temp:D2, so only the comparison
  // with arg1 itself finds the anchor. It is at position 200, which gives 170 to 200.
  EXPECT_TRUE(db->Put(TempIdKey("temp:D2"), "mmmAD000900").ok());
  Load("bulk_loads { type: THREAD arg0: 'tttAA000001' arg1: 'temp:D2' }");
  Texts messages = Ids("mmmAD", 199, 170);
  messages.insert(messages.begin(), "temp:D2");
  EXPECT_EQ(Loaded("messages"), messages);
}

TEST_F(ThreadLoadTest, MessagesComeWithTheirNewestReplies) {
  const std::string message = " thread_id: 'tttAA000001' ";
  // Message 3 has replies and an annotation. LoadMessageAnnotations looks at has_replies first, so
  // annAC000002 is not asked for.
  Store<syncer::Message>({
      "id: 'mmmAD000001' created_usec: 1 has_replies: true" + message,
      "id: 'mmmAD000002' created_usec: 2 annotation { id: 'annAC000001' "
      "is_last_for_annotation: true }" +
          message,
      "id: 'mmmAD000003' created_usec: 3 has_replies: true annotation { "
      "id: 'annAC000002' is_last_for_annotation: true }" +
          message,
  });
  // Seven replies to message 1, two more than are loaded: 17 down to 13 come, 12 and 11 do not.
  for (int i = 11; i <= 17; ++i) {
    Store<syncer::Message>({"id: '" + Id("mmmAD", i) +
                            "' annotation { id: 'mmmAD000001' } created_usec:" +
                            std::to_string(i) + message});
  }
  const Texts annotations = {"Message/annotation/annAC000001",
                             "Message/annotation/mmmAD000001",
                             "Message/annotation/mmmAD000003"};
  Load(kOpen);
  Texts messages = Ids("mmmAD", 3, 1);
  for (const std::string& id : Ids("mmmAD", 17, 13)) messages.push_back(id);
  EXPECT_EQ(Loaded("messages"), messages);
  const Texts indexes = Indexes();
  EXPECT_EQ(Texts(indexes.begin() + 1, indexes.begin() + 4), annotations);

  // So do those that come when the user scrolls.
  Load(
      "bulk_loads { type: MESSAGE_LIST_SCROLL } "
      "object_ids: ['mmmAD000001', 'tttAA000001', 'mmmAD000002']");
  // The thread among the object_ids adds no index. The seven messages are the two asked for and
  // five replies to the first.
  EXPECT_EQ(Indexes(), Texts(annotations.begin(), annotations.begin() + 2));
  EXPECT_EQ(Loaded("messages").size(), 7u);
}

TEST_F(ThreadLoadTest, ViewersOfAnotherCompanyGetTheRecordsShown) {
  // VIEWER makes LoadDocument leave out the ThreadRecordView index and load single views as it
  // meets the sections that show them.
  Store<Thread>(
      {"id: 'tttAA000001' document_id: 'dddAB000001' authoring_company_stub { "
       "tavrel_visibility_config: VIEWER }"});
  Store<Document>({"id: 'dddAB000001' thread_id: 'tttAA000001'"});
  MarkSafe("tttAA000001");
  // Only the first has both the class and the type that LoadDocument looks for. The second differs
  // in type, the third has no class.
  const char* const cases[] = {
      "section_class: CONTROL_CLASS type: CONTROL_TAVREL_TYPE",
      "section_class: CONTROL_CLASS type: CONTROL_DATE_TYPE",
      "type: CONTROL_TAVREL_TYPE",
  };
  int number = 0;
  for (const char* section : cases) {
    ++number;
    Store<Section>({"id: '" + Id("cccAC", number) +
                    "' thread_id: 'tttAA000001' document_id: 'dddAB000001' "
                    "content { tavrel { user_id: 'uuuAE000001' org_id: '" +
                    kOrganization + "' record_id: '" + RecordId(number) +
                    "' } }" + section});
    // Every section has its view in the database, so a view that does not come was left out by the
    // loader.
    Store<TavrelRecordView>({"id: '" + ViewId(number) + "'"});
  }
  Load(kOpen);
  EXPECT_EQ(Loaded("sections").size(), 3u);
  EXPECT_EQ(Loaded("tavrel_record_views"), Texts{ViewId(1)});
  EXPECT_EQ(Indexes()[1], "Message/tttAA000001");
}

TEST_F(ThreadLoadTest, SpreadsheetsComeWithTheirFirstRows) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'"});
  MarkSafe("tttAA000001");
  const std::string section =
      " thread_id: 'tttAA000001' document_id: 'dddAB000001' ";
  // The tabs run against the table ids, the second table having the first tab, so that sorting by
  // tab changes which rows are taken.
  Store<Section>({
      "id: 'tabAC000001' type: TABLE_BODY_TYPE content { table_body { "
      "tab_position: 'b' } }" +
          section,
      "id: 'tabAC000002' type: TABLE_BODY_TYPE content { table_body { "
      "tab_position: 'a' } }" +
          section,
      "id: 'colAC000001'" + section,
  });
  // Rows 1 to 60 are in the first table, the others in the second.
  std::string cells[2];
  Texts ids[2];
  for (int i = 1; i <= 120; ++i) {
    const bool second = i > 60;
    const std::string row_id = Id("rowAC", i);
    Store<Section>({"id: '" + row_id +
                    "' type: TABLE_ROW_TYPE position_path:'" + row_id +
                    "' parents { container_id: 'tabAC00000" +
                    (second ? "2" : "1") + "' }" + section});
    const std::string id = "s:" + row_id + ";colAC000001";
    cells[second] += "cell_sections { id: '" + id + "' sequence: 1 }";
    ids[second].push_back(id);
  }
  for (int i = 0; i < 2; ++i) {
    Receive(
        "document_cell_sections { thread_id: 'tttAA000001' "
        "document_id: 'dddAB000001' spreadsheet_id: 'tabAC00000" +
        std::to_string(i + 1) + "'" + cells[i] + "}");
  }
  // The first table leads in both orders, because LoadRows groups the rows in a map sorted by
  // table id.
  const auto expected = [&ids](size_t first, size_t second) {
    Texts texts = {"tabAC000001", "tabAC000002"};
    for (size_t i = 0; i < first; ++i) texts[0] += " " + ids[0][i];
    for (size_t i = 0; i < second; ++i) texts[1] += " " + ids[1][i];
    return texts;
  };
  // Of 120 rows 100 are taken. In the order of the sections these are all 60 of the first table
  // and 40 of the second; sorted by tab, all 60 of the second and 40 of the first.
  const struct {
    const char* document;
    Texts cells;
  } cases[] = {
      {"", {}},
      {"has_10x_format: true", expected(60, 40)},
      {"has_10x_format: true miniapp_mode { type: SPREADSHEET }",
       expected(40, 60)},
  };
  for (const auto& test : cases) {
    Store<Document>(
        {std::string("id: 'dddAB000001' thread_id: 'tttAA000001' ") +
         test.document});
    Load(kOpen);
    // Two tables, a column and 120 rows: the limit holds for cells, not for sections.
    EXPECT_EQ(Loaded("sections").size(), 123u);
    EXPECT_EQ(Cells(), test.cells) << test.document;
  }
}

TEST_F(ThreadLoadTest, CellsComeByRowAndColumn) {
  const std::string section =
      " thread_id: 'tttAA000001' document_id: 'dddAB000001'";
  Store<Thread>({"id: 'tttAA000001'"});
  for (const char* id :
       {"rowAC000001", "rowAC000002", "colAC000001", "colAC000002"}) {
    Store<Section>({std::string("id: '") + id + "'" + section});
  }
  Receive("document_cell_sections { " + section +
          "cell_sections { id: 's:rowAC000001;colAC000001' sequence: 1 }"
          "cell_sections { id: 's:rowAC000001;colAC000002' sequence: 1 }"
          "cell_sections { id: 's:rowAC000002;colAC000001' sequence: 1 }"
          "cell_sections { id: 's:rowAC000002;colAC000002' sequence: 1 "
          "                deleted: true } }");
  // The editor may still ask by the ids that they had before they were saved.
  db::DB* db = engine_.database->storage()->db();
  EXPECT_TRUE(db->Put(TempIdKey("temp:C1"), "rowAC000001").ok());
  EXPECT_TRUE(db->Put(TempIdKey("temp:C2"), "colAC000002").ok());
  // Cells follow the order of row_ids. A row named twice comes twice, even if once by its old id,
  // while repeated columns count once. The unknown row and the deleted cell add nothing. In the
  // last case the new id of the column, found at the first row, is kept for the second.
  const struct {
    const char* wanted;
    Texts cells;
  } cases[] = {
      {"spreadsheet_id: 'S'", {"S"}},
      {"row_ids: ['rowAC000002', 'rowAC000001', 'rowAC000003']",
       {" s:rowAC000002;colAC000001 s:rowAC000001;colAC000001"
        " s:rowAC000001;colAC000002"}},
      {"row_ids: ['rowAC000001', 'rowAC000002', 'rowAC000001'] "
       "col_ids: ['colAC000002', 'colAC000002']",
       {" s:rowAC000001;colAC000002 s:rowAC000001;colAC000002"}},
      {"row_ids: 'temp:C1' col_ids: 'colAC000001'",
       {" s:rowAC000001;colAC000001"}},
      {"row_ids: 'temp:C1' col_ids: 'temp:C2'", {" s:rowAC000001;colAC000002"}},
      {"row_ids: ['temp:C1', 'rowAC000001'] col_ids: 'temp:C2'",
       {" s:rowAC000001;colAC000002 s:rowAC000001;colAC000002"}},
  };
  for (const auto& test : cases) {
    Load("cell_section_loads { thread_id: 'tttAA000001' " +
         std::string(test.wanted) + " }");
    EXPECT_EQ(Cells(), test.cells) << test.wanted;
  }
}

}  // namespace
}  // namespace syncer
