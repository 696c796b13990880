// The calls of the editor that this engine answers: the value of
// proto.handlers.Handler and the method of Handlers. For a method X the request
// and the response are proto::handlers::X_Request and X_Response. So a new call
// also needs its number in handlers_enum.proto and its messages in
// handlers.proto.

#ifndef SYNCER_APP_HANDLERS_HANDLER_TABLE_H_
#define SYNCER_APP_HANDLERS_HANDLER_TABLE_H_

// Those that are answered from here at once.
#define SYNCER_LOCAL_HANDLERS(_)                                          \
  _(STAR, Star)                                                           \
  _(THREAD_MARK_AS_READ, ThreadMarkAsRead)                                \
  _(FOLDER_DELETE_AND_ARCHIVE, FolderDeleteAndArchive)                    \
  _(SAVE_DEVICE_CONTACTS, SaveDeviceContacts)                             \
  _(ADDRESS_BOOK_CONTACT_GET, AddressBookContactGet)                      \
  _(START_THREAD, StartThread)                                            \
  _(CREATE_DOCUMENT, CreateDocument)                                      \
  _(SEND_MESSAGE, SendMessage)                                            \
  _(UPDATE_THREAD_MEMBERS, UpdateThreadMembers)                           \
  _(GET_MESSAGING_PRESENCE, GetMessagingPresence)                         \
  _(GET_MOVE_TARGET_FOLDERS, GetMoveTargetFolders)                        \
  _(DELETE_THREAD, DeleteThread)                                          \
  _(DELETE_FOLDER, DeleteFolder)                                          \
  _(CREATE_CHILD_FOLDER, CreateChildFolder)                               \
  _(UPDATE_FOLDER_MEMBERS, UpdateFolderMembers)                           \
  _(UPDATE_FOLDER, UpdateFolder)                                          \
  _(UPDATE_THREAD, UpdateThread)                                          \
  _(UPDATE_DOCUMENT, UpdateDocument)                                      \
  _(TOGGLE_MESSAGE_LIKE, ToggleMessageLike)                               \
  _(MOVE_FOLDER_OBJECT, MoveFolderObject)                                 \
  _(CONTACT_GET, ContactGet)                                              \
  _(RESPOND_TO_ACCESS_REQUESTS, RespondToAccessRequests)                  \
  _(DELETE_MESSAGE, DeleteMessage)                                        \
  _(GET_MESSAGING_USERS, GetMessagingUsers)                               \
  _(RESOLVE_SECRET_PATH, ResolveSecretPath)                               \
  _(UPDATE_USER, UpdateUser)                                              \
  _(TOGGLE_SECTION_CHECKED_STATE, ToggleSectionCheckedState)              \
  _(UPDATE_FROM_EDITOR, UpdateFromEditor)                                 \
  _(GET_EDITOR_DIAGNOSTIC_REPORT, GetEditorDiagnosticReport)              \
  _(MARK_ALL_THREADS_READ, MarkAllThreadsRead)                            \
  _(FOLDER_CONTAINED_THREAD_COUNT, FolderContainedThreadCount)            \
  _(MARK_ROOT_IDS_CHECKSUMMED, MarkRootIdsSafeToOpen)                     \
  _(GET_THREAD_ID_FOR_DOC_ID, GetThreadIdForDocId)                        \
  _(REMOVE_CONTACT, RemoveContact)                                        \
  _(UPDATE_FOLDER_OBJECT, UpdateFolderObject)                             \
  _(UPDATE_WORKGROUP_MEMBERS, UpdateWorkgroupMembers)                     \
  _(AUTOCOMPLETE_FIND_MATCHES, AutocompleteFindMatches)                   \
  _(CREATE_WORKGROUP, CreateWorkgroup)                                    \
  _(UPDATE_WORKGROUP, UpdateWorkgroup)                                    \
  _(MARK_SIGNALS_AS_SEEN, MarkSignalsAsSeen)                              \
  _(GET_COMPANY_MEMBER_IDS_BY_USER_IDS, GetCompanyMemberIdsByUserIds)     \
  _(RECORD_METRICS, RecordMetrics)                                        \
  _(LOAD_DATA, LoadData)                                                  \
  _(IS_SAFE_TO_OPEN, IsSafeToOpen)                                        \
  _(CREATE_SHARED_FOLDER, CreateSharedFolder)                             \
  _(LOAD_LOG_MESSAGES, LoadLogMessages)                                   \
  _(GET_FOLDER_IDS_BY_ROOT_FOLDER_ID, GetFolderIdsByRootFolderId)         \
  _(GET_HOVERCARD_INFO, GetHovercardInfo)                                 \
  _(DEBUG_CHECKSUM_DATA, DebugChecksumData)                               \
  _(UPDATE_COMPANY_MEMBERS, UpdateCompanyMembers)                         \
  _(DATABASE_IS_DIRTY, DatabaseIsDirty)                                   \
  _(UPDATE_COMPANY, UpdateCompany)                                        \
  _(PURGE_WORKGROUP, PurgeWorkgroup)                                      \
  _(DELETE_FOLDER_OBJECT, DeleteFolderObject)                             \
  _(RECORD_EDITOR_LOAD, RecordEditorLoad)                                 \
  _(SAVE_LOCAL_DOCUMENT_SNAPSHOT, SaveLocalDocumentSnapshot)              \
  _(GET_LOCAL_DOCUMENT_SNAPSHOTS, GetLocalDocumentSnapshots)              \
  _(JOIN_THREAD, JoinThread)                                              \
  _(RECORD_OBJECT_VISIT, RecordObjectVisit)                               \
  _(GET_ELEMENT_FRAME, GetElementFrame)                                   \
  _(GET_ELEMENT_RESOURCE_FILE_PATH, GetElementResourceFilePath)           \
  _(DEBUG_ELEMENT_CONFIG, DebugElementConfig)                             \
  _(RESOLVE_CHAT_SLUG, ResolveChatSlug)                                   \
  _(RESOLVE_FOLDER_SLUG, ResolveFolderSlug)                               \
  _(UPDATE_MESSAGE, UpdateMessage)                                        \
  _(SET_SIGNALS_READ, SetSignalsRead)                                     \
  _(GET_THREAD_IDS_WITH_TABLES_FROM_LIST, GetThreadIdsWithTablesFromList) \
  _(UPDATE_TASKS, UpdateTasks)                                            \
  _(CREATE_COLLECTION, CreateCollection)                                  \
  _(UPDATE_USER_LIMITED, UpdateUserLimited)                               \
  _(UPDATE_WORKGROUP_MEMBER, UpdateWorkgroupMember)                       \
  _(UPDATE_TAVREL_RECORD, UpdateTavrelRecord)                             \
  _(UPDATE_OBJECT_TAG, UpdateObjectTag)                                   \
  _(DELETE_TAVREL_RECORD_SUBSCRIPTION, DeleteTavrelRecordSubscription)    \
  _(THREAD_MARK_AS_UNREAD, ThreadMarkAsUnread)                            \
  _(CLEAR_RECEIPT, ClearReceipt)                                          \
  _(MARK_ANNOTATION_READ, MarkAnnotationRead)

// Those that may wait for the server.
#define SYNCER_SERVER_HANDLERS(_)                                       \
  _(UPDATE_INBOX, UpdateInbox)                                          \
  _(EDIT_PROFILE, EditProfile)                                          \
  _(SEARCH_AUTOCOMPLETE, SearchAutocomplete)                            \
  _(DOWNLOAD_OBJECT, DownloadObject)                                    \
  _(REQUEST_ACCESS, RequestAccess)                                      \
  _(RESTORE_DOCUMENT_VERSION, RestoreDocumentVersion)                   \
  _(FULL_TEXT_SEARCH, FullTextSearch)                                   \
  _(MOVE_FOLDER, MoveFolder)                                            \
  _(INVITE_ADDRESS_BOOK_CONTACTS, InviteAddressBookContacts)            \
  _(IMPORT_SERVICE_ADDRESS_BOOK, ImportServiceAddressBook)              \
  _(ADD_CONTACTS, AddContacts)                                          \
  _(REFETCH_FORMULA_IMPORTS, RefetchFormulaImports)                     \
  _(LOAD_OBJECT, LoadObject)                                            \
  _(RECOVER_THREAD, RecoverThread)                                      \
  _(JOIN_FOLDER, JoinFolder)                                            \
  _(WIPEOUT_THREAD, WipeoutThread)                                      \
  _(RESTORE_DOCUMENT_VERSION_FROM_HASH, RestoreDocumentVersionFromHash) \
  _(LOAD_DOCUMENT_VERSION, LoadDocumentVersion)                         \
  _(LOAD_DOCUMENT_VERSION_HISTORY, LoadDocumentVersionHistory)          \
  _(ELEMENT_LEAVE_FEEDBACK, ElementLeaveFeedback)                       \
  _(UPDATE_SPREADSHEET_LINK, UpdateSpreadsheetLink)                     \
  _(CONVERT_FOLDER_TO_WORKGROUP, ConvertFolderToWorkgroup)              \
  _(RESOLVE_INVITE_LINK, ResolveInviteLink)                             \
  _(UPDATE_INSIGHTS_DATA, UpdateInsightsData)                           \
  _(GET_INSIGHTS_DATA, GetInsightsData)                                 \
  _(UPDATE_WORKGROUP_CHAT_THREAD, UpdateWorkgroupChatThread)            \
  _(CAN_SHARE, CanShare)                                                \
  _(LOAD_WORKGROUP_DATA, LoadWorkgroupData)                             \
  _(LOAD_USER_DATA, LoadUserData)                                       \
  _(REFRESH_RECORD_LINKS, RefreshRecordLinks)                           \
  _(GET_TAVREL_RECORDS_RAW, GetTavrelRecordsRaw)                        \
  _(PERFORM_ZOOM_ACTION, PerformZoomAction)                             \
  _(CREATE_TAVREL_RECORD_SUBSCRIPTION, CreateTavrelRecordSubscription)  \
  _(UPDATE_TAVREL_RECORD_SUBSCRIPTION, UpdateTavrelRecordSubscription)  \
  _(QUANTIFY_TAVREL_RECORD_SPACE, QuantifyTavrelRecordSpace)            \
  _(GET_EXISTING_CHAT_THREAD_FOR_RECIPIENTS,                            \
    GetExistingChatThreadForRecipients)                                 \
  _(GET_TAVREL_GLOBAL_DESCRIBE, GetTavrelGlobalDescribe)                \
  _(SAVE_TAVREL_REPORT_SUBSCRIPTION, SaveTavrelReportSubscription)      \
  _(GENERATE_TAVREL_RECORD_SUBSCRIPTION_TEMPLATE,                       \
    GenerateTavrelRecordSubscriptionTemplate)                           \
  _(GET_REDACTED_TAVREL_DATA, GetRedactedTavrelData)                    \
  _(UPDATE_MAGIC_PASTE, UpdateMagicPaste)                               \
  _(GET_TAVREL_ACTION_DESCRIBE, GetTavrelActionDescribe)                \
  _(SUBMIT_TAVREL_ACTION, SubmitTavrelAction)                           \
  _(EDIT_TAVREL_RECORD_VIEW, EditTavrelRecordView)                      \
  _(REFRESH_RECORD_VIEWS, RefreshRecordViews)                           \
  _(DEBUG_ROOT, DebugRoot)                                              \
  _(GET_TAVREL_RECORD_DESCRIBE, GetTavrelRecordDescribe)                \
  _(GET_ORMIX_ACTIONS_FOR_RECORD, GetOrmixActionsForRecord)             \
  _(CHECK_THREAD_MEMBER_LIMIT, CheckThreadMemberLimit)                  \
  _(CHECK_FOLDER_MEMBER_LIMIT, CheckFolderMemberLimit)

#define SYNCER_HANDLERS(_) SYNCER_LOCAL_HANDLERS(_) SYNCER_SERVER_HANDLERS(_)

#endif  // SYNCER_APP_HANDLERS_HANDLER_TABLE_H_
