/*
 * Checks which folders are offered as the target of a move and in which order, how many threads
 * lie in a folder and below it, and which folders belong to a root. The folders are stored first,
 * and the queries are then asked through small helpers that turn the responses into plain values.
 * Several cases concern folders whose paths are missing or outdated, where only the parents tell
 * what lies below what. Within a test, folders stored later add to the earlier ones and change the
 * answers that follow.
 */
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

// Turns the queries into plain calls, so that a test can compare lists and counts directly.
class FolderQueriesTest : public HandlerTest {
 protected:
  // The folders offered for an object, or "refused".
  Texts Targets(const std::string& object_id,
                const std::string& current_folder_id = "") {
    GetMoveTargetFolders_Request request;
    GetMoveTargetFolders_Response response;
    request.set_object_id(object_id);
    request.set_current_folder_id(current_folder_id);
    // Keeps a refusal apart from an empty list, which is a valid answer for a folder that can't be
    // moved.
    if (!engine_.Call(&Handlers::GetMoveTargetFolders, request, &response)) {
      return {"refused"};
    }
    return {response.folder_ids().begin(), response.folder_ids().end()};
  }

  int CountThreads(const std::string& folder_id) {
    FolderContainedThreadCount_Request request;
    FolderContainedThreadCount_Response response;
    request.set_folder_id(folder_id);
    // Expects success even for an unknown folder, so a count of 0 is a real answer.
    EXPECT_TRUE(engine_.Call(&Handlers::FolderContainedThreadCount, request,
                             &response));
    return response.thread_count();
  }
};

TEST_F(FolderQueriesTest, TargetsComeByAffinity) {
  // No update time is given, so the rank is the affinity alone. Z has 0 and is left out; S is of a
  // class that takes nothing, and X is inaccessible, though both have the highest affinity.
  Store<Folder>({
      "id: 'perAO000001' folder_class: PERSONAL",
      "id: 'aaaAO000001' title: 'A' affinity: 0.5 full_path: 'aaaAO000001'",
      "id: 'bbbAO000001' title: 'B' affinity: 0.2 full_path: 'bbbAO000001'",
      "id: 'cccAO000001' title: 'C' affinity: 0.2 full_path: 'cccAO000001'",
      "id: 'zzzAO000001' title: 'Z' full_path: 'zzzAO000001'",
      "id: 'staAO000001' title: 'S' affinity: 1 folder_class: STARRED",
      "id: 'xxxAO000001' title: 'X' affinity: 1 inaccessible: true",
  });
  // B and C are equal at 0.2, and the higher id goes first.
  EXPECT_EQ(Targets("tttAA000001"), (Texts{"perAO000001", "aaaAO000001",
                                           "cccAO000001", "bbbAO000001"}));
  EXPECT_EQ(Targets("tttAA000001", "aaaAO000001"),
            (Texts{"perAO000001", "cccAO000001", "bbbAO000001"}));
  // The id is that of a folder, but none is stored under it. A starred folder, next, does exist
  // but can't be moved.
  EXPECT_EQ(Targets("fffAO000009"), Texts{"refused"});
  EXPECT_EQ(Targets("staAO000001"), Texts{});

  // A folder made here has no path yet.
  CreateChildFolder_Request request;
  CreateChildFolder_Response child;
  request.set_parent_id("aaaAO000001");
  request.set_title("N");
  EXPECT_TRUE(engine_.Call(&Handlers::CreateChildFolder, request, &child));
  // A is missing because it is the parent of the new folder, which isn't offered to itself either.
  EXPECT_EQ(Targets(child.folder_id()),
            (Texts{"perAO000001", "cccAO000001", "bbbAO000001"}));
  // Neither this folder nor its parent has a path, so only the chain of parents shows that it lies
  // below A.
  Folder grandchild =
      Record<Folder>("id: 'nnnAO000001' title: 'M' affinity: 1");
  grandchild.set_parent_id(child.folder_id());
  engine_.Store(grandchild);
  EXPECT_EQ(Targets("aaaAO000001"),
            (Texts{"perAO000001", "cccAO000001", "bbbAO000001"}));
  // For a folder outside that chain both are good targets. The grandchild comes second with its
  // affinity of 1; the child comes last, with a rank above 0 but below the 0.2 of C.
  EXPECT_EQ(Targets("bbbAO000001"),
            (Texts{"perAO000001", "nnnAO000001", "aaaAO000001", "cccAO000001",
                   child.folder_id()}));

  // The trash is among the first, however little it was used.
  Store<Folder>({"id: 'traAO000001' title: 'T' folder_class: TRASH"});
  // Trash and personal folder both rank 100000 here, and 'traAO000001' is the higher id.
  EXPECT_EQ(Targets("tttAA000001")[0], "traAO000001");
}

TEST_F(FolderQueriesTest, TargetsOfAFolder) {
  // C lies in B and B in A, with paths that agree. D stands apart and is the only one that is
  // shared.
  Store<Folder>({
      "id: 'aaaAO000001' title: 'A' affinity: 1 full_path: 'aaaAO000001'",
      "id: 'bbbAO000001' title: 'B' affinity: 2 parent_id: 'aaaAO000001' "
      "full_path: 'aaaAO000001,bbbAO000001'",
      "id: 'cccAO000001' title: 'C' affinity: 3 parent_id: 'bbbAO000001' "
      "full_path: 'aaaAO000001,bbbAO000001,cccAO000001'",
      "id: 'dddAO000001' title: 'D' affinity: 4 folder_type: SHARED "
      "full_path: 'dddAO000001'",
  });
  EXPECT_EQ(Targets("aaaAO000001"), Texts{"dddAO000001"});
  // B is the parent already. A, one step further up, is still a fair target, and D comes before it
  // by affinity.
  EXPECT_EQ(Targets("cccAO000001"), (Texts{"dddAO000001", "aaaAO000001"}));
  // Either field alone marks a folder of a workgroup, so the shared D is left out despite the
  // highest affinity. The others have no type given and pass as private.
  for (const char* field : {"workgroup_id", "direct_workgroup_ids"}) {
    Store<Folder>({std::string("id: 'eeeAO000001' title: 'E' "
                               "full_path: 'eeeAO000001' ") +
                   field + ": 'wwwAR000001'"});
    EXPECT_EQ(Targets("eeeAO000001"),
              (Texts{"cccAO000001", "bbbAO000001", "aaaAO000001"}));
  }

  // One that was moved here still has the path that the server gave it.
  Store<Folder>(
      {"id: 'fffAO000001' title: 'F' affinity: 5 "
       "parent_id: 'cccAO000001' full_path: 'fffAO000001'"});
  EXPECT_EQ(Targets("aaaAO000001"), Texts{"dddAO000001"});
  // F leads the list for another folder, so it was its parent, not its rank, that kept it from
  // being offered to A.
  EXPECT_EQ(Targets("dddAO000001")[0], "fffAO000001");
}

TEST_F(FolderQueriesTest, ThreadsOfAFolderAndThoseBelowIt) {
  // The second folder lies in the first, the third elsewhere; the parents of
  // the first two form a ring.
  Store<Folder>({"id: 'fffAO000001' parent_id: 'fffAO000002'",
                 "id: 'fffAO000002' parent_id: 'fffAO000001'",
                 "id: 'fffAO000003'"});
  // The first folder gives two, as the same thread is listed at 'a' and at 'b'; the entry without
  // a position and the one of another kind don't count. The second folder adds one more. Its entry
  // for the first folder leads back into the ring, and the third folder is a mere link, which
  // makes 3 in all.
  const struct {
    const char *folder_id, *object_id, *position;
  } entries[] = {
      {"fffAO000001", "tttAA000001", "a"}, {"fffAO000001", "tttAA000001", "b"},
      {"fffAO000001", "tttAA000002", ""},  {"fffAO000001", "cccAJ000001", "c"},
      {"fffAO000001", "fffAO000002", "d"}, {"fffAO000001", "fffAO000003", "e"},
      {"fffAO000002", "tttAA000002", "a"}, {"fffAO000002", "fffAO000001", "b"},
      {"fffAO000003", "tttAA000003", "a"}};
  for (const auto& entry : entries) {
    Changes changes(Changes::SERVER);
    Edit edit(engine_.database->storage(), &changes);
    FolderObject* object =
        CreateFolderObject(&edit, entry.folder_id, entry.object_id,
                           proto::access::ThreadAccess::OWN);
    // Replaces the position given on creation, before the commit, so that one entry can be stored
    // with none.
    object->set_position(entry.position);
    EXPECT_TRUE(edit.Commit());
  }
  EXPECT_EQ(CountThreads("fffAO000001"), 3);
  // The folder that was only linked above counts its own thread when it is asked for itself.
  EXPECT_EQ(CountThreads("fffAO000003"), 1);
  EXPECT_EQ(CountThreads("x"), 0);
}

TEST_F(FolderQueriesTest, FoldersOfARoot) {
  // The first id of the path is the root: A lies below B, while C is a root of its own.
  Store<Folder>({"id: 'bbbAO000001' title: 'B' full_path: 'bbbAO000001'",
                 "id: 'aaaAO000001' title: 'A' "
                 "full_path: 'bbbAO000001,aaaAO000001'",
                 "id: 'cccAO000001' title: 'C' full_path: 'cccAO000001'"});
  const auto folders = [this](const std::string& root_id) {
    GetFolderIdsByRootFolderId_Request request;
    GetFolderIdsByRootFolderId_Response response;
    request.set_root_folder_id(root_id);
    EXPECT_TRUE(engine_.Call(&Handlers::GetFolderIdsByRootFolderId, request,
                             &response));
    return Texts(response.folder_ids().begin(), response.folder_ids().end());
  };
  // The root is itself among its folders. A, which lies below a root, has none to answer.
  EXPECT_EQ(folders("bbbAO000001"), (Texts{"aaaAO000001", "bbbAO000001"}));
  EXPECT_EQ(folders("aaaAO000001"), Texts{});
}

}  // namespace
}  // namespace syncer
