// Threads, folders and documents: what is on the server alone.

#include "handlers.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// --- Versions of a document ---

bool Handlers::RestoreDocumentVersion(
    const RestoreDocumentVersion_Request& request,
    RestoreDocumentVersion_Response*, Changes*) {
  // The database builds this request from the message id, since more goes out than the editor
  // sent: the server also gets revert_to_previous: true. The outcome of the filling is not looked
  // at here, and a request with an empty message id is sent too.
  return ForwardUpdate(application_, &API::RestoreVersion, [&](auto* out) {
    database_->FillRestoreVersionRequest(out, request.message_id());
  });
}

bool Handlers::RestoreDocumentVersionFromHash(
    const RestoreDocumentVersionFromHash_Request& request,
    RestoreDocumentVersionFromHash_Response*, Changes*) {
  // Unlike the restore by message, nothing is looked up locally: the editor names the version
  // itself. The fields are sent whether set or not, so a missing sequence arrives as 0.
  return ForwardUpdate(application_, &API::RestoreVersionFromHash,
                       [&](auto* out) {
                         SET(out, request, secret_path);
                         SET(out, request, thread_id);
                         SET(out, request, document_id);
                         SET(out, request, version);
                         SET(out, request, sequence);
                       });
}

bool Handlers::LoadDocumentVersion(const LoadDocumentVersion_Request& request,
                                   LoadDocumentVersion_Response* response,
                                   Changes*) {
  return Forward(
      application_, &API::LoadDocumentVersion,
      [&](auto* out) {
        SET(out, request, secret_path);
        SET(out, request, thread_id);
        SET(out, request, document_id);
        SET(out, request, version);
        SET(out, request, sequence);
      },
      [&](const auto& answer) {
        // The error wins over content: if the answer has both, the editor gets the message and
        // none of the document. The call still returns true, as a failed call would give the
        // editor no response to read the message from.
        if (answer.has_error_message()) {
          SET(response, answer, error_message);
        } else {
          // PUT sets document_data even when the server sent none, so a response without an error
          // has the field, if only as an empty message.
          PUT(response, answer, document_data);
          PUT(response, answer, cell_sections);
        }
        return true;
      });
}

bool Handlers::LoadDocumentVersionHistory(
    const LoadDocumentVersionHistory_Request& request,
    LoadDocumentVersionHistory_Response* response, Changes*) {
  return Forward(
      application_, &API::LoadDocumentVersionHistory,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET(out, request, document_id);
        SET(out, request, secret_path);
        SET(out, request, newest_created_usec);
        SET(out, request, focused_version);
        SET(out, request, oldest_created_usec);
      },
      [&](const auto& answer) {
        PUT(response, answer, versions);
        // A bound of 0 is left out of the response, as SET would write it as an explicit 0. With
        // newest_created_usec 3 and oldest_created_usec 0 in the answer, the editor gets only the
        // newest one. The same goes for the oldest bound below.
        if (answer.newest_created_usec() != 0) {
          SET(response, answer, newest_created_usec);
        }
        if (answer.oldest_created_usec() != 0) {
          SET(response, answer, oldest_created_usec);
        }
        return true;
      });
}

// --- Threads ---

bool Handlers::WipeoutThread(const WipeoutThread_Request& request,
                             WipeoutThread_Response*, Changes*) {
  // Nothing is removed by this method itself: what becomes of the local thread is whatever the
  // server's answer brings. If that has an error, local data stays as it was and the call fails.
  return ForwardUpdate(application_, &API::WipeoutThread,
                       [&](auto* out) { SET(out, request, thread_id); });
}

bool Handlers::RecoverThread(const RecoverThread_Request& request,
                             RecoverThread_Response* response, Changes*) {
  return Forward(
      application_, &API::RecoverThread,
      [&](auto* out) {
        SET(out, request, thread_id);
        // SET_IF keeps three cases apart: true, false and not given. An explicit false is sent as
        // false, while a missing value is left out, so that the server's own default holds.
        SET_IF(out, request, recover_access_check);
      },
      [&](const auto& answer) {
        // The updates come first, so a refused recovery returns before the response is touched. An
        // answer without a syncer_response reads as one with no error and no changes, and the call
        // then succeeds.
        if (!ApplyUnlessError(application_, answer.syncer_response())) {
          return false;
        }
        SET(response, answer, deleted_user_id);
        return true;
      });
}

bool Handlers::GetExistingChatThreadForRecipients(
    const GetExistingChatThreadForRecipients_Request& request,
    GetExistingChatThreadForRecipients_Response* response, Changes*) {
  return Forward(
      application_, &API::GetExistingChatThreadForRecipients,
      [&](auto* out) {
        PUT(out, request, user_ids);
        PUT(out, request, contact_emails);
      },
      [&](const auto& answer) {
        // SET writes the field even if the answer lacks it: when the server names no thread, the
        // call succeeds with thread_id ''. The editor has to test for the empty id and not for
        // failure.
        SET(response, answer, thread_id);
        return true;
      });
}

bool Handlers::PerformZoomAction(const PerformZoomAction_Request& request,
                                 PerformZoomAction_Response* response,
                                 Changes*) {
  // Any other action would start a meeting.
  if (HasUnknownValue(request, request.kActionTypeFieldNumber)) return false;
  // The check above only stops values that the enum doesn't know. A request without an action_type
  // passes it and is sent with the default, START_MEETING, so a caller that only wants to look
  // must say CHECK_THREAD.
  return Forward(
      application_, &API::PerformZoomAction,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET(out, request, action_type);
      },
      [&](const auto& answer) {
        SET(response, answer, success);
        // The meeting is passed on only if the answer has one, so its presence means something;
        // success and needs_auth are written each time, as false if the server left them out.
        PUT_IF(response, answer, start_meeting_response);
        SET(response, answer, needs_auth);
        return true;
      });
}

bool Handlers::UpdateInsightsData(const UpdateInsightsData_Request& request,
                                  UpdateInsightsData_Response*, Changes*) {
  // The answer is not read, so even one with an error in it counts as success. The call fails only
  // when the server can't be asked.
  return Forward(
      application_, &API::UpdateThreadInsights,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET(out, request, secret_path);
        PUT(out, request, read_slide_ids);
      },
      [](const auto&) { return true; });
}

bool Handlers::GetInsightsData(const GetInsightsData_Request& request,
                               GetInsightsData_Response* response, Changes*) {
  return Forward(
      application_, &API::GetThreadInsights,
      [&](auto* out) { SET(out, request, thread_id); },
      [&](const auto& answer) {
        // The readers are rebuilt one by one because the two messages have different types for
        // them. Their order is kept, and a reader without a user_id becomes one with user_id ''.
        for (const auto& reader : answer.readers()) {
          auto* out = response->add_readers();
          SET(out, reader, user_id);
          PUT(out, reader, seen_slide_section_ids);
        }
        return true;
      });
}

// Asks the server for what it holds of a root that this client describes. The
// answer is for the server's own log.
bool Handlers::DebugRoot(const DebugRoot_Request& request, DebugRoot_Response*,
                         Changes*) {
  return Forward(
      application_, &API::DebugRoot,
      [&](auto* out) {
        // Without a root_id the request goes out empty. The local description is added by the
        // database, straight into the outgoing request.
        if (request.has_root_id()) {
          database_->AddDebugRoot(request.root_id(), out);
        }
      },
      [](const auto&) { return true; });
}

// --- Folders, workgroups and users ---

bool Handlers::ConvertFolderToWorkgroup(
    const ConvertFolderToWorkgroup_Request& request,
    ConvertFolderToWorkgroup_Response*, Changes*) {
  // The folder is not changed here ahead of the answer: the new state arrives as changes from the
  // server and is stored only if there is no error.
  return ForwardUpdate(application_, &API::ConvertFolderToWorkgroup,
                       [&](auto* out) { SET(out, request, folder_id); });
}

bool Handlers::LoadWorkgroupData(const LoadWorkgroupData_Request& request,
                                 LoadWorkgroupData_Response*, Changes*) {
  // A min_updated_usec that the editor left out is sent as 0. The loaded data doesn't come back in
  // the response, which stays empty: it goes into the local data through Apply.
  return ForwardUpdate(application_, &API::LoadWorkgroupData, [&](auto* out) {
    SET(out, request, workgroup_id);
    SET(out, request, min_updated_usec);
  });
}

bool Handlers::LoadUserData(const LoadUserData_Request& request,
                            LoadUserData_Response*, Changes*) {
  // The same path as for workgroups: the user's data lands in the local data, and the true result
  // only says that it was taken in.
  return ForwardUpdate(application_, &API::LoadUserData,
                       [&](auto* out) { SET(out, request, user_id); });
}

bool Handlers::UpdateWorkgroupChatThread(
    const UpdateWorkgroupChatThread_Request& request,
    UpdateWorkgroupChatThread_Response*, Changes*) {
  // The conditions test values and not presence, as SET would send an explicit false or '' too. A
  // request with create_new_thread false, existing_thread_id '' and unlink_existing_thread false
  // therefore goes out with the workgroup_id alone.
  return ForwardUpdate(application_, &API::UpdateWorkgroupChatThread,
                       [&](auto* out) {
                         SET(out, request, workgroup_id);
                         // The server takes each of these that it gets for a
                         // wish.
                         if (request.create_new_thread()) {
                           SET(out, request, create_new_thread);
                         }
                         if (!request.existing_thread_id().empty()) {
                           SET(out, request, existing_thread_id);
                         }
                         if (request.unlink_existing_thread()) {
                           SET(out, request, unlink_existing_thread);
                         }
                       });
}

// --- Content of documents ---

bool Handlers::UpdateSpreadsheetLink(
    const UpdateSpreadsheetLink_Request& request,
    UpdateSpreadsheetLink_Response* response, Changes*) {
  // The failure value depends on the request. With check_for_updates alone, an unreachable server
  // gives success and an empty response. With check_for_updates and unlink both set it gives
  // failure, because a change was asked for too; so does a request with neither.
  return Forward(
      application_, &API::UpdateSpreadsheetLink,
      [&](auto* out) {
        SET(out, request, section_id);
        SET(out, request, thread_id);
        PUT_IF(out, request, spreadsheet_link_metadata);
        SET(out, request, unlink);
        SET(out, request, check_for_updates);
        SET(out, request, section_sequence);
      },
      [&](const auto& answer) {
        SET(response, answer, updates_available);
        return true;
      },
      // Without the server there are no updates, but no link was changed.
      /*when_failed=*/request.check_for_updates() && !request.unlink());
}

bool Handlers::RefetchFormulaImports(
    const RefetchFormulaImports_Request& request,
    RefetchFormulaImports_Response*, Changes*) {
  // The call only asks for the refetch. No result of it is in the response, and the answer's
  // content is ignored, so true means no more than that the server took the call.
  return Forward(
      application_, &API::RefetchFormulaImports,
      [&](auto* out) {
        SET(out, request, document_id);
        SET(out, request, secret_path);
        SET(out, request, import_range_id);
        SET(out, request, refresh_now);
      },
      [](const auto&) { return true; });
}

bool Handlers::UpdateMagicPaste(const UpdateMagicPaste_Request& request,
                                UpdateMagicPaste_Response* response, Changes*) {
  // With no server to ask, the call succeeds and the response stays empty. With an answer, PUT
  // always sets section, even to an empty message, so a response without a section marks the first
  // case.
  return Forward(
      application_, &API::UpdateMagicPaste,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET(out, request, section_id);
        SET_IF(out, request, update_automatic);
        SET_IF(out, request, update_indication);
      },
      [&](const auto& answer) {
        PUT(response, answer, section);
        // Each entry gets both fields, whichever of them the server filled: one with only a
        // doc_title 'd' reaches the editor with external_link ''.
        for (const auto& data : answer.indication_data()) {
          auto* out = response->add_indication_data();
          SET(out, data, doc_title);
          SET(out, data, external_link);
        }
        return true;
      },
      /*when_failed=*/true);
}

}  // namespace syncer
