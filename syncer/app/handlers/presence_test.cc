#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class MessagingPresenceTest : public HandlerTest {
 protected:
  MessagingPresenceTest() { clock_.SetWall(1'700'000'000'000'000); }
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
    GetMessagingPresence_Request request;
    GetMessagingPresence_Response response;
    request.set_thread_id(step.thread_id);
    request.set_focused(step.focused);
    request.set_refresh_only(step.refresh_only);
    EXPECT_TRUE(
        engine_.Call(&Handlers::GetMessagingPresence, request, &response));
    EXPECT_EQ(response.presence(), step.presence);
  }
}

TEST_F(MessagingPresenceTest, TellsWhoWritesToAThread) {
  Payload payload;
  for (const char* session :
       {"user_id: 'uuuAE000003' messaging: 'tttAA000001-7,tttAA000002-8'",
        "user_id: 'uuuAE000002' messaging: 'tttAA000001'",
        "user_id: 'uuuAE000004' messaging: 'tttAA000002-9'"}) {
    Session* added = payload.add_sessions();
    *added = Record<Session>(session);
    added->set_session_id("1");
    added->set_active(true);
    added->set_active2(true);
    added->set_now(timestamp() / 1000);
  }
  Changes changes(Changes::SERVER);
  engine_.database->presence()->UpdateFromPayload(payload.sessions(), {},
                                                  &changes);
  GetMessagingUsers_Request request;
  GetMessagingUsers_Response response;
  request.set_thread_id("tttAA000001");
  EXPECT_TRUE(engine_.Call(&Handlers::GetMessagingUsers, request, &response));
  ASSERT_EQ(response.users_size(), 2);
  EXPECT_EQ(response.users(0).user_id(), "uuuAE000002");
  EXPECT_EQ(response.users(0).newest_message_usec(), 0);
  EXPECT_EQ(response.users(1).user_id(), "uuuAE000003");
  EXPECT_EQ(response.users(1).newest_message_usec(), 7);
}

}  // namespace
}  // namespace syncer
