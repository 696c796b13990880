/*
 * Calls the workgroup handlers on a small database and compares the records they write, printed as
 * text, with expected ones. The texts show the dirty marks too, so a test sees both what was
 * changed and what is to be sent. Temporary ids appear shortened to their type letter, as in
 * temp:R, which is why one test compares the full ids separately. Most tests first store the
 * records a handler looks up; leaving one out is how several of the refusals are brought about.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::teams::WorkgroupMemberEnum;

class WorkgroupsTest : public HandlerTest {};

TEST_F(WorkgroupsTest, ANewWorkgroupWaitsForItsFolder) {
  CreateWorkgroup_Request request;
  // Without a company id nothing can be created.
  EXPECT_FALSE(engine_.Call(&Handlers::CreateWorkgroup, request));
  request.set_company_id("cccAc000001");
  Store<User>({"id: 'uuuAE000002'"});
  // The first of these users is stored and the second is not, so just one member record is
  // expected below.
  request.add_user_ids("uuuAE000002");
  request.add_user_ids("uuuAE000003");
  // One contact with several addresses makes a single invitation. It takes the first email and the
  // phone number, and the phone number becomes the contact_info; the second email is not used.
  auto* contact = request.add_invite_contacts();
  contact->add_emails("x");
  contact->add_emails("y");
  contact->add_phone_numbers("1");
  std::string response;
  engine_.changes = Changes(Changes::EDITOR);
  // Goes through the entry that takes and returns serialized messages, so that the bytes of the
  // response can be checked.
  EXPECT_TRUE(engine_.application->handlers()->Call(
      CREATE_WORKGROUP, request.SerializeAsString(), &response,
      &engine_.changes));
  // 0x12 is field 2 with a length in front, and 0x25 is that length, 37 bytes. Those two bytes and
  // the six of temp:R make the eight that are compared.
  EXPECT_EQ(response.substr(0, 8), "\x12\x25temp:R");
  EXPECT_EQ(response.size(), 2u + 0x25);
  EXPECT_EQ(Written(),
            (Texts{"invited_folder_members id: 'temp:X' dirty: 1 "
                   "folder_id: 'temp:O' contact_info: '1' email: 'x' "
                   "phone: '1' root_id: 'temp:O'",
                   "workgroups id: 'temp:R' dirty: 1 folder_id: 'temp:O' "
                   "company_id: 'cccAc000001' workgroup_type: BUSINESS",
                   "workgroup_members id: 'temp:S' dirty: 1 "
                   "workgroup_id: 'temp:R' user_id: 'uuuAE000002' "
                   "level: MEMBER root_id: 'temp:R'"}));
  const Payload written = engine_.Written();
  // The texts above would look the same if the workgroup and the invitation had two different
  // temporary folder ids. The full ids show that they share one.
  const std::string folder_id = written.workgroups(0).folder_id();
  EXPECT_EQ(written.invited_folder_members(0).folder_id(), folder_id);
  EXPECT_EQ(written.invited_folder_members(0).root_id(), folder_id);

  // The editor may go on using the temporary id.
  const std::string temp_id = written.workgroups(0).id();
  // Saving replaces the temporary id; the result is looked up by the old id and gives the new one.
  const std::string id = Save()[temp_id];
  UpdateWorkgroup_Request update;
  update.set_workgroup_id(temp_id);
  update.set_name("N");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroup, update));
  const auto workgroup = engine_.Read<Workgroup>(id);
  EXPECT_EQ(workgroup->name(), "N");
  // One mark is left, that of the name. The mark from the creation went away with the save, so the
  // update does not create the workgroup a second time.
  ASSERT_EQ(workgroup->dirty_size(), 1);
  EXPECT_EQ(workgroup->dirty(0), 6);
  // The engine finds nothing under the old id, so it was the handler that led from the temporary
  // id to the saved record.
  EXPECT_FALSE(engine_.Read<Workgroup>(temp_id));
  UpdateWorkgroupMember_Request member;
  member.set_workgroup_id(temp_id);
  member.set_user_id("uuuAE000002");
  // The member is stored under the final workgroup id, and a request with the temporary one must
  // still find it.
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroupMember, member));
}

// The request stays the same and names fffAO000001; the stored folder varies. The refused cases
// are another folder, one that is not shared, one with a parent and one that has a workgroup.
TEST_F(WorkgroupsTest, AWorkgroupCanTakeASharedFolder) {
  const struct {
    const char* folder;
    bool result;
  } cases[] = {
      {"id: 'fffAO000001' folder_type: SHARED", true},
      {"id: 'fffAO000002' folder_type: SHARED", false},
      {"id: 'fffAO000001'", false},
      {"id: 'fffAO000001' folder_type: SHARED parent_id: 'f'", false},
      {"id: 'fffAO000001' folder_type: SHARED workgroup_id: 'w'", false}};
  for (const auto& c : cases) {
    engine_.Store(Record<Folder>(c.folder));
    const auto request = HandlerMessage<CreateWorkgroup_Request>(
        "company_id: 'cccAc000001' folder_id: 'fffAO000001' name: 'a' "
        "color: RED description: 'b' icon: 'c' should_make_default: false "
        "company_privacy_settings { privacy_type: OPEN } "
        "should_create_default_chat_channel: true");
    EXPECT_EQ(engine_.Call(&Handlers::CreateWorkgroup, request), c.result)
        << c.folder;
    // The written records are compared just for the folder that is accepted.
    if (!c.result) continue;
    // The folder gets its workgroup_id but no dirty mark, unlike the new workgroup. The false of
    // should_make_default is written out because the request had it.
    EXPECT_EQ(Written(),
              (Texts{"folders id: 'fffAO000001' sequence: 1 "
                     "folder_type: SHARED workgroup_id: 'temp:R'",
                     "workgroups id: 'temp:R' dirty: 1 name: 'a' "
                     "folder_id: 'fffAO000001' company_id: 'cccAc000001' "
                     "workgroup_type: BUSINESS color: RED "
                     "company_privacy_settings { privacy_type: OPEN } "
                     "description: 'b' should_make_default: false icon: 'c' "
                     "should_create_default_chat_channel: true"}));
  }
}

TEST_F(WorkgroupsTest, MembersComeAndGo) {
  Store<Workgroup>({"id: 'wwwAR000001' folder_id: 'fffAO000001'"});
  Store<User>({"id: 'uuuAE000002'"});
  // The first record is the same user in another workgroup. It must stay untouched, which shows
  // that members are looked up by workgroup and user together.
  Store<WorkgroupMember>(
      {"id: 'mmmAS000000' workgroup_id: 'wwwAR000002' user_id: 'uuuAE000002'",
       "id: 'mmmAS000001' workgroup_id: 'wwwAR000001' user_id: 'uuuAE000001'",
       "id: 'mmmAS000002' workgroup_id: 'wwwAR000001' user_id: 'uuuAE000002'"});
  Store<InvitedFolderMember>({"id: 'iiiAX000001' folder_id: 'fffAO000001'"});
  UpdateWorkgroupMembers_Request request;
  request.set_workgroup_id("wwwAR000001");
  // The workgroup is there but its folder is not stored yet, and that alone makes the call fail.
  EXPECT_FALSE(engine_.Call(&Handlers::UpdateWorkgroupMembers, request));
  Store<Folder>({"id: 'fffAO000001'"});
  // The first user is both added and removed, and is a member already. The second is neither a
  // known user nor a member, so both loops skip that id.
  request.add_add_user_ids("uuuAE000002");
  request.add_add_user_ids("uuuAE000003");
  request.add_remove_user_ids("uuuAE000002");
  request.add_remove_user_ids("uuuAE000003");
  request.add_invite_contacts()->add_emails("x");
  request.add_remove_invited_member_ids("iiiAX000001");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroupMembers, request));
  // The member added in this call keeps the level MEMBER, while the stored record of the same user
  // becomes REMOVED. No workgroup is written, as the user of the session neither joins nor leaves.
  EXPECT_EQ(Written(),
            (Texts{"invited_folder_members id: 'temp:X' dirty: 1 "
                   "folder_id: 'fffAO000001' contact_info: 'x' email: 'x' "
                   "root_id: 'fffAO000001'",
                   "invited_folder_members id: 'iiiAX000001' sequence: 1 "
                   "dirty: 9 folder_id: 'fffAO000001' level: REMOVED",
                   "workgroup_members id: 'temp:S' dirty: 1 "
                   "workgroup_id: 'wwwAR000001' user_id: 'uuuAE000002' "
                   "level: MEMBER root_id: 'wwwAR000001'",
                   "workgroup_members id: 'mmmAS000002' sequence: 1 dirty: 8 "
                   "workgroup_id: 'wwwAR000001' user_id: 'uuuAE000002' "
                   "level: REMOVED"}));
  const std::map<std::string, std::string> arguments = {
      {"workgroup_id", "wwwAR000001"}, {"user_id", "uuuAE000002"}};
  // The removal comes first although adding is done first, since additions are recorded at the end
  // of the handler.
  EXPECT_EQ(engine_.Metrics(),
            (std::vector<Engine::Metric>{{"remove_workgroup_member", arguments},
                                         {"add_workgroup_member", arguments}}));

  // The workgroup knows whether the user is a member; leaving wins.
  request.Clear();
  request.set_workgroup_id("wwwAR000001");
  request.add_add_user_ids("uuuAE000001");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroupMembers, request));
  EXPECT_EQ(Written()[0],
            "workgroups id: 'wwwAR000001' sequence: 1 dirty: 18 "
            "folder_id: 'fffAO000001' member_level: MEMBER");
  // The request still adds the same user from the call before, so now it does both and the level
  // must end as REMOVED.
  request.add_remove_user_ids("uuuAE000001");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroupMembers, request));
  EXPECT_EQ(engine_.Read<Workgroup>("wwwAR000001")->member_level(),
            WorkgroupMemberEnum::REMOVED);
}

TEST_F(WorkgroupsTest, AnUnknownLevelRemovesNoMember) {
  // The fields 1 to 3: workgroup, user, level. 30 is a level of a newer editor,
  // 9 a field of one.
  const std::string ids = "\x0a\x0bwwwAR000001\x12\x0buuuAE000002";
  // The level bytes are appended to the ids. 0x18 is field 3 as a number, followed by 0x14 for 20
  // or 0x1e for 30; 0x48 is field 9. An unknown field does no harm in itself, but it leaves the
  // level unset, which reads as REMOVED, just as the empty case does.
  const struct {
    std::string level;
    bool result;
    WorkgroupMemberEnum::Level stored;
  } cases[] = {{"\x18\x14", true, WorkgroupMemberEnum::ADMINISTRATOR},
               {"\x18\x1e", false, WorkgroupMemberEnum::MEMBER},
               {"\x48\x1e", true, WorkgroupMemberEnum::REMOVED},
               {"", true, WorkgroupMemberEnum::REMOVED}};
  for (const auto& c : cases) {
    // Stored anew for each case, without a level, which reads as MEMBER. A refused request has to
    // leave it so.
    Store<WorkgroupMember>(
        {"id: 'mmmAS000001' workgroup_id: 'wwwAR000001' "
         "user_id: 'uuuAE000002'"});
    UpdateWorkgroupMember_Request request;
    // Parsing succeeds even with the unknown level: protobuf keeps such a value among the unknown
    // fields, so the handler has to look for it there.
    EXPECT_TRUE(request.ParseFromString(ids + c.level));
    EXPECT_EQ(engine_.Call(&Handlers::UpdateWorkgroupMember, request),
              c.result);
    EXPECT_EQ(engine_.Read<WorkgroupMember>("mmmAS000001")->level(), c.stored);
  }
}

TEST_F(WorkgroupsTest, EachSettingIsTakenOverAndMarked) {
  Store<Workgroup>({"id: 'wwwAR000001' name: 'a'"});
  UpdateWorkgroup_Request request;
  request.set_workgroup_id("wwwAR000001");
  // An empty name takes the name away: the expected text has the mark 6 but no name.
  request.set_name("");
  request.set_icon("b");
  request.set_description("c");
  request.set_invite_link_enabled(true);
  request.mutable_company_privacy_settings()->set_privacy_type(
      proto::teams::WorkgroupEnum::OPEN);
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateWorkgroup, request));
  // The marks stand in the order in which the handler goes through the fields: name, icon,
  // description, invite link, privacy settings. The color was not sent and has no mark.
  EXPECT_EQ(Written(),
            Texts{"workgroups id: 'wwwAR000001' sequence: 1 dirty: 6 "
                  "dirty: 40 dirty: 25 dirty: 43 dirty: 22 "
                  "company_privacy_settings { privacy_type: OPEN } "
                  "description: 'c' icon: 'b' invite_link { enabled: true "
                  "updated_usec: 5 updated_by: 'uuuAE000001' }"});

  Store<Workgroup>({"id: 'wwwAR000002'"});
  // Covers the color, and an invite link that is switched off. The false is written with its time
  // and user just like a true.
  Call(&Handlers::UpdateWorkgroup,
       "workgroup_id: 'wwwAR000002' color: RED invite_link_enabled: false");
  EXPECT_EQ(Written(),
            Texts{"workgroups id: 'wwwAR000002' sequence: 1 dirty: 14 "
                  "dirty: 43 color: RED invite_link { enabled: false "
                  "updated_usec: 5 updated_by: 'uuuAE000001' }"});
}

TEST_F(WorkgroupsTest, APurgedWorkgroupReleasesItsFolder) {
  Store<Workgroup>({"id: 'wwwAR000001' folder_id: 'fffAO000001'"});
  PurgeWorkgroup_Request request;
  request.set_workgroup_id("wwwAR000001");
  // The folder is missing, so the call fails, but the workgroup is already deleted by then, as the
  // next check shows.
  EXPECT_FALSE(engine_.Call(&Handlers::PurgeWorkgroup, request));
  EXPECT_TRUE(engine_.Read<Workgroup>("wwwAR000001")->deleted());
  Store<Folder>({"id: 'fffAO000001' workgroup_id: 'wwwAR000001'"});
  // Purging a workgroup that is already deleted works and makes up for the folder that was missing
  // before.
  EXPECT_TRUE(engine_.Call(&Handlers::PurgeWorkgroup, request));
  EXPECT_EQ(
      Written()[0],
      "folders id: 'fffAO000001' sequence: 1 is_root_shared_folder: true");
}

}  // namespace
}  // namespace syncer
