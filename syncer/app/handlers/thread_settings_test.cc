/*
 * Drives UpdateThread with stored threads and compares the written records and the recorded metric
 * as text. Request starts an update for the one thread in use, Update runs it and answers the
 * written texts or "refused", and Metric sums up what was recorded. Order matters within a test: a
 * later request works on the thread as the earlier ones left it, unless Store puts it back. The
 * empty link_settings in many expected texts comes from UpdateLink, which creates that message
 * when the thread has none.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses
using proto::access::LinkSettings;

class ThreadSettingsTest : public HandlerTest {
 protected:
  static UpdateThread_Request Request() {
    UpdateThread_Request request;
    request.set_thread_id("tttAA000001");
    return request;
  }

  // Updates the thread and answers what was written, or "refused".
  Texts Update(const UpdateThread_Request& request) {
    if (engine_.Call(&Handlers::UpdateThread, request)) return Written();
    // A refused request may have altered its records before it failed, so the changes are checked
    // as well as the answer.
    EXPECT_TRUE(engine_.changes.empty(false));
    return {"refused"};
  }

  // The name and the arguments of the only metric.
  std::string Metric() {
    const auto metrics = engine_.Metrics();
    // Any number other than one is answered as a count, so "0 metrics" can be expected for a
    // refusal that comes before the link metric.
    if (metrics.size() != 1) return std::to_string(metrics.size()) + " metrics";
    std::string text = metrics[0].first;
    for (const auto& [name, value] : metrics[0].second) {
      text += " " + name + "=" + value;
    }
    return text;
  }
};

TEST_F(ThreadSettingsTest, ALinkOpensAPersonalThread) {
  Store<Thread>(
      {"id: 'tttAA000001' personal: true title: 'a' "
       "inbox_record { title_from_other_user_names: 'Ann, Bob' }"});
  UpdateThread_Request request = Request();
  request.set_link_mode(proto::access::VIEW);
  request.set_allow_guests(true);
  // The marks follow the order of the code: 14 for `personal`, then 21 for link_settings. The
  // request has no view settings and neither has the link, so the four defaults are filled in.
  EXPECT_EQ(Update(request),
            (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 14 dirty: 21 "
                   "title: 'a' personal: false inbox_record { "
                   "title_from_other_user_names: 'Ann, Bob' } link_settings { "
                   "allow_guests: true guest_mode: VIEW view_settings { "
                   "show_conversation: false show_diffs: true "
                   "allow_messages: true allow_comments: true } }"}));
  EXPECT_EQ(Metric(),
            "enable_link allow_access_outside_domain=1 link_sharing_mode=1 "
            "thread_id=tttAA000001");

  // An empty title puts the other users' names into effective_title. The number 6 joins the 14 and
  // 21 of the first request, which are still in the stored thread.
  request = Request();
  request.set_title("");
  EXPECT_EQ(Update(request),
            (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 14 dirty: 21 "
                   "dirty: 6 personal: false inbox_record { "
                   "effective_title: 'Ann, Bob' "
                   "title_from_other_user_names: 'Ann, Bob' } link_settings { "
                   "allow_guests: true guest_mode: VIEW view_settings { "
                   "show_conversation: false show_diffs: true "
                   "allow_messages: true allow_comments: true } }"}));
  EXPECT_EQ(Metric(), "edit_link thread_id=tttAA000001");
}

TEST_F(ThreadSettingsTest, LinksAdmitAWorkgroupOrAnybody) {
  const std::string guests = "allow_guests: true guest_mode: EDIT";
  const std::string workgroup =
      "allow_guests: false workgroup_id: \"w\" guest_mode: NONE "
      "workgroup_mode: EDIT";
  // Without guests a workgroup id is required, so the first case is refused and the second not. In
  // the third the guests win although an id is sent. The last is refused since the editors' link
  // gets no default view settings.
  const struct {
    std::string before;
    proto::access::Mode mode;
    bool allow_guests, has_workgroup;
    std::string after, metric;
  } cases[] = {
      {"", proto::access::EDIT, false, false, "refused", "0 metrics"},
      {"", proto::access::EDIT, false, true, workgroup, "enable_link"},
      {workgroup, proto::access::EDIT, true, true, guests, "edit_link"},
      {workgroup, proto::access::NONE, false, false, "", "disable_link"},
      {guests, proto::access::NONE, false, false, "", "edit_link"},
      {"", proto::access::VIEW, true, false, "refused", "0 metrics"}};
  for (const auto& c : cases) {
    Store<Thread>({"id: 'tttAA000001' edit_link_settings { " + c.before + "}"});
    UpdateThread_Request request = Request();
    request.set_link_type(LinkSettings::EDITOR_LINK);
    request.set_link_mode(c.mode);
    request.set_allow_guests(c.allow_guests);
    // Set only where wanted, as SetLinkMode asks whether the field is present, not what it holds.
    if (c.has_workgroup) request.set_workgroup_id("w");
    const bool refused = Update(request) == Texts{"refused"};
    EXPECT_EQ(refused ? "refused"
                      : engine_.Written()
                            .threads(0)
                            .edit_link_settings()
                            .ShortDebugString(),
              c.after);
    // Compares the beginning only, which is the name or the count; the arguments after it aren't
    // checked.
    EXPECT_EQ(Metric().substr(0, c.metric.size()), c.metric);
  }
}

TEST_F(ThreadSettingsTest, ViewSettingsBelongToTheDefaultLink) {
  Store<Thread>(
      {"id: 'tttAA000001' link_settings { view_settings { "
       "show_diffs: true allow_messages: true } }"});
  UpdateThread_Request request = Request();
  request.set_link_type(LinkSettings::READER_LINK);
  // A false that is set still counts: it is written to the link and is in the metric as 0.
  request.set_enable_request_access(false);
  request.mutable_view_settings()->set_show_diffs(false);
  EXPECT_EQ(
      Update(request),
      (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 21 link_settings "
             "{ view_settings { show_diffs: false allow_messages: true } "
             "enable_request_access: false }"}));
  EXPECT_EQ(Metric(),
            "edit_link enable_request_access=0 show_diff=0 "
            "thread_id=tttAA000001");
  request.set_link_type(LinkSettings::EDITOR_LINK);
  EXPECT_EQ(Update(request), Texts{"refused"});
  // With the view settings gone, enable_request_access is still there and is enough for a refusal.
  request.clear_view_settings();
  EXPECT_EQ(Update(request), Texts{"refused"});
}

TEST_F(ThreadSettingsTest, ASettingChangesNoOther) {
  const std::string view = "view_settings { show_diffs: false }";
  // Each case has the stored thread, the request and what is written after the id and sequence.
  // What the request doesn't name has to come out as it was stored: in the third, show_diffs stays
  // false where VIEW would otherwise bring defaults. The last shows that layouts are replaced and
  // not appended.
  const struct {
    std::string before, request, after;
  } cases[] = {
      {"", "link_type: EDITOR_LINK link_mode: EDIT allow_guests: true",
       "dirty: 71 link_settings { } "
       "edit_link_settings { allow_guests: true guest_mode: EDIT }"},
      // A link that is turned off shows the thread to nobody.
      {"personal: true", "link_mode: NONE",
       "dirty: 21 personal: true link_settings { }"},
      {"link_settings { " + view + " }", "link_mode: VIEW allow_guests: true",
       "dirty: 21 link_settings { allow_guests: true guest_mode: VIEW " + view +
           " }"},
      {"", view, "dirty: 21 link_settings { " + view + " }"},
      {"", "enable_request_access: true",
       "dirty: 21 link_settings { enable_request_access: true }"},
      {"ormix_record_layouts { org_id: 'a' }", "record_layouts { org_id: 'b' }",
       "dirty: 98 link_settings { } ormix_record_layouts { org_id: 'b' }"}};
  for (const auto& c : cases) {
    Store<Thread>({"id: 'tttAA000001' " + c.before});
    Call(&Handlers::UpdateThread, "thread_id: 'tttAA000001' " + c.request);
    EXPECT_EQ(Written(),
              Texts{"threads id: 'tttAA000001' sequence: 1 " + c.after});
  }
}

TEST_F(ThreadSettingsTest, NotificationsAreTheMembers) {
  Store<Thread>(
      {"id: 'tttAA000001' notification_settings { "
       "  mute_broadcast: true mobile_settings: NONE }"});
  // This member is uuuAE000002, while the calls are made by uuuAE000001, so FindThreadMember finds
  // nobody and the first two updates are refused.
  Store<ThreadMember>(
      {"id: 'mmmAF000000' thread_id: 'tttAA000001' user_id: 'uuuAE000002'"});
  UpdateThread_Request level = Request();
  level.set_notification_level(proto::users::NotificationLevel::HIDDEN);
  UpdateThread_Request settings = Request();
  *settings.mutable_notification_settings() =
      Record<proto::users::NotificationSettings>(
          "mobile_settings: SIGNALS_ONLY desktop_settings: NONE "
          "show_in_inbox: false mobile_chat_settings: NONE "
          "desktop_chat_settings: NONE mute_broadcast: false "
          "zelko_enabled: true");
  EXPECT_EQ(Update(level), Texts{"refused"});  // not a member
  EXPECT_EQ(Metric(), "0 metrics");
  EXPECT_EQ(Update(settings), Texts{"refused"});
  // The missing member is noticed here only after the link metric has been recorded, while a
  // notification level is refused before it; hence one metric here and none above.
  EXPECT_EQ(Metric(), "edit_link thread_id=tttAA000001");

  Store<ThreadMember>(
      {"id: 'mmmAF000001' thread_id: 'tttAA000001' user_id: 'uuuAE000001'"});
  // All of the request's settings but zelko_enabled, which isn't among those that
  // UpdateNotificationSettings takes. The thread's own mute_broadcast: true gives way to the
  // member's false.
  const std::string copied =
      "mobile_settings: SIGNALS_ONLY desktop_settings: NONE "
      "show_in_inbox: false mobile_chat_settings: NONE "
      "desktop_chat_settings: NONE mute_broadcast: false";
  UpdateThread_Request both = level;
  both.MergeFrom(settings);
  EXPECT_EQ(Update(both),
            (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 12 dirty: 41 "
                   "notification_level: HIDDEN link_settings { } "
                   "notification_settings { " +
                       copied + " }",
                   "thread_members id: 'mmmAF000001' sequence: 1 dirty: 14 "
                   "dirty: 19 thread_id: 'tttAA000001' user_id: 'uuuAE000001' "
                   "notification_level: HIDDEN notification_settings { " +
                       copied + " }"}));
}

TEST_F(ThreadSettingsTest, ThreadUpdatesAreReplacedOrRemoved) {
  Store<Thread>(
      {"id: 'tttAA000001' thread_updates { added_user_id: 'a' } "
       "thread_updates { company_id: 'b' } "
       "thread_updates { company_id: 'b' }"});
  UpdateThread_Request request = Request();
  // 'b' is a company_id in the stored list, not an added_user_id, so the bytes match none and
  // nothing is marked. The thread is written all the same.
  request.mutable_remove_thread_update()->set_added_user_id("b");
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateThread, request));
  EXPECT_EQ(engine_.Written().threads(0).dirty_size(), 0);
  *request.mutable_remove_thread_update() =
      Record<proto::threads::ThreadUpdate>("company_id: 'b'");
  const std::string thread =
      "threads id: 'tttAA000001' sequence: 1 dirty: 57 link_settings { } ";
  EXPECT_EQ(Update(request),
            Texts{thread + "thread_updates { added_user_id: 'a' } "
                           "thread_updates { company_id: 'b' }"});
  request = Request();
  // The new list takes the place of 'a' and 'b' and doesn't grow by 'c'.
  request.add_thread_updates()->set_company_id("c");
  EXPECT_EQ(Update(request),
            Texts{thread + "thread_updates { company_id: 'c' }"});
}

TEST_F(ThreadSettingsTest, ADraftRemembersWhoMadeItATemplate) {
  // The org id is stored already, so TAKE_NEW_AS marks nothing for it: the seven dirty numbers
  // below are those of the other changes.
  Store<Thread>({"id: 'tttAA000001' template_tavrel_org_id: 'o'"});
  UpdateThread_Request request = Request();
  request.set_template_mode(proto::threads::DRAFT);
  request.set_template_org_id("o");
  request.set_template_object_type("t");
  request.add_record_layouts()->set_org_id("o");
  request.mutable_avatar()->set_icon("i");
  request.set_title("T");
  // The creator (97) and the time (99) are marked before the mode (96), because UpdateTemplate has
  // to compare with the old mode first.
  EXPECT_EQ(
      Update(request),
      (Texts{"threads id: 'tttAA000001' sequence: 1 dirty: 6 dirty: 95 "
             "dirty: 97 dirty: 99 dirty: 96 dirty: 98 dirty: 118 title: 'T' "
             "inbox_record { effective_title: 'T' } link_settings { } "
             "avatar { color: MANILA icon: 'i' } template_mode: DRAFT "
             "draft_template_creator_id: 'uuuAE000001' ormix_record_layouts "
             "{ org_id: 'o' } template_marked_usec: 5 "
             "template_tavrel_org_id: 'o' template_tavrel_object_type: 't'"}));

  // It keeps the time when it first became one.
  Store<Thread>(
      {"id: 'tttAA000001' template_marked_usec: 3 avatar { icon: 'i' }"});
  request = Request();
  request.set_template_mode(proto::threads::DRAFT);
  // A color alone doesn't make an avatar: without an icon both are cleared, including the stored
  // 'i'.
  request.mutable_avatar()->set_color(proto::folders::FolderEnum::RED);
  EXPECT_EQ(Update(request), Texts{"threads id: 'tttAA000001' sequence: 1 "
                                   "dirty: 95 dirty: 97 dirty: 96 "
                                   "link_settings { } avatar { } "
                                   "template_mode: DRAFT "
                                   "draft_template_creator_id: 'uuuAE000001' "
                                   "template_marked_usec: 3"});
}

}  // namespace
}  // namespace syncer
