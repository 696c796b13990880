/*
 * Checks the two presence handlers through the engine: which threads the user is reported to be
 * writing to, and which others write to a thread. The fixture's helpers turn a handler call into a
 * plain value, and Receive feeds sessions straight into the database's Presence. Handlers keeps
 * its recent sends and the last focus between calls, so within a test the order of calls and the
 * movement of clock_ decide the answers.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/id.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class MessagingPresenceTest : public HandlerTest {
 protected:
  // A lost focus is kept as presence_usec_ 0, which counts as old only once the clock stands at 20
  // seconds or more. On a clock that reads 5, 0 + 20000000 > 5 would hold and the thread would
  // still pass for focused.
  MessagingPresenceTest() { clock_.SetWall(1'700'000'000'000'000); }

  std::string OwnPresence(const std::string& thread_id, bool focused,
                          bool refresh_only) {
    GetMessagingPresence_Request request;
    GetMessagingPresence_Response response;
    request.set_thread_id(thread_id);
    request.set_focused(focused);
    request.set_refresh_only(refresh_only);
    EXPECT_TRUE(
        engine_.Call(&Handlers::GetMessagingPresence, request, &response));
    return response.presence();
  }

  // Receives sessions of others, each written as text.
  void Receive(const Texts& sessions) {
    Payload payload;
    for (const std::string& session : sessions) {
      Session* added = payload.add_sessions();
      *added = Record<Session>(session);
      // These fields must follow the assignment from text, which replaces the whole record.
      added->set_session_id("1");
      added->set_active(true);
      added->set_active2(true);
      added->set_now(timestamp() / 1000);
    }
    Changes changes(Changes::SERVER);
    engine_.database->presence()->UpdateFromPayload(payload.sessions(), {},
                                                    &changes);
  }

  GetMessagingUsers_Response UsersIn(const std::string& thread_id) {
    GetMessagingUsers_Request request;
    GetMessagingUsers_Response response;
    request.set_thread_id(thread_id);
    EXPECT_TRUE(engine_.Call(&Handlers::GetMessagingUsers, request, &response));
    return response;
  }
};

TEST_F(MessagingPresenceTest, TellsWhereTheUserWrites) {
  Store<Thread>({"id: 'tttAA000001'", "id: 'tttAA000002'"});
  Store<Message>(
      {"id: 'mmmAD000001' thread_id: 'tttAA000001' created_usec: 90",
       "id: 'mmmAD000002' thread_id: 'tttAA000001' created_usec: 100",
       "id: 'mmmAD000003' thread_id: 'tttAA000002' created_usec: 200"});
  SendMessage_Request message;
  message.mutable_message()->set_thread_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, message));
  // A comment is no message to the thread.
  message.mutable_message()->set_thread_id("tttAA000002");
  message.set_annotation_id("a");
  EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, message));

  // The send is at second 0. The fourth step saves a focus at second 10; those before it only
  // refresh and save none. At second 20 the send still counts, as 0 + 20 < 20 is false, and a
  // microsecond later it is dropped. At second 30 the focus is over, as 10 + 20 > 30 is false: the
  // limit is inclusive for the send but not for the focus.
  const struct {
    double seconds;  // since the call before
    const char* thread_id;
    bool focused, refresh_only;
    const char* presence;
  } steps[] = {
      {0, "tttAA000002", false, true, "tttAA000001-100"},
      {0, "tttAA000002", true, true, "tttAA000001-100,tttAA000002-200"},
      {0, "tttAA000002", false, true, "tttAA000001-100"},
      {10, "tttAA000002", true, false, "tttAA000001-100,tttAA000002-200"},
      {10, "tttAA000002", false, true, "tttAA000001-100,tttAA000002-200"},
      {0.000001, "tttAA000002", false, true, "tttAA000002-200"},
      {0, "tttAA000001", false, true, ""},
      {9.999999, "tttAA000002", false, true, ""},
      // A thread whose messages the server does not have yet.
      {0, "tttAA000003", true, false, "tttAA000003-0"},
      {1, "tttAA000003", false, false, ""},
      {0, "tttAA000003", false, true, ""}};
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    clock_.Advance(step.seconds);
    EXPECT_EQ(OwnPresence(step.thread_id, step.focused, step.refresh_only),
              step.presence);
  }
}

TEST_F(MessagingPresenceTest, NothingIsRecentThatLiesAhead) {
  SendMessage_Request message;
  message.mutable_message()->set_thread_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, message));
  EXPECT_EQ(OwnPresence("tttAA000002", true, false),
            "tttAA000001-0,tttAA000002-0");
  // The send and the focus now both lie an hour ahead. Without the comparisons with now they would
  // stay recent for an hour and 20 seconds.
  clock_.SetWall(timestamp() - 3600'000'000);
  EXPECT_EQ(OwnPresence("tttAA000002", false, true), "");
}

TEST_F(MessagingPresenceTest, TellsWhoWritesToAThread) {
  Receive({"user_id: 'uuuAE000003' messaging: 'tttAA000001-7,tttAA000002-8'",
           "user_id: 'uuuAE000002' messaging: 'tttAA000001'",
           "user_id: 'uuuAE000004' messaging: 'tttAA000002-9'"});
  const GetMessagingUsers_Response response = UsersIn("tttAA000001");
  ASSERT_EQ(response.users_size(), 2);
  // Users come in the order of their ids, not as received, since the handler gathers them in a
  // map. An entry without a number, like that of uuuAE000002, gives 0.
  EXPECT_EQ(response.users(0).user_id(), "uuuAE000002");
  EXPECT_EQ(response.users(0).newest_message_usec(), 0);
  EXPECT_EQ(response.users(1).user_id(), "uuuAE000003");
  EXPECT_EQ(response.users(1).newest_message_usec(), 7);
}

// Nothing of it is stored: after a start it comes from the server's updates.
TEST_F(MessagingPresenceTest, TheServerTellsWhoIsOnline) {
  // In milliseconds, so the last_reachable of 1 below is long past.
  const std::string now = std::to_string(timestamp() / 1000);
  const struct {
    std::string user_id, list, fields;
    bool online;
  } cases[] = {
      {"uuuAE000002", "sessions", "active: true active2: true now: " + now,
       true},
      {"uuuAE000003", "sessions", "active: false now: " + now, false},
      {"uuuAE000004", "presence_updates", "last_reachable: " + now, true},
      {"uuuAE000005", "presence_updates", "last_reachable: 1", false}};
  Presence* presence = engine_.database->presence();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.user_id);
    EXPECT_TRUE(engine_.application->UpdateFromNetwork(
        Record<proto::api::SyncerResponse>("payloads { " + c.list +
                                           " { user_id: '" + c.user_id + "' " +
                                           c.fields + " } }"),
        Source::PARTIAL));
    EXPECT_EQ(presence->IsUserOnline(c.user_id), c.online);
    PresenceSummary summary;
    presence->GetPresenceSummary(c.user_id, &summary);
    EXPECT_EQ(summary.online, c.online);
  }
}

// Others know a thread that was made here by the server's id alone.
TEST_F(MessagingPresenceTest, ANewThreadGoesByItsPresentId) {
  const std::string temp_id = ID::NewTempId(proto::id::THREAD);
  Store<Thread>({"id: '" + temp_id + "' dirty: 1"});
  SendMessage_Request message;
  message.mutable_message()->set_thread_id(temp_id);
  EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, message));
  // This saves the focus under the temporary id, which the calls after Save() must still match.
  EXPECT_EQ(OwnPresence(temp_id, true, false), temp_id + "-0");
  const std::string id = Save()[temp_id];
  const int64_t usec =
      engine_.Read<Message>(engine_.Ids("Message/" + id)[0])->created_usec();
  const std::string presence = id + "-" + std::to_string(usec);
  // The saved focus holds because PresentId maps the kept temporary id to the new one before the
  // two are compared.
  EXPECT_EQ(OwnPresence(id, false, true), presence);
  EXPECT_EQ(OwnPresence(temp_id, true, true), presence);
  // Without the focus only the send is left, with the 0 that was recorded for it.
  EXPECT_EQ(OwnPresence("tttAA000001", false, true), id + "-0");

  Receive({"user_id: 'uuuAE000002' messaging: '" + id + "-7'"});
  EXPECT_EQ(UsersIn(temp_id).users_size(), 1);

  // What was sent to it by either id counts once, with the newer number.
  message.mutable_message()->set_thread_id(id);
  EXPECT_TRUE(engine_.Call(&Handlers::SendMessage, message));
  // The sends bring 0 and usec to the same entry, and std::max keeps usec.
  EXPECT_EQ(OwnPresence("tttAA000001", false, true), presence);
}

}  // namespace
}  // namespace syncer
