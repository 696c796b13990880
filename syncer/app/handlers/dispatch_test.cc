#include <gtest/gtest.h>

#include "handlers_enum.pb.h"
#include "syncer/core/types/type.h"
#include "testing/engine.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

// Under the policy that a call sets, a change set copies clean messages too.
bool CopiesEverything(Changes* changes) {
  const auto message = Record<Message>("id: 'mmmAD000001' sequence: 1");
  changes->AddObject(Type::Get(message.id()), message, false);
  ChangesData data;
  changes->Serialize(&data);
  return data.data().messages_size() == 1;
}

TEST(Dispatch, AnswersOnlyWhatItKnows) {
  Engine engine;
  const struct {
    int handler;
    std::string request;
    bool answer;
    const char* error;
  } cases[] = {
      {4, "", false, nullptr},
      {171, "", false, nullptr},
      {proto::handlers::LOG_EXPERIMENT, "", false,
       "Handler not implemented: LOG_EXPERIMENT"},
      {proto::handlers::START_THREAD, "\x0a", false,
       "Could not parse START_THREAD handler request: 1 bytes"},
      {proto::handlers::UPDATE_OBJECT_TAG, "", true, nullptr},
      {proto::handlers::MARK_ROOT_IDS_CHECKSUMMED, "", true, nullptr},
  };
  for (const auto& c : cases) {
    LogLines log;
    Changes changes(Changes::EDITOR);
    std::string response;
    EXPECT_EQ(engine.application->handlers()->Call(
                  static_cast<proto::handlers::Handler>(c.handler), c.request,
                  &response, &changes),
              c.answer)
        << c.handler;
    EXPECT_EQ(response, "");
    EXPECT_EQ(CopiesEverything(&changes), c.answer) << c.handler;
    EXPECT_EQ(log.errors(), c.error ? std::vector<std::string>{c.error}
                                    : std::vector<std::string>{})
        << c.handler;
  }
}

}  // namespace
}  // namespace syncer
