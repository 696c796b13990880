// What the editor is told when the disk fails to give what a call needs.

#include <gtest/gtest.h>

#include <functional>

#include "handlers.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/storage/keys.h"
#include "testing/handler_text.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

// Loses what stands under the key, or first after it, and nothing else: large
// neighbours leave it a block of its own.
void Damage(TestDatabase* database, const std::string& key) {
  // Shifting the last character encloses the key and all that begins with it: '/' gives '.' and
  // '0', and a final '1' gives '0' and '2'.
  for (const int step : {-1, 1}) {
    std::string neighbour = key;
    neighbour.back() += step;
    (*database)->storage()->db()->Put(neighbour, std::string(5000, 'x'));
  }
  // Must follow the writes above, since they are what separates the key from other data.
  database->DamageBlockOf(key);
}

template <typename Request, typename Response>
std::function<bool(Handlers*)> Call(bool (Handlers::*method)(const Request&,
                                                             Response*,
                                                             Changes*),
                                    const std::string& request) {
  // Captures by value: the cases run long after the string passed in here is gone. Response and
  // Changes are made anew for each run, so no run sees what another left.
  return [method, request](Handlers* handlers) {
    Response response;
    Changes changes(Changes::EDITOR);
    return (handlers->*method)(HandlerMessage<Request>(request), &response,
                               &changes);
  };
}

TEST(Unreadable, ACallThatCouldNotReadAllFails) {
  const struct {
    const char* name;
    std::string key;
    std::function<bool(Handlers*)> call;
  } cases[] = {
      {"comments", "index/Message/annotation/a/",
       Call(&Handlers::DeleteMessage, "message_id: 'mmmAD000001'")},
      {"replies", "index/Message/annotation/mmmAD000001/",
       Call(&Handlers::UpdateMessage, "message_id: 'mmmAD000002'")},
      {"unread threads", ObjectKey("tttAA000001"),
       Call(&Handlers::MarkAllThreadsRead, "")},
      {"the chat with somebody", ObjectKey("kkkAJ000001"),
       Call(&Handlers::StartThread, "user_ids: 'uuuAE000002'")},
  };
  for (const auto& c : cases) {
    // Each call runs first on an intact database, where it must succeed. This shows that the
    // failure of the second run comes from the damage and not from the request.
    for (const bool is_damaged : {false, true}) {
      // A fresh database each time keeps the damage of one case out of the next.
      TestDatabase database;
      ASSERT_TRUE(database->Initialize());
      database.Write<Thread>("id: 'tttAA000001'");
      // The annotation ids 'a' and, below, 'mmmAD000001' are what the two index keys in the table
      // look for: the second message is a reply to the first.
      database.Write<Message>(
          "id: 'mmmAD000001' thread_id: 'tttAA000001' annotation { id: 'a' }");
      database.Write<Message>(
          "id: 'mmmAD000002' thread_id: 'tttAA000001' "
          "annotation { id: 'mmmAD000001' }");
      database.Write<Contact>(
          "id: 'kkkAJ000001' user_id: 'uuuAE000002' thread_id: 'tttAA000001'");
      if (is_damaged) Damage(&database, c.key);
      Handlers handlers(database.get(), nullptr);
      EXPECT_EQ(c.call(&handlers), !is_damaged) << c.name;
    }
  }
}

}  // namespace
}  // namespace syncer
