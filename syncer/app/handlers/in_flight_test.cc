// Edits that are made while a save waits for its answer. They must come to the
// same as edits that are made after it.

#include <functional>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

// The parameter tells whether the edit is made before the answer is here.
class InFlightTest : public HandlerTest,
                     public testing::WithParamInterface<bool> {
 protected:
  // Saves what was edited so far, with one more edit before or after the
  // answer. Answers the ids that the server gave.
  std::map<std::string, std::string> SaveAnd(
      const std::function<void()>& edit) {
    const auto request = BeginSave();
    if (GetParam()) edit();
    const auto ids = FinishSave(request);
    if (!GetParam()) edit();
    return ids;
  }
};

// The stored folder X, which holds a thread, was moved into the new folder N.
// The user is a member of both. O is a third folder.
class MovedFolderTest : public InFlightTest {
 protected:
  static constexpr char kX[] = "xxxAO000001";
  static constexpr char kO[] = "oooAO000001";

  MovedFolderTest() {
    Store<Folder>({"id: 'perAO000001' folder_class: PERSONAL",
                   "id: 'oooAO000001' title: 'O' affinity: 1",
                   "id: 'xxxAO000001' title: 'X' affinity: 2 "
                   "parent_id: 'perAO000001'"});
    Store<FolderObject>(
        {"id: 'eeeAQ000001' folder_id: 'perAO000001' object_type: FOLDER "
         "object_id: 'xxxAO000001' position: 'a'",
         "id: 'eeeAQ000002' folder_id: 'xxxAO000001' "
         "object_id: 'tttAA000001' position: 'a'"});
    const std::string temp_id = Call(&Handlers::CreateChildFolder,
                                     "parent_id: 'perAO000001' title: 'N'")
                                    .folder_id();
    n_ = SaveAnd([&] { EXPECT_TRUE(Move(kX, temp_id)); }).at(temp_id);
    Store<FolderMember>(
        {"id: 'mmmAP000001' user_id: 'uuuAE000001' folder_id: 'xxxAO000001'",
         "id: 'mmmAP000002' user_id: 'uuuAE000001' folder_id: '" + n_ + "'"});
  }

  bool Move(const std::string& folder_id, const std::string& target_id) {
    MoveFolderObject_Request request;
    request.set_folder_object_id(
        engine_.Ids("FolderObject/object/" + folder_id).at(0));
    request.set_new_folder_id(target_id);
    return engine_.Call(&Handlers::MoveFolderObject, request);
  }

  Texts Targets(const std::string& folder_id) {
    const auto response =
        Call(&Handlers::GetMoveTargetFolders, "object_id: '" + folder_id + "'");
    return {response.folder_ids().begin(), response.folder_ids().end()};
  }

  std::string n_;  // the id that the server gave it
};

TEST_P(MovedFolderTest, DoesNotTakeItsParentIn) { EXPECT_FALSE(Move(n_, kX)); }

TEST_P(MovedFolderTest, IsNoTargetForItsParentNorThatForIt) {
  EXPECT_EQ(Targets(n_), Texts{kO});
  EXPECT_EQ(Targets(kX), (Texts{"perAO000001", kO}));
}

TEST_P(MovedFolderTest, MovesOnToAnotherParent) {
  EXPECT_TRUE(Move(kX, kO));
  EXPECT_EQ(engine_.Read<Folder>(kX)->parent_id(), kO);
}

TEST_P(MovedFolderTest, StaysOpenToTheMembersOfItsParent) {
  Call(&Handlers::UpdateFolderMembers,
       "folder_id: 'xxxAO000001' remove_user_ids: 'uuuAE000001'");
  EXPECT_FALSE(engine_.Read<Folder>(kX)->inaccessible());
}

TEST_P(MovedFolderTest, CountsForItsParent) {
  EXPECT_EQ(
      Call(&Handlers::FolderContainedThreadCount, "folder_id: '" + n_ + "'")
          .thread_count(),
      1);
}

// Some edits change more than the field that they mark, and the server needs
// all of it. The merge of an answer knows these fields from a table.
TEST_P(InFlightTest, UnmarkedFieldsAreSentWithTheirEdit) {
  // Each has an earlier edit, and so is in the first save.
  const std::string edited = "dirty: 102 ";
  Store<User>({edited + "id: 'uuuAE000001' archive_folder_id: 'arcAO000001'"});
  Store<Company>({edited + "id: 'cccAc000001'"});
  Store<Thread>({edited + "id: 'tttAA000001' document_id: 'dddAB000001'",
                 edited + "id: 'tttAA000002'"});
  Store<Message>({edited + "id: 'mmmAD000001' thread_id: 'tttAA000002'"});
  Store<Folder>({edited + "id: 'fffAO000001' folder_type: SHARED",
                 "id: 'fffAO000002' folder_type: SHARED",
                 "id: 'fffAO000003' folder_type: SHARED"});
  const std::string entry = edited + "folder_id: 'fffAO000002' ";
  Store<FolderObject>({entry + "id: 'eeeAQ000001' object_id: 'tttAA000001'",
                       entry + "id: 'eeeAQ000002' object_id: 'tttAA000002'"});
  SaveAnd([this] {
    const std::string preferences = "element_preferences { prefs {} }";
    Call(&Handlers::UpdateUser, preferences);
    Call(&Handlers::UpdateCompany, "company_id: 'cccAc000001' " + preferences);
    Call(&Handlers::DeleteThread, "thread_id: 'tttAA000001'");
    Call(&Handlers::ThreadMarkAsUnread, "thread_id: 'tttAA000002'");
    Call(&Handlers::UpdateMessage,
         "message_id: 'mmmAD000001' message { text: 'a' mentions {} }");
    Call(&Handlers::FolderDeleteAndArchive, "folder_id: 'fffAO000001'");
    Call(&Handlers::UpdateThreadMembers,
         "thread_id: 'tttAA000002' folder_updates { id: 'fffAO000003' } "
         "folder_updates { id: 'fffAO000002' thread_access_level: NONE }");
  });
  const Payload sent = BeginSave().payloads();
  EXPECT_EQ(sent.users().at(0).dirty_element_preferences_size(), 1);
  EXPECT_EQ(sent.companies().at(0).dirty_element_preferences_size(), 1);
  EXPECT_NE(sent.threads().at(0).deletion_id(), "");
  EXPECT_TRUE(sent.threads().at(1).from_mark_as_unread());
  EXPECT_EQ(sent.messages().at(0).text(), "a");
  EXPECT_TRUE(sent.messages().at(0).has_mentions());
  EXPECT_TRUE(sent.folders().at(0).delete_and_archive());
  EXPECT_NE(sent.folder_objects().at(0).deletion_id(), "");
  EXPECT_TRUE(sent.folder_objects().at(1).move_context());
}

// By `local_sequence` the editor tells which of its edits a section has. The
// answer has that of the edit that was sent.
TEST_P(InFlightTest, ASectionKeepsTheNumberOfItsLastEdit) {
  Store<Section>(
      {"id: 'sssAC000001' thread_id: 'tttAA000001' "
       "document_id: 'dddAB000001'"});
  const auto type = [this](const std::string& fields) {
    const int64_t sequence = engine_.Read<Section>("sssAC000001")->sequence();
    Call(&Handlers::UpdateFromEditor,
         "thread_id: 'tttAA000001' document_id: 'dddAB000001' "
         "document_data { sections { id: 'sssAC000001' " +
             fields + " sequence: " + std::to_string(sequence) + " } }");
  };
  type("alt_rtml: 'a' local_sequence: 1");
  SaveAnd([&] { type("alt_rtml: 'ab' local_sequence: 2"); });
  const auto section = engine_.Read<Section>("sssAC000001");
  EXPECT_EQ(section->alt_rtml(), "ab");
  EXPECT_EQ(section->local_sequence(), 2);
}

std::string When(const testing::TestParamInfo<bool>& info) {
  return info.param ? "BeforeTheAnswer" : "AfterTheAnswer";
}

INSTANTIATE_TEST_SUITE_P(Edited, InFlightTest, testing::Bool(), When);
INSTANTIATE_TEST_SUITE_P(Moved, MovedFolderTest, testing::Bool(), When);

}  // namespace
}  // namespace syncer
