/*
 * Checks that a change to a task goes to its last known entry, and that a task not yet known gets
 * a new one.
 */
#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class TasksTest : public HandlerTest {};

TEST_F(TasksTest, TasksArePinnedAndHidden) {
  Store<User>(
      {"id: 'uuuAE000001' task_changes { task_id: 'a' pinned: true } "
       "task_changes { task_id: 'a' hidden: true }"});
  UpdateTasks_Request request;
  auto* change = request.add_task_changes();
  change->set_task_id("a");
  change->set_pinned(false);
  change = request.add_task_changes();
  change->set_task_id("b");
  change->set_hidden(true);
  EXPECT_TRUE(engine_.Call(&Handlers::UpdateTasks, request));
  // Of the two entries for 'a' the first stays pinned. The second gets pinned: false and keeps
  // hidden: true, which the request did not mention. 'b' is added at the end.
  EXPECT_EQ(Written(),
            Texts{"users id: 'uuuAE000001' sequence: 1 dirty: 89 "
                  "task_changes { task_id: 'a' pinned: true } task_changes "
                  "{ task_id: 'a' pinned: false hidden: true } task_changes "
                  "{ task_id: 'b' hidden: true }"});
}

}  // namespace
}  // namespace syncer
