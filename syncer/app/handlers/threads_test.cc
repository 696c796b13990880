/*
 * Runs starring and deletion through the engine of the fixture and compares the records, dirty
 * marks and metrics that come out. The tests store records first, call a handler, then look at
 * what was written. Written() and Metrics() are read step by step, so the place of each call
 * decides which changes a later expectation sees. The starring tests share the helper Star(), and
 * one of them runs on a thread with a small stack to show that the search for an entry does not
 * recurse with the depth of the folders.
 */
#include <pthread.h>

#include <functional>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

// What needs more of the stack the more data there is overflows this one early.
void RunOnSmallStack(std::function<void()> function) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // 256 << 10 is 262144 bytes, which is 256 KiB.
  pthread_attr_setstacksize(&attributes, 256 << 10);
  // pthread_create takes a plain function pointer, so the lambda captures nothing and gets the
  // function through its argument.
  const auto run = [](void* argument) -> void* {
    (*static_cast<std::function<void()>*>(argument))();
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &function), 0);
  // The thread uses the address of the parameter `function`, so this must not return before the
  // thread has ended.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

class ThreadsTest : public HandlerTest {
 protected:
  bool Star(const std::string& object_id, bool starred,
            const std::string& folder_id = "") {
    Star_Request request;
    request.set_object_id(object_id);
    request.set_starred(starred);
    // An empty id leaves the field unset, and the handler falls back to the user's starred folder.
    if (!folder_id.empty()) request.set_folder_id(folder_id);
    return engine_.Call(&Handlers::Star, request);
  }
};

TEST_F(ThreadsTest, AStarIsAnEntryInTheStarredFolder) {
  Store<Thread>({"id: 'tttAA000001'"});
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'staAO000001' "
       "object_id: 'tttAA000001' position: 'aab'",
       "id: 'oooAQ000002' folder_id: 'staAO000001' "
       "object_id: 'tttAA000002' position: 'aaa'"});
  // What is starred once more moves to the top.
  EXPECT_TRUE(Star("tttAA000001", true));
  const std::string thread = "threads id: 'tttAA000001' sequence: 1 starred: ";
  // The old entry is deleted and a new one with a temporary id takes its place. The position is
  // 'aab' because the other entry, at 'aaa', is all that is left to come after.
  EXPECT_EQ(
      Written(),
      (Texts{thread + "true",
             "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true "
             "dirty: 9 dirty: 3 folder_id: 'staAO000001' "
             "object_id: 'tttAA000001' position: ''",
             "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'staAO000001' "
             "object_id: 'tttAA000001' object_type: THREAD position: 'aab' "
             "thread_access_level: OWN root_id: 'staAO000001'"}));
  EXPECT_TRUE(Star("tttAA000001", false));
  EXPECT_EQ(engine_.Ids("FolderObject/folder/staAO000001"),
            Texts{"oooAQ000002"});
  // The flag is written all the same.
  EXPECT_FALSE(Star("tttAA000001", false));
  // Two calls have cleared the star since the last Written(), yet one thread record is expected,
  // and none for the removed entry, which still had its temporary id.
  EXPECT_EQ(Written(), Texts{thread + "false"});
  EXPECT_TRUE(Star("fffAO000001", true));
  // The restarring counts as a star without an unstar before it, and the second unstarring, which
  // found no entry, is not recorded. The folder's metric takes its name from the type in the id.
  EXPECT_EQ(engine_.Metrics(),
            (std::vector<Engine::Metric>{
                {"star_thread", {{"thread_id", "tttAA000001"}}},
                {"unstar_thread", {{"thread_id", "tttAA000001"}}},
                {"star_folder", {{"folder_id", "fffAO000001"}}}}));
}

TEST_F(ThreadsTest, AStarGoesToTheCollectionThatIsNamed) {
  // An entry is filed even where no thread can be read, as just the flag needs the record.
  EXPECT_TRUE(Star("tttAA000001", true, "colAO000001"));
  EXPECT_EQ(engine_.Ids("FolderObject/folder/colAO000001").size(), 1u);
  EXPECT_EQ(engine_.Ids("FolderObject/folder/staAO000001"), Texts{});
}

TEST_F(ThreadsTest, StarsAreFoundInCollectionsOnly) {
  Store<Folder>({"id: 'colAO000001' folder_class: COLLECTION",
                 "id: 'colAO000002' folder_class: COLLECTION",
                 "id: 'fffAO000001' folder_class: STANDARD"});
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'staAO000001' object_type: FOLDER "
       "object_id: 'colAO000001' position: 'aaa'",
       "id: 'oooAQ000002' folder_id: 'staAO000001' object_type: FOLDER "
       "object_id: 'fffAO000001' position: 'aab'",
       "id: 'oooAQ000003' folder_id: 'colAO000001' object_type: FOLDER "
       "object_id: 'colAO000002' position: 'aaa'",
       // A ring, which must not hold us.
       "id: 'oooAQ000004' folder_id: 'colAO000002' object_type: FOLDER "
       "object_id: 'colAO000001' position: 'aaa'",
       "id: 'oooAQ000005' folder_id: 'colAO000002' "
       "object_id: 'tttAA000001' position: 'aaa'",
       "id: 'oooAQ000006' folder_id: 'fffAO000001' "
       "object_id: 'tttAA000002' position: 'aaa'"});
  // The way leads from the starred folder through colAO000001 to colAO000002, which holds the
  // thread.
  EXPECT_TRUE(Star("tttAA000001", false));
  // This thread is in a STANDARD folder. The folder is itself starred, but what it holds does not
  // count as starred.
  EXPECT_FALSE(Star("tttAA000002", false));
}

TEST_F(ThreadsTest, AStarIsFoundAtAnyDepthOfCollections) {
  std::string folder_id = "staAO000001";
  // Makes a chain of 2000 collections, each holding the next. Six digits throughout keep the ids
  // equally long.
  for (int number = 100000; number < 102000; ++number) {
    const std::string id = "colAO" + std::to_string(number);
    Store<Folder>({"id: '" + id + "' folder_class: COLLECTION"});
    Store<FolderObject>({"id: 'oooAQ" + std::to_string(number) +
                         "' object_type: FOLDER position: 'a' object_id: '" +
                         id + "' folder_id: '" + folder_id + "'"});
    folder_id = id;
  }
  // The lower entry at the top comes after all that the higher one holds.
  const std::string star = "object_id: 'tttAA000001' position: 'Z' ";
  // 'Z' sorts before 'a' in ASCII, so in the starred folder the thread stands below the collection
  // that starts the chain.
  Store<FolderObject>(
      {star + "id: 'oooAQ000001' folder_id: 'staAO000001'",
       star + "id: 'oooAQ000002' folder_id: '" + folder_id + "'"});
  RunOnSmallStack([this] { EXPECT_TRUE(Star("tttAA000001", false)); });
  // The entry at the far end of the chain was removed and the direct one stayed: the search goes
  // through a collection to its end before it turns to lower entries beside it.
  EXPECT_EQ(engine_.Ids("FolderObject/object/tttAA000001"),
            Texts{"oooAQ000001"});
}

TEST_F(ThreadsTest, WhatCannotBeFiledIsNotStarred) {
  Store<Thread>({"id: 'tttAA000001'"});
  // Each id is tried as the object and as the folder. The thread is stored and valid, so in the
  // second call the folder is what fails.
  for (const char* id : {"x", "uuuAE000002", "dddAB000001"}) {
    EXPECT_FALSE(Star(id, true)) << id;
    EXPECT_FALSE(Star("tttAA000001", true, id)) << id;
    EXPECT_TRUE(engine_.changes.empty(false));
  }
  Store<User>({"id: 'uuuAE000001'"});  // has no folder for stars
  // The starred folder is required even when the request names another one. The check comes before
  // the flag is set, so the thread stays as it was.
  EXPECT_FALSE(Star("tttAA000001", true, "fffAO000001"));
  EXPECT_TRUE(engine_.changes.empty(false));
}

TEST_F(ThreadsTest, ADeletedDocumentGoesToTheTrash) {
  Store<User>(
      {"id: 'uuuAE000001' trash_folder_id: 'traAO000001' "
       "personal_folder_id: 'perAO000001'"});
  Store<Folder>({"id: 'perAO000001'"});
  CreateDocument_Response created;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, CreateDocument_Request(),
                           &created));
  // Save() maps the temporary id to the lasting one. The deletion below still uses the temporary
  // id and must reach the same thread.
  const std::string id = Save()[created.thread_id()];
  // Drops the metrics of the creation, so that the deletion's is the only one compared below.
  engine_.Metrics();

  DeleteThread_Request request;
  request.set_thread_id(created.thread_id());  // the temporary one
  EXPECT_TRUE(engine_.Call(&Handlers::DeleteThread, request));
  const Payload written = engine_.Written();
  const Thread& thread = written.threads(0);
  EXPECT_EQ(thread.id(), id);
  EXPECT_TRUE(thread.deleted());
  EXPECT_TRUE(RE2::FullMatch(thread.deletion_id(), "[0-9a-f]{12}"));
  // An ASSERT, since the two entries are read by index next.
  ASSERT_EQ(written.folder_objects_size(), 2);
  const FolderObject& old_entry = written.folder_objects(0);
  const FolderObject& in_trash = written.folder_objects(1);
  EXPECT_TRUE(old_entry.deleted());
  EXPECT_EQ(old_entry.deletion_id(), thread.deletion_id());
  EXPECT_EQ(in_trash.folder_id(), "traAO000001");
  EXPECT_EQ(in_trash.object_id(), id);
  // The trash was empty, so its first entry gets the starting position.
  EXPECT_EQ(in_trash.position(), "aaa");
  EXPECT_EQ(in_trash.deletion_id(), thread.deletion_id());
  const auto marks = [](const auto& record) {
    return std::vector<int>(record.dirty().begin(), record.dirty().end());
  };
  // The thread carries the mark of `deleted` alone: its deletion id was set too but has no mark of
  // its own.
  EXPECT_EQ(marks(thread), std::vector<int>{3});
  EXPECT_EQ(marks(old_entry), (std::vector<int>{9, 3}));
  EXPECT_EQ(marks(in_trash), std::vector<int>{1});
  EXPECT_EQ(
      engine_.Metrics(),
      (std::vector<Engine::Metric>{{"delete_thread", {{"thread_id", id}}}}));
  // The personal folder must count nothing once the entry in it is deleted, though the thread now
  // has one in the trash.
  FolderContainedThreadCount_Request count;
  FolderContainedThreadCount_Response counted;
  count.set_folder_id("perAO000001");
  EXPECT_TRUE(
      engine_.Call(&Handlers::FolderContainedThreadCount, count, &counted));
  EXPECT_EQ(counted.thread_count(), 0);
}

TEST_F(ThreadsTest, ADeletedChatIsGone) {
  Store<User>(
      {"id: 'uuuAE000001' trash_folder_id: 'traAO000001' "
       "sidebar_folder_id: 'sidAO000001'"});
  Store<Folder>({"id: 'sidAO000001'"});
  Store<Thread>({"id: 'tttAA000001' thread_class: GROUP_CHAT",
                 "id: 'tttAA000002' thread_class: CHANNEL"});
  DeleteThread_Request request;
  request.set_thread_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::DeleteThread, request));
  // A chat has no document, so its deletion id is empty and no trash entry follows, although the
  // user has a trash folder. Not being a channel, it leaves the sidebar alone as well.
  EXPECT_EQ(Written(), Texts{"threads id: 'tttAA000001' sequence: 1 "
                             "deleted: true dirty: 3 thread_class: GROUP_CHAT "
                             "deletion_id: ''"});
  // The sidebar, which lists channels, is drawn anew.
  request.set_thread_id("tttAA000002");
  EXPECT_TRUE(engine_.Call(&Handlers::DeleteThread, request));
  // The folder has no dirty mark: it is handed to the editor again without any field having
  // changed.
  EXPECT_EQ(Written()[1], "folders id: 'sidAO000001' sequence: 1");

  const std::string folder = engine_.Read<Folder>("sidAO000001")->DebugString();
  // Tries an empty id, a malformed one, one of another type and one of a thread that is not
  // stored. All fail at the first read, before anything is marked.
  for (const char* id : {"", "x", "sidAO000001", "tttAA000003"}) {
    request.set_thread_id(id);
    EXPECT_FALSE(engine_.Call(&Handlers::DeleteThread, request)) << id;
    EXPECT_TRUE(engine_.changes.empty(false));
  }
  // Asking for a thread by the id of a folder must not have altered the folder.
  EXPECT_EQ(engine_.Read<Folder>("sidAO000001")->DebugString(), folder);
}

}  // namespace
}  // namespace syncer
