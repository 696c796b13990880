// Sharing and access: what only the server can decide.

#include "handlers.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// The editor's request is copied in full: a field it left out still goes out, as an empty string.
// With only current_folder_id 'c' set, folder_id, new_parent_id and action are sent as ''. An
// answer with an error fails the call, and changes that came along with the error are not stored.
bool Handlers::MoveFolder(const MoveFolder_Request& request,
                          MoveFolder_Response*, Changes*) {
  return ForwardUpdate(application_, &API::MoveFolder, [&](auto* out) {
    SET(out, request, folder_id);
    SET(out, request, new_parent_id);
    SET(out, request, current_folder_id);
    SET(out, request, action);
  });
}

bool Handlers::JoinFolder(const JoinFolder_Request& request,
                          JoinFolder_Response* response, Changes*) {
  return Forward(
      application_, &API::JoinFolder,
      [&](auto* out) {
        SET(out, request, folder_id);
        SET(out, request, secret_path);
      },
      [&](const auto& answer) {
        PUT_IF(response, answer, alert_user_error);
        // The alert is tested first, so an answer with one counts as a success and its updates are
        // never applied. Without an alert, the call stands or falls with the updates: an error
        // among them makes it fail.
        return answer.has_alert_user_error() ||
               ApplyUnlessError(application_, answer.updates());
      });
}

bool Handlers::ResolveInviteLink(const ResolveInviteLink_Request& request,
                                 ResolveInviteLink_Response* response,
                                 Changes*) {
  return Forward(
      application_, &API::ResolveInviteLink,
      [&](auto* out) {
        SET(out, request, invite_code);
        SET(out, request, url_slug);
      },
      [&](const auto& answer) {
        // With an error too, the editor goes where the link leads.
        const bool applied =
            ApplyUnlessError(application_, answer.syncer_response());
        SET_IF(response, answer, folder_id);
        // The updates were applied above, outside of this expression, so that a folder_id can't
        // short-circuit them away. An error with folder_id 'f' succeeds, an error alone fails, and
        // an empty answer succeeds with an empty response.
        return applied || answer.has_folder_id();
      });
}

bool Handlers::CanShare(const CanShare_Request& request,
                        CanShare_Response* response, Changes*) {
  return Forward(
      application_, &API::CanExternallyShare,
      [&](auto* out) {
        SET(out, request, company_id);
        PUT(out, request, user_ids);
        PUT(out, request, user_emails);
        SET(out, request, object_id);
      },
      [&](const auto& answer) {
        // Both lists go over as they came. An answer with neither is still a success, so the
        // editor has to take an id that is in no list as undecided.
        PUT(response, answer, allowed_user_ids);
        PUT(response, answer, disallowed_user_ids);
        return true;
      });
}

bool Handlers::CheckThreadMemberLimit(
    const CheckThreadMemberLimit_Request& request,
    CheckThreadMemberLimit_Response* response, Changes*) {
  return Forward(
      application_, &API::CheckThreadMemberLimit,
      [&](auto* out) { SET(out, request, thread_id); },
      [&](const auto& answer) {
        // No alert in the answer leaves the response empty; the call succeeds either way.
        PUT_IF(response, answer, alert_user_error);
        return true;
      });
}

bool Handlers::CheckFolderMemberLimit(
    const CheckFolderMemberLimit_Request& request,
    CheckFolderMemberLimit_Response* response, Changes*) {
  return Forward(
      application_, &API::CheckFolderMemberLimit,
      [&](auto* out) { SET(out, request, folder_id); },
      [&](const auto& answer) {
        // As for threads, the alert is the result: the return value only tells that the server
        // answered.
        PUT_IF(response, answer, alert_user_error);
        return true;
      });
}

}  // namespace syncer
