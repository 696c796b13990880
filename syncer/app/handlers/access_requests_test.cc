#include "syncer/app/handlers/handler_fixture.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class AccessRequestsTest : public HandlerTest {};

TEST_F(AccessRequestsTest, AreAnsweredByAnEdit) {
  engine_.Store(Record<UserRequest>("id: 'rrrAb000001'"));
  engine_.Store(Record<UserRequest>("id: 'rrrAb000002'"));
  auto request = HandlerMessage<RespondToAccessRequests_Request>(
      "user_request_ids: 'rrrAb000001' user_request_ids: 'rrrAb000003' "
      "user_request_ids: 'rrrAb000002' user_response: ACCEPT");
  EXPECT_TRUE(engine_.Call(&Handlers::RespondToAccessRequests, request));
  for (const char* id : {"rrrAb000001", "rrrAb000002"}) {
    EXPECT_EQ(engine_.Read<UserRequest>(id)->ShortDebugString(),
              Record<UserRequest>(std::string("sequence: 1 dirty: 16 "
                                              "user_response: ACCEPT id: '") +
                                  id + "'")
                  .ShortDebugString());
  }

  // Without an answer they are hidden, but not by one that is newer than this
  // engine. A newer field beside it does not count.
  request.clear_user_response();
  request.mutable_unknown_fields()->assign("\x10\x09");
  EXPECT_FALSE(engine_.Call(&Handlers::RespondToAccessRequests, request));
  request.mutable_unknown_fields()->assign("\x48\x09");
  EXPECT_TRUE(engine_.Call(&Handlers::RespondToAccessRequests, request));
  EXPECT_EQ(engine_.Read<UserRequest>("rrrAb000001")->user_response(),
            proto::user_requests::Button::HIDE);
}

}  // namespace
}  // namespace syncer
