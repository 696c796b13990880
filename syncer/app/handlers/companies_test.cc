/*
 * Runs the company handlers against stored records and compares what is written, which fields are
 * marked as dirty, and which metrics are recorded. The fixture stores one company with one member,
 * and the tests build on these two. The hovercard test adds its records step by step, each
 * bringing in a source that ranks before the one that answered last, or a user for whom another
 * source is left, so its steps can't change places.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/storage/keys.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class CompaniesTest : public HandlerTest {
 protected:
  // The member has no e-mail address, which the hovercard test relies on for its first answer.
  CompaniesTest() {
    Store<Company>({"id: 'cccAc000001' name: 'a'"});
    Store<CompanyMember>(
        {"id: 'mmmAd000001' company_id: 'cccAc000001' user_id: 'uuuAE000002'"});
  }
};

TEST_F(CompaniesTest, MembersAreDisabledAndOthersInvited) {
  Store<InvitedCompanyMember>({"id: 'iiiAh000001' company_id: 'cccAc000001'"});
  const std::string disable = "disable_member_ids: 'mmmAd000001' ";
  // The member exists but the company doesn't. The call must fail before it gets to the member, so
  // there is no metric either.
  EXPECT_FALSE(Succeeds(&Handlers::UpdateCompanyMembers,
                        disable + "company_id: 'cccAc000009'"));
  EXPECT_EQ(engine_.Metrics(), std::vector<Engine::Metric>{});
  Call(&Handlers::UpdateCompanyMembers, disable + "company_id: 'cccAc000001'");
  EXPECT_TRUE(engine_.Read<CompanyMember>("mmmAd000001")->disabled());

  // The first member to enable doesn't exist. It is skipped without a metric, and the second is
  // enabled all the same.
  Call(&Handlers::UpdateCompanyMembers,
       "company_id: 'cccAc000001' "
       "enable_member_ids: 'mmmAd000009' enable_member_ids: 'mmmAd000001' "
       "invite_user_ids: 'uuuAE000003' "
       "invite_contacts { name: 'b' emails: 'x' } "
       "remind_invited_member_ids: 'iiiAh000001' "
       "remove_invited_member_ids: 'iiiAh000001'");
  const Payload written = engine_.Written();
  // Enabling must write an explicit false. A field that is merely absent would tell the server
  // nothing.
  EXPECT_TRUE(written.company_members(0).has_disabled());
  EXPECT_FALSE(written.company_members(0).disabled());
  const std::map<std::string, std::string> arguments = {
      {"company_id", "cccAc000001"}, {"user_id", "uuuAE000002"}};
  // The metrics of both calls above, as none were taken in between. The enabling of the unknown
  // member is not among them.
  EXPECT_EQ(engine_.Metrics(), (std::vector<Engine::Metric>{
                                   {"disable_company_member", arguments},
                                   {"enable_company_member", arguments}}));
  // Two new invitations and the stored one. The handler takes contacts before user ids, hence "b"
  // comes first.
  ASSERT_EQ(written.invited_company_members_size(), 3);
  EXPECT_EQ(written.invited_company_members(0).name(), "b");
  EXPECT_EQ(written.invited_company_members(1).user_id(), "uuuAE000003");
  for (const auto& invited : written.invited_company_members()) {
    EXPECT_EQ(invited.company_id(), "cccAc000001");
  }
  // Both withdrawn and reminded: neither may undo the other.
  const auto invited = engine_.Read<InvitedCompanyMember>("iiiAh000001");
  EXPECT_EQ(invited->level(), proto::teams::InvitedCompanyMemberEnum::REMOVED);
  EXPECT_TRUE(invited->send_reminder());
  // One mark for the level and one for the reminder, so both changes are sent.
  EXPECT_EQ(std::vector<int>(invited->dirty().begin(), invited->dirty().end()),
            (std::vector<int>{9, 13}));
}

TEST_F(CompaniesTest, NameAndSubdomain) {
  Call(&Handlers::UpdateCompany,
       "company_id: 'cccAc000001' name: 'b' subdomain: 'c'");
  // Just the two fields of the request are marked, in the order in which the handler takes them.
  EXPECT_EQ(Written(), Texts{"companies id: 'cccAc000001' sequence: 1 "
                             "dirty: 6 dirty: 24 name: 'b' subdomain: 'c'"});
}

TEST_F(CompaniesTest, LogoHasOneImageASize) {
  const std::string stored =
      "id: 'cccAc000001' logo { images { hash: 'a' width: 16 height: 16 } "
      "images { hash: 'b' width: 32 height: 32 } "
      "images { hash: 'c' width: 64 height: 64 } }";
  // Each letter is the hash of an image, in the order of the list. The same size replaces "b". The
  // same width with another height goes before "b" and leaves it. A width of 99 goes last. A whole
  // logo replaces the list, and the image sent with it doesn't show up.
  const struct {
    const char* request;
    const char* hashes;
  } cases[] = {
      {"logo_image { hash: 'n' width: 32 height: 32 }", "anc"},
      {"logo_image { hash: 'n' width: 32 height: 8 }", "anbc"},
      {"logo_image { hash: 'n' width: 99 height: 8 }", "abcn"},
      {"logo_image { hash: 'n' } logo { images { hash: 'l' } }", "l"},
  };
  for (const auto& c : cases) {
    // Stored afresh for every case, or the image of one case would still be there in the next.
    Store<Company>({stored});
    auto request = HandlerMessage<UpdateCompany_Request>(c.request);
    request.set_company_id("cccAc000001");
    EXPECT_TRUE(engine_.Call(&Handlers::UpdateCompany, request));
    const auto company = engine_.Read<Company>("cccAc000001");
    std::string hashes;
    for (const auto& image : company->logo().images()) hashes += image.hash();
    EXPECT_EQ(hashes, c.hashes) << c.request;
    EXPECT_EQ(company->dirty(0), Company::kLogoFieldNumber);
  }
}

TEST_F(CompaniesTest, TellsWhoSomebodyIs) {
  const auto info = [&](const char* user_id) {
    GetHovercardInfo_Request request;
    request.set_user_id(user_id);
    GetHovercardInfo_Response response;
    return engine_.Call(&Handlers::GetHovercardInfo, request, &response)
               ? response.info()
               : "none";
  };
  // Without an e-mail address the member's company gives the name.
  EXPECT_EQ(info("uuuAE000002"), "a");
  Store<CompanyMember>(
      {"id: 'mmmAd000001' company_id: 'cccAc000001' user_id: 'uuuAE000002' "
       "email_address: 'b@a'"});
  EXPECT_EQ(info("uuuAE000002"), "b@a");

  // A workgroup tells something only with a domain.
  Store<WorkgroupMember>(
      {"id: 'nnnAS000003' workgroup_id: 'wwwAR000001' user_id: 'uuuAE000003'"});
  Store<Workgroup>({"id: 'wwwAR000001' name: 'w'"});
  // There is no company member, the workgroup has no domain, and no user is stored yet, so nothing
  // is left to tell.
  EXPECT_EQ(info("uuuAE000003"), "none");
  Store<User>({"id: 'uuuAE000003' company_id: 'cccAc000001'"});
  EXPECT_EQ(info("uuuAE000003"), "a");
  Store<Workgroup>({"id: 'wwwAR000001' name: 'w' domain: 'd'"});
  // With a domain the workgroup comes before the user's company, which gave "a" a moment ago. The
  // member has no e-mail address, so it is the workgroup's name.
  EXPECT_EQ(info("uuuAE000003"), "w");

  // What is damaged tells nothing.
  Store<User>({"id: 'uuuAE000004' company_id: 'cccAc000001'"});
  // Written straight to the database, past the storage, since a record that doesn't parse can't be
  // made with Store. The only source left for this user is that company.
  EXPECT_TRUE(engine_.database->storage()
                  ->db()
                  ->Put(ObjectKey("cccAc000001"), "damaged")
                  .ok());
  EXPECT_EQ(info("uuuAE000004"), "none");

  GetCompanyMemberIdsByUserIds_Request request;
  // This user is in a workgroup but is no company member, so the response has no entry for it. The
  // other is found although the record of its company is damaged by now.
  request.add_user_ids("uuuAE000003");
  request.add_user_ids("uuuAE000002");
  GetCompanyMemberIdsByUserIds_Response response;
  EXPECT_TRUE(engine_.Call(&Handlers::GetCompanyMemberIdsByUserIds, request,
                           &response));
  EXPECT_EQ(HandlerText(response),
            "company_member_users { user_id: \"uuuAE000002\" "
            "company_member_id: \"mmmAd000001\" }");
}

}  // namespace
}  // namespace syncer
