/*
 * Checks how one request adds, invites and removes people, and what it does to the folder itself.
 * The tests compare the written records and the recorded metrics, both of which depend on the
 * order in which the handler goes through the request. The last test turns to a user who leaves,
 * and compares the stored folder for different workgroups and parents. The calls are made as
 * uuuAE000001, who therefore becomes a member when a folder gets shared.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

using Metrics = std::vector<Engine::Metric>;

class FolderMembersTest : public HandlerTest {};

TEST_F(FolderMembersTest, AddingPeopleSharesAPrivateFolder) {
  Store<Folder>({"id: 'fffAO000001' parent_id: 'perAO000001'",
                 "id: 'perAO000001' folder_class: PERSONAL"});
  UpdateFolderMembers_Request request;
  request.set_folder_id("fffAO000001");
  // Adding someone in this way writes the membership alone: the folder stays private and in its
  // parent.
  request.add_add_user_ids_without_sharing("uuuAE000002");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderMembers, request));
  EXPECT_EQ(Written(),
            Texts{"folder_members id: 'temp:P' dirty: 1 "
                  "folder_id: 'fffAO000001' user_id: 'uuuAE000002' "
                  "level: MEMBER created_usec: 5 root_id: 'fffAO000001'"});
  // Drops the metrics of the first call, which would otherwise stand before those compared below.
  engine_.Metrics();

  // The request still holds uuuAE000002 from the first call, so that user is added and recorded
  // once more.
  request.add_add_user_ids("uuuAE000003");
  request.add_invite_contacts()->add_emails("a@b.example");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderMembers, request));
  const std::string member =
      "folder_members id: 'temp:P' dirty: 1 folder_id: 'fffAO000001' user_id: ";
  const std::string rest =
      " level: MEMBER created_usec: 5 root_id: 'fffAO000001'";
  // The folder changes in fields 7 and 10, its type and its parent; the parent was cleared and so
  // isn't printed. The sharing user's membership comes first. Temporary ids are printed without
  // what sets them apart, so the three members differ only by user.
  EXPECT_EQ(
      Written(),
      (Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 7 dirty: 10 "
             "folder_type: SHARED",
             member + "'uuuAE000001'" + rest, member + "'uuuAE000003'" + rest,
             member + "'uuuAE000002'" + rest,
             "invited_folder_members id: 'temp:X' dirty: 1 "
             "folder_id: 'fffAO000001' contact_info: 'a@b.example' "
             "email: 'a@b.example' root_id: 'fffAO000001'"}));
  const auto added = [](const char* user_id) {
    return Engine::Metric{"add_folder_member",
                          {{"folder_id", "fffAO000001"}, {"user_id", user_id}}};
  };
  // One metric for each user comes first, then the one for all with the ids in the same order. The
  // invited contact appears in neither.
  EXPECT_EQ(
      engine_.Metrics(),
      (Metrics{added("uuuAE000001"),
               added("uuuAE000003"),
               added("uuuAE000002"),
               {"add_folder_member_multi",
                {{"folder_id", "fffAO000001"},
                 {"recipient_ids", "uuuAE000001,uuuAE000003,uuuAE000002"}}}}));
}

// A folder that is shared already must not go through the sharing again, which would clear its
// parent and add the caller as a member.
TEST_F(FolderMembersTest, ASharedFolderStaysInItsParentWhenPeopleCome) {
  Store<Folder>(
      {"id: 'fffAO000001' folder_type: SHARED parent_id: 'fffAO000002'",
       "id: 'fffAO000002' folder_type: SHARED"});
  // The email address is taken as it is written, even a mere 'x', and serves as the contact info
  // too.
  Call(&Handlers::UpdateFolderMembers,
       "folder_id: 'fffAO000001' add_user_ids: 'uuuAE000002' "
       "invite_contacts { emails: 'x' suppress_invite_notification: true "
       "lightweight_invited_company_member_id: 'iiiAh000001' }");
  // No folder is among the writes, which shows that type and parent were left alone.
  EXPECT_EQ(Written(),
            (Texts{"folder_members id: 'temp:P' dirty: 1 "
                   "folder_id: 'fffAO000001' user_id: 'uuuAE000002' "
                   "level: MEMBER created_usec: 5 root_id: 'fffAO000001'",
                   "invited_folder_members id: 'temp:X' dirty: 1 "
                   "folder_id: 'fffAO000001' contact_info: 'x' email: 'x' "
                   "suppress_notification: true "
                   "lightweight_invited_company_member_id: 'iiiAh000001' "
                   "root_id: 'fffAO000001'"}));
}

TEST_F(FolderMembersTest, RemovingPassesStrangersOver) {
  Store<Folder>({"id: 'fffAO000001' folder_type: SHARED"});
  Store<FolderMember>(
      {"id: 'mmmAP000001' folder_id: 'fffAO000001' user_id: 'uuuAE000002'"});
  Store<InvitedFolderMember>({"id: 'iiiAX000001' folder_id: 'fffAO000001'"});
  UpdateFolderMembers_Request request;
  request.set_folder_id("fffAO000001");
  // Neither this user nor the invitation below is stored for the folder. The call still succeeds,
  // but writes and records nothing.
  request.add_remove_user_ids("uuuAE000003");
  request.add_remove_invited_member_ids("iiiAX000002");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderMembers, request));
  EXPECT_TRUE(engine_.changes.empty(false));
  EXPECT_EQ(engine_.Metrics(), Metrics{});

  // The request keeps the two strangers, so known and unknown ids are mixed in one call.
  request.add_remove_user_ids("uuuAE000002");
  request.add_remove_invited_member_ids("iiiAX000001");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderMembers, request));
  // Both records stay and get the level REMOVED; they aren't marked as deleted.
  EXPECT_EQ(
      Written(),
      (Texts{"folder_members id: 'mmmAP000001' sequence: 1 dirty: 8 "
             "folder_id: 'fffAO000001' user_id: 'uuuAE000002' level: REMOVED",
             "invited_folder_members id: 'iiiAX000001' sequence: 1 dirty: 9 "
             "folder_id: 'fffAO000001' level: REMOVED"}));
  // The list for all names only the user who was a member, not the stranger uuuAE000003.
  EXPECT_EQ(
      engine_.Metrics(),
      (Metrics{
          {"remove_folder_member",
           {{"folder_id", "fffAO000001"}, {"user_id", "uuuAE000002"}}},
          {"remove_folder_member_multi",
           {{"folder_id", "fffAO000001"}, {"recipient_ids", "uuuAE000002"}}}}));
}

TEST_F(FolderMembersTest, WhatIsLeftOfAFolderThatTheUserLeaves) {
  // The permits stand in the order in which the handler adds them, as the comparison is by text.
  const std::string company_permits =
      "permits { permits: GUEST permits: READ permits: CREATE_THREAD "
      "permits: CREATE_OR_MOVE_CHILD_FOLDER permits: DELETE_OBJECT "
      "permits: JOIN source: COMPANY }";
  // The first two cases leave the folder open to the company: by an open workgroup that may be
  // edited, and by one that prohibits membership. The next four each miss a condition, be it the
  // company, the privacy type or the mode, and make the folder inaccessible. In the last one the
  // user is still a member of the parent, so nothing changes.
  const struct {
    const char* workgroup;
    const char* member_of_parent;
    // Field 43 holds the permits and field 17 the mark for inaccessible. Empty means that the
    // folder stays as stored.
    std::string folder;  // what changes in it
  } cases[] = {
      {"company_id: 'cccAc000001' company_privacy_settings "
       "{ privacy_type: OPEN company_mode: EDIT }",
       "uuuAE000002", "dirty: 43 " + company_permits},
      {"company_id: 'cccAc000001' prohibits_wg_folder_membership: true",
       "uuuAE000002", "dirty: 43 " + company_permits},
      {"company_id: 'cccAc000002' prohibits_wg_folder_membership: true",
       "uuuAE000002", "dirty: 17 inaccessible: true"},
      {"company_id: 'cccAc000001' company_privacy_settings "
       "{ privacy_type: CLOSED company_mode: EDIT }",
       "uuuAE000002", "dirty: 17 inaccessible: true"},
      {"company_id: 'cccAc000001' company_privacy_settings "
       "{ privacy_type: OPEN company_mode: DISCOVER }",
       "uuuAE000002", "dirty: 17 inaccessible: true"},
      {"company_id: 'cccAc000002' company_privacy_settings "
       "{ privacy_type: OPEN company_mode: EDIT }",
       "uuuAE000002", "dirty: 17 inaccessible: true"},
      {"company_id: 'cccAc000001'", "uuuAE000001", ""}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.workgroup);
    const std::string folder =
        "id: 'fffAO000001' folder_type: SHARED parent_id: 'fffAO000002' "
        "full_path: 'fffAO000002,fffAO000001' ";
    // Only the parent names the workgroup, so the handler must find it by way of the folder's
    // root.
    Store<Workgroup>({std::string("id: 'wwwAR000001' ") + c.workgroup});
    // A ring of parents must not keep the call from ending.
    Store<Folder>({folder,
                   "id: 'fffAO000002' parent_id: 'fffAO000001' "
                   "workgroup_id: 'wwwAR000001'"});
    Store<FolderMember>(
        {"id: 'mmmAP000001' folder_id: 'fffAO000001' user_id: 'uuuAE000001'",
         std::string("id: 'mmmAP000002' folder_id: 'fffAO000002' user_id: '") +
             c.member_of_parent + "'"});
    UpdateFolderMembers_Request request;
    request.set_folder_id("fffAO000001");
    request.add_remove_user_ids("uuuAE000001");
    EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolderMembers, request));
    // The expected text is parsed into a record and printed again, so the order in which its
    // fields are written here doesn't matter. The sequence comes from storing the folder.
    EXPECT_EQ(
        engine_.Read<Folder>("fffAO000001")->ShortDebugString(),
        Record<Folder>(folder + "sequence: 1 " + c.folder).ShortDebugString());
  }
}

}  // namespace
}  // namespace syncer
