// The user's own list of tasks. A task itself is a section of a document, and
// is ticked off there (documents.cc).

#include <map>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Pins or hides tasks.
bool Handlers::UpdateTasks(const UpdateTasks_Request& request,
                           UpdateTasks_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  User* user = edit.Read<User>(user_id_);
  if (!user) return false;
  auto* task_changes = user->mutable_task_changes();
  std::map<std::string, User::TaskChange*> known;  // the last one of each task
  for (auto& change : *task_changes) known[change.task_id()] = &change;
  for (const auto& wanted : request.task_changes()) {
    const auto found = known.find(wanted.task_id());
    User::TaskChange* change =
        found != known.end() ? found->second : task_changes->Add();
    change->set_task_id(wanted.task_id());
    SET_IF(change, wanted, pinned);
    SET_IF(change, wanted, hidden);
  }
  edit.Changed(user, {User::kTaskChangesFieldNumber});
  return edit.Commit();
}

}  // namespace syncer
