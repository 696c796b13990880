/*
 * Sends a chat together with a message nested 100 elements deep through a websocket push, a file
 * import, a bulk download and a direct server answer. The chat has to survive on each road even if
 * the message does not. Each road has its own thread id, so a failure names the road that lost its
 * chat. The last two share one update, which must reach its checksum-filter request before the
 * chats are looked up.
 */
#include <gtest/gtest.h>

#include "testing/desktop_host.h"

namespace syncer {
namespace {

// A chat, and a message that is nested too deep to be kept.
Payload ChatWithDeepMessage(const std::string& thread_id) {
  Payload payload;
  auto* thread = payload.add_threads();
  thread->set_id(thread_id);
  thread->set_root_id(thread_id);
  thread->set_sequence(1);
  thread->set_thread_class(proto::threads::ThreadEnum::TWO_PERSON_CHAT);
  auto* element = payload.add_messages()->add_parsed_rtml();
  // Each pass steps into the child just added, which gives one chain and not 100 siblings.
  for (int i = 0; i < 100; ++i) element = element->add_child_elements();
  return payload;
}

TEST(NestedRecords, CostOnNoRoadWhatComesWithThem) {
  DesktopHost host;
  proto::api::SyncerResponse by_websocket, by_call;
  *by_websocket.mutable_payloads() = ChatWithDeepMessage("tttAA000001");
  EXPECT_TRUE(host.OnOtherThread([&] {
    return host.bridge.UpdateFromWebsocket(ToBytes(by_websocket), false);
  }));

  proto::api::ImportFileResponse by_import;
  *by_import.mutable_syncer_response()->mutable_payloads() =
      ChatWithDeepMessage("tttAA000002");
  host.window->ImportedFile(-1, ToBytes(by_import), false);

  host.server.Answer("/bulk",
                     {.body = ToBytes(ChatWithDeepMessage("tttAA000003"))});
  *by_call.mutable_payloads() = ChatWithDeepMessage("tttAA000004");
  by_call.add_resources()->set_url(host.server.url() + "/bulk");
  host.server.Answer("zero-partial", {.body = ToBytes(by_call)});
  std::thread([&] { host.bridge.StartUpdating(true); }).join();
  // They begin when the bulk payloads are here.
  ASSERT_TRUE(host.server.WaitForRequests("checksum-filter", 1));

  for (const char* id :
       {"tttAA000001", "tttAA000002", "tttAA000003", "tttAA000004"}) {
    EXPECT_TRUE(host.bridge.ShouldOpenObjectInMole(id)) << id;
  }
}

}  // namespace
}  // namespace syncer
