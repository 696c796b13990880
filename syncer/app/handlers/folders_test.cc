/*
 * Tests how folders and collections are made and how handlers refuse what they can't find. The
 * tests store rows, call a handler and compare what it wrote as text, in which new ids are cut to
 * 'temp:' and a letter, so two new entries look alike. Where an id matters in full, it is taken
 * from the response. Some tests go through Save, which stands for the server giving a new folder
 * its lasting id.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::folders::FolderEnum;

class FoldersTest : public HandlerTest {
 protected:
  // Calls a handler with a request written as text and expects both a false result and no changes.
  // The name of the request type is printed on failure, as many handlers are tried in one test.
  template <typename Request, typename Response>
  void ExpectRefusal(bool (Handlers::*method)(const Request&, Response*,
                                              Changes*),
                     const std::string& request) {
    EXPECT_FALSE(Succeeds(method, request)) << Request().GetTypeName();
    EXPECT_TRUE(engine_.changes.empty(false));
  }
};

TEST_F(FoldersTest, AChildIsListedInItsParent) {
  Store<Folder>({"id: 'fffAO000001' folder_type: SHARED"});
  // Gives the new entry a neighbor at 'aaa', from which its position is worked out.
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'fffAO000001' "
       "object_id: 'tttAA000001' position: 'aaa'"});
  CreateChildFolder_Request request;
  CreateChildFolder_Response response;
  // Without a parent id no folder is found, so the call must fail before it creates anything.
  EXPECT_FALSE(engine_.Call(&Handlers::CreateChildFolder, request));
  request.set_parent_id("fffAO000001");
  request.set_title("a");
  request.set_color(FolderEnum::RED);
  EXPECT_TRUE(engine_.Call(&Handlers::CreateChildFolder, request, &response));
  // Two rows for one call: the folder, which takes SHARED from its parent and has no full_path,
  // and the entry that lists it there. Both name the same parent.
  EXPECT_EQ(
      Written(),
      (Texts{"folders id: 'temp:O' dirty: 1 title: 'a' folder_type: SHARED "
             "folder_class: STANDARD parent_id: 'fffAO000001' color: RED "
             "creator_id: 'uuuAE000001' updated_usec: 5 created_usec: 5",
             "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'fffAO000001' "
             "object_id: 'temp:O' object_type: FOLDER position: 'aab' "
             "root_id: 'fffAO000001'"}));
  // The metric has the whole id, so it is compared with the one in the response. The type and
  // class are given as numbers: 1 for SHARED, 0 for STANDARD.
  EXPECT_EQ(engine_.Metrics(),
            (std::vector<Engine::Metric>{{"create_folder",
                                          {{"folder_id", response.folder_id()},
                                           {"folder_type", "1"},
                                           {"folder_class", "0"}}}}));

  request.set_add_to_end(true);
  EXPECT_TRUE(engine_.Call(&Handlers::CreateChildFolder, request));
  // With the flag set the position is 'aaZ', which sorts before 'aaa' by bytes, while 'aab' above
  // sorts after it.
  EXPECT_EQ(engine_.Written().folder_objects(0).position(), "aaZ");
}

// Starts with nothing stored, so each handler fails at its first read. This covers handlers for
// folders, entries, workgroups and threads alike.
TEST_F(FoldersTest, WhatIsNotStoredIsNotChanged) {
  ExpectRefusal(&Handlers::UpdateFolder, "folder_id: 'fffAO000001'");
  ExpectRefusal(&Handlers::UpdateFolderMembers, "folder_id: 'fffAO000001'");
  ExpectRefusal(&Handlers::FolderDeleteAndArchive, "folder_id: 'fffAO000001'");
  ExpectRefusal(&Handlers::DeleteFolder, "folder_id: 'fffAO000001'");
  ExpectRefusal(&Handlers::UpdateFolderObject,
                "folder_object_id: 'oooAQ000001'");
  ExpectRefusal(&Handlers::DeleteFolderObject,
                "folder_object_id: 'oooAQ000001'");
  const std::string move =
      "folder_object_id: 'oooAQ000001' new_folder_id: 'fffAO000002'";
  // Refused here because the entry is missing. The same move is tried again once the entry is
  // stored, so the order of these steps matters.
  ExpectRefusal(&Handlers::MoveFolderObject, move);
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'fffAO000001' "
       "object_id: 'fffAO000003' object_type: FOLDER"});
  ExpectRefusal(&Handlers::MoveFolderObject, move);  // of a missing folder
  ExpectRefusal(&Handlers::PurgeWorkgroup, "workgroup_id: 'wwwAR000001'");
  ExpectRefusal(&Handlers::UpdateWorkgroup, "workgroup_id: 'wwwAR000001'");
  ExpectRefusal(&Handlers::UpdateWorkgroupMembers,
                "workgroup_id: 'wwwAR000001'");
  ExpectRefusal(&Handlers::UpdateWorkgroupMember,
                "workgroup_id: 'wwwAR000001' user_id: 'uuuAE000001'");
  ExpectRefusal(&Handlers::UpdateThread, "thread_id: 'tttAA000001'");
}

// Of the three parents, the first alone is both SHARED and STANDARD. The second fails by its
// class, the third by its type.
TEST_F(FoldersTest, OnlyStandardSharedFoldersHaveSharedChildren) {
  const struct {
    const char* parent;
    FolderEnum::Type child_type;
  } cases[] = {
      {"folder_type: SHARED folder_class: STANDARD", FolderEnum::SHARED},
      {"folder_type: SHARED folder_class: ARCHIVE", FolderEnum::PRIVATE},
      {"folder_type: PRIVATE", FolderEnum::PRIVATE}};
  for (const auto& c : cases) {
    // The id is the same in each case, so the next parent takes the place of the one before.
    Store<Folder>({std::string("id: 'fffAO000001' ") + c.parent});
    CreateChildFolder_Request request;
    request.set_parent_id("fffAO000001");
    EXPECT_TRUE(engine_.Call(&Handlers::CreateChildFolder, request));
    EXPECT_EQ(engine_.Written().folders(0).folder_type(), c.child_type)
        << c.parent;
  }
}

// The editor may know a folder by its temporary id for longer than we do.
TEST_F(FoldersTest, WhatIsNewNamesThePresentIds) {
  const auto shared =
      Call(&Handlers::CreateSharedFolder, "title: 'a' color: RED");
  // One row and no entry: a shared folder at the top is its own root, as its full_path shows.
  EXPECT_EQ(Written(),
            Texts{"folders id: 'temp:O' dirty: 1 title: 'a' "
                  "folder_type: SHARED folder_class: STANDARD "
                  "full_path: 'temp:O' color: RED "
                  "creator_id: 'uuuAE000001' updated_usec: 5 created_usec: 5"});
  // Save answers with the lasting ids, by the temporary ones they replace.
  const std::string id = Save()[shared.folder_id()];
  CreateChildFolder_Request request;
  // Still the temporary id, as an editor would send it after the save.
  request.set_parent_id(shared.folder_id());
  EXPECT_TRUE(engine_.Call(&Handlers::CreateChildFolder, request));
  // The child has to name the lasting id, and its entry has to be found under that id too;
  // otherwise the child would be listed in a folder that no longer goes by that name.
  EXPECT_EQ(engine_.Written().folders(0).parent_id(), id);
  EXPECT_EQ(engine_.Ids("FolderObject/folder/" + id).size(), 1u);

  Store<Folder>({"id: 'staAO000001' folder_class: STARRED"});
  CreateCollection_Request collection;
  collection.set_parent_id("staAO000001");
  collection.add_object_ids(shared.folder_id());
  EXPECT_TRUE(engine_.Call(&Handlers::CreateCollection, collection));
  // Entry 0 files the collection in the starred folder; entry 1 is the first of the contents.
  EXPECT_EQ(engine_.Written().folder_objects(1).object_id(), id);
}

// Mixes both ways to fill a collection: an entry that is taken over and an object named by its id.
TEST_F(FoldersTest, ACollectionTakesEntriesOver) {
  Store<Folder>({"id: 'staAO000001' folder_class: STARRED"});
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'staAO000001' "
       "object_id: 'tttAA000001' position: 'aaa'"});
  CreateCollection_Request request;
  CreateCollection_Response response;
  request.set_parent_id("staAO000001");
  request.set_position("aab");
  request.add_folder_object_ids("oooAQ000001");
  // This folder is not stored. An object need not be known here to be filed, as long as its id is
  // of a kind that can be.
  request.add_object_ids("fffAO000001");
  EXPECT_TRUE(engine_.Call(&Handlers::CreateCollection, request, &response));
  // Five rows: the collection, its entry at the position asked for, the old entry marked as
  // deleted, and one new entry for each of the two objects. The new entries have no position, and
  // the access level shows on the thread's entry but not on those of folders.
  EXPECT_EQ(
      Written(),
      (Texts{
          "folders id: 'temp:O' dirty: 1 folder_type: PRIVATE "
          "folder_class: COLLECTION parent_id: 'staAO000001' "
          "full_path: 'temp:O' creator_id: 'uuuAE000001' updated_usec: 5 "
          "created_usec: 5",
          "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'staAO000001' "
          "object_id: 'temp:O' object_type: FOLDER position: 'aab' "
          "root_id: 'staAO000001'",
          "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true dirty: 3 "
          "folder_id: 'staAO000001' object_id: 'tttAA000001' position: 'aaa'",
          "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'temp:O' "
          "object_id: 'tttAA000001' object_type: THREAD "
          "thread_access_level: OWN root_id: 'temp:O'",
          "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'temp:O' "
          "object_id: 'fffAO000001' object_type: FOLDER root_id: 'temp:O'"}));
  // The contents are listed when the server has given them their positions.
  EXPECT_EQ(engine_.Ids("FolderObject/folder/" + response.folder_id()),
            Texts{});
  // One entry and not two: the deleted one has left the index by object, and the new one is there
  // even without a position.
  EXPECT_EQ(engine_.Ids("FolderObject/object/tttAA000001").size(), 1u);
}

TEST_F(FoldersTest, ARefusedCollectionWritesNothing) {
  Store<Folder>({"id: 'staAO000001' folder_class: STARRED",
                 "id: 'fffAO000001' folder_class: STANDARD"});
  // The second entry is stored, but the id of its object is of no kind that CanBeFiled accepts.
  Store<FolderObject>({"id: 'oooAQ000001' object_id: 'tttAA000001'",
                       "id: 'oooAQ000002' object_id: 'of a kind to come'"});
  // The first request is accepted. Each of the others differs from it in one id: a parent that
  // isn't starred, an entry that isn't stored, an entry whose object can't be filed, a user's id
  // as an object, and a parent that isn't a stored folder.
  const struct {
    const char *parent_id, *entry_id, *object_id;
    bool result;
  } cases[] = {{"staAO000001", "oooAQ000001", "tttAA000001", true},
               {"fffAO000001", "oooAQ000001", "tttAA000001", false},
               {"staAO000001", "oooAQ000003", "tttAA000001", false},
               {"staAO000001", "oooAQ000002", "tttAA000001", false},
               {"staAO000001", "oooAQ000001", "uuuAE000001", false},
               {"tttAA000001", "oooAQ000001", "tttAA000001", false}};
  for (const auto& c : cases) {
    CreateCollection_Request request;
    request.set_parent_id(c.parent_id);
    request.add_folder_object_ids(c.entry_id);
    request.add_object_ids(c.object_id);
    EXPECT_EQ(engine_.Call(&Handlers::CreateCollection, request), c.result);
    // Changes must be there exactly when the call succeeds, so a request refused halfway through
    // its checks may leave nothing behind.
    EXPECT_EQ(engine_.changes.empty(false), !c.result);
  }
}

}  // namespace
}  // namespace syncer
