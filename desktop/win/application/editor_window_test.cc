/*
 * Puts one editor's window through edits, searches, downloads and a failing write, with
 * DesktopHost playing the host, the editor and the server around it. A test sends messages or
 * calls, then reads `events`, where the delegates' calls are noted as text, and decodes the
 * message inside one. The work runs on other threads, so a test waits for an event or an answer
 * before it checks a result.
 */
#include "desktop/win/application/editor_window.h"

#include <gtest/gtest.h>

#include "handlers.pb.h"
#include "testing/desktop_host.h"
#include "testing/full_disk.h"

namespace syncer {
namespace {

using proto::bridge::FromJs;
using proto::bridge::ToJs;

class EditorWindowTest : public testing::Test {
 protected:
  // GoogleTest makes a new fixture for each test, and so a new host.
  DesktopHost host_;
};

TEST_F(EditorWindowTest, EditsAreMadeInTheirOrder) {
  host_.Type(100);
  for (int i = 0; i < 100; ++i) {
    // WaitFor takes the next such event, so the texts must come as state 0, state 1 and on to
    // state 99; two edits that changed places would fail here.
    const ToJs update =
        host_.Decode<ToJs>(host_.events.WaitFor("UpdateWithHandlerChanges("));
    const auto& data = update.update_from_handler().changes().data();
    ASSERT_EQ(data.sections(0).alt_rtml(), "state " + std::to_string(i));
  }
}

TEST_F(EditorWindowTest, TheLastEditsOutliveTheWindow) {
  host_.Type(100);
  // Edits may still be queued at this point. Closing the window must not drop them, and they must
  // be done when Destroy returns, as Take reads the events right after it.
  host_.window.reset();
  host_.bridge.Destroy();
  const std::vector<std::string> events = host_.events.Take();
  // The user's other windows have heard of each.
  EXPECT_EQ(std::count_if(events.begin(), events.end(),
                          [](const std::string& event) {
                            // An edit made while the window is open is told through the window, a
                            // later one through the application. Where the split falls depends on
                            // timing, so only the sum is checked: 30 and 70 would do as well as
                            // 100 and 0.
                            return event.starts_with("UpdateWithHandler") ||
                                   event.starts_with("Application.ToJs");
                          }),
            100);
  host_.Restart();
  FromJs load;
  load.set_op(FromJs::LOAD_DATA);
  load.mutable_load_data()->add_object_ids("sssAC000001");
  host_.Send(load);
  // The edits count from 0, so the last of the 100 left state 99.
  EXPECT_NE(ToBytes(host_.WaitForAnswer()).find("state 99"), std::string::npos);
}

// However many calls a silent server leaves waiting.
TEST_F(EditorWindowTest, EditsAndSearchesDoNotWaitForTheServer) {
  host_.server.Answer("load-object", {.delay_msec = -1});
  host_.server.Answer("search-autocomplete", {.delay_msec = -1});
  host_.StartUpdating();
  proto::handlers::SearchAutocomplete_Request search;
  search.set_query("a");
  search.set_types(proto::autocomplete::COMPANY_MEMBER);
  search.set_search_server(true);
  host_.SendCall(proto::handlers::SEARCH_AUTOCOMPLETE, search);
  ASSERT_TRUE(host_.server.WaitForRequests("search-autocomplete", 1));
  // Two digits keep the ids equally long, from tttAA000010 to tttAA000079: 70 loads.
  for (int i = 10; i < 80; ++i) {
    host_.SendLoadObject("tttAA0000" + std::to_string(i));
  }
  // Waits for 40 of the 70 only, as the rest may still be queued behind them.
  ASSERT_TRUE(host_.server.WaitForRequests("load-object", 40));
  host_.Type(1);
  EXPECT_NE(host_.events.WaitFor("UpdateWithHandlerChanges("), "");
  ASSERT_EQ(host_.WaitForAnswer().call_handler().response_binary(), "");
  // The same search without the server must get its turn while the first one still waits.
  search.set_search_server(false);
  EXPECT_TRUE(host_.Call<proto::handlers::SearchAutocomplete_Response>(
      proto::handlers::SEARCH_AUTOCOMPLETE, search));
  host_.bridge.StopUpdating(false, false);  // cuts the others short
}

// Not only what the user changed: the editor would have to ask for the rest.
TEST_F(EditorWindowTest, ACallBringsEveryRecordThatItTouched) {
  host_.Receive(
      "sections { id: 'sssAC000001' sequence: 1 thread_id: 'tttAA000001' "
      "document_id: 'dddAB000001' alt_rtml: 'saved' }");
  // The server gives the id alone, so the text in the answer has to come from the stored record.
  host_.server.Answer(
      "get-object",
      {.body =
           ToBytes(Record<proto::api::ObjectResponse>("id: 'sssAC000001'"))});
  proto::handlers::DownloadObject_Request request;
  request.set_id("sssAC000001");
  host_.SendCall(proto::handlers::DOWNLOAD_OBJECT, request);
  const ChangesData own = host_.WaitForAnswer().call_handler().changes();
  ASSERT_EQ(own.data().sections_size(), 1);
  EXPECT_EQ(own.data().sections(0).alt_rtml(), "saved");
  const ToJs others =
      host_.Decode<ToJs>(host_.events.WaitFor("UpdateWithHandlerChanges("));
  // The answer and the event must match byte for byte: telling the others may not alter what the
  // caller gets.
  EXPECT_EQ(ToBytes(others.update_from_handler().changes()), ToBytes(own));
}

TEST_F(EditorWindowTest, TellsOfSignalsThatACallMarksAsSeen) {
  host_.Receive(R"(signals { id: 'sssAe000001' sequence: 1 unseen_usec: 5 }
                   signals { id: 'sssAe000002' sequence: 1 unseen_usec: 5 })");
  proto::handlers::MarkSignalsAsSeen_Request request;
  request.add_signal_ids("sssAe000001");
  host_.SendCall(proto::handlers::MARK_SIGNALS_AS_SEEN, request);
  const std::string event = host_.events.WaitFor("UpdateLinkedAccount(");
  ASSERT_TRUE(event.ends_with("), uuuAE000001)")) << event;
  const ToJs message = host_.Decode<ToJs>(event);
  EXPECT_EQ(message.op(), ToJs::UPDATE_LINKED_ACCOUNT_DATA);
  // Two signals were unseen and one is marked, which leaves 2 - 1 = 1.
  EXPECT_EQ(message.update_linked_account_data()
                .changes()
                .data()
                .linked_account_data(0)
                .unseen_signals_count(),
            1);
}

TEST_F(EditorWindowTest, WarnsOfAnEditThatTheDiskRefuses) {
  // An edit on a working disk comes first, to show that the warning is not one of the usual
  // events.
  host_.Type(1);
  host_.WaitForAnswer();
  EXPECT_EQ(host_.events.Take().size(), 1u);  // the changes alone
  {
    const FullDisk full_disk;
    host_.Type(1);
    // Awaited inside the scope, so that the disk is still full when the edit is written.
    host_.WaitForAnswer();
  }
  const std::vector<std::string> events = host_.events.Take();
  ASSERT_FALSE(events.empty());
  EXPECT_EQ(events.back(), "WarnDatabaseWriteError()");
}

}  // namespace
}  // namespace syncer
