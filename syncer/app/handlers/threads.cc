// Threads that exist: starring and deleting them.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

// Both directions share one path: an entry found for the object is taken out first, and starring
// then files a new one. Starring again thus moves an object, while unstarring returns true just
// when there was an entry to remove. Ids of the wrong type are turned down before an Edit exists,
// so they leave no change.
bool Handlers::Star(const Star_Request& request, Star_Response*,
                    Changes* changes) {
  if (!CanBeFiled(request.object_id()) ||
      (request.has_folder_id() &&
       ID::Type(request.folder_id()) != proto::id::FOLDER)) {
    return false;
  }
  Edit edit(database_->storage(), changes);
  const User* user = edit.Read<User>(user_id_, false);
  if (!user || !user->has_starred_folder_id()) return false;
  const std::string object_id = edit.storage()->PresentId(request.object_id());
  const proto::id::Type type = ID::Type(object_id);
  if (type == proto::id::THREAD) {
    if (Thread* thread = edit.Read<Thread>(object_id)) {
      thread->set_starred(request.starred());
      edit.Changed(thread);
      // The flag is committed apart from the entries, so it is written even when unstarring finds
      // no entry and the call returns false.
      if (!edit.Commit()) return false;
    }
  }

  const std::string folder_id =
      request.has_folder_id() ? edit.storage()->PresentId(request.folder_id())
                              : user->starred_folder_id();
  const std::string kind = type == proto::id::THREAD ? "thread" : "folder";
  const std::map<std::string, std::string> arguments = {
      {kind + "_id", object_id}};
  // The search also goes down into collections below the folder, so the entry removed may lie
  // deeper than folder_id itself.
  FolderObject* entry = FindFolderObjectInFolder(&edit, object_id, folder_id);
  if (entry) {
    // Removal is committed before the new entry is filed. With entries at 'aaa' and 'aab',
    // restarring the one at 'aab' leaves 'aaa', and the new entry gets 'aab' again. No unstar is
    // recorded for such a move.
    RemoveFolderObject(&edit, entry);
    if (!request.starred()) metrics_->Record("unstar_" + kind, arguments);
    if (!edit.Commit()) return false;
  }
  if (!request.starred()) return entry != nullptr;
  FileObject(&edit, folder_id, object_id, /*first=*/false);
  metrics_->Record("star_" + kind, arguments);
  return edit.Commit();
}

bool Handlers::DeleteThread(const DeleteThread_Request& request,
                            DeleteThread_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread) return false;
  // Joins the thread, its entries and the one in the trash, so that all can be
  // brought back together.
  const std::string deletion_id =
      thread->has_document_id() ? ID::RandomHexId().substr(0, 12) : "";
  thread->set_deleted(true);
  // Goes under the mark of `deleted`: see kUnmarked (answers.cc).
  thread->set_deletion_id(deletion_id);
  edit.Changed(thread, {Thread::kDeletedFieldNumber});
  metrics_->Record("delete_thread", {{"thread_id", thread->id()}});
  // The old entries must go before the trash entry is filed: removal goes by the object, and would
  // take the new entry too.
  if (!edit.Commit() ||
      !RemoveFolderObjectsOfObject(&edit, thread->id(), deletion_id)) {
    return false;
  }

  const User* user = edit.Read<User>(user_id_);
  // Without a document the deletion id is empty, and the thread is deleted without an entry in the
  // trash.
  if (user && user->has_trash_folder_id() && !deletion_id.empty()) {
    FileObject(&edit, user->trash_folder_id(), thread->id(), /*first=*/false)
        ->set_deletion_id(deletion_id);
  }
  if (user && user->has_sidebar_folder_id() &&
      thread->thread_class() == proto::threads::ThreadEnum::CHANNEL) {
    // The sidebar lists channels: the editor shall draw it anew.
    Folder* sidebar = edit.Read<Folder>(user->sidebar_folder_id());
    if (sidebar) edit.Changed(sidebar);
  }
  return edit.Commit();
}

}  // namespace syncer
