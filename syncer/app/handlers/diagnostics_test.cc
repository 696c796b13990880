/*
 * Runs the two diagnostics handlers against a test engine. Report turns the answer of the first
 * back into a Payload: the quotes go, then the Base64, and the parsed message is printed as one
 * line of text. The tests compare such lines, so they see which records of a thread went in and
 * which stayed out. Log messages are read back through the second handler with different limits.
 */
#include <modp_b64.h>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class DiagnosticsTest : public HandlerTest {
 protected:
  // The report of a thread as text, or "refused".
  std::string Report(const std::string& thread_id) {
    GetEditorDiagnosticReport_Request request;
    GetEditorDiagnosticReport_Response response;
    request.set_thread_id(thread_id);
    if (!engine_.Call(&Handlers::GetEditorDiagnosticReport, request,
                      &response)) {
      return "refused";
    }
    std::string text = response.report();
    EXPECT_TRUE(text.size() > 2 && text.front() == '"' && text.back() == '"');
    text = text.substr(1, text.size() - 2);
    Payload payload;
    EXPECT_TRUE(payload.ParseFromString(modp::b64_decode(text)));
    return payload.ShortDebugString();
  }

  Texts RecentLog(int limit) {
    LoadLogMessages_Request request;
    LoadLogMessages_Response response;
    request.set_limit(limit);
    EXPECT_TRUE(engine_.Call(&Handlers::LoadLogMessages, request, &response));
    Texts texts;
    for (const auto& message : response.messages()) {
      texts.push_back(message.message());
    }
    return texts;
  }
};

TEST_F(DiagnosticsTest, AReportHasTheRecordsOfOneThread) {
  Store<Thread>({"id: 'tttAA000001'", "id: 'tttAA000002'"});
  for (const char* thread : {"1", "2"}) {
    // The start of each id is put in front, and its open quote is closed here: "id: 'memAF" and
    // the rest for "1" make "id: 'memAF000001' thread_id: 'tttAA000001'".
    const std::string rest = std::string("00000") + thread +
                             "' thread_id: 'tttAA00000" + thread + "'";
    Store<ThreadMember>({"id: 'memAF" + rest});
    Store<InvitedThreadMember>({"id: 'invAW" + rest});
    Store<Document>({"id: 'dddAB" + rest});
    Store<syncer::Message>({"id: 'mmmAD" + rest});
    Store<Section>({"id: 'cccAC" + rest});
  }
  const auto record = [](const std::string& list, const std::string& id) {
    return list + " { id: \"" + id + "\" sequence: 1 " +
           "thread_id: \"tttAA000001\" }";
  };
  // The lists come in the order in which the Payload prints its fields, not in the order in which
  // the handler fills them. No record of thread 2 may appear.
  EXPECT_EQ(Report("tttAA000001"),
            "threads { id: \"tttAA000001\" sequence: 1 } " +
                record("thread_members", "memAF000001") + " " +
                record("messages", "mmmAD000001") + " " +
                record("documents", "dddAB000001") + " " +
                record("sections", "cccAC000001") + " " +
                record("invited_thread_members", "invAW000001"));
  // The first id has the form of a thread's but no record. The second has a record, but it is a
  // document's.
  EXPECT_EQ(Report("tttAA000003"), "refused");
  EXPECT_EQ(Report("dddAB000001"), "refused");
}

// The records move to the new id.
TEST_F(DiagnosticsTest, AReportIsMadeByTheIdThatAThreadHad) {
  Store<Folder>({"id: 'perAO000001'"});
  CreateDocument_Response document;
  EXPECT_TRUE(engine_.Call(&Handlers::CreateDocument, CreateDocument_Request(),
                           &document));
  const auto ids = Save();
  const std::string report = Report(document.thread_id());
  // The handler collects records under the id asked for and under the one the thread has now, so
  // both questions must give the same text.
  EXPECT_EQ(report, Report(ids.at(document.thread_id())));
  EXPECT_NE(report.find("thread_members {"), std::string::npos);
}

TEST_F(DiagnosticsTest, TheNewestLogMessagesComeFirst) {
  for (int i = 0; i < 250; ++i) LOG(INFO) << i;
  EXPECT_EQ(RecentLog(3), (Texts{"249", "248", "247"}));
  for (const int limit : {0, -1, 1000}) {
    EXPECT_EQ(RecentLog(limit).size(), 200u) << limit;
  }
}

}  // namespace
}  // namespace syncer
