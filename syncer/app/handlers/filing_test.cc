/*
 * Checks how entries that list folders and threads are moved, repositioned and removed, and how
 * deleting or archiving a folder treats the entries around it. The tests store records in a test
 * engine, call a handler and compare the text of what was written, or expect a refusal. In that
 * text a dirty number is the number of a changed field, and a new record has a temporary id and
 * dirty: 1. State stays in the engine from call to call within a test, so later expectations build
 * on earlier moves and stores.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::folders::FolderEnum;

// Gives the tests a single call that moves an entry and tells three outcomes apart: records
// written, success with nothing written, and refusal.
class FilingTest : public HandlerTest {
 protected:
  // Moves an entry and answers what was written, or "refused". The place is a
  // field of the request.
  Texts Move(const std::string& entry_id, const std::string& folder_id,
             const std::string& place = "") {
    // The request is protobuf text, so the place is appended as a whole field, such as "position:
    // 'b'" or "add_to_end: true". Left empty, it leaves the choice of position to the handler.
    const std::string request = "folder_object_id: '" + entry_id +
                                "' new_folder_id: '" + folder_id + "' " + place;
    if (Succeeds(&Handlers::MoveFolderObject, request)) return Written();
    // A refused move must leave no change behind, so each refusal in these tests checks that as
    // well.
    EXPECT_TRUE(engine_.changes.empty(false));
    return {"refused"};
  }
};

TEST_F(FilingTest, LeavingASharedFolderKeepsItInTheArchive) {
  Store<Folder>({"id: 'fffAO000001' folder_type: SHARED",
                 "id: 'fffAO000002' folder_type: PRIVATE"});
  // The folder is listed on the desktop, while the archive already holds a thread at 'aaa'. The
  // new archive entry therefore has to get a higher position, 'aab', to stand above that thread.
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'desAO000001' object_id: 'fffAO000001'",
       "id: 'oooAQ000002' folder_id: 'arcAO000001' object_id: 'tttAA000001' "
       "position: 'aaa'"});
  Store<FolderMember>(
      {"id: 'mmmAP000001' folder_id: 'fffAO000001' user_id: 'uuuAE000001'",
       "id: 'mmmAP000002' folder_id: 'fffAO000001' user_id: 'uuuAE000002'"});
  Store<InvitedFolderMember>({"id: 'iiiAX000001' folder_id: 'fffAO000001'"});
  FolderDeleteAndArchive_Request request;
  // A private folder is refused here; the request is then reused with the shared one.
  request.set_folder_id("fffAO000002");
  EXPECT_FALSE(engine_.Call(&Handlers::FolderDeleteAndArchive, request));
  request.set_folder_id("fffAO000001");
  EXPECT_TRUE(engine_.Call(&Handlers::FolderDeleteAndArchive, request));
  // The entry in the archive is a new record and the desktop's is deleted, rather than one entry
  // changing its folder. The membership of uuuAE000002 is deleted and the invitation set to
  // REMOVED, while the membership of uuuAE000001 is not among the writes.
  EXPECT_EQ(
      Written(),
      (Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 10 "
             "folder_type: SHARED parent_id: 'arcAO000001' "
             "delete_and_archive: true",
             "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'arcAO000001' "
             "object_id: 'fffAO000001' object_type: FOLDER position: 'aab' "
             "root_id: 'arcAO000001'",
             "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true "
             "dirty: 3 folder_id: 'desAO000001' object_id: 'fffAO000001'",
             "folder_members id: 'mmmAP000002' sequence: 1 deleted: true "
             "dirty: 3 folder_id: 'fffAO000001' user_id: 'uuuAE000002'",
             "invited_folder_members id: 'iiiAX000001' sequence: 1 dirty: 9 "
             "folder_id: 'fffAO000001' level: REMOVED"}));

  // Once more there is nothing left to do but to say it again.
  EXPECT_TRUE(engine_.Call(&Handlers::FolderDeleteAndArchive, request));
  EXPECT_EQ(Written().size(), 1u);

  // Where the archive lies in the folder, or is missing, it would be nowhere.
  Store<Folder>({"id: 'arcAO000001' parent_id: 'fffAO000001'"});
  EXPECT_FALSE(engine_.Call(&Handlers::FolderDeleteAndArchive, request));
  // This user record holds nothing but an id, so it names no archive to move the folder to.
  Store<User>({"id: 'uuuAE000001'"});
  EXPECT_FALSE(engine_.Call(&Handlers::FolderDeleteAndArchive, request));
}

TEST_F(FilingTest, ADeletedFolderIsFiledNowhere) {
  CreateSharedFolder_Response folder;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateSharedFolder,
                           CreateSharedFolder_Request(), &folder));
  // Saving replaces the temporary id with a lasting one, and Save answers which became which. The
  // records below use the lasting id, while the delete request further down still uses the
  // temporary one.
  const std::string id = Save()[folder.folder_id()];
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'desAO000001' "
       "position: 'aaa' object_id: '" +
           id + "'",
       "id: 'oooAQ000002' object_id: 'tttAA000001' "
       "position: 'aaa' folder_id: '" +
           id + "'"});
  // Reads away the metrics recorded so far, so that the comparison at the end sees those of the
  // deletion alone.
  engine_.Metrics();
  DeleteFolder_Request request;
  request.set_folder_id(folder.folder_id());  // the temporary one
  EXPECT_TRUE(engine_.Call(&Handlers::DeleteFolder, request));
  // The entry that listed the folder loses its position as well as being marked deleted, hence
  // both dirty: 9 and dirty: 3.
  EXPECT_EQ(Written()[1],
            "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true "
            "dirty: 9 dirty: 3 folder_id: 'desAO000001' object_id: '" +
                id + "' position: ''");
  // Only the entry that points at the folder leaves the index. What lies inside the folder keeps
  // its entry, oooAQ000002.
  EXPECT_EQ(engine_.Ids("FolderObject/object/" + id), Texts{});
  EXPECT_EQ(engine_.Ids("FolderObject/folder/" + id), Texts{"oooAQ000002"});
  // The metric carries the lasting id although the request named the temporary one.
  EXPECT_EQ(
      engine_.Metrics(),
      (std::vector<Engine::Metric>{{"delete_folder", {{"folder_id", id}}}}));
}

TEST_F(FilingTest, AThreadMoves) {
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'fffAO000001' object_id: 'tttAA000001'",
       "id: 'oooAQ000002' folder_id: 'fffAO000002' object_id: 'tttAA000002' "
       "position: 'aaa'"});
  EXPECT_EQ(Move("oooAQ000001", "fffAO000001"), Texts{});  // it is there
  // No id at all, the id of a thread and a text that is no id are each refused as a target.
  for (const char* nowhere : {"", "tttAA000002", "x"}) {
    EXPECT_EQ(Move("oooAQ000001", nowhere), Texts{"refused"});
  }
  // The object's id tells no known kind, so the entry can't be moved even to a folder that takes
  // threads.
  Store<FolderObject>({"id: 'oooAQ000003' object_id: 'of a kind to come'"});
  EXPECT_EQ(Move("oooAQ000003", "fffAO000002"), Texts{"refused"});

  const std::string old_entry =
      "folder_objects id: 'oooAQ000001' sequence: 1 deleted: true dirty: 3 "
      "folder_id: 'fffAO000001' object_id: 'tttAA000001'";
  const std::string new_entry =
      "folder_objects id: 'temp:Q' dirty: 1 folder_id: 'fffAO000002' "
      "object_id: 'tttAA000001' object_type: THREAD ";
  const std::string rest = " thread_access_level: OWN root_id: 'fffAO000002'";
  // A move is two writes: the old entry is deleted first, then a new one is made in the target.
  // The target's highest position was 'aaa', so the thread gets 'aab' and comes out on top.
  EXPECT_EQ(Move("oooAQ000001", "fffAO000002"),
            (Texts{old_entry, new_entry + "position: 'aab'" + rest}));
  // Its target has it now, so that only the old entry goes.
  EXPECT_EQ(Move("oooAQ000001", "fffAO000002"), Texts{old_entry});
  // The two are oooAQ000002 and the entry from the first move; the repeated move added no second
  // one for the same thread.
  EXPECT_EQ(engine_.Ids("FolderObject/folder/fffAO000002").size(), 2u);

  Store<FolderObject>(
      {"id: 'oooAQ000004' folder_id: 'fffAO000001' object_id: 'tttAA000003'",
       "id: 'oooAQ000005' folder_id: 'fffAO000001' object_id: 'tttAA000004'"});
  // Index 1 is the new entry, as the deletion of the old one is written first. A position given in
  // the request is used as it stands.
  EXPECT_NE(Move("oooAQ000004", "fffAO000002", "position: 'b'")[1].find(
                "position: 'b'"),
            std::string::npos);
  // The lowest position is shown last.
  EXPECT_NE(Move("oooAQ000005", "fffAO000002", "add_to_end: true")[1].find(
                "position: 'aaZ'"),
            std::string::npos);
}

TEST_F(FilingTest, AFolderMovesWithItsParent) {
  // The entry lies in the folder "from" and is moved to "to", whereas parent_id is what the folder
  // itself names as its parent. The two may differ: an entry outside the parent is a link, and
  // moving it leaves parent_id alone. The personal folder's listing of a desktop folder is the
  // exception, where the parent does change.
  const struct {
    const char *what, *parent_id, *from, *to;
    bool moves, new_parent;
  } cases[] = {
      {"from its parent", "fffAO000002", "fffAO000002", "fffAO000003", true,
       true},
      {"a link", "fffAO000002", "fffAO000003", "fffAO000004", true, false},
      {"from the desktop, as the personal folder lists it", "desAO000001",
       "perAO000001", "fffAO000003", true, true},
      {"into itself", "fffAO000002", "fffAO000002", "fffAO000001", false,
       false},
      {"below itself", "fffAO000002", "fffAO000002", "fffAO000006", false,
       false}};
  // Folder 6 lies in 5 and 5 in 1, so moving 1 into 6 would close a ring. Finding that out takes
  // two steps up from the target.
  Store<Folder>({"id: 'fffAO000005' parent_id: 'fffAO000001'",
                 "id: 'fffAO000006' parent_id: 'fffAO000005'",
                 // Parents that form a ring don't hold the call up.
                 "id: 'fffAO000003' parent_id: 'fffAO000004'",
                 "id: 'fffAO000004' parent_id: 'fffAO000003'"});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Stores the folder and its entry afresh under the same ids, so that a parent changed by one
    // case doesn't carry over to the next.
    Store<Folder>(
        {std::string("id: 'fffAO000001' parent_id: '") + c.parent_id + "'"});
    Store<FolderObject>({std::string("id: 'oooAQ000001' object_type: FOLDER "
                                     "object_id: 'fffAO000001' folder_id: '") +
                         c.from + "'"});
    const Texts written = Move("oooAQ000001", c.to);
    EXPECT_EQ(written != Texts{"refused"}, c.moves);
    // Holds for the refused cases too: their parent has to be the one that was stored.
    EXPECT_EQ(engine_.Read<Folder>("fffAO000001")->parent_id(),
              c.new_parent ? c.to : c.parent_id);
  }
}

TEST_F(FilingTest, EntriesAreRepositionedAndRemoved) {
  Store<FolderObject>(
      {"id: 'oooAQ000001' folder_id: 'fffAO000001' "
       "object_id: 'tttAA000001' position: 'aaa'"});
  UpdateFolderObject_Request update;
  update.set_folder_object_id("oooAQ000001");
  // An update without a position still succeeds and writes the entry.
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderObject, update));
  EXPECT_EQ(Written().size(), 1u);  // as it was
  update.set_position("aab");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderObject, update));
  EXPECT_EQ(Written(), Texts{"folder_objects id: 'oooAQ000001' sequence: 1 "
                             "dirty: 9 folder_id: 'fffAO000001' "
                             "object_id: 'tttAA000001' position: 'aab'"});

  DeleteFolderObject_Request remove;
  remove.set_folder_object_id("oooAQ000001");
  // The test has stored no folder fffAO000001 yet, and without the folder its entry can't be
  // removed.
  EXPECT_FALSE(engine_.Call(&Handlers::DeleteFolderObject, remove));
  const std::set<FolderEnum::Class> allowed = {
      FolderEnum::STANDARD, FolderEnum::DESKTOP, FolderEnum::ARCHIVE,
      FolderEnum::PERSONAL, FolderEnum::COLLECTION};
  // Goes through the whole range of the enum, so a class added to it later is expected to refuse
  // removal until it is put in the set above.
  for (int i = FolderEnum::Class_MIN; i <= FolderEnum::Class_MAX; ++i) {
    Folder folder;
    folder.set_id("fffAO000001");
    folder.set_folder_class(static_cast<FolderEnum::Class>(i));
    engine_.Store(folder);
    // The same entry is removed again for each allowed class, so a repeated removal counts as a
    // success.
    EXPECT_EQ(engine_.Call(&Handlers::DeleteFolderObject, remove),
              allowed.contains(folder.folder_class()))
        << i;
  }
  EXPECT_EQ(engine_.Ids("FolderObject/folder/fffAO000001"), Texts{});
}

}  // namespace
}  // namespace syncer
