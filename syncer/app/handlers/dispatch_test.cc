/*
 * Sends serialized requests by handler number through Handlers::Call and looks at what is left
 * behind: the answer, the response bytes, the logged errors, the change set and the database. The
 * table covers unknown, unimplemented, unparsable and empty requests. The other two tests guard
 * stored data, once with a thread whose bytes are cut short and once with text nested close to the
 * parser's limits.
 */
#include <gtest/gtest.h>

#include "handlers_enum.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/types/type.h"
#include "testing/engine.h"
#include "testing/handler_text.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

// Under the policy that a call sets, a change set copies clean messages too.
bool CopiesEverything(Changes* changes) {
  // Call sets the policy only after a request is parsed, so whether this clean message is copied
  // tells whether the call got as far as its method.
  const auto message = Record<Message>("id: 'mmmAD000001' sequence: 1");
  changes->AddObject(Type::Get(message.id()), message, false);
  ChangesData data;
  changes->Serialize(&data);
  return data.data().messages_size() == 1;
}

TEST(Dispatch, AnswersOnlyWhatItKnows) {
  Engine engine;
  // 4 and 999 match no case and fall to the last return, which logs nothing. The byte 0x0a opens a
  // length-delimited field and breaks off before the length, so START_THREAD fails in parsing.
  const struct {
    int handler;
    std::string request;
    bool answer;
    const char* error;
  } cases[] = {
      {4, "", false, nullptr},
      {999, "", false, nullptr},
      {proto::handlers::LOG_EXPERIMENT, "", false,
       "Handler not implemented: LOG_EXPERIMENT"},
      {proto::handlers::START_THREAD, "\x0a", false,
       "Could not parse START_THREAD handler request: 1 bytes"},
      {proto::handlers::UPDATE_OBJECT_TAG, "", true, nullptr},
      {proto::handlers::MARK_ROOT_IDS_CHECKSUMMED, "", true, nullptr},
  };
  for (const auto& c : cases) {
    LogLines log;
    // A new change set for each case, since the policy set by one call would still hold in the
    // next.
    Changes changes(Changes::EDITOR);
    std::string response;
    EXPECT_EQ(engine.application->handlers()->Call(
                  static_cast<proto::handlers::Handler>(c.handler), c.request,
                  &response, &changes),
              c.answer)
        << c.handler;
    // Empty after a success too: a response without fields serializes to no bytes.
    EXPECT_EQ(response, "");
    EXPECT_EQ(CopiesEverything(&changes), c.answer) << c.handler;
    EXPECT_EQ(log.errors(), c.error ? std::vector<std::string>{c.error}
                                    : std::vector<std::string>{})
        << c.handler;
  }
}

bool Call(Engine* engine, proto::handlers::Handler handler,
          const google::protobuf::MessageLite& request) {
  std::string response;
  return engine->application->handlers()->Call(handler, ToBytes(request),
                                               &response, &engine->changes);
}

TEST(Dispatch, NoCallEditsWhatIsLeftOfADamagedThread) {
  using namespace proto::handlers;
  Engine engine;
  engine.Store(
      Record<User>("id: 'uuuAE000001' starred_folder_id: 'staAO000001'"));
  engine.Store(Record<Folder>("id: 'staAO000001'"));
  const auto thread = Record<Thread>(
      "id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 title: 'Budget "
      "plan'");
  const std::string whole = ToBytes(thread);
  // The cut falls inside the title: its length still says 11 bytes, but only the 6 of "Budget"
  // follow, so the record cannot be parsed whole.
  const std::string stump = whole.substr(0, whole.find(" plan"));
  db::DB* const db = engine.database->storage()->db();
  // Written to the database itself, as the storage takes messages and not broken bytes.
  db->Put(ObjectKey(thread.id()), stump);

  // The answer to this call is left open. What counts are the stored bytes, checked at the end.
  Call(&engine, STAR,
       HandlerMessage<Star_Request>("object_id: 'tttAA000001' starred: true"));
  EXPECT_FALSE(Call(&engine, THREAD_MARK_AS_READ,
                    HandlerMessage<ThreadMarkAsRead_Request>(
                        "thread_id: 'tttAA000001' seen_message_sequence: 2")));
  EXPECT_FALSE(Call(&engine, UPDATE_THREAD,
                    HandlerMessage<UpdateThread_Request>(
                        "thread_id: 'tttAA000001' title: 'a'")));
  std::string stored;
  db->Get(ObjectKey(thread.id()), &stored);
  EXPECT_EQ(stored, stump);
  // With a dirty key the thread would be due for saving.
  EXPECT_TRUE(db->Get(DirtyKey(thread.id()), &stored).IsNotFound());
}

TEST(Dispatch, TakesNoTextNestedTooDeepToBeStoredAndSent) {
  using namespace proto::handlers;
  // The depth counts the given element too: 78 adds 77 children below it.
  const auto nest = [](int depth, proto::threads::RTMLElement* element) {
    while (--depth > 0) element = element->add_child_elements();
  };
  // Around the elements of the typing request lie two more levels, document_data and its section.
  // 78 thus makes 80, just what a request may have. 96 and 98 make 98 and 100, which the parser's
  // usual limit of 100 would let through.
  for (const auto& [depth, is_taken] :
       {std::pair{78, true}, {96, false}, {98, false}}) {
    Engine engine;
    engine.Store(Record<User>("id: 'uuuAE000001'"));
    engine.Store(Record<Thread>("id: 'tttAA000001' root_id: 'tttAA000001'"));
    auto typing = HandlerMessage<UpdateFromEditor_Request>(
        "thread_id: 'tttAA000001' document_id: 'tttAB000001' "
        "document_data { sections { id: 's:tttAC00row1;tttAC00col1' } }");
    nest(
        depth,
        typing.mutable_document_data()->mutable_sections(0)->add_parsed_rtml());
    auto sending = HandlerMessage<SendMessage_Request>(
        "message { thread_id: 'tttAA000001' text: 'a' }");
    // Here only the message lies around the elements, so one level more makes both requests
    // equally deep.
    nest(depth + 1, sending.mutable_message()->add_parsed_rtml());
    EXPECT_EQ(Call(&engine, UPDATE_FROM_EDITOR, typing), is_taken) << depth;
    EXPECT_EQ(Call(&engine, SEND_MESSAGE, sending), is_taken) << depth;

    proto::api::SavePayloadsRequest save;
    // After refused calls there is nothing to save, so filling the request fails as well.
    EXPECT_EQ(engine.database->FillSavePayloadsRequest(&save, &engine.changes),
              is_taken)
        << depth;
    // The bytes are made before parsing clears the message. Parsing them again shows that the
    // text, now wrapped in more levels, stays within the parser's limit.
    EXPECT_TRUE(save.ParsePartialFromString(ToBytes(save))) << depth;
    // The flag stands for the count: 1 if the text was taken, 0 if not.
    EXPECT_EQ(save.payloads().messages_size(), is_taken) << depth;
    EXPECT_EQ(save.payloads().document_cell_sections_size(), is_taken) << depth;
    // The thread must stay readable beside what was stored.
    EXPECT_TRUE(engine.Read<Thread>("tttAA000001")) << depth;
  }
}

}  // namespace
}  // namespace syncer
