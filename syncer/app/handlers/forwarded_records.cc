// Tavrel records: the server asks the organization that holds them.

#include "handlers.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// --- Reading ---

bool Handlers::GetTavrelRecordsRaw(const GetTavrelRecordsRaw_Request& request,
                                   GetTavrelRecordsRaw_Response* response,
                                   Changes*) {
  // All five parameter messages are sent whatever the request_type is, and those the editor left
  // out go as empty messages. It is request_type, which falls back to GET_RECORDS, that says what
  // is wanted: a request with just search_params is still sent as GET_RECORDS.
  return Forward(
      application_, &API::GetTavrelRecordsRaw,
      [&](auto* out) {
        SET(out, request, org_id);
        SET(out, request, request_type);
        SET(out, request, request_mode);
        PUT(out, request, get_records_params);
        PUT(out, request, recent_params);
        PUT(out, request, search_params);
        PUT(out, request, list_view_records_params);
        PUT(out, request, list_views_params);
      },
      [&](const auto& answer) {
        PUT(response, answer, records);
        // The info is copied only when the answer has it, so its presence tells the editor that it
        // was sent. Records keep the order of the answer.
        PUT_IF(response, answer, list_view_info);
        return true;
      });
}

bool Handlers::GetTavrelGlobalDescribe(
    const GetTavrelGlobalDescribe_Request& request,
    GetTavrelGlobalDescribe_Response* response, Changes*) {
  // The describes are handed on in the server's order and nothing is stored locally, so each call
  // asks the server again.
  return Forward(
      application_, &API::GetTavrelGlobalDescribe,
      [&](auto* out) {
        SET(out, request, org_id);
        SET(out, request, api_source);
      },
      [&](const auto& answer) {
        PUT(response, answer, object_describes);
        return true;
      });
}

bool Handlers::QuantifyTavrelRecordSpace(
    const QuantifyTavrelRecordSpace_Request& request,
    QuantifyTavrelRecordSpace_Response* response, Changes*) {
  return Forward(
      application_, &API::QuantifyTavrelRecordSpace,
      [&](auto* out) {
        SET(out, request, record_type);
        SET(out, request, tavrel_org_id);
        PUT(out, request, record_space);
      },
      [&](const auto& answer) {
        // Both fields are always written. An answer with only the limit flag gives size 0 beside a
        // true flag, so the size must not be read without looking at the flag.
        SET(response, answer, size);
        SET(response, answer, record_space_size_limit_exceeded);
        return true;
      });
}

bool Handlers::RefreshRecordLinks(const RefreshRecordLinks_Request& request,
                                  RefreshRecordLinks_Response*, Changes*) {
  // Only the thread and the organizations are sent; the request's manual flag stays behind.
  // Changes or an error in the answer are ignored, and the call fails only if the server can't be
  // asked.
  return Forward(
      application_, &API::RefreshRecordLinks,
      [&](auto* out) {
        SET(out, request, thread_id);
        PUT(out, request, org_ids);
      },
      [](const auto&) { return true; });
}

bool Handlers::RefreshRecordViews(const RefreshRecordViews_Request& request,
                                  RefreshRecordViews_Response*, Changes*) {
  // Both optional fields are sent only if the editor set them. A refresh_now of false is thus sent
  // as false and not dropped, while a request without it leaves the choice to the server.
  return Forward(
      application_, &API::RefreshRecordViews,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET_IF(out, request, refresh_now);
        SET_IF(out, request, record_view_id);
      },
      [](const auto&) { return true; });
}

// --- Changing them ---

bool Handlers::EditTavrelRecordView(const EditTavrelRecordView_Request& request,
                                    EditTavrelRecordView_Response* response,
                                    Changes*) {
  return Forward(
      application_, &API::EditTavrelRecordView,
      [&](auto* out) {
        SET_IF(out, request, record_view_id);
        PUT_IF(out, request, edits);
      },
      [&](const auto& answer) {
        // The error is checked before anything is applied, so changes that come with it are not
        // stored. The call returns true, as the editor reads the message from the response.
        if (answer.has_error()) {
          SET(response->mutable_error(), answer.error(), message);
          return true;
        }
        // Plain Apply is enough at this point, since the branch above has already dealt with an
        // error.
        return Apply(application_, answer);
      });
}

bool Handlers::GetOrmixActionsForRecord(
    const GetOrmixActionsForRecord_Request& request,
    GetOrmixActionsForRecord_Response* response, Changes*) {
  // If the server can't be asked, the editor gets a success without actions. It can't tell this
  // from a record that has none, so the empty list must not be taken as the server's word.
  return Forward(
      application_, &API::GetOrmixActionsForRecord,
      [&](auto* out) {
        SET(out, request, org_id);
        SET(out, request, record_id);
      },
      [&](const auto& answer) {
        PUT(response, answer, action_describes);
        return true;
      },
      /*when_failed=*/true);
}

bool Handlers::GetTavrelActionDescribe(
    const GetTavrelActionDescribe_Request& request,
    GetTavrelActionDescribe_Response* response, Changes*) {
  // The preset type, the custom name and the metadata are sent only when given, so the server can
  // see which of them the editor named. An answer always leads to a response with action_describe,
  // if only an empty one; without the server the field is missing.
  return Forward(
      application_, &API::GetTavrelActionDescribe,
      [&](auto* out) {
        SET(out, request, org_id);
        SET(out, request, record_id);
        SET_IF(out, request, preset_action_type);
        SET_IF(out, request, custom_action_name);
        PUT_IF(out, request, metadata);
      },
      [&](const auto& answer) {
        PUT(response, answer, action_describe);
        return true;
      },
      /*when_failed=*/true);
}

bool Handlers::SubmitTavrelAction(const SubmitTavrelAction_Request& request,
                                  SubmitTavrelAction_Response* response,
                                  Changes*) {
  // Any other action would go out as a quick one.
  if (HasUnknownValue(request, request.kActionTypeFieldNumber)) return false;
  // A missing action_type is let through by the check above and sent as the default, QUICK_ACTION.
  // If the server can't be asked, the call succeeds with an empty response, so the return value
  // doesn't say that the action was carried out.
  return Forward(
      application_, &API::SubmitTavrelAction,
      [&](auto* out) {
        SET(out, request, org_id);
        SET(out, request, action_name);
        SET(out, request, action_type);
        SET_IF(out, request, object_type);
        SET_IF(out, request, context_record_id);
        PUT(out, request, form_fields);
      },
      [&](const auto& answer) {
        // The outcome is in the response and not in the return value: a refused action gives true
        // with success false and its errors. The other fields are written too, as '' when the
        // server left them out.
        SET(response, answer, success);
        PUT(response, answer, errors);
        SET(response, answer, created_record_id);
        SET(response, answer, success_message);
        return true;
      },
      /*when_failed=*/true);
}

// --- Subscriptions of a thread ---

bool Handlers::CreateTavrelRecordSubscription(
    const CreateTavrelRecordSubscription_Request& request,
    CreateTavrelRecordSubscription_Response* response, Changes*) {
  // The request's hide_changes_made_by_self is not sent on creation, though the update below does
  // send it. An empty record_space goes out as an empty message, while the change alert rule and
  // the staleness parameters are left out when not set.
  return Forward(
      application_, &API::CreateTavrelRecordSubscription,
      [&](auto* out) {
        SET(out, request, thread_id);
        SET(out, request, record_type);
        PUT(out, request, record_space);
        SET(out, request, tavrel_org_id);
        PUT(out, request, rules);
        SET(out, request, name);
        PUT(out, request, report_alert_rules);
        PUT_IF(out, request, record_space_change_alert_rule);
        SET(out, request, creation_reason);
        PUT(out, request, child_subscriptions);
        PUT_IF(out, request, staleness_checker_params);
      },
      [&](const auto& answer) {
        SET(response, answer, success);
        SET(response, answer, error_message);
        SET(response, answer, subscription_id);
        // The changes are stored only for a subscription that was created; those in an
        // unsuccessful answer are dropped. The call returns true in both cases, so that the editor
        // can read error_message.
        if (answer.success()) Apply(application_, answer.syncer_response());
        return true;
      });
}

bool Handlers::UpdateTavrelRecordSubscription(
    const UpdateTavrelRecordSubscription_Request& request,
    UpdateTavrelRecordSubscription_Response* response, Changes*) {
  // The plain fields go out whether set or not, so the server gets a full state and not a
  // difference. A request with just subscription_id and enabled also sends name '' and
  // delete_all_rules false; a caller has to fill in what should stay.
  return Forward(
      application_, &API::UpdateTavrelRecordSubscription,
      [&](auto* out) {
        SET(out, request, subscription_id);
        PUT(out, request, record_space);
        SET(out, request, thread_id);
        PUT(out, request, rules);
        SET(out, request, name);
        SET(out, request, enabled);
        PUT(out, request, report_alert_rules);
        PUT_IF(out, request, record_space_change_alert_rule);
        SET(out, request, delete_all_rules);
        SET(out, request, hide_changes_made_by_self);
        PUT(out, request, child_subscriptions);
        PUT_IF(out, request, staleness_checker_params);
      },
      [&](const auto& answer) {
        SET(response, answer, success);
        SET(response, answer, error_message);
        // Here an unsuccessful answer fails the call, unlike on creation, where it returns true.
        return answer.success();
      });
}

bool Handlers::SaveTavrelReportSubscription(
    const SaveTavrelReportSubscription_Request& request,
    SaveTavrelReportSubscription_Response* response, Changes*) {
  // Any other type would be saved as alerts.
  if (HasUnknownValue(request, request.kTypeFieldNumber)) return false;
  // A missing type passes the check above and is sent as ALERT, the default. Fields left out are
  // sent with their defaults as well: without enabled, the subscription is saved with enabled
  // false.
  return Forward(
      application_, &API::SaveTavrelReportSubscription,
      [&](auto* out) {
        SET(out, request, subscription_id);
        SET(out, request, thread_id);
        SET(out, request, tavrel_org_id);
        SET(out, request, report_id);
        PUT(out, request, alert_rules);
        SET(out, request, primary_column_label);
        SET(out, request, type);
        SET(out, request, name);
        SET(out, request, enabled);
      },
      [&](const auto& answer) {
        SET(response, answer, success);
        // The call succeeds only if the server says so; an empty answer reads as success false and
        // fails it.
        return answer.success();
      });
}

bool Handlers::GenerateTavrelRecordSubscriptionTemplate(
    const GenerateTavrelRecordSubscriptionTemplate_Request& request,
    GenerateTavrelRecordSubscriptionTemplate_Response* response, Changes*) {
  // The source is picked by presence, not by value, so a field that is set but empty still wins
  // over the later ones. With object_type 't', list_view_id 'l' and report_id 'r', only
  // object_type is sent. With no source named, the request goes out with the organization and the
  // reason alone.
  return Forward(
      application_, &API::GenerateTavrelRecordSubscriptionTemplate,
      [&](auto* out) {
        SET(out, request, tavrel_org_id);
        SET(out, request, creation_reason);
        // One source: the first that is named.
        if (request.has_object_type()) {
          SET(out, request, object_type);
        } else if (request.has_list_view_id()) {
          SET(out, request, list_view_id);
        } else if (request.has_report_id()) {
          SET(out, request, report_id);
        } else if (request.has_shared_subscription_message_id()) {
          SET(out, request, shared_subscription_message_id);
        }
      },
      [&](const auto& answer) {
        // The response gets a template even if the answer has none; it is then an empty message,
        // and the call succeeds all the same.
        PUT(response, answer, subscription_template);
        return true;
      });
}

}  // namespace syncer
