// The calls of the editor that the server answers, whatever file they are in.

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <string>

#include "handlers_enum.pb.h"
#include "syncer/app/handlers/handler_fixture.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the calls, their requests and responses

// A call, how it reaches the server, the server's answer and what the editor
// gets. In an answer, NEWS stands for a changed record.
constexpr const char* kFails = nullptr;

// Each row is run three times by the test at the end: with the answer arriving, with the server
// out of reach, and without an application. The rows are filled by position, so the order of these
// fields matters, and the last two may be left out.
const struct {
  // Several rows may share a handler, one for each way it can end. JOIN_FOLDER has three: updates
  // that are stored, an alert that keeps them out, and an error that fails the call.
  Handler handler;
  // The editor's request in protobuf text form. Some rows set fields that are absent from the sent
  // text, such as manual for REFRESH_RECORD_LINKS; they show that the handler doesn't pass these
  // on.
  const char* request;
  // The name of the API operation, then the request as the server gets it, with single quotes. A
  // field that was set to its default is printed too, so secret_path: '' here and no secret_path
  // at all are different results: this is how the rows tell SET from SET_IF. Fields appear in the
  // order of the server's message, not in the order in which the handler sets them.
  const char* sent;
  // The server's answer in text form, parsed into the answer type of whichever operation is
  // called. NEWS may stand at the top level or inside a field such as updates, wherever that
  // answer carries changes.
  const char* answer;
  // An empty string and kFails are different expectations: "" is a call that succeeds with an
  // empty response, kFails one that returns false.
  const char* response;
  // A row that has NEWS in its answer and leaves this false proves that the handler keeps the
  // changes out. This is so after an error, and for DEBUG_ROOT, which ignores its answer.
  bool applied = false;                 // NEWS is stored
  // By default the call has to fail when the server is out of reach. Rows for handlers that pass
  // when_failed as true give "" here, a success with nothing in the response. As rows are filled
  // by position, they must spell out applied as well.
  const char* without_server = kFails;  // the response then
} kCalls[] = {
    // --- Sharing and access ---
    {REQUEST_ACCESS, "object_id: 'o' referrer: 'r'",
     "RequestAccess object_ids: 'o' referrer: 'r'", "unused: true", ""},
    {REQUEST_ACCESS, "", "RequestAccess object_ids: ''", "error {}", kFails},
    {MOVE_FOLDER, "folder_id: 'f' new_parent_id: 'p' action: 'a'",
     "MoveFolder folder_id: 'f' new_parent_id: 'p' current_folder_id: '' "
     "action: 'a'",
     "NEWS", "", true},
    {MOVE_FOLDER, "current_folder_id: 'c'",
     "MoveFolder folder_id: '' new_parent_id: '' current_folder_id: 'c' "
     "action: ''",
     "error {} NEWS", kFails},
    {JOIN_FOLDER, "folder_id: 'f'", "JoinFolder folder_id: 'f' secret_path: ''",
     "updates { NEWS }", "", true},
    {JOIN_FOLDER, "secret_path: 's'",
     "JoinFolder folder_id: '' secret_path: 's'",
     "alert_user_error { error: HIT_MEMBER_CAP } updates { NEWS }",
     "alert_user_error { error: HIT_MEMBER_CAP }"},
    {JOIN_FOLDER, "", "JoinFolder folder_id: '' secret_path: ''",
     "updates { error {} NEWS }", kFails},
    {RESOLVE_INVITE_LINK, "invite_code: 'i'",
     "ResolveInviteLink invite_code: 'i' url_slug: ''",
     "syncer_response { NEWS } folder_id: 'f'", "folder_id: 'f'", true},
    {RESOLVE_INVITE_LINK, "url_slug: 'u'",
     "ResolveInviteLink invite_code: '' url_slug: 'u'", "", ""},
    {RESOLVE_INVITE_LINK, "", "ResolveInviteLink invite_code: '' url_slug: ''",
     "syncer_response { error {} NEWS } folder_id: 'f'", "folder_id: 'f'"},
    {RESOLVE_INVITE_LINK, "", "ResolveInviteLink invite_code: '' url_slug: ''",
     "syncer_response { error {} NEWS }", kFails},
    {CAN_SHARE, "company_id: 'c' user_ids: 'a' user_ids: 'b' user_emails: 'e'",
     "CanExternallyShare company_id: 'c' user_ids: 'a' user_ids: 'b' "
     "user_emails: 'e' object_id: ''",
     "allowed_user_ids: 'b' allowed_user_ids: 'e' disallowed_user_ids: 'a'",
     "allowed_user_ids: 'b' allowed_user_ids: 'e' disallowed_user_ids: 'a'"},
    {CAN_SHARE, "object_id: 'o'",
     "CanExternallyShare company_id: '' object_id: 'o'", "", ""},
    {CHECK_THREAD_MEMBER_LIMIT, "thread_id: 't'",
     "CheckThreadMemberLimit thread_id: 't'",
     "alert_user_error { error: HIT_MEMBER_CAP }",
     "alert_user_error { error: HIT_MEMBER_CAP }"},
    {CHECK_THREAD_MEMBER_LIMIT, "", "CheckThreadMemberLimit thread_id: ''", "",
     ""},
    {CHECK_FOLDER_MEMBER_LIMIT, "folder_id: 'f'",
     "CheckFolderMemberLimit folder_id: 'f'",
     "alert_user_error { error: HIT_MEMBER_CAP }",
     "alert_user_error { error: HIT_MEMBER_CAP }"},
    {CHECK_FOLDER_MEMBER_LIMIT, "", "CheckFolderMemberLimit folder_id: ''", "",
     ""},

    // --- People ---
    {EDIT_PROFILE, "job_title: 'j'", "Account edit_profile { job_title: 'j' }",
     "updates { NEWS }", "", true},
    {EDIT_PROFILE, "name: 'n'", "Account edit_profile { name: 'n' }",
     "error { message: 'no' } updates { NEWS }", "error_message: 'no'"},
    {EDIT_PROFILE, "", "Account", "error {} updates { NEWS }", kFails},
    {INVITE_ADDRESS_BOOK_CONTACTS,
     "contacts { name: 'a' } contacts { name: 'b' } message: 'm'",
     "Invite contacts { name: 'a' } contacts { name: 'b' } message: 'm'",
     "updates { NEWS }", "", true},
    {INVITE_ADDRESS_BOOK_CONTACTS, "", "Invite",
     "error { message: 'no' } updates { NEWS }", "error_message: 'no'"},
    {INVITE_ADDRESS_BOOK_CONTACTS, "", "Invite", "error {} updates { NEWS }",
     kFails},
    {ADD_CONTACTS, "infos: 'a' infos: 'b' source: FOLDER",
     "AddContacts infos: 'a' infos: 'b' source: FOLDER", "updates { NEWS }", "",
     true},
    {ADD_CONTACTS, "", "AddContacts",
     "error { message: 'no' } updates { NEWS }", kFails},
    {IMPORT_SERVICE_ADDRESS_BOOK, "service: YAHOO text_2: 'x'",
     "ImportServiceAddressBook service: YAHOO",
     "contact_suggestions { user_id: 'u' name: 'n' info: 'i' "
     "pictures { hash: 'h' } } contact_suggestions {} "
     "invite_suggestions { name: 'a' } updates { NEWS }",
     "contact_suggestions { user_id: 'u' name: 'n' info: 'i' "
     "pictures { hash: 'h' } } contact_suggestions { } "
     "invite_suggestions { name: 'a' }",
     true},
    {IMPORT_SERVICE_ADDRESS_BOOK, "",
     "ImportServiceAddressBook service: GOOGLE",
     "error { message: 'no' } updates { NEWS }", kFails},
    {LOAD_USER_DATA, "user_id: 'u'", "LoadUserData user_id: 'u'", "NEWS", "",
     true},
    {LOAD_USER_DATA, "", "LoadUserData user_id: ''", "error {} NEWS", kFails},

    // --- Versions of a document ---
    {RESTORE_DOCUMENT_VERSION, "message_id: 'm' text_2: 'x'",
     "RestoreVersion message_id: 'm' revert_to_previous: true", "NEWS", "",
     true},
    {RESTORE_DOCUMENT_VERSION, "",
     "RestoreVersion message_id: '' revert_to_previous: true", "error {} NEWS",
     kFails},
    {RESTORE_DOCUMENT_VERSION_FROM_HASH,
     "secret_path: 's' thread_id: 't' document_id: 'd' version: 'v'",
     "RestoreVersionFromHash secret_path: 's' thread_id: 't' document_id: 'd' "
     "version: 'v' sequence: 0",
     "NEWS", "", true},
    {RESTORE_DOCUMENT_VERSION_FROM_HASH, "sequence: 1",
     "RestoreVersionFromHash secret_path: '' thread_id: '' document_id: '' "
     "version: '' sequence: 1",
     "error {} NEWS", kFails},
    {LOAD_DOCUMENT_VERSION,
     "thread_id: 't' document_id: 'd' version: 'v' secret_path: 's'",
     "LoadDocumentVersion secret_path: 's' thread_id: 't' document_id: 'd' "
     "version: 'v' sequence: 0",
     "cell_sections { id: 'a' } cell_sections { id: 'b' }",
     "document_data { } cell_sections { id: 'a' } cell_sections { id: 'b' }"},
    {LOAD_DOCUMENT_VERSION, "sequence: 1",
     "LoadDocumentVersion secret_path: '' thread_id: '' document_id: '' "
     "version: '' sequence: 1",
     "document_data { partial: true } cell_sections { id: 'a' } "
     "error_message: 'no'",
     "error_message: 'no'"},
    {LOAD_DOCUMENT_VERSION_HISTORY,
     "thread_id: 't' document_id: 'd' newest_created_usec: 1 secret_path: 's' "
     "focused_version: 'f'",
     "LoadDocumentVersionHistory thread_id: 't' document_id: 'd' "
     "secret_path: 's' newest_created_usec: 1 focused_version: 'f' "
     "oldest_created_usec: 0",
     "versions { version: 'b' } versions { version: 'a' } "
     "newest_created_usec: 3 oldest_created_usec: 0",
     "versions { version: 'b' } versions { version: 'a' } "
     "newest_created_usec: 3"},
    {LOAD_DOCUMENT_VERSION_HISTORY, "oldest_created_usec: 2",
     "LoadDocumentVersionHistory thread_id: '' document_id: '' "
     "secret_path: '' newest_created_usec: 0 focused_version: '' "
     "oldest_created_usec: 2",
     "newest_created_usec: 0 oldest_created_usec: 2", "oldest_created_usec: 2"},

    // --- Threads ---
    {WIPEOUT_THREAD, "thread_id: 't'", "WipeoutThread thread_id: 't'", "NEWS",
     "", true},
    {WIPEOUT_THREAD, "", "WipeoutThread thread_id: ''", "error {} NEWS",
     kFails},
    {RECOVER_THREAD, "thread_id: 't' recover_access_check: false",
     "RecoverThread thread_id: 't' recover_access_check: false",
     "syncer_response { NEWS } deleted_user_id: 'u'", "deleted_user_id: 'u'",
     true},
    {RECOVER_THREAD, "", "RecoverThread thread_id: ''", "",
     "deleted_user_id: ''"},
    {RECOVER_THREAD, "", "RecoverThread thread_id: ''",
     "syncer_response { error {} NEWS } deleted_user_id: 'u'", kFails},
    {GET_EXISTING_CHAT_THREAD_FOR_RECIPIENTS,
     "user_ids: 'a' user_ids: 'b' contact_emails: 'c'",
     "GetExistingChatThreadForRecipients user_ids: 'a' user_ids: 'b' "
     "contact_emails: 'c'",
     "thread_id: 't'", "thread_id: 't'"},
    {GET_EXISTING_CHAT_THREAD_FOR_RECIPIENTS, "",
     "GetExistingChatThreadForRecipients", "", "thread_id: ''"},
    {PERFORM_ZOOM_ACTION, "thread_id: 't' action_type: CHECK_THREAD",
     "PerformZoomAction thread_id: 't' action_type: CHECK_THREAD",
     "success: true start_meeting_response { user_id: 'u' }",
     "success: true start_meeting_response { user_id: 'u' } needs_auth: false"},
    {PERFORM_ZOOM_ACTION, "",
     "PerformZoomAction thread_id: '' action_type: START_MEETING",
     "needs_auth: true", "success: false needs_auth: true"},
    {UPDATE_INSIGHTS_DATA,
     "thread_id: 't' read_slide_ids: 'a' read_slide_ids: 'b'",
     "UpdateThreadInsights thread_id: 't' secret_path: '' read_slide_ids: 'a' "
     "read_slide_ids: 'b'",
     "error {}", ""},
    {UPDATE_INSIGHTS_DATA, "secret_path: 's'",
     "UpdateThreadInsights thread_id: '' secret_path: 's'", "", ""},
    {GET_INSIGHTS_DATA, "thread_id: 't'", "GetThreadInsights thread_id: 't'",
     "error {} readers { user_id: 'u' seen_slide_section_ids: 'a' "
     "seen_slide_section_ids: 'b' } readers {}",
     "readers { user_id: 'u' seen_slide_section_ids: 'a' "
     "seen_slide_section_ids: 'b' } readers { user_id: '' }"},
    {DEBUG_ROOT, "root_id: 'r'", "DebugRoot roots { root_id: 'r' }", "NEWS",
     ""},
    {DEBUG_ROOT, "", "DebugRoot", "error {}", ""},

    // --- Folders and workgroups ---
    {CONVERT_FOLDER_TO_WORKGROUP, "folder_id: 'f'",
     "ConvertFolderToWorkgroup folder_id: 'f'", "NEWS", "", true},
    {CONVERT_FOLDER_TO_WORKGROUP, "", "ConvertFolderToWorkgroup folder_id: ''",
     "error {} NEWS", kFails},
    {LOAD_WORKGROUP_DATA, "workgroup_id: 'w'",
     "LoadWorkgroupData workgroup_id: 'w' min_updated_usec: 0", "NEWS", "",
     true},
    {LOAD_WORKGROUP_DATA, "min_updated_usec: 1",
     "LoadWorkgroupData workgroup_id: '' min_updated_usec: 1", "error {} NEWS",
     kFails},
    {UPDATE_WORKGROUP_CHAT_THREAD,
     "workgroup_id: 'w' create_new_thread: true existing_thread_id: 't' "
     "unlink_existing_thread: true",
     "UpdateWorkgroupChatThread workgroup_id: 'w' create_new_thread: true "
     "existing_thread_id: 't' unlink_existing_thread: true",
     "NEWS", "", true},
    {UPDATE_WORKGROUP_CHAT_THREAD,
     "create_new_thread: false existing_thread_id: '' "
     "unlink_existing_thread: false",
     "UpdateWorkgroupChatThread workgroup_id: ''", "error {} NEWS", kFails},

    // --- Content of documents ---
    {UPDATE_SPREADSHEET_LINK,
     "section_id: 's' spreadsheet_link_metadata { internal_range: 'r' } "
     "check_for_updates: true section_sequence: 1",
     "UpdateSpreadsheetLink section_id: 's' thread_id: '' "
     "spreadsheet_link_metadata { internal_range: 'r' } unlink: false "
     "check_for_updates: true section_sequence: 1",
     "updates_available: true", "updates_available: true", false, ""},
    // Nobody may take a failure for a link that was set or removed.
    {UPDATE_SPREADSHEET_LINK,
     "thread_id: 't' spreadsheet_link_metadata { internal_range: 'r' }",
     "UpdateSpreadsheetLink section_id: '' thread_id: 't' "
     "spreadsheet_link_metadata { internal_range: 'r' } unlink: false "
     "check_for_updates: false section_sequence: 0",
     "", "updates_available: false"},
    {UPDATE_SPREADSHEET_LINK, "thread_id: 't' unlink: true",
     "UpdateSpreadsheetLink section_id: '' thread_id: 't' unlink: true "
     "check_for_updates: false section_sequence: 0",
     "", "updates_available: false"},
    {UPDATE_SPREADSHEET_LINK, "unlink: true check_for_updates: true",
     "UpdateSpreadsheetLink section_id: '' thread_id: '' unlink: true "
     "check_for_updates: true section_sequence: 0",
     "", "updates_available: false"},
    {REFETCH_FORMULA_IMPORTS, "document_id: 'd' import_range_id: 'i'",
     "RefetchFormulaImports document_id: 'd' secret_path: '' "
     "import_range_id: 'i' refresh_now: false",
     "", ""},
    {REFETCH_FORMULA_IMPORTS, "secret_path: 's' refresh_now: true",
     "RefetchFormulaImports document_id: '' secret_path: 's' "
     "import_range_id: '' refresh_now: true",
     "", ""},
    {UPDATE_MAGIC_PASTE, "thread_id: 't' update_automatic: false",
     "UpdateMagicPaste thread_id: 't' section_id: '' update_automatic: false",
     "section { id: 's' } indication_data { doc_title: 'd' } "
     "indication_data { external_link: 'e' }",
     "section { id: 's' } indication_data { doc_title: 'd' external_link: '' } "
     "indication_data { doc_title: '' external_link: 'e' }",
     false, ""},
    {UPDATE_MAGIC_PASTE, "section_id: 's' update_indication: true",
     "UpdateMagicPaste thread_id: '' section_id: 's' update_indication: true",
     "", "section { }", false, ""},
    {ELEMENT_LEAVE_FEEDBACK, "element_config_id: 'e' version_number: 1",
     "ElementLeaveFeedback element_config_id: 'e' feedback: '' "
     "contact_email: '' version_number: 1",
     "NEWS", ""},
    {ELEMENT_LEAVE_FEEDBACK, "feedback: 'f' contact_email: 'c'",
     "ElementLeaveFeedback element_config_id: '' feedback: 'f' "
     "contact_email: 'c' version_number: 0",
     "", ""},
    {FULL_TEXT_SEARCH, "query: 'q'",
     "Search query: 'q' allow_company_guest_threads: true",
     "hits { hit_count: 1 author_id: 'a' }",
     "hits { id: '' snippet_rtml: '' score: '' } full_text_search_id: '' "
     "total_results: 0"},
    {FULL_TEXT_SEARCH,
     "num_results: 1 num_results_per_thread: 2 order: CREATED_ASCENDING "
     "snippets: false overall_order: CREATED_DESCENDING search_session_id: 's' "
     "thread_query { title: 't' } show_feature_vectors: true index_name: 'i'",
     "Search query: '' num_results: 1 num_results_per_thread: 2 "
     "order: CREATED_ASCENDING snippets: false "
     "overall_order: CREATED_DESCENDING allow_company_guest_threads: true "
     "search_session_id: 's' thread_query { title: 't' } "
     "show_feature_vectors: true index_name: 'i'",
     "hits { id: 'i' snippet_rtml: 's' hits { id: 'a' } hits { id: 'b' } "
     "score: '1' fallback_title: 'f' secret_path: 'p' hit_tokens: 'h' "
     "feature_vector { value: 0.5 } created_usec: 2 "
     "self_last_opened_seconds: 3 author_name_highlights: 'n' "
     "modifier_name_highlights: 'm' modifier_ids: 'u' } "
     "full_text_search_id: 'x' total_results: 9 "
     "people_suggestions { user_id: 'u' } "
     "date_opened_suggestions { window: PAST_WEEK }",
     "hits { id: 'i' snippet_rtml: 's' child_hit_ids: 'a' child_hit_ids: 'b' "
     "hit_tokens: 'h' fallback_title: 'f' score: '1' feature_vector { "
     "ranking_feature: FULL_TEXT_THREAD_AFFINITY value: 0.5 } created_usec: 2 "
     "self_last_opened_seconds: 3 secret_path: 'p' "
     "author_name_highlights: 'n' modifier_name_highlights: 'm' "
     "modifier_ids: 'u' } full_text_search_id: 'x' total_results: 9 "
     "people_suggestions { user_id: 'u' } "
     "date_opened_suggestions { window: PAST_WEEK }"},

    // --- Tavrel records ---
    {GET_TAVREL_RECORDS_RAW, "org_id: 'o' search_params { query: 'q' }",
     "GetTavrelRecordsRaw org_id: 'o' request_type: GET_RECORDS "
     "recent_params { } search_params { query: 'q' } get_records_params { } "
     "list_view_records_params { } list_views_params { } "
     "request_mode: ISOTOPE",
     "records { id: 'b' } records { id: 'a' }",
     "records { id: 'b' } records { id: 'a' }"},
    {GET_TAVREL_RECORDS_RAW,
     "request_type: LIST_VIEWS recent_params { limit: 1 } "
     "get_records_params { partial_records { id: 'r' } } "
     "list_view_records_params { page_size: 2 } "
     "list_views_params { page_size: 3 } request_mode: UDM",
     "GetTavrelRecordsRaw org_id: '' request_type: LIST_VIEWS "
     "recent_params { limit: 1 } search_params { } "
     "get_records_params { partial_records { id: 'r' } } "
     "list_view_records_params { page_size: 2 } "
     "list_views_params { page_size: 3 } request_mode: UDM",
     "list_view_info { id: 'l' }", "list_view_info { id: 'l' }"},
    {GET_TAVREL_GLOBAL_DESCRIBE, "org_id: 'o' api_source: UIAPI",
     "GetTavrelGlobalDescribe org_id: 'o' api_source: UIAPI",
     "object_describes { name: 'b' } object_describes { name: 'a' }",
     "object_describes { name: 'b' } object_describes { name: 'a' }"},
    {QUANTIFY_TAVREL_RECORD_SPACE, "record_type: 'r'",
     "QuantifyTavrelRecordSpace record_type: 'r' record_space { } "
     "tavrel_org_id: ''",
     "size: 5", "size: 5 record_space_size_limit_exceeded: false"},
    {QUANTIFY_TAVREL_RECORD_SPACE,
     "record_space { type: FILTER } tavrel_org_id: 'o'",
     "QuantifyTavrelRecordSpace record_type: '' record_space { type: FILTER } "
     "tavrel_org_id: 'o'",
     "record_space_size_limit_exceeded: true",
     "size: 0 record_space_size_limit_exceeded: true"},
    {REFRESH_RECORD_LINKS,
     "thread_id: 't' org_ids: 'a' org_ids: 'b' manual: true",
     "RefreshRecordLinks thread_id: 't' org_ids: 'a' org_ids: 'b'",
     "error {} NEWS", ""},
    {REFRESH_RECORD_VIEWS,
     "thread_id: 't' refresh_now: false record_view_id: 'v'",
     "RefreshRecordViews thread_id: 't' refresh_now: false "
     "record_view_id: 'v'",
     "NEWS", ""},
    {REFRESH_RECORD_VIEWS, "take_ownership: true control_id: 'c'",
     "RefreshRecordViews thread_id: ''", "error {}", ""},
    {EDIT_TAVREL_RECORD_VIEW, "record_view_id: 'v' edits { id: 'r' }",
     "EditTavrelRecordView record_view_id: 'v' edits { id: 'r' }", "NEWS", "",
     true},
    {EDIT_TAVREL_RECORD_VIEW, "", "EditTavrelRecordView",
     "error { message: 'no' } NEWS", "error { message: 'no' }"},
    {GET_ORMIX_ACTIONS_FOR_RECORD, "org_id: 'o'",
     "GetOrmixActionsForRecord org_id: 'o' record_id: ''",
     "action_describes { label: 'b' } action_describes { label: 'a' }",
     "action_describes { label: 'b' } action_describes { label: 'a' }", false,
     ""},
    {GET_ORMIX_ACTIONS_FOR_RECORD, "record_id: 'r'",
     "GetOrmixActionsForRecord org_id: '' record_id: 'r'", "", "", false, ""},
    {GET_TAVREL_ACTION_DESCRIBE, "org_id: 'o' text_6: 'x' text_7: 'x'",
     "GetTavrelActionDescribe org_id: 'o' record_id: ''", "",
     "action_describe { }", false, ""},
    {GET_TAVREL_ACTION_DESCRIBE,
     "record_id: 'r' preset_action_type: LOG_A_CALL_PRESET "
     "custom_action_name: 'c' metadata {}",
     "GetTavrelActionDescribe org_id: '' record_id: 'r' "
     "preset_action_type: LOG_A_CALL_PRESET custom_action_name: 'c' "
     "metadata { }",
     "action_describe { label: 'a' }", "action_describe { label: 'a' }", false,
     ""},
    {SUBMIT_TAVREL_ACTION,
     "org_id: 'o' object_type: 't' context_record_id: 'c' "
     "form_fields { name: 'b' } form_fields { name: 'a' }",
     "SubmitTavrelAction org_id: 'o' action_name: '' object_type: 't' "
     "context_record_id: 'c' form_fields { name: 'b' } "
     "form_fields { name: 'a' } action_type: QUICK_ACTION",
     "success: true created_record_id: 'r' success_message: 'm'",
     "success: true created_record_id: 'r' success_message: 'm'", false, ""},
    {SUBMIT_TAVREL_ACTION, "action_name: 'a' action_type: UPDATE_RECORD",
     "SubmitTavrelAction org_id: '' action_name: 'a' "
     "action_type: UPDATE_RECORD",
     "errors { message: 'no' }",
     "success: false errors { message: 'no' } created_record_id: '' "
     "success_message: ''",
     false, ""},

    // --- Subscriptions to Tavrel records ---
    {CREATE_TAVREL_RECORD_SUBSCRIPTION, "thread_id: 't' flag_13: true",
     "CreateTavrelRecordSubscription thread_id: 't' record_type: '' "
     "record_space { } tavrel_org_id: '' name: '' creation_reason: DEFAULT",
     "success: true subscription_id: 's' syncer_response { NEWS }",
     "success: true error_message: '' subscription_id: 's'", true},
    {CREATE_TAVREL_RECORD_SUBSCRIPTION,
     "record_type: 'r' record_space { type: FILTER } tavrel_org_id: 'o' "
     "rules { name: 'a' } name: 'n' report_alert_rules {} "
     "record_space_change_alert_rule {} creation_reason: SHARED "
     "hide_changes_made_by_self: true "
     "child_subscriptions { subscription_id: 'c' } staleness_checker_params {}",
     "CreateTavrelRecordSubscription thread_id: '' record_type: 'r' "
     "record_space { type: FILTER } tavrel_org_id: 'o' rules { name: 'a' } "
     "name: 'n' report_alert_rules { } record_space_change_alert_rule { } "
     "creation_reason: SHARED child_subscriptions { subscription_id: 'c' } "
     "staleness_checker_params { }",
     "success: false error_message: 'no' syncer_response { NEWS }",
     "success: false error_message: 'no' subscription_id: ''"},
    {UPDATE_TAVREL_RECORD_SUBSCRIPTION,
     "subscription_id: 's' enabled: true flag_13: true",
     "UpdateTavrelRecordSubscription subscription_id: 's' record_space { } "
     "thread_id: '' name: '' enabled: true delete_all_rules: false "
     "hide_changes_made_by_self: false",
     "success: true", "success: true error_message: ''"},
    {UPDATE_TAVREL_RECORD_SUBSCRIPTION,
     "record_space { type: FILTER } thread_id: 't' rules { name: 'a' } "
     "name: 'n' report_alert_rules {} record_space_change_alert_rule {} "
     "delete_all_rules: true hide_changes_made_by_self: true "
     "child_subscriptions { subscription_id: 'c' } staleness_checker_params {}",
     "UpdateTavrelRecordSubscription subscription_id: '' "
     "record_space { type: FILTER } thread_id: 't' rules { name: 'a' } "
     "name: 'n' enabled: false report_alert_rules { } "
     "record_space_change_alert_rule { } delete_all_rules: true "
     "hide_changes_made_by_self: true "
     "child_subscriptions { subscription_id: 'c' } "
     "staleness_checker_params { }",
     "success: false error_message: 'no'", kFails},
    {SAVE_TAVREL_REPORT_SUBSCRIPTION,
     "subscription_id: 's' tavrel_org_id: 'o' alert_rules {} type: DIGEST "
     "enabled: true hide_changes_made_by_self: true",
     "SaveTavrelReportSubscription subscription_id: 's' thread_id: '' "
     "tavrel_org_id: 'o' report_id: '' alert_rules { } "
     "primary_column_label: '' type: DIGEST name: '' enabled: true",
     "success: true", "success: true"},
    {SAVE_TAVREL_REPORT_SUBSCRIPTION,
     "thread_id: 't' report_id: 'r' primary_column_label: 'p' name: 'n'",
     "SaveTavrelReportSubscription subscription_id: '' thread_id: 't' "
     "tavrel_org_id: '' report_id: 'r' primary_column_label: 'p' type: ALERT "
     "name: 'n' enabled: false",
     "", kFails},
    {GENERATE_TAVREL_RECORD_SUBSCRIPTION_TEMPLATE,
     "tavrel_org_id: 'o' object_type: 't' list_view_id: 'l' report_id: 'r' "
     "shared_subscription_message_id: 'm' flag_8: true texts_9: 'x' "
     "report_lookup_column {} flag_11: true",
     "GenerateTavrelRecordSubscriptionTemplate tavrel_org_id: 'o' "
     "object_type: 't' creation_reason: DEFAULT",
     "subscription_template { name: 'n' }",
     "subscription_template { name: 'n' }"},
    {GENERATE_TAVREL_RECORD_SUBSCRIPTION_TEMPLATE,
     "list_view_id: 'l' report_id: 'r' shared_subscription_message_id: 'm' "
     "creation_reason: SHARED",
     "GenerateTavrelRecordSubscriptionTemplate tavrel_org_id: '' "
     "list_view_id: 'l' creation_reason: SHARED",
     "", "subscription_template { }"},
    {GENERATE_TAVREL_RECORD_SUBSCRIPTION_TEMPLATE,
     "report_id: 'r' shared_subscription_message_id: 'm'",
     "GenerateTavrelRecordSubscriptionTemplate tavrel_org_id: '' "
     "report_id: 'r' creation_reason: DEFAULT",
     "", "subscription_template { }"},
    {GENERATE_TAVREL_RECORD_SUBSCRIPTION_TEMPLATE,
     "shared_subscription_message_id: 'm'",
     "GenerateTavrelRecordSubscriptionTemplate tavrel_org_id: '' "
     "creation_reason: DEFAULT shared_subscription_message_id: 'm'",
     "", "subscription_template { }"},
};

// Puts one scripted server behind the whole API. SetAnswer prepares the next answer, Call runs a
// handler on it, and afterwards sent_ and Applied tell what went out and what was stored. Applied
// compares with the latest SetAnswer, so it has to be asked before the next one.
class ForwardedTest : public HandlerTest {
 protected:
  // The replies are installed once and lead back to this object, so a later SetAnswer takes effect
  // without installing them again.
  ForwardedTest() {
// Makes one reply function per endpoint of the API. Only the operation is used of the four
// arguments; its spelling becomes the first word of sent_. The rows therefore name the operation
// and not the handler: CAN_SHARE expects CanExternallyShare.
#define SYNCER_ANSWER(operation, endpoint, Request, Response)              \
  engine_.api.on().operation = [this](const auto& request, auto* answer) { \
    return Answer(#operation, request, answer);                            \
  };
    // All operations get the same reply, not only the expected one. A handler that calls the wrong
    // operation is thus answered too, and shows up by its name in sent_.
    SYNCER_ENDPOINTS(SYNCER_ANSWER)
#undef SYNCER_ANSWER
  }

  // The response as text, or nothing when the call fails.
  std::optional<std::string> Call(Handlers* handlers, Handler handler,
                                  const std::string& request) {
    // The handler is known only at run time, but parsing its response needs the type at compile
    // time. The switch bridges the two, with one case for each entry of the handler list.
    switch (handler) {
// Each case turns the request text into bytes of the handler's own request type, found by its full
// name, and goes on to the private Call. The explicit template argument selects that one, although
// the name and the parameters are the same; its request is bytes, where here it is text.
#define SYNCER_CALL(value, method)                                       \
  case value:                                                            \
    return Call<method##_Response>(                                      \
        handlers, handler,                                               \
        HandlerBytes(method##_Request::default_instance().GetTypeName(), \
                     request));
      // A handler that is added to this list gets its case without a change here, provided its
      // messages are named after the method with _Request and _Response.
      SYNCER_HANDLERS(SYNCER_CALL)
#undef SYNCER_CALL
      default:
        // A value outside the list looks like a failed call. Nothing is sent for it, so sent_
        // still holds what an earlier call left there.
        return std::nullopt;
    }
  }

  // Has the server give an answer, but keep it to itself when the call is to
  // fail after all.
  void SetAnswer(std::string answer, bool arrives) {
    // Every answer gets a number of its own, whether it has news or not. The first row uses 1 and
    // 2, the second 3 and 4, the third 5 and 6. Without this, the thread stored by one row would
    // pass for the news of the next.
    ++sequence_;
    // Only the first NEWS is replaced, so an answer can carry one at most; a second would stay in
    // the text and not parse.
    const size_t news = answer.find("NEWS");
    if (news != std::string::npos) {
      // The 4 is the length of NEWS. The record is put in the same place, so updates { NEWS }
      // becomes a nested change, and error {} NEWS keeps the error beside it. The thread's id is
      // the same each time and only its sequence grows, so later news updates the one stored
      // thread.
      answer.replace(news, 4,
                     "payloads { threads { id: 'tttAA000001' sequence: " +
                         std::to_string(sequence_) + " } }");
    }
    // The text is kept as it is and parsed only when an operation is called, as the type of the
    // answer isn't known before.
    answer_ = answer;
    // Says what the operation will return, not whether the answer gets filled in: Answer does that
    // in both cases.
    arrives_ = arrives;
  }

  // Tells whether the news of the latest SetAnswer was stored, not whether there ever was any. If
  // the third row stores sequence 5 and the next answer, 6, doesn't arrive, the thread is still
  // there with 5 and the result is false.
  bool Applied() {
    const auto thread = engine_.Read<Thread>("tttAA000001");
    // The thread may be missing, as long as no row has stored it yet; that counts as not applied.
    return thread && thread->sequence() == sequence_;
  }

  // Written by Answer and not cleared between calls: a call that never gets to the server leaves
  // the old text here.
  std::string sent_;  // the last operation and its request

 private:
  // Runs the handler through the same entry that takes serialized requests, so unpacking the
  // request and packing the response are tested along with it. The response is then read back into
  // its type, to compare text and not bytes.
  template <typename Response>
  std::optional<std::string> Call(Handlers* handlers, Handler handler,
                                  const std::string& request) {
    // Stays empty unless the call writes a response, which the check on failed calls below relies
    // on.
    std::string bytes;
    // A fresh set for each call, so that whatever is found in it afterwards was put there by this
    // handler.
    Changes changes(Changes::EDITOR);
    // The return value and the bytes are looked at separately: a successful call may have an empty
    // response, so the bytes alone don't tell success from failure.
    const bool answered = handlers->Call(handler, request, &bytes, &changes);
    // What the server changed is not the call's own.
    EXPECT_TRUE(changes.empty(/*ignore_presence=*/false));
    // A handler may have filled in part of its response before it returns false, as
    // UpdateTavrelRecordSubscription does with success and error_message. None of that may reach
    // the caller.
    if (!answered) {
      EXPECT_EQ(bytes, "");
      return std::nullopt;
    }
    // A new message per call, so no field of an earlier response can show up in the text.
    Response response;
    // The partial parse accepts a response that lacks required fields, so that a gap shows as a
    // difference in the text and not as a parse error.
    EXPECT_TRUE(response.ParsePartialFromString(bytes));
    // The text goes through Readable, as the sent request does, so both can be compared with the
    // table in the same notation.
    return Readable(HandlerText(response));
  }

  // Turns double quotes into single ones, so that the table can be written without escapes. The
  // text is only for comparing: a quote inside a value would be changed as well. The parameter is
  // taken by value, as it is edited in place.
  static std::string Readable(std::string text) {
    std::replace(text.begin(), text.end(), '"', '\'');
    return text;
  }

  // Stands in for every operation of the API. It takes the base class of the messages, as printing
  // and parsing by reflection work for all of them. It notes the request first, then fills the
  // answer, and last says whether the server was reached.
  bool Answer(const std::string& operation,
              const google::protobuf::Message& request,
              google::protobuf::Message* answer) {
    // ShortDebugString prints on one line, as the table has it. Fields that are unset don't
    // appear, and an empty request gives an empty text.
    const std::string text = Readable(request.ShortDebugString());
    // The space is added only if there are fields to print, so an invitation without contacts or
    // message is just "Invite".
    sent_ = operation + (text.empty() ? "" : " " + text);
    // A row whose answer doesn't fit the type of the operation stops the run here. Otherwise it
    // would pass for an empty answer, which many handlers take as a success. The parser takes
    // single quotes as well as double ones, so the text needs no conversion.
    CHECK(google::protobuf::TextFormat::ParseFromString(answer_, answer));
    // When this is false the answer has been filled all the same. A handler that read it without
    // regard to the result would then store the news or pass on its fields, and the test would
    // notice.
    return arrives_;
  }

  // Shared by all operations: whichever is called next gets it, and it stays in place until the
  // next SetAnswer.
  std::string answer_;
  bool arrives_ = true;
  // Starts at 0 and is raised before use, so the first record has sequence 1 and no news ever has
  // 0.
  int64_t sequence_ = 0;
};

// The rows share one engine and its database, so what one row stores is still there for the next.
// The numbering in SetAnswer keeps them from being confused.
TEST_F(ForwardedTest, AnswersAsTheServerDoes) {
  Handlers* handlers = engine_.application->handlers();
  // Uses the same database, so only the application is missing. It is made once, since the calls
  // through it have to fail before they change anything.
  Handlers without_application(engine_.database.get(), nullptr);
  for (const auto& call : kCalls) {
    // The handler's name alone would not be enough to find a row that fails, as many handlers have
    // more than one; the request is added for that.
    SCOPED_TRACE(Handler_Name(call.handler) + std::string(" ") + call.request);
    // Ties the table to AsksServer: a handler that is given a row here has to be known there as
    // one that asks the server.
    EXPECT_TRUE(Handlers::AsksServer(call.handler));
    // Turns the table's notation into what Call returns: kFails becomes no value, while "" remains
    // a string. The null has to be caught first, as a std::string can't be made from it. The type
    // is spelled out so that both branches give an optional.
    const auto response = [](const char* text) {
      return text ? std::optional<std::string>(text) : std::nullopt;
    };
    // First the ordinary case: the server is reached and its answer decides, be it good or an
    // error.
    SetAnswer(call.answer, /*arrives=*/true);
    // An error in the answer is not the same as an unreachable server. EDIT_TAVREL_RECORD_VIEW,
    // for one, succeeds with the message here, but fails in the second round.
    EXPECT_EQ(Call(handlers, call.handler, call.request),
              response(call.response));
    // Looked at before the later calls, as the next one that gets to the server writes over it.
    EXPECT_EQ(sent_, call.sent);
    // Compares both ways, so a row also fails if changes are stored that it doesn't mention.
    // JOIN_FOLDER with an alert depends on this: its response would look right even with the
    // updates applied.
    EXPECT_EQ(Applied(), call.applied);
    // The source is of interest only if this very call stored the thread. In other rows, one from
    // an earlier row may be what is found.
    if (call.applied) {
      // USER_ACTION is what Apply hands to the application; changes that a user's call brings in
      // have to be stored under that source.
      EXPECT_EQ(SourceOf("tttAA000001"), Source::USER_ACTION);
    }

    // The same answer again, but with the next sequence and an operation that returns false. The
    // new number is what makes the check for stored news below work: the thread from the first
    // round has a lower one.
    SetAnswer(call.answer, /*arrives=*/false);
    // Expects the row's without_server. For UPDATE_SPREADSHEET_LINK this separates a mere check
    // for updates, which succeeds with nothing in it, from setting or removing a link, which
    // fails.
    EXPECT_EQ(Call(handlers, call.handler, call.request),
              response(call.without_server));
    // Holds for every row, also where the call itself succeeds without the server.
    EXPECT_FALSE(Applied());
    // Without an application every row has to fail, even those that succeed when the server is out
    // of reach: Forward returns false for a missing application before it looks at when_failed.
    // Nothing is sent either, so no new answer has to be set.
    EXPECT_EQ(Call(&without_application, call.handler, call.request),
              std::nullopt);
  }
}

}  // namespace
}  // namespace syncer
