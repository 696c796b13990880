// Which object a link or another object means, and the recent ones.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"
#include "syncer/core/storage/edit.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Looks only in the local index. A document that is not in it fails the call and leaves the
// response empty.
bool Handlers::GetThreadIdForDocId(const GetThreadIdForDocId_Request& request,
                                   GetThreadIdForDocId_Response* response,
                                   Changes*) {
  std::string id;
  if (!database_->local_indexes()->GetThreadIdForDocId(request.document_id(),
                                                       &id)) {
    return false;
  }
  response->set_thread_id(id);
  return true;
}

bool Handlers::ResolveSecretPath(const ResolveSecretPath_Request& request,
                                 ResolveSecretPath_Response* response,
                                 Changes*) {
  std::string id;
  if (!database_->autocomplete()->GetIdForSecretPath(request.secret_path(),
                                                     &id)) {
    return false;
  }
  // The path gives an id without saying what it is, so the type within the id picks the field.
  // Whatever is not a folder is answered as a thread.
  if (ID::Type(id) == proto::id::FOLDER) {
    response->set_folder_id(id);
  } else {
    response->set_thread_id(id);
  }
  return true;
}

// Slugs of threads and of folders are looked up separately, so here the caller must know which
// kind it has, unlike with a secret path.
bool Handlers::ResolveChatSlug(const ResolveChatSlug_Request& request,
                               ResolveChatSlug_Response* response, Changes*) {
  std::string id;
  if (!database_->autocomplete()->GetIdForThreadSlug(request.url_slug(), &id)) {
    return false;
  }
  response->set_thread_id(id);
  return true;
}

bool Handlers::ResolveFolderSlug(const ResolveFolderSlug_Request& request,
                                 ResolveFolderSlug_Response* response,
                                 Changes*) {
  std::string id;
  if (!database_->autocomplete()->GetIdForFolderSlug(request.url_slug(), &id)) {
    return false;
  }
  response->set_folder_id(id);
  return true;
}

bool Handlers::GetThreadIdsWithTablesFromList(
    const GetThreadIdsWithTablesFromList_Request& request,
    GetThreadIdsWithTablesFromList_Response* response, Changes*) {
  // Succeeds even when no thread passes the filter; the list is then empty.
  std::vector<std::string> ids;
  database_->autocomplete()->FilterThreadsWithTables(
      {request.thread_ids().begin(), request.thread_ids().end()}, &ids);
  response->mutable_thread_ids()->Assign(ids.begin(), ids.end());
  return true;
}

// Puts the visited thread or folder at the front of the recent items in the user's sidebar folder.
// It fails for other types of object, and when the user, the sidebar folder's id or the folder
// itself is lacking. Those checks all come before the first change to the folder.
bool Handlers::RecordObjectVisit(const RecordObjectVisit_Request& request,
                                 RecordObjectVisit_Response*,
                                 Changes* changes) {
  const proto::id::Type type = ID::Type(request.object_id());
  if (type != proto::id::THREAD && type != proto::id::FOLDER) return false;
  Edit edit(database_->storage(), changes);
  const User* user = edit.Read<User>(user_id_, false);
  if (!user || !user->has_sidebar_folder_id()) return false;
  Folder* folder = edit.Read<Folder>(user->sidebar_folder_id());
  if (!folder) return false;

  // The new id and the old ones all go through PresentId before they are compared, so two ids that
  // it maps to the same one count as one object.
  const std::string object_id = edit.storage()->PresentId(request.object_id());
  auto* items = folder->mutable_generated_sidebar()->mutable_recent_items();
  // This has to be a copy, as Clear empties the list that it is taken from.
  const auto old_items = *items;
  items->Clear();
  auto* item = items->Add();
  item->set_object_type(type == proto::id::THREAD
                            ? proto::affinity::ObjectType::THREAD
                            : proto::affinity::ObjectType::FOLDER);
  item->set_object_id(object_id);
  item->set_priority(request.priority());
  // The other items keep their order, priority and stored id. With A, B, C in the list, a visit to
  // B gives B, A, C, and a visit to D gives D, A, B, C.
  for (const auto& old_item : old_items) {
    if (edit.storage()->PresentId(old_item.object_id()) != object_id) {
      *items->Add() = old_item;
    }
  }
  edit.Changed(folder);  // the server keeps a list of its own
  // The visit counts as recorded only if the commit succeeds, so its result is the answer.
  return edit.Commit();
}

}  // namespace syncer
