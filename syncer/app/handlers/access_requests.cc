// Asking for access to an object, and answering those who ask.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

bool Handlers::RequestAccess(const RequestAccess_Request& request,
                             RequestAccess_Response*, Changes*) {
  return Forward(
      application_, &API::RequestAccess,
      [&](auto* out) {
        out->add_object_ids(request.object_id());
        SET_IF(out, request, referrer);
      },
      [](const auto& answer) { return !answer.has_error(); });
}

// The answers go to the server as any other edit.
bool Handlers::RespondToAccessRequests(
    const RespondToAccessRequests_Request& request,
    RespondToAccessRequests_Response*, Changes* changes) {
  // An answer that a newer editor knows must not hide the requests.
  if (HasUnknownValue(request, request.kUserResponseFieldNumber)) return false;
  Edit edit(database_->storage(), changes);
  for (const std::string& id : request.user_request_ids()) {
    UserRequest* user_request = edit.Read<UserRequest>(id);
    if (!user_request) continue;
    SET(user_request, request, user_response);
    edit.Changed(user_request, {UserRequest::kUserResponseFieldNumber});
  }
  return edit.Commit();
}

}  // namespace syncer
