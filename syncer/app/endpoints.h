// The server's endpoints, each as operation, name, request and answer. The
// messages are those of proto/api.proto.
//
// "save-payloads" is missing here: syncer::API declares it by hand, since it
// alone compresses its body and reports the HTTP status.

#ifndef SYNCER_APP_ENDPOINTS_H_
#define SYNCER_APP_ENDPOINTS_H_

// Calls the macro passed as _ once for each endpoint, so that declarations, definitions or tables
// can be generated from one list. The rows have no separators, so that macro must bring its own
// semicolons or commas. The operation is a bare identifier that can be pasted or made a string,
// while the name is a string literal already. The message types are mere tokens until expansion
// and must be declared there; a type may serve several rows, as UpdateRequest does for Update and
// ZeroUpdate. Each row but the last needs its closing backslash, and a // comment inside would
// swallow the rows after it.
#define SYNCER_ENDPOINTS(_)                                                    \
  _(Partial, "partial", PartialRequest, SyncerResponse)                        \
  _(ZeroPartial, "zero-partial", PartialRequest, SyncerResponse)               \
  _(Update, "update", UpdateRequest, SyncerResponse)                           \
  _(ZeroUpdate, "zero-update", UpdateRequest, SyncerResponse)                  \
  _(ChecksumFilter, "checksum-filter", ChecksumRequest, SyncerResponse)        \
  _(Checksum, "checksum", ChecksumRequest, SyncerResponse)                     \
  _(Backlog, "backlog", BacklogRequest, SyncerResponse)                        \
  _(Metrics, "metrics", RecordMetricsRequest, GenericResponse)                 \
  _(GetParcels, "get-parcels", GetParcelsRequest, SyncerResponse)              \
  _(GetObject, "get-object", ObjectRequest, ObjectResponse)                    \
  _(LoadObject, "load-object", ObjectRequest, ObjectResponse)                  \
  _(RequestAccess, "request-access", AccessRequest, GenericResponse)           \
  _(UpdateThreadInsights, "update-thread-insights",                            \
    UpdateThreadInsightsRequest, GenericResponse)                              \
  _(GetThreadInsights, "get-thread-insights", GetThreadInsightsRequest,        \
    GetThreadInsightsResponse)                                                 \
  _(RestoreVersion, "restore-version", RestoreVersionRequest, SyncerResponse)  \
  _(RestoreVersionFromHash, "restore-version-from-hash",                       \
    RestoreVersionFromHashRequest, SyncerResponse)                             \
  _(LoadDocumentVersion, "load-document-version", LoadDocumentVersionRequest,  \
    LoadDocumentVersionResponse)                                               \
  _(LoadDocumentVersionHistory, "load-document-version-history",               \
    LoadDocumentVersionHistoryRequest, LoadDocumentVersionHistoryResponse)     \
  _(Search, "search", SearchRequest, SearchResponse)                           \
  _(MoveFolder, "move-folder", MoveFolderRequest, SyncerResponse)              \
  _(RefetchFormulaImports, "refetch-formula-imports",                          \
    RefetchFormulaImportsRequest, RefetchFormulaImportsResponse)               \
  _(Account, "account", AccountRequest, AccountResponse)                       \
  _(Invite, "invite", InviteRequest, InviteResponse)                           \
  _(ImportServiceAddressBook, "import-service-address-book",                   \
    ImportServiceAddressBookRequest, ImportAddressBookResponse)                \
  _(AddContacts, "add-contacts", AddContactsRequest, AddContactsResponse)      \
  _(RecoverThread, "recover-thread", RecoverThreadRequest,                     \
    RecoverThreadResponse)                                                     \
  _(WipeoutThread, "wipeout-thread", WipeoutThreadRequest, SyncerResponse)     \
  _(ElementLeaveFeedback, "element-leave-feedback",                            \
    ElementLeaveFeedbackRequest, SyncerResponse)                               \
  _(UpdateSpreadsheetLink, "update-spreadsheet-link",                          \
    UpdateSpreadsheetLinkRequest, UpdateSpreadsheetLinkResponse)               \
  _(ConvertFolderToWorkgroup, "convert-folder-to-workgroup",                   \
    ConvertFolderToWorkgroupRequest, SyncerResponse)                           \
  _(ResolveInviteLink, "resolve-invite-link", ResolveInviteLinkRequest,        \
    ResolveInviteLinkResponse)                                                 \
  _(LoadWorkgroupData, "load-workgroup-data", LoadWorkgroupDataRequest,        \
    SyncerResponse)                                                            \
  _(LoadUserData, "load-user-data", LoadUserDataRequest, SyncerResponse)       \
  _(UpdateWorkgroupChatThread, "update-workgroup-chat-thread",                 \
    UpdateWorkgroupChatThreadRequest, SyncerResponse)                          \
  _(CanExternallyShare, "can-externally-share", CanShareRequest,               \
    CanShareResponse)                                                          \
  _(RefreshRecordLinks, "refresh-record-links", RefreshRecordLinksRequest,     \
    SyncerResponse)                                                            \
  _(GetTavrelRecordsRaw, "get-tavrel-records-raw", GetTavrelRecordsRawRequest, \
    GetTavrelRecordsRawResponse)                                               \
  _(PerformZoomAction, "perform-zoom-action", PerformZoomActionRequest,        \
    PerformZoomActionResponse)                                                 \
  _(CreateTavrelRecordSubscription, "create-tavrel-record-subscription",       \
    CreateTavrelRecordSubscriptionRequest,                                     \
    CreateTavrelRecordSubscriptionResponse)                                    \
  _(UpdateTavrelRecordSubscription, "update-tavrel-record-subscription",       \
    UpdateTavrelRecordSubscriptionRequest,                                     \
    UpdateTavrelRecordSubscriptionResponse)                                    \
  _(DeleteTavrelRecordSubscription, "delete-tavrel-record-subscription",       \
    DeleteTavrelRecordSubscriptionRequest,                                     \
    DeleteTavrelRecordSubscriptionResponse)                                    \
  _(QuantifyTavrelRecordSpace, "quantify-tavrel-record-space",                 \
    QuantifyTavrelRecordSpaceRequest, QuantifyTavrelRecordSpaceResponse)       \
  _(GetTavrelGlobalDescribe, "get-tavrel-global-describe",                     \
    GetTavrelGlobalDescribeRequest, GetTavrelGlobalDescribeResponse)           \
  _(SaveTavrelReportSubscription, "save-tavrel-report-subscription",           \
    SaveTavrelReportSubscriptionRequest, SaveTavrelReportSubscriptionResponse) \
  _(GenerateTavrelRecordSubscriptionTemplate,                                  \
    "generate-tavrel-record-subscription-template",                            \
    GenerateTavrelRecordSubscriptionTemplateRequest,                           \
    GenerateTavrelRecordSubscriptionTemplateResponse)                          \
  _(GetExistingChatThreadForRecipients,                                        \
    "get-existing-chat-thread-for-recipients",                                 \
    GetExistingChatThreadForRecipientsRequest,                                 \
    GetExistingChatThreadForRecipientsResponse)                                \
  _(UpdateMagicPaste, "update-magic-paste", UpdateMagicPasteRequest,           \
    UpdateMagicPasteResponse)                                                  \
  _(GetTavrelActionDescribe, "get-tavrel-action-describe",                     \
    GetTavrelActionDescribeRequest, GetTavrelActionDescribeResponse)           \
  _(SubmitTavrelAction, "submit-tavrel-action", SubmitTavrelActionRequest,     \
    SubmitTavrelActionResponse)                                                \
  _(RefreshRecordViews, "refresh-record-views", RefreshRecordViewsRequest,     \
    SyncerResponse)                                                            \
  _(EditTavrelRecordView, "edit-tavrel-record-view",                           \
    EditTavrelRecordViewRequest, SyncerResponse)                               \
  _(SearchAutocomplete, "search-autocomplete", SearchAutocompleteRequest,      \
    SearchAutocompleteResponse)                                                \
  _(DebugRoot, "debug-root", DebugRootRequest, SyncerResponse)                 \
  _(JoinFolder, "join-folder", JoinFolderRequest, JoinFolderResponse)          \
  _(GetOrmixActionsForRecord, "get-ormix-actions-for-record",                  \
    GetOrmixActionsForRecordRequest, GetOrmixActionsForRecordResponse)         \
  _(CheckThreadMemberLimit, "check-thread-member-limit",                       \
    CheckThreadMemberLimitRequest, CheckThreadMemberLimitResponse)             \
  _(CheckFolderMemberLimit, "check-folder-member-limit",                       \
    CheckFolderMemberLimitRequest, CheckFolderMemberLimitResponse)

#endif  // SYNCER_APP_ENDPOINTS_H_
