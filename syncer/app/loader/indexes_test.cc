/*
 * Asks for indexes by name and checks both the lists and the objects that come with them. Most of
 * the cases store a little more than a list brings at first, so that the expected ids show where
 * loading stops. Positions and times fall as ids rise where a list is sorted downwards, which
 * keeps the expected ids in plain order.
 */
#include "syncer/app/loader/loader_fixture.h"

namespace syncer {
namespace {

TEST_F(LoaderTest, IndexesComeOnceWithTheirSortValues) {
  Store<Thread>({"id: 'tttAA000001' inbox_position: 5",
                 "id: 'tttAA000002' inbox_position: 70"});
  Store<syncer::Message>({"id: 'mmmAD000001' thread_id: 'tttAA000001'"});
  Load(
      "index_ids: ['Thread/all', 'Message/tttAA000001', 'Thread/all', "
      "'Message/tttAA000002']");
  // Thread/all is asked for twice and stands here once, with position 70 before 5. Message lists
  // have no sort values and so no numeric flag, and an empty one still comes with its name.
  // Neither kind brings objects along.
  EXPECT_EQ(response_.ShortDebugString(),
            "indexes { name: \"Thread/all\""
            " entries { object_id: \"tttAA000002\" sort_value: \"70\" }"
            " entries { object_id: \"tttAA000001\" sort_value: \"5\" }"
            " numeric: true }"
            " indexes { name: \"Message/tttAA000001\""
            " entries { object_id: \"mmmAD000001\" } }"
            " indexes { name: \"Message/tttAA000002\" }");

  // So does a list that is held in memory alone.
  Store<User>({"id: '" + engine_.database->user_id() + "'"});
  Store<Signal>({"id: 'sssAe000001' unread_usec: 1 display_usec: 100",
                 "id: 'sssAe000002' unread_usec: 1 display_usec: 200"});
  Load("index_ids: 'Signal/unread'");
  EXPECT_EQ(response_.indexes(0).ShortDebugString(),
            "name: \"Signal/unread\""
            " entries { object_id: \"sssAe000002\" sort_value: \"200\" }"
            " entries { object_id: \"sssAe000001\" sort_value: \"100\" }"
            " numeric: true");
}

TEST_F(LoaderTest, SectionsComeOnlyWhenAllAreHere) {
  Store<Document>({"id: 'dddAB000001' thread_id: 'tttAA000001'",
                   "id: 'dddAB000002' thread_id: 'tttAA000002'",
                   "id: 'dddAB000003' thread_id: 'tttAA000003'",
                   "id: 'dddAB000004' thread_id: 'tttAA000004'",
                   "id: 'dddAB000005' thread_id: 'temp:A1'"});
  Store<Thread>({"id: 'tttAA000001'", "id: 'tttAA000002'",
                 "id: 'tttAA000003' is_guest: true"});
  MarkSafe("tttAA000002");
  MarkSafe("tttAA000004");  // which is not stored
  // The first name has an empty document id, and dddAB000006 in the loop is not stored; both are
  // refused.
  std::string request = "index_ids: 'Section/' ";
  for (const std::string& id : Ids("dddAB", 1, 6)) {
    request += "index_ids: 'Section/" + id + "' ";
  }
  Load(request);
  // Document 1 has a thread that is not marked, and the thread of 4 is marked but not stored.
  // Number 2 is marked, 3 is open to guests, and 5 has a temporary thread id, which is enough
  // without a stored thread.
  EXPECT_EQ(Indexes(), (Texts{"Section/dddAB000002", "Section/dddAB000003",
                              "Section/dddAB000005"}));
}

TEST_F(LoaderTest, IndexesBringWhatIsShownFirst) {
  // The counts pass the limits by at least one: 101 members for 100, 21 signals for 20, and 21
  // folders for 8.
  for (int i = 1; i <= 101; ++i) {
    Store<CompanyMember>(
        {"id: '" + Id("memAd", i) + "' company_id: 'cccAc000001'"});
  }
  for (int i = 1; i <= 21; ++i) {
    Store<Signal>({"id: '" + Id("sssAe", i) +
                   "' display_usec: " + std::to_string(100 - i)});
    Store<UserRequest>(
        {"id: '" + Id("rrrAb", i) + "' created_usec: " + std::to_string(i)});
    Store<Folder>(
        {"id: '" + Id("fffAO", i) +
         "' is_root_shared_folder: true affinity: " + std::to_string(100 - i)});
    Store<TavrelRecordView>({"id: '" + ViewId(i, "tttAA000001") + "'"});
  }
  const struct {
    const char *index, *list;
    Texts ids;
  } cases[] = {
      {"CompanyMember/cccAc000001", "company_members", Ids("memAd", 1, 100)},
      {"Signal/all", "signals", Ids("sssAe", 1, 20)},
      {"UserRequest/all", "user_requests", Ids("rrrAb", 1, 21)},
      {"Folder/standard/shared", "folders", Ids("fffAO", 1, 8)},
      {"Folder/affinity", "folders", {}},
  };
  for (const auto& test : cases) {
    Load(std::string("index_ids: '") + test.index + "'");
    ASSERT_EQ(response_.indexes_size(), 1);
    // The entries are not cut, only the objects: Signal/all lists 21 signals and brings 20.
    // Folder/affinity lists folders and brings none.
    EXPECT_GE(response_.indexes(0).entries_size(), 21) << test.index;
    EXPECT_EQ(Loaded(test.list), test.ids) << test.index;
  }
  Load("index_ids: 'ThreadRecordView/tttAA000001'");
  EXPECT_EQ(Loaded("tavrel_record_views").size(), 21u);
}

TEST_F(LoaderTest, MembersComeWithThoseWhomTheEditorDoesNotKnow) {
  Store<User>({"id: 'uuuAE000002' name: 'B'", "id: 'uuuAE000003' name: 'C'"});
  Store<Contact>({"id: 'cccAJ000002' user_id: 'uuuAE000002' affinity: 0.5"});
  for (int i = 1; i <= 4; ++i) {
    Store<ThreadMember>({"id: '" + Id("memAF", i) +
                         "' thread_id: 'tttAA000001' user_id: '" +
                         Id("uuuAE", i) + "'"});
  }
  Load("index_ids: 'ThreadMember/tttAA000001'");
  EXPECT_EQ(Loaded("thread_members"), Ids("memAF", 1, 4));
  // Member 1 is the signed-in user and member 2 has affinity 0.5, so neither user comes. User 3
  // has no contact and is loaded; user 4 is not stored and leaves an empty record.
  EXPECT_EQ(Loaded("users"), (Texts{"uuuAE000003", ""}));
}

TEST_F(LoaderTest, FoldersComeWithTheContentOfTheirFirstEntries) {
  for (int i = 1; i <= 38; ++i) {
    Store<Thread>(
        {"id: '" + Id("tttAA", i) + "' document_id: '" + Id("dddAB", i) + "'"});
    Store<Document>({"id: '" + Id("dddAB", i) + "'"});
    // Positions are runs of 'b', 49 long for the first entry and 12 for the last. The longer run
    // is the greater string, and greater positions come first, so entries stand in the order of
    // their ids.
    Store<FolderObject>(
        {"id: '" + Id("oooAQ", i) + "' folder_id: 'staAO000001' object_id: '" +
         Id("tttAA", i) + "' position: '" + std::string(50 - i, 'b') + "'" +
         (i == 2 ? " visibility: HIDE" : "")});
  }
  Load("index_ids: 'FolderObject/folder/staAO000001'");
  EXPECT_EQ(Loaded("folder_objects"), Ids("oooAQ", 1, 38));
  // Entry 2 is hidden, yet its thread is among these 36: hiding counts only when a folder is
  // loaded whole.
  EXPECT_EQ(Loaded("threads"), Ids("tttAA", 1, 36));
  EXPECT_EQ(Loaded("documents"), Ids("dddAB", 1, 36));
  // No thumbnail is stored, so these parcels are empty, one for each thread.
  EXPECT_EQ(response_.parcels_size(), 36);

  // The starred folder comes whole, without documents and what is hidden.
  Load("bulk_loads { type: SIDEBAR arg0: 'uuuAE000001' }");
  EXPECT_EQ(Loaded("folder_objects"), Ids("oooAQ", 1, 38));
  Texts shown = Ids("tttAA", 1, 38);
  // Takes out tttAA000002, whose entry is hidden; the entry itself is still among the 38 above.
  shown.erase(shown.begin() + 1);
  EXPECT_EQ(Loaded("threads"), shown);
  EXPECT_EQ(Loaded("documents"), Texts{});
}

}  // namespace
}  // namespace syncer
