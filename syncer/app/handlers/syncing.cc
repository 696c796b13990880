// The editor's say in keeping in step with the server.

#include "handlers.pb.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Fetches what is new, and waits for it.
bool Handlers::UpdateInbox(const UpdateInbox_Request& request,
                           UpdateInbox_Response*, Changes*) {
  return application_ && application_->UpdateInbox(request.user_initiated());
}

// Has the server send all of a root again.
bool Handlers::ClearReceipt(const ClearReceipt_Request& request,
                            ClearReceipt_Response*, Changes* changes) {
  if (request.has_root_id()) {
    database_->ClearRootReceipt(request.root_id(), changes);
  }
  return true;
}

// Whether any edit waits to be saved.
bool Handlers::DatabaseIsDirty(const DatabaseIsDirty_Request&,
                               DatabaseIsDirty_Response* response, Changes*) {
  response->set_is_dirty(database_->IsDirty());
  return true;
}

}  // namespace syncer
