/*
 * Tests the ways an object reaches the editor: read from the local database, downloaded on
 * request, or waited for. A test sets what the engine's fake API answers, makes a call through the
 * engine, and then checks the response, the change set and what was stored. The change set is that
 * of the last call, so it has to be read before the next one. One test makes its own Handlers to
 * show what works with no application.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/storage/keys.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class LoadingTest : public HandlerTest {
 protected:
  // What the server will answer, an ObjectResponse in text form.
  void Answer(const std::string& answer) {
    // The text is captured by value because the function runs later, when the argument may be
    // gone. It ignores the request, so whatever id is asked for gets the same answer, until the
    // next Answer replaces it.
    engine_.api.on().GetObject = [answer](
                                     const proto::api::ObjectRequest&,
                                     proto::api::ObjectResponse* response) {
      *response = Record<proto::api::ObjectResponse>(answer);
      // True means that the server was reached; an error that it reports is part of the answer's
      // text.
      return true;
    };
  }

  // The ids in the change set of the last call.
  Texts ChangedIds() {
    ChangesData data;
    engine_.changes.Serialize(&data);
    return {data.ids().begin(), data.ids().end()};
  }
};

TEST_F(LoadingTest, DownloadedObjectsAreStoredAndShown) {
  // The type that the server names is not that of the id.
  const std::string thread =
      "id: 'tttAA000001' id_type: USER_SESSION syncer_response { payloads { "
      "threads { id: 'tttAA000001' sequence: 1 } } }";
  Store<Folder>({"id: 'fffAO000001'"});
  // A value that breaks off.
  EXPECT_TRUE(engine_.database->storage()
                  ->db()
                  ->Put(ObjectKey("fffAO000002"), "\x10\x01\xff")
                  .ok());
  // Each row has the id asked for, the server's answer, and the id, error and changed ids expected
  // of the call. An asked id joins the changes only if it can be loaded: 'fffAO000001' does, but
  // 'x' and the broken 'fffAO000002' do not. In the last two rows the server sends no object, so
  // nothing changes.
  const struct {
    const char* asked_id;
    std::string answer;
    const char *id, *error_message;
    Texts changed_ids;
  } cases[] = {
      {"tttAA000001",
       thread + "request_access: false error { message: 'e' }",
       "",
       "e",
       {}},
      {"tttAA000001", thread + "request_access: true", "tttAA000001", "", {}},
      {"tttAA000001", thread, "tttAA000001", "", {"tttAA000001"}},
      {"", thread, "tttAA000001", "", {"tttAA000001"}},
      {"x", thread, "tttAA000001", "", {"tttAA000001"}},
      {"fffAO000001",
       thread,
       "tttAA000001",
       "",
       {"fffAO000001", "tttAA000001"}},
      {"fffAO000002", thread, "tttAA000001", "", {"tttAA000001"}},
      {"x", "id: 'tttAA000002'", "tttAA000002", "", {}},
      {"x", "", "", "", {}},
  };
  // The rows share one database. The first, whose answer is an error, is the one that stores the
  // thread, which shows that an error does not keep the payload out.
  for (const auto& test : cases) {
    // The inner brackets are needed: asked_id is a plain pointer, and two of those cannot be
    // added.
    SCOPED_TRACE(test.asked_id + (" " + test.answer));
    Answer(test.answer);
    DownloadObject_Request request;
    DownloadObject_Response response;
    request.set_id(test.asked_id);
    EXPECT_TRUE(engine_.Call(&Handlers::DownloadObject, request, &response));
    EXPECT_EQ(response.id(), test.id);
    EXPECT_EQ(response.error_message(), test.error_message);
    // Looks at the end of the text because the first answer also names request_access, but as
    // false and with an error after it.
    EXPECT_EQ(response.request_access(),
              test.answer.ends_with("request_access: true"));
    EXPECT_EQ(ChangedIds(), test.changed_ids);
    EXPECT_TRUE(engine_.Read<Thread>("tttAA000001"));
  }
  EXPECT_EQ(SourceOf("tttAA000001"), Source::GET_OBJECT);
}

// No answer is set for GetObject, so the call fails, yet the fake API still records the request.
// The text compared shows that an empty id is left out, while user_initiated is sent even when
// false.
TEST_F(LoadingTest, ADownloadByLinkFailsWithoutTheServer) {
  DownloadObject_Request request;
  request.set_secret_path("path");
  request.set_user_action_id("action");
  EXPECT_FALSE(engine_.Call(&Handlers::DownloadObject, request));
  const auto calls = engine_.api.calls();
  ASSERT_EQ(calls.size(), 1u);
  proto::api::ObjectRequest sent;
  EXPECT_TRUE(sent.ParseFromString(calls[0].request));
  EXPECT_EQ(sent.ShortDebugString(),
            "secret_path: \"path\" user_initiated: false "
            "user_action_id: \"action\"");
}

// The two calls that need the server fail, while LoadData succeeds. Its inner response is present
// though empty, since LoadData creates it before it looks at the request.
TEST_F(LoadingTest, WithoutAnApplicationOnlyLocalDataIsLoaded) {
  Handlers handlers(engine_.database.get(), nullptr);
  Changes changes(Changes::EDITOR);
  DownloadObject_Response downloaded;
  EXPECT_FALSE(handlers.DownloadObject({}, &downloaded, &changes));
  LoadObject_Response loaded;
  EXPECT_FALSE(handlers.LoadObject({}, &loaded, &changes));
  proto::handlers::LoadData_Response data;
  EXPECT_TRUE(handlers.LoadData({}, &data, &changes));
  EXPECT_TRUE(data.has_load_data_response());
  EXPECT_EQ(data.load_data_response().ByteSizeLong(), 0u);
}

// By this the editor tells a whole thread from one that it must wait for.
TEST_F(LoadingTest, AThreadSaysWhetherAllOfItIsHere) {
  Store<Thread>({"id: 'tttAA000001'", "id: 'tttAA000002'"});
  // Only the first of the two stored threads is marked, so the loop sees the flag both true and
  // false.
  Call(&Handlers::MarkRootIdsSafeToOpen, "root_ids: 'tttAA000001'");
  for (const std::string id : {"tttAA000001", "tttAA000002"}) {
    const auto loaded = Call(
        &Handlers::LoadData,
        "load_data_request { bulk_loads { type: THREAD arg0: '" + id + "' } }");
    const Thread& thread = loaded.load_data_response().objects().threads(0);
    EXPECT_EQ(thread.is_safe_to_open(), id == "tttAA000001");
  }
}

TEST_F(LoadingTest, AnObjectIsWaitedFor) {
  engine_.api.on().LoadObject = [](const proto::api::ObjectRequest& request,
                                   proto::api::ObjectResponse* response) {
    *response = Record<proto::api::ObjectResponse>(
        "syncer_response { payloads { "
        "threads { id: 'tttAA000001' sequence: 1 } } }");
    // Joins three fields of the request into the id, so that the one comparison below shows that
    // each of them reached the server.
    response->set_id(request.id() + request.secret_path() +
                     request.user_action_id());
    return true;
  };
  LoadObject_Request request;
  LoadObject_Response response;
  request.set_id("tttAA000001");
  request.set_secret_path(" path");
  request.set_user_action_id(" action");
  request.set_stage(LoadObject_Stage_COMPLETE);
  EXPECT_TRUE(engine_.Call(&Handlers::LoadObject, request, &response));
  EXPECT_EQ(response.id(), "tttAA000001 path action");
  // The changed id is that of the thread in the payload, not the joined id in the response.
  EXPECT_EQ(ChangedIds(), Texts{"tttAA000001"});

  // The same request is refused after Stop and succeeds again after Start, so a stop is not final.
  engine_.application->handlers()->Stop();
  EXPECT_FALSE(engine_.Call(&Handlers::LoadObject, request));
  engine_.application->handlers()->Start();
  EXPECT_TRUE(engine_.Call(&Handlers::LoadObject, request));
}

}  // namespace
}  // namespace syncer
