/*
 * Runs the two handlers that change the user record and compares what they write, including the
 * dirty marks, with expected records in text form. Most tests go through Update, which stores a
 * user, calls the handler and hands back the written text without its fixed head. That text is
 * parsed into a User again before it is compared, so tables of short texts are enough to describe
 * the cases. The last test leaves the helper aside and calls the handler from two threads on one
 * shared engine.
 */
#include <set>
#include <thread>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class UsersTest : public HandlerTest {
 protected:
  // What the user record has after a call, and what of it is to be sent.
  std::string Update(const std::string& stored, const std::string& request) {
    // The fixed id comes first and the case adds its fields behind it, so a case must not name an
    // id of its own.
    engine_.Store(Record<User>("id: 'uuuAE000001' " + stored));
    Call(&Handlers::UpdateUser, request);
    // at(0) throws when the call wrote nothing, so a handler that drops the record fails the test
    // here instead of giving an empty result.
    std::string text = Written().at(0);
    // The head is checked as a whole before it is cut off. A changed id or sequence would
    // otherwise go unnoticed, as the caller sees just the rest.
    const std::string head = "users id: 'uuuAE000001' sequence: 1";
    EXPECT_TRUE(text.starts_with(head)) << text;
    // The one extra character is the space behind the head. A record without further fields is the
    // head alone, 35 characters, and substr(36) would throw; the minimum makes it substr(35),
    // which is empty.
    return text.substr(std::min(text.size(), head.size() + 1));
  }
};

// Goes through the fields that have rules of their own: appended, replaced, merged by key, or
// changed under a condition. The plain ones are in the next test.
TEST_F(UsersTest, EachFieldHasItsWayOfBeingUpdated) {
  const struct {
    // Fields the user has before the call, besides the id.
    const char* stored;
    const char* request;
    // The whole record after the call, not just the difference. What the request leaves alone must
    // be repeated here, and a missing dirty number means that the field must stay unmarked.
    const char* written;
  } cases[] = {
      {"name: 'a'", "", "name: 'a'"},
      // An equal value counts as changed.
      {"country: 'DE'", "country: 'DE'", "dirty: 76 country: 'DE'"},
      // What was picked last stands last, without a limit or a merge of its own
      // repetitions.
      {"recently_picked_colors { color: 'a' } "
       "recently_picked_colors { color: 'b' }",
       "recently_picked_colors { color: 'a' } "
       "recently_picked_colors { color: 'c' } "
       "recently_picked_colors { color: 'c' }",
       "dirty: 84 recently_picked_colors { color: 'b' } "
       "recently_picked_colors { color: 'a' } "
       "recently_picked_colors { color: 'c' } "
       "recently_picked_colors { color: 'c' }"},
      {"recently_picked_images { original { hash: 'a' } }",
       "recently_picked_images { original { hash: 'a' } deleted: true }",
       "dirty: 98 recently_picked_images { original { hash: 'a' } "
       "deleted: true }"},
      // Milestones that this version does not know do no harm.
      {"", "usage_milestones: 'no_such' usage_milestones: 'created_folder'",
       "dirty: 24 usage_milestones { created_folder: true }"},
      {"",
       "scoped_search_nux_seen_locations: 1 "
       "scoped_search_nux_seen_locations: 2",
       "dirty: 96 feature_usage { dirty: 2 "
       "scoped_search_nux_seen_locations: 1 "
       "scoped_search_nux_seen_locations: 2 }"},
      // The editor may not set all of the notification settings.
      {"notification_settings { zelko_enabled: true }",
       "notification_settings { show_in_inbox: false zelko_enabled: false }",
       "notification_settings { zelko_enabled: false } dirty: 39"},
      // Addresses only change when the user has them, and otherwise.
      {"emails { address: 'a' send_notifications: true }",
       "email { address: 'a' send_notifications: true } "
       "remove_unverified_email { address: 'b' }",
       "emails { address: 'a' send_notifications: true }"},
      {"emails { address: 'a' send_notifications: true } "
       "unverified_emails { address: 'b' } unverified_emails { address: 'c' }",
       "email { address: 'a' send_notifications: false } "
       "remove_unverified_email { address: 'b' }",
       "emails { address: 'a' send_notifications: false } "
       "unverified_emails { address: 'c' } dirty: 23 dirty: 40"},
      // Pictures are replaced, searches added.
      {"pictures { hash: 'a' }", "pictures { hash: 'b' }",
       "dirty: 13 pictures { hash: 'b' }"},
      {"recent_task_searches {}", "recent_task_searches {}",
       "dirty: 81 recent_task_searches {} recent_task_searches {}"},
      {"personal_task_thread_ids: 'a'", "personal_task_thread_ids: ''",
       "dirty: 90"},
      {"tavrel_integration_data { organization_id: 'a' is_default: true } "
       "tavrel_integration_data { organization_id: 'b' }",
       "default_tavrel_organization_id: 'b'",
       "dirty: 113 "
       "tavrel_integration_data { organization_id: 'a' is_default: false } "
       "tavrel_integration_data { organization_id: 'b' is_default: true }"},
      // An empty value deletes its key; the others keep theirs, as do other
      // elements.
      {"element_preferences { element_config_id: 'd' "
       "prefs { key: 'c' value: '1' } } "
       "element_preferences { element_config_id: 'e' last_updated_usec: 3 "
       "prefs { key: 'a' value: '1' } prefs { key: 'b' value: '1' } "
       "prefs { key: 'c' value: '1' } }",
       "element_preferences { element_config_id: 'e' "
       "prefs { key: 'c' value: '2' } prefs { key: 'a' value: '' } }",
       "dirty: 74 element_preferences { element_config_id: 'd' "
       "prefs { key: 'c' value: '1' } } "
       "element_preferences { element_config_id: 'e' last_updated_usec: 3 "
       "prefs { key: 'c' value: '2' } prefs { key: 'b' value: '1' } } "
       "dirty_element_preferences { element_config_id: 'e' "
       "keys: 'c' keys: 'a' }"},
  };
  // The cases share one user id, and each round stores that user anew before its call.
  for (const auto& c : cases) {
    // The same order of fields on both sides.
    User expected = Record<User>(c.written);
    // Parsing and printing both sides evens out where a field stands in the text, so a case may
    // put dirty first or last. The order within a repeated field still counts: dirty: 23 dirty: 40
    // does not equal dirty: 40 dirty: 23.
    EXPECT_EQ(Record<User>(Update(c.stored, c.request)).ShortDebugString(),
              expected.ShortDebugString())
        << c.request;
  }
}

// A field that is changed without its mark never reaches the server.
TEST_F(UsersTest, EachFieldThatIsTakenOverIsMarked) {
  // Each entry sets exactly one field at the top level, since the expected mark is taken from the
  // first field alone. The long notification_settings entry is still one field and gets one mark,
  // however many settings it holds.
  for (const char* field : {"seen_signals_usec: 1",
                            "read_signals_usec: 1",
                            "digest_emails_enabled: true",
                            "signal_emails_enabled: true",
                            "language: 'de'",
                            "user_preferences {}",
                            "incentives {}",
                            "control_flow_states {}",
                            "user_progress {}",
                            "local_document_snapshots_request {}",
                            "surveys_progress {}",
                            "elements_explorer_seen_config_ids {}",
                            "terms_update_status {}",
                            "recently_picked_stickers {}",
                            "recently_picked_emojis {}",
                            "tasks_hide_usec: 1",
                            "snake_high_score: 1",
                            "banner_dismissed_sequence: 1",
                            "do_not_disturb {}",
                            "notification_settings { "
                            "mobile_settings: ALL_ACTIVITY "
                            "desktop_settings: NONE "
                            "mobile_chat_settings: SIGNALS_ONLY "
                            "desktop_chat_settings: NONE "
                            "mobile_notify_thread_opens: false "
                            "desktop_notify_thread_opens: true "
                            "zelko_enabled: true "
                            "zelko_notify_thread_opens: false }",
                            "tavrel_integration_data {}"}) {
    // The same text is read as a User here and as a request in Update. That works because these
    // fields have the same names and shapes in both messages.
    User expected = Record<User>(field);
    std::vector<const google::protobuf::FieldDescriptor*> fields;
    // Reflection lists the fields that are set. An empty message such as incentives {} counts as
    // set, so the list is not empty for those entries either.
    expected.GetReflection()->ListFields(expected, &fields);
    // A mark is the number of the field in User, so the expected one is worked out here and needs
    // no table of numbers.
    expected.add_dirty(fields.at(0)->number());
    EXPECT_EQ(Record<User>(Update("", field)).ShortDebugString(),
              expected.ShortDebugString());
  }
}

// The stored progress has seen_nux_flow and the request sends an empty template_adoption. If the
// handler replaced the message instead of merging it, the flag would be gone.
TEST_F(UsersTest, TheSmallUpdateMergesTheTemplateProgress) {
  engine_.Store(Record<User>(
      "id: 'uuuAE000001' template_adoption { seen_nux_flow: true }"));
  Call(&Handlers::UpdateUserLimited,
       "read_signals_usec: 7 template_adoption {} "
       "selected_slide_layout_picker_tab_id: 't'");
  const auto user = engine_.Read<User>("uuuAE000001");
  EXPECT_EQ(user->read_signals_usec(), 7);
  EXPECT_TRUE(user->template_adoption().seen_nux_flow());
  // Three fields were sent and three marks are expected, in this order. The empty
  // template_adoption is among the fields sent, although merging it alters nothing.
  EXPECT_EQ(std::vector<int>(user->dirty().begin(), user->dirty().end()),
            (std::vector<int>{106, 108, 123}));
}

// Calls run at the same time, and none may undo what another one did.
TEST_F(UsersTest, NoPickGetsLost) {
  constexpr int kPicks = 200;
  // Generic in its argument so that both threads can run the same loop with different fields.
  // Request, response and changes are made anew for each call; what the threads share is the
  // engine.
  const auto pick = [&](auto add) {
    for (int i = 0; i < kPicks; ++i) {
      UpdateUser_Request request;
      add(&request, std::to_string(i));
      UpdateUser_Response response;
      Changes changes(Changes::EDITOR);
      EXPECT_TRUE(engine_.application->handlers()->UpdateUser(
          request, &response, &changes));
    }
  };
  // One thread adds colors while the main thread adds emojis to the same user. A call that read
  // the record before the other's commit and wrote it back afterwards would drop a pick.
  std::thread colors(pick, [](UpdateUser_Request* request, std::string name) {
    request->add_recently_picked_colors()->set_color(name);
  });
  pick([](UpdateUser_Request* request, std::string name) {
    request->add_recently_picked_emojis()->set_emoji_name(name);
  });
  // The counts are final only after the join. A thread that is still joinable when it is destroyed
  // would also end the whole program.
  colors.join();
  const auto user = engine_.Read<User>("uuuAE000001");
  // The names 0 to 199 are all different, so each successful call must have left one entry behind.
  EXPECT_EQ(user->recently_picked_colors_size(), kPicks);
  EXPECT_EQ(user->recently_picked_emojis_size(), kPicks);
  // Which field is marked first depends on the threads, so the marks are compared as a set.
  const std::set<int> dirty(user->dirty().begin(), user->dirty().end());
  EXPECT_EQ(dirty, (std::set<int>{84, 87}));
}

}  // namespace
}  // namespace syncer
