#include "desktop/win/application/editor_window.h"

#include <gtest/gtest.h>

#include "handlers.pb.h"
#include "testing/desktop_host.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;

// However many calls a silent server leaves waiting, what the user writes is
// stored at once.
TEST(EditorWindow, EditsDoNotWaitForTheServer) {
  constexpr int kCalls = 70;
  DesktopHost host;
  host.server.Answer("load-object", {.delay_msec = -1});
  host.StartUpdating();
  proto::handlers::LoadObject_Request load;
  load.set_stage(proto::handlers::LoadObject::COMPLETE);
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  auto* call = message.mutable_call_handler();
  call->set_handler(proto::handlers::LOAD_OBJECT);
  for (int i = 10; i < 10 + kCalls; ++i) {
    load.set_id("tttAA0000" + std::to_string(i));
    call->set_request_binary(ToBytes(load));
    host.Send(message);
  }
  ASSERT_TRUE(host.server.WaitForRequests("load-object", 40));

  proto::handlers::SendMessage_Request send;
  send.mutable_message()->set_thread_id("tttAA000001");
  EXPECT_TRUE(host.Call<proto::handlers::SendMessage_Response>(
      proto::handlers::SEND_MESSAGE, send));
  host.bridge.StopUpdating(false, false);  // cuts the others short
}

}  // namespace
}  // namespace syncer
