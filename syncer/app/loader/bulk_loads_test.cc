/*
 * Asks for whole screens with LoadData and checks which records and indexes come, and in what
 * order. Records are stored through the fixture or made by handlers; Load then replaces response_,
 * which Loaded and Indexes read. Loaded keeps the order in which records were added to their list,
 * so the expected ids also fix the order of loading. A record that is not stored can still count,
 * with an empty id.
 */
#include "syncer/app/loader/loader_fixture.h"

namespace syncer {
namespace {

TEST_F(LoaderTest, TheInboxBeginsWithItsNewestThreads) {
  // One thread more than the screen loads. Thread i has position 100 - i, so tttAA000001 stands
  // first at 99 and tttAA000031 last at 69. The snippet users alternate: i % 2 + 2 gives 3 for the
  // first thread and 2 for the second.
  for (int i = 1; i <= 31; ++i) {
    Store<Thread>({"id: '" + Id("tttAA", i) +
                   "' inbox_position: " + std::to_string(100 - i) +
                   " inbox_record { snippet_picture_user_ids: '" +
                   Id("uuuAE", i % 2 + 2) + "' }"});
  }
  Store<User>({"id: 'uuuAE000002'", "id: 'uuuAE000003'"});
  Load("bulk_loads {}");
  // The index names all 31 threads, but records come for 30 of them. Users follow as the threads
  // name them, 3 before 2, and once each.
  EXPECT_EQ(response_.indexes(0).entries_size(), 31);
  EXPECT_EQ(Loaded("threads"), Ids("tttAA", 1, 30));
  EXPECT_EQ(Loaded("users"), Ids("uuuAE", 3, 2));
}

TEST_F(LoaderTest, FolderGridsComeByEntryOrElseByThread) {
  Store<Thread>({"id: 'tttAA000001' document_id: 'dddAB000001'",
                 "id: 'tttAA000002' document_id: 'dddAB000002'"});
  Store<Document>({"id: 'dddAB000001'", "id: 'dddAB000002'"});
  Store<FolderObject>({"id: 'oooAQ000001' object_id: 'tttAA000001'",
                       "id: 'oooAQ000002' object_id: 'perAO000001'"});
  // An entry among the ids decides the way: tttAA000002 is passed over, and only the thread behind
  // oooAQ000001 brings its document.
  Load(
      "object_ids: ['tttAA000002', 'oooAQ000001', 'oooAQ000002'] "
      "bulk_loads { type: FOLDER_GRID_SCROLL }");
  EXPECT_EQ(Loaded("documents"), Texts{"dddAB000001"});
  // perAO000001 is not stored, so this one folder is an empty record.
  EXPECT_EQ(Loaded("folders").size(), 1u);
  // Without entries the threads themselves are used, in the order of the request, hence document 2
  // before 1.
  Load(
      "object_ids: ['tttAA000002', 'tttAA000001', 'uuuAE000001'] "
      "bulk_loads { type: FOLDER_GRID_SCROLL }");
  EXPECT_EQ(Loaded("documents"), Ids("dddAB", 2, 1));
}

TEST_F(LoaderTest, TheSidebarHasTheUserAndLinkedAccounts) {
  Store<User>(
      {"id: 'uuuAE000001' company_data { id: 'cccAc000001' } "
       "accounts { user_id: 'uuuAE000001' } accounts { user_id: 'uuuAE000002' }"
       "sidebar_folder_id: 'sidAO000001' starred_folder_id: 'staAO000001'",
       "id: 'uuuAE000002'"});
  Store<Company>({"id: 'cccAc000001'"});
  Store<Folder>({"id: 'sidAO000001'", "id: 'staAO000001'"});
  Load("bulk_loads { type: SIDEBAR arg0: 'uuuAE000001' }");
  // The user is also among its own accounts and still comes once.
  EXPECT_EQ(Loaded("users"), Ids("uuuAE", 1, 2));
  EXPECT_EQ(Loaded("companies"), Texts{"cccAc000001"});
  EXPECT_EQ(Loaded("folders"), (Texts{"sidAO000001", "staAO000001"}));
  // Of the two folders only the starred one has its entries listed.
  EXPECT_EQ(Indexes(), (Texts{"Signal/all", "UserRequest/all",
                              "FolderObject/folder/staAO000001"}));
}

TEST_F(LoaderTest, WorkgroupsComeWithTheirFolder) {
  Store<Workgroup>({"id: 'wwwAR000001' folder_id: 'fffAO000001'"});
  Store<Folder>({"id: 'fffAO000001'"});
  engine_.Metrics();
  Load(
      "bulk_loads { type: WORKGROUP arg0: 'wwwAR000001' } "
      "bulk_loads { type: WORKGROUP_HOMEPAGE arg0: 'wwwAR000001' }");
  // Both loads reach the same workgroup, which stands in the response once, while the metric is
  // counted for each load.
  EXPECT_EQ(Loaded("workgroups"), Texts{"wwwAR000001"});
  EXPECT_EQ(Loaded("folders"), Texts{"fffAO000001"});
  EXPECT_EQ(Indexes(), (Texts{"Thread/workgroup/wwwAR000001",
                              "FolderObject/folder/fffAO000001"}));
  EXPECT_EQ(std::ranges::count(engine_.Metrics(),
                               Engine::Metric{"open_workgroup", {}}),
            2);

  Load("bulk_loads { type: ALL_DOCUMENTS }");
  // Workgroup/all leads from each workgroup to its folder, which brings this one.
  EXPECT_EQ(Loaded("folders"), Texts{"fffAO000001"});
  EXPECT_EQ(Indexes(), (Texts{"Folder/standard/shared", "Workgroup/all",
                              "Thread/shared"}));
}

TEST_F(LoaderTest, SomeScreensBringNothing) {
  std::string request;
  for (const char* type : {"INBOX_SCROLL", "SIGNALS_SCROLL", "SHARED_DOCUMENTS",
                           "TASKS", "CHAT", "TEAMS", "ALL_FILES"}) {
    request += std::string("bulk_loads { type: ") + type + " } ";
  }
  Load(request);
  // Zero bytes means that not even an empty index or record was added.
  EXPECT_EQ(response_.ByteSizeLong(), 0u);
}

// A window may be open on something that the server has named meanwhile.
TEST_F(LoaderTest, ScreensAreFoundByTheIdsThatTheirObjectsHad) {
  proto::handlers::CreateSharedFolder_Request new_folder;
  proto::handlers::CreateSharedFolder_Response folder;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateSharedFolder, new_folder, &folder));
  proto::handlers::CreateDocument_Request new_document;
  proto::handlers::CreateDocument_Response document;
  new_document.set_folder_id(folder.folder_id());
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, new_document, &document));
  proto::handlers::CreateWorkgroup_Request new_workgroup;
  proto::handlers::CreateWorkgroup_Response workgroup;
  new_workgroup.set_company_id("cccAc000001");
  EXPECT_TRUE(
      engine_.Call(&Handlers::CreateWorkgroup, new_workgroup, &workgroup));
  const auto ids = Save();

  // The editor looks for their lists under the id that stands in the object.
  Load("bulk_loads { type: FOLDER arg0: '" + folder.folder_id() + "' }");
  EXPECT_EQ(Loaded("folders"), Texts{ids.at(folder.folder_id())});
  EXPECT_EQ(Loaded("threads"), Texts{ids.at(document.thread_id())});
  EXPECT_EQ(Indexes(),
            Texts{"FolderObject/folder/" + ids.at(folder.folder_id())});
  Load("bulk_loads { type: WORKGROUP arg0: '" + workgroup.workgroup_id() +
       "' }");
  EXPECT_EQ(Indexes().at(0),
            "Thread/workgroup/" + ids.at(workgroup.workgroup_id()));
  Load("bulk_loads { type: THREAD arg0: '" + document.thread_id() + "' }");
  EXPECT_EQ(Loaded("threads"), Texts{ids.at(document.thread_id())});
  EXPECT_EQ(Loaded("thread_members").size(), 1u);
  EXPECT_EQ(Loaded("folder_objects").size(), 1u);

  // So are the lists that it asks for by name.
  const Texts names = {"FolderObject/folder/" + folder.folder_id(),
                       "ThreadMember/" + document.thread_id()};
  Load("index_ids: ['" + names[0] + "', '" + names[1] + "']");
  // A list asked for by name keeps the old name, under which the editor looks for it, while its
  // entries are read under the new one.
  EXPECT_EQ(Indexes(), names);
  EXPECT_EQ(Loaded("threads"), Texts{ids.at(document.thread_id())});
  EXPECT_EQ(Loaded("thread_members").size(), 1u);
}

}  // namespace
}  // namespace syncer
