/*
 * Runs UpdateFolder on stored folders and compares the rows it writes and the metric it records.
 * Rows are compared as text, and their dirty numbers stand in the order in which the handler marks
 * fields, so moving a step inside UpdateFolder changes what is expected here. The cases turn on
 * link_sharing_mode: which part of the link it fills, when a request is refused, and when a
 * private folder becomes a shared one with the user as its member.
 */
#include <functional>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::folders::FolderEnum;

using Metrics = std::vector<Engine::Metric>;

class FolderSettingsTest : public HandlerTest {};

TEST_F(FolderSettingsTest, ALinkIsForGuestsOrForOneCompany) {
  // Sets the flag and no company id. With false and the mode VIEW, UpdateLink therefore has nobody
  // to open the link to and refuses, which is the last case.
  const auto guests = [](bool allow) {
    return [allow](UpdateFolder_Request* request) {
      request->set_allow_access_outside_domain(allow);
    };
  };
  // Leaves the flag for outside access unset, which reads as false, so a mode other than NONE
  // takes the company branch of UpdateLink.
  const auto company = [](UpdateFolder_Request* request) {
    request->set_link_company_id("cccAc000001");
  };
  // The workgroup mode is what makes RecordLink count this folder as having a link. It comes back
  // unchanged in the result of each accepted case that starts from this link.
  const std::string old_link =
      "allow_guests: true guest_mode: EDIT workgroup_mode: VIEW "
      "company_id: 'cccAc000002' company_mode: VIEW ";
  // With no old link and the mode NONE, there is no link before or after; the two sides are equal,
  // so the metric is edit_link and not disable_link.
  const struct {
    std::string old_link;
    proto::access::Mode mode;
    std::function<void(UpdateFolder_Request*)> set_whom;
    std::string metric;  // none when refused
    std::string link;
  } cases[] = {{"", proto::access::VIEW, guests(true), "enable_link",
                "allow_guests: true guest_mode: VIEW "},
               {old_link, proto::access::VIEW, guests(true), "edit_link",
                "allow_guests: true guest_mode: VIEW workgroup_mode: VIEW "},
               {old_link, proto::access::EDIT, company, "edit_link",
                "allow_guests: false guest_mode: NONE workgroup_mode: VIEW "
                "company_id: 'cccAc000001' company_mode: EDIT "},
               {old_link, proto::access::NONE, guests(true), "disable_link",
                "workgroup_mode: VIEW "},
               {"", proto::access::NONE, company, "edit_link", ""},
               {old_link, proto::access::VIEW, guests(false), "", ""}};
  for (const auto& c : cases) {
    Store<Folder>({"id: 'fffAO000001' folder_type: SHARED link_settings { " +
                   c.old_link + "}"});
    UpdateFolder_Request request;
    request.set_folder_id("fffAO000001");
    request.set_link_sharing_mode(c.mode);
    c.set_whom(&request);
    const bool result = engine_.Call(&Handlers::UpdateFolder, request);
    const Metrics metrics = engine_.Metrics();
    EXPECT_EQ(result, !c.metric.empty());
    if (c.metric.empty()) {
      // UpdateLink fails before RecordLink and before Commit, so neither a row nor a metric may
      // come of it, though the folder was already read for editing.
      EXPECT_TRUE(engine_.changes.empty(false));
      EXPECT_EQ(metrics, Metrics{});
    } else {
      EXPECT_EQ(Written(),
                Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 53 "
                      "folder_type: SHARED link_settings { " +
                      c.link + "}"});
      ASSERT_EQ(metrics.size(), 1u);
      EXPECT_EQ(metrics[0].first, c.metric);
    }
  }
}

// An empty title is marked dirty (6) but cleared, so the row shows none. The settings are merged
// field by field: mute_broadcast is not among those UpdateFolder copies and stays true, whatever
// the request says.
TEST_F(FolderSettingsTest, NotAllNotificationSettingsAreTheEditors) {
  Store<Folder>(
      {"id: 'fffAO000001' title: 'a' parent_id: 'fffAO000002' "
       "notification_settings { mute_broadcast: true }"});
  UpdateFolder_Request request;
  request.set_folder_id("fffAO000001");
  request.set_title("");
  request.set_notification_level(proto::users::NotificationLevel::HIDDEN);
  // A false that is set still counts as given, so it must show up in the row.
  request.mutable_notification_settings()->set_show_in_inbox(false);
  request.mutable_notification_settings()->set_mute_broadcast(false);
  request.set_inherit_mode(FolderEnum::RESET);  // which leaves the user alone
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolder, request));
  EXPECT_EQ(
      Written(),
      (Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 6 dirty: 16 "
             "dirty: 28 dirty: 9 inherit_mode: RESET parent_id: 'fffAO000002' "
             "notification_level: HIDDEN notification_settings { "
             "show_in_inbox: false "
             "mute_broadcast: true } link_settings { }",
             "folder_members id: 'temp:P' dirty: 1 folder_id: 'fffAO000001' "
             "user_id: 'uuuAE000001' level: MEMBER created_usec: 5 "
             "root_id: 'fffAO000001'"}));
  // The request names no link mode, so the metric has just the folder id, and it is edit_link
  // because there was no link before or after.
  EXPECT_EQ(engine_.Metrics(),
            (Metrics{{"edit_link", {{"folder_id", "fffAO000001"}}}}));
}

// The stored folder names no type and is taken as private. ShareFolder makes it SHARED, drops its
// parent and adds the user as a member. It runs after the link is marked (53) and before the color
// (12), hence 7 and 10 between them.
TEST_F(FolderSettingsTest, ALinkSharesAPrivateFolder) {
  Store<Folder>({"id: 'fffAO000001' parent_id: 'fffAO000002'"});
  UpdateFolder_Request request;
  request.set_folder_id("fffAO000001");
  request.set_link_sharing_mode(proto::access::VIEW);
  request.set_allow_access_outside_domain(true);
  request.set_color(FolderEnum::RED);
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateFolder, request));
  EXPECT_EQ(
      Written(),
      (Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 53 dirty: 7 "
             "dirty: 10 dirty: 12 folder_type: SHARED color: RED "
             "link_settings { allow_guests: true guest_mode: VIEW }",
             "folder_members id: 'temp:P' dirty: 1 folder_id: 'fffAO000001' "
             "user_id: 'uuuAE000001' level: MEMBER created_usec: 5 "
             "root_id: 'fffAO000001'"}));
  EXPECT_EQ(engine_.Metrics(),
            (Metrics{{"enable_link",
                      {{"folder_id", "fffAO000001"},
                       {"link_sharing_mode", "1"},
                       {"allow_access_outside_domain", "1"}}}}));
}

// A mode of NONE that is given still marks the link (53), but does not lead to ShareFolder, so the
// parent stays. INHERIT, unlike RESET, adds no member.
TEST_F(FolderSettingsTest, NothingElseSharesAPrivateFolder) {
  Store<Folder>({"id: 'fffAO000001' parent_id: 'fffAO000002'"});
  Call(&Handlers::UpdateFolder,
       "folder_id: 'fffAO000001' link_sharing_mode: NONE "
       "inherit_mode: INHERIT notification_settings { mobile_settings: NONE "
       "desktop_settings: SIGNALS_ONLY }");
  EXPECT_EQ(Written(),
            Texts{"folders id: 'fffAO000001' sequence: 1 dirty: 28 dirty: 53 "
                  "dirty: 9 inherit_mode: INHERIT parent_id: 'fffAO000002' "
                  "notification_settings { mobile_settings: NONE "
                  "desktop_settings: SIGNALS_ONLY } link_settings { }"});
}

}  // namespace
}  // namespace syncer
