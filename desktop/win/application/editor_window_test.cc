#include "desktop/win/application/editor_window.h"

#include <gtest/gtest.h>

#include "handlers.pb.h"
#include "testing/desktop_host.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;
using proto::bridge::ToJs;

class EditorWindowTest : public testing::Test {
 protected:
  // Sends states of a section that follow each other: "state 0" and so on.
  void Type(int count) {
    proto::handlers::UpdateFromEditor_Request request;
    request.set_thread_id("tttAA000001");
    request.set_document_id("dddAB000001");
    auto* section = request.mutable_document_data()->add_sections();
    section->set_id("sssAC000001");
    for (int i = 0; i < count; ++i) {
      section->set_alt_rtml("state " + std::to_string(i));
      host_.SendCall(proto::handlers::UPDATE_FROM_EDITOR, request);
    }
  }

  DesktopHost host_;
};

TEST_F(EditorWindowTest, EditsAreMadeInTheirOrder) {
  Type(100);
  for (int i = 0; i < 100; ++i) {
    const ToJs update =
        host_.Decode<ToJs>(host_.events.WaitFor("UpdateWithHandlerChanges("));
    const auto& data = update.update_from_handler().changes().data();
    ASSERT_EQ(data.sections(0).alt_rtml(), "state " + std::to_string(i));
  }
}

TEST_F(EditorWindowTest, TheLastEditsOutliveTheWindow) {
  Type(100);
  host_.window.reset();
  host_.bridge.Destroy();
  const std::vector<std::string> events = host_.events.Take();
  // The user's other windows have heard of each.
  EXPECT_EQ(std::count_if(events.begin(), events.end(),
                          [](const std::string& event) {
                            return event.starts_with("UpdateWithHandler") ||
                                   event.starts_with("Application.ToJs");
                          }),
            100);
  ASSERT_EQ(host_.Initialize(), ApplicationBridge::InitStatus::OK);
  ASSERT_TRUE(host_.bridge.InitializeIndexes());
  host_.window = host_.CreateWindow(1);
  FromJs load;
  load.set_op(FromJs::LOAD_DATA);
  load.mutable_load_data()->add_object_ids("sssAC000001");
  host_.Send(load);
  EXPECT_NE(ToBytes(host_.WaitForAnswer()).find("state 99"), std::string::npos);
}

// However many calls a silent server leaves waiting.
TEST_F(EditorWindowTest, EditsAndSearchesDoNotWaitForTheServer) {
  host_.server.Answer("load-object", {.delay_msec = -1});
  host_.StartUpdating();
  for (int i = 10; i < 80; ++i) {
    host_.SendLoadObject("tttAA0000" + std::to_string(i));
  }
  ASSERT_TRUE(host_.server.WaitForRequests("load-object", 40));
  Type(1);
  EXPECT_NE(host_.events.WaitFor("UpdateWithHandlerChanges("), "");
  ASSERT_EQ(host_.WaitForAnswer().call_handler().response_binary(), "");
  proto::handlers::SearchAutocomplete_Request search;
  search.set_query("a");
  EXPECT_TRUE(host_.Call<proto::handlers::SearchAutocomplete_Response>(
      proto::handlers::SEARCH_AUTOCOMPLETE, search));
  host_.bridge.StopUpdating(false, false);  // cuts the others short
}

}  // namespace
}  // namespace syncer
