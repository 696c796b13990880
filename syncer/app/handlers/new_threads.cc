// Threads that the user begins or joins: chats and documents.

#include <algorithm>

#include "handlers.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/random.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/predicates.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::ThreadAccess;
using proto::folders::FolderEnum;
using proto::threads::ThreadEnum;

namespace {

constexpr char kUntitled[] = "Untitled";
constexpr int kMaxNames = 3;
// This bounds ShowPictures alone. AddOthers adds a picture id for everyone in the request, so a
// chat begun with five others holds six.
constexpr int kMaxPictures = 3;

// The chat that the request means, if the user has one with this person.
std::string ExistingChatId(Database* database,
                           const StartThread_Request& request) {
  // The title is tested by presence, so even an empty one rules the old chat out. The size test
  // also guards user_ids(0) below, which is read only when exactly one id is there.
  const bool may_exist =
      request.user_ids_size() == 1 && request.contacts().empty() &&
      request.folder_ids().empty() && !request.has_title() &&
      (!request.has_thread_class() || IsChat(request.thread_class()));
  std::string contact_id;
  if (!may_exist || !database->autocomplete()->GetContactIdForUserId(
                        request.user_ids(0), &contact_id)) {
    return "";
  }
  // A missing contact and a contact without a thread both end as an empty id, which StartThread
  // takes as "no chat yet".
  const auto contact = database->storage()->Read<Contact>(contact_id);
  return contact ? contact->thread_id() : "";
}

// "Ann, Bob, Cem + 2"
std::string JoinNames(const std::vector<std::string>& names) {
  // Five names give 3 shown and 2 hidden; no names give 0 and 0, and so an empty text. The
  // explicit int is needed because size() has another type than kMaxNames.
  const int shown = std::min<int>(names.size(), kMaxNames);
  std::string text;
  for (int i = 0; i < shown; ++i) text += (i == 0 ? "" : ", ") + names[i];
  const int hidden = static_cast<int>(names.size()) - shown;
  if (hidden > 0) text += " + " + std::to_string(hidden);
  return text;
}

// A new thread of the user's, open to its members.
Thread* CreateThread(Edit* edit, const std::string& id,
                     const std::string& user_id) {
  Thread* thread = edit->Create<Thread>(id);
  thread->set_author_id(user_id);
  thread->add_permits(proto::access::ALL);
  thread->add_reachable_permits(proto::access::ALL);
  return thread;
}

// A class in the request wins over the counts. Invited contacts count as people and folder ids
// count unread, so one person plus one folder is a group. With nobody and no folder the class
// stays unset.
void SetThreadClass(const StartThread_Request& request, Thread* thread) {
  // Entries are counted as they stand in the request, the user's own id among them.
  const int people = request.user_ids_size() + request.contacts_size();
  if (request.has_thread_class()) {
    thread->set_thread_class(request.thread_class());
  } else if (people > 1 || !request.folder_ids().empty()) {
    thread->set_thread_class(ThreadEnum::GROUP_CHAT);
  } else if (people == 1) {
    thread->set_thread_class(ThreadEnum::TWO_PERSON_CHAT);
  }
}

// The user is both the member and the one who added them. CreateDocument and JoinThread set
// further fields through the returned pointer, which they must do before Commit.
ThreadMember* CreateOwnMember(Edit* edit, const std::string& thread_id,
                              const std::string& user_id, int64_t now) {
  ThreadMember* member =
      edit->Create<ThreadMember>(ID::NewTempId(proto::id::THREAD_MEMBER));
  member->set_thread_id(thread_id);
  member->set_root_id(thread_id);
  member->set_user_id(user_id);
  member->set_added_usec(now);
  member->set_added_by(user_id);
  member->set_level(proto::threads::ThreadMemberEnum::PARTICIPANT);
  return member;
}

void AddFirstMessage(Edit* edit, const Message& request,
                     const std::string& user_id, int64_t now, Thread* thread) {
  const std::string id = ID::NewTempId(proto::id::MESSAGE);
  Message* message = edit->Create<Message>(id);
  // The merge has to come first: the setters after it then overwrite whatever id, thread, time or
  // author the request carried, while its type and text stay.
  message->MergeFrom(request);
  message->set_id(id);
  message->set_thread_id(thread->id());
  message->set_root_id(thread->id());
  message->set_created_usec(now);
  // This is the last field to be set before the snippet is copied from the message. The copy is by
  // value, so a field set later would be missing from the inbox.
  message->set_author_id(user_id);
  *thread->mutable_inbox_record()->mutable_snippet_message() = *message;
}

// Adds the people whom the user begins a chat with, and names it after them
// where it has no title. Answers how many they are.
int AddOthers(Edit* edit,
              const google::protobuf::RepeatedPtrField<std::string>& user_ids,
              const std::string& own_id, Thread* thread) {
  auto* inbox_record = thread->mutable_inbox_record();
  // With a single id the user's own picture is left out, so a chat of two shows just the other
  // person.
  if (user_ids.size() > 1) inbox_record->add_snippet_picture_user_ids(own_id);
  std::vector<std::string> names;
  int members = 0;
  for (const std::string& user_id : user_ids) {
    // The user's own row already comes from CreateOwnMember; a second one here would make them a
    // member twice.
    if (user_id == own_id) continue;
    CreateThreadMember(edit, thread->id(), user_id, ThreadAccess::OWN);
    // Counted before the user is read: somebody whose User row isn't stored is still a member with
    // a picture, and only lacks a name.
    ++members;
    inbox_record->add_snippet_picture_user_ids(user_id);
    const User* user = edit->Read<User>(user_id);
    if (!user) continue;
    // A single person is named in full, as "Ann B"; among several, first names do.
    names.push_back(user_ids.size() == 1 ? user->name() : user->first_name());
  }
  // Holds the names even when the thread has a title, and is set to an empty text when no name is
  // known.
  inbox_record->set_title_from_other_user_names(JoinNames(names));
  // The order is title, then names, then kUntitled. It reads the thread's title, so StartThread
  // must set that before it calls AddOthers.
  inbox_record->set_effective_title(thread->has_title() ? thread->title()
                                    : names.empty()     ? kUntitled
                                                        : JoinNames(names));
  return members;
}

// The inbox shows the user first and then others of the folder.
void ShowPictures(const std::string& own_id,
                  const std::set<std::string>& member_ids,
                  Thread::InboxRecord* inbox_record) {
  inbox_record->add_snippet_picture_user_ids(own_id);
  for (const std::string& id : member_ids) {
    // Tested before each addition, so the list ends at three: the user and the first two others in
    // the order of the set, which sorts by id.
    if (inbox_record->snippet_picture_user_ids_size() >= kMaxPictures) return;
    if (id != own_id) inbox_record->add_snippet_picture_user_ids(id);
  }
}

// A folder that a document made in `folder` is filed in as well, or none. False
// when that can't be told.
bool FindSecondFolder(Edit* edit, const User& user, const Folder& folder,
                      const std::set<std::string>& member_ids,
                      std::string* folder_id) {
  // folder_id is written only where there is a second folder. The caller passes an empty string
  // and reads an empty one as "none", whatever the true answer was reached by.
  if (folder.id() == user.starred_folder_id()) {
    *folder_id = user.personal_folder_id();
    return true;
  }
  // These two cases are settled before the workgroup is looked for, so a workgroup that isn't
  // stored yet can't refuse the document here.
  if (folder.inherit_mode() != FolderEnum::INHERIT ||
      member_ids.contains(user.id())) {
    return true;
  }
  // The user may write there only because the whole company may.
  const Workgroup* workgroup;
  // Success may still leave workgroup null, hence the test on the next line. False makes
  // CreateDocument give up before it creates a row.
  if (!ReadRootFolderWorkgroup(edit, folder, &workgroup)) return false;
  if (workgroup && IsOpenToCompany(*workgroup, user.company_id())) {
    *folder_id = user.archive_folder_id();
  }
  return true;
}

// Takes from the document that is copied what its cells and styles need.
void CopyDocumentSettings(const Document& source, Document* document) {
  // No cells are copied here. The copy is only marked INCOMPLETE when its source has table
  // metadata.
  if (source.table_metadatas().metadatas_size() > 0) {
    document->set_copy_cells_status(
        proto::threads::CopyCellsStatus::INCOMPLETE);
  }
  PUT_IF(document, source, document_style_options);
  if (source.import_range_metadatas_size() > 0) {
    document->set_need_refetch_formula_import(true);
  }
}

// Fills in the document itself. CreateDocument still has to add the shard characters and the
// spreadsheet theme, and to point the thread at it.
Document* CreateNewDocument(Edit* edit, const CreateDocument_Request& request,
                            const User& user, const std::string& thread_id,
                            int64_t now) {
  Document* document =
      edit->Create<Document>(ID::NewTempId(proto::id::DOCUMENT));
  document->set_thread_id(thread_id);
  document->set_root_id(thread_id);
  document->set_title(request.title());
  document->set_updated_usec(now);
  document->set_has_spreadsheets_cell_formats(true);
  // This and the country code are set without asking whether the request has them, so they are
  // present in the row as false and '' by default.
  document->set_has_10x_format(request.has_10x_format());
  document->set_country_code(request.country_code());
  // Only a document that is no copy gets these two options as explicit false; a copy takes over
  // its source's options instead.
  if (request.copy_document_id().empty()) {
    auto* options = document->mutable_document_style_options();
    options->set_capitalize_h3(false);
    options->set_bold_checklist_parents(false);
  } else {
    const Document* source = edit->Read<Document>(request.copy_document_id());
    // A source that isn't stored is no failure: the copy keeps the id that was asked for and goes
    // without the source's settings.
    document->set_copy_document_id(source ? source->id()
                                          : request.copy_document_id());
    if (source) CopyDocumentSettings(*source, document);
  }
  const auto& default_theme = user.user_preferences().default_theme();
  // The request's theme comes before the user's preference, and that before MODERN_THEME. Presence
  // decides, not the value.
  document->mutable_theme()->set_type(
      request.has_theme() ? request.theme()
      : user.user_preferences().has_default_theme()
          ? default_theme.type()
          : proto::threads::Theme::MODERN_THEME);
  // A type of 0 is treated like none, so the document gets no miniapp_mode for it.
  if (request.has_miniapp_type() && request.miniapp_type() != 0) {
    document->mutable_miniapp_mode()->set_type(request.miniapp_type());
  }
  PUT_IF(document, request, print_options);
  return document;
}

}  // namespace

// Ends in one of two ways: the message goes to the chat that the user already has with this
// person, or one edit makes a new thread with its members, folders and first message. The response
// names the thread in both.
bool Handlers::StartThread(const StartThread_Request& request,
                           StartThread_Response* response, Changes* changes) {
  // The message must not go to a chat when it is meant for something else.
  if (HasUnknownValue(request, request.kThreadClassFieldNumber)) return false;
  // Made before the look for their chat: where that can't be read, no second
  // one must begin.
  Edit edit(database_->storage(), changes);
  const std::string existing_id = ExistingChatId(database_, request);
  if (!existing_id.empty()) {
    response->set_thread_id(existing_id);
    // Just finding the chat is a success that writes nothing and records no metric.
    if (!request.has_message()) return true;
    SendMessage_Request send;
    SendMessage_Response sent;
    *send.mutable_message() = request.message();
    // Overwrites any thread id inside the request's message. SendMessage then works on `changes`
    // itself, and the edit above is never committed on this path.
    send.mutable_message()->set_thread_id(existing_id);
    return SendMessage(send, &sent, changes);
  }

  // Read once, so that the inbox position, the user's membership and the first message carry the
  // same time.
  const int64_t now = timestamp();
  const std::string id = ID::NewTempId(proto::id::THREAD);
  response->set_thread_id(id);
  Thread* thread = CreateThread(&edit, id, user_id_);
  if (request.thread_class() != ThreadEnum::CHANNEL) {
    thread->set_inbox_position(now);
  }
  // An empty title is left unset, so that AddOthers falls back to the names.
  if (!request.title().empty()) thread->set_title(request.title());
  SetThreadClass(request, thread);
  CreateOwnMember(&edit, id, user_id_, now);
  for (const std::string& folder_id : request.folder_ids()) {
    // A folder that isn't stored is passed over without failing the call, though SetThreadClass
    // has counted it.
    const Folder* folder = edit.Read<Folder>(folder_id);
    if (folder) CreateFolderObject(&edit, folder->id(), id, ThreadAccess::OWN);
  }
  if (request.has_message()) {
    AddFirstMessage(&edit, request.message(), user_id_, now, thread);
  }
  const int members = AddOthers(&edit, request.user_ids(), user_id_, thread);
  // Invited contacts come after the naming and never lend their name: a chat with contacts alone
  // is "Untitled".
  for (const auto& contact : request.contacts()) {
    CreateInvitedThreadMember(&edit, id, contact, ThreadAccess::OWN);
  }
  metrics_->Record("start_thread",
                   {{"num_recipients", std::to_string(members)},
                    {"num_invitees", std::to_string(request.contacts_size())}});
  return edit.Commit();
}

// Makes a thread, its document, the user's membership and one or two folder entries in a single
// edit. Everything that can refuse the request, save Commit, is asked before the first row is
// created.
bool Handlers::CreateDocument(const CreateDocument_Request& request,
                              CreateDocument_Response* response,
                              Changes* changes) {
  proto::rollouts::RolloutState rollout_state;
  database_->preferences()->GetRolloutState(&rollout_state);
  Edit edit(database_->storage(), changes);
  const User* user = edit.Read<User>(user_id_, false);
  if (!user) return false;
  // Only an absent folder id means the personal folder; one that is present but empty is looked up
  // as it is.
  const Folder* folder =
      edit.Read<Folder>(request.has_folder_id() ? request.folder_id()
                                                : user->personal_folder_id());
  if (!folder) return false;
  std::set<std::string> member_ids;
  // Collected once for two uses: whether a second folder is needed, and whose pictures a shared
  // document shows.
  CollectFolderMemberUserIds(&edit, folder->id(), &member_ids);
  std::string second_folder_id;
  if (!FindSecondFolder(&edit, *user, *folder, member_ids, &second_folder_id)) {
    return false;
  }

  const int64_t now = timestamp();
  const bool is_shared = folder->folder_type() == FolderEnum::SHARED;
  // 0 to 32767 is 15 bits. The same characters go into the thread's id and, further down, into the
  // document, and the two must agree.
  const std::string shard_chars = ID::Base64Url15(RandomUint32(0, 32767));
  const std::string id = ID::NewTempThreadId(shard_chars);
  response->set_thread_id(id);
  Thread* thread = CreateThread(&edit, id, user_id_);
  thread->set_inbox_position(now);
  thread->set_personal(!is_shared);
  // Presence counts, so even a mode of NONE records the user as the template's creator.
  if (request.has_template_mode()) {
    thread->set_template_mode(request.template_mode());
    thread->set_draft_template_creator_id(user_id_);
  }
  Document* document = CreateNewDocument(&edit, request, *user, id, now);
  document->set_shard_chars(shard_chars);
  if (rollout_state.spreadsheets_modern_font()) {
    document->set_spreadsheet_theme(proto::threads::MODERN_SPREADSHEET_THEME);
  }
  // The link runs both ways: the document was given the thread's id when it was made.
  thread->set_document_id(document->id());

  ThreadMember* member = CreateOwnMember(&edit, id, user_id_, now);
  member->set_folder_notification_level(folder->notification_level());
  if (folder->has_notification_settings()) {
    *member->mutable_folder_notification_settings() =
        folder->notification_settings();
  }
  // Both entries follow add_to_end, each in its own folder. The folder that was asked for is filed
  // first.
  FileObject(&edit, folder->id(), id, request.add_to_end());
  if (!second_folder_id.empty()) {
    FileObject(&edit, second_folder_id, id, request.add_to_end());
  }

  auto* inbox_record = thread->mutable_inbox_record();
  inbox_record->set_effective_title(kUntitled);
  if (is_shared) ShowPictures(user_id_, member_ids, inbox_record);
  if (request.has_miniapp_type()) {
    inbox_record->set_miniapp_mode_type(request.miniapp_type());
  }
  metrics_->Record("create_document", {{"folder_id", folder->id()}});
  return edit.Commit();
}

// Needs the user and the thread in storage and a JOIN permit on the thread. It answers false
// before changing anything when one of them is missing.
bool Handlers::JoinThread(const JoinThread_Request& request,
                          JoinThread_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  if (!edit.Read<User>(user_id_, false)) return false;
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread) return false;
  const auto& permits = thread->permits();
  // Looks for JOIN itself; a list that holds only ALL doesn't pass.
  if (std::find(permits.begin(), permits.end(), proto::access::JOIN) ==
      permits.end()) {
    return false;
  }
  ThreadMember* member =
      CreateOwnMember(&edit, thread->id(), user_id_, timestamp());
  member->set_joined_thread(true);
  thread->add_permits(proto::access::ALL);
  // The thread was read, not created here, so the edit has to be told which field changed. JOIN
  // stays in the list and ALL follows it.
  edit.Changed(thread, {Thread::kPermitsFieldNumber});
  return edit.Commit();
}

}  // namespace syncer
