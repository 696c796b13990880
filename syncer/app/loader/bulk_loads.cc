// The screens of the editor. Those that are not here load nothing.

#include <algorithm>

#include "syncer.pb.h"
#include "syncer/app/loader/js_syncer_loader.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using BulkLoad = LoadData_Request_BulkLoad;

// Picks the loader by the type of screen. Where a screen is about one user, folder or workgroup,
// arg0 holds its id; the lists of a scroll come from the request itself.
void JsSyncerLoader::LoadBulk(const BulkLoad& load) {
  switch (load.type()) {
    case BulkLoad::INBOX:
      return LoadInbox();
    case BulkLoad::THREAD:
    case BulkLoad::THREAD_COPY:
      return LoadThread(load);
    case BulkLoad::FOLDER_GRID_SCROLL:
      return LoadFolderGridScroll();
    case BulkLoad::MESSAGE_LIST_SCROLL:
      return LoadMessageListScroll();
    case BulkLoad::SIDEBAR:
      return LoadSidebar(load.arg0());
    case BulkLoad::FOLDER:
      return LoadFolder(load.arg0());
    case BulkLoad::WORKGROUP:
    case BulkLoad::WORKGROUP_HOMEPAGE:
      return LoadWorkgroup(load.arg0());
    case BulkLoad::ALL_DOCUMENTS:
      return LoadAllDocuments();
    default:
      return;
  }
}

void JsSyncerLoader::LoadInbox() {
  const auto* index = LoadIndex("Thread/all");
  // The index may be shorter than the first chunk: with 3 entries the loop ends after 3. The type
  // is spelled out because std::min needs both sides to have the same one.
  const int count =
      std::min<int>(index->entries_size(), LoadData::INBOX_INITIAL_CHUNK_SIZE);
  for (int i = 0; i < count; ++i) {
    const Thread* thread = Load<Thread>(index->entries(i).object_id());
    // A thread that cannot be loaded still uses up its place in the chunk; no later one moves up.
    if (!thread) continue;
    for (const std::string& id :
         thread->inbox_record().snippet_picture_user_ids()) {
      LoadObject(id);
    }
  }
}

void JsSyncerLoader::LoadMessageListScroll() {
  for (const std::string& id : request_.object_ids()) {
    if (ID::IsMessageId(id)) LoadObject(id);
  }
  LoadMessageAnnotations();
}

// Looks for folder objects first, and takes threads just when there are none. For a folder object
// and a thread together, the thread is not loaded here.
void JsSyncerLoader::LoadFolderGridScroll() {
  bool has_folder_objects = false;
  for (const std::string& id : request_.object_ids()) {
    if (ID::Type(id) != proto::id::FOLDER_OBJECT) continue;
    has_folder_objects = true;
    LoadFolderObject(id);
  }
  if (has_folder_objects) return;
  for (const std::string& id : request_.object_ids()) {
    if (ID::Type(id) == proto::id::THREAD) LoadThreadWithThumbnail(id);
  }
}

// The two indexes in the middle are loaded even if there is no such user; the rest needs the
// record.
void JsSyncerLoader::LoadSidebar(const std::string& user_id) {
  const User* user = Load<User>(user_id);
  if (user && user->has_company_data()) {
    LoadObject(user->company_data().id());
  }
  if (user) {
    for (const auto& account : user->accounts()) {
      // The user's own account can be in the list and has been loaded above.
      if (account.user_id() != user_id) LoadObject(account.user_id());
    }
  }
  LoadIndex("Signal/all");
  LoadIndex("UserRequest/all");
  if (user && user->has_sidebar_folder_id()) {
    LoadObject(user->sidebar_folder_id());
  }
  if (user && user->has_starred_folder_id()) {
    LoadObject(user->starred_folder_id());
    LoadIndex("FolderObject/folder/" + user->starred_folder_id(), true);
  }
}

void JsSyncerLoader::LoadFolder(const std::string& folder_id) {
  LoadObject(folder_id);
  // The index key is built from what PresentId gives for the folder, while the object is asked for
  // by the id as it came.
  LoadIndex("FolderObject/folder/" +
            database_->storage()->PresentId(folder_id));
}

void JsSyncerLoader::LoadWorkgroup(const std::string& workgroup_id) {
  const Workgroup* workgroup = Load<Workgroup>(workgroup_id);
  LoadIndex("Thread/workgroup/" +
            database_->storage()->PresentId(workgroup_id));
  // The threads are loaded without the workgroup record, but the folder is known just through it.
  if (workgroup && workgroup->has_folder_id()) {
    LoadFolder(workgroup->folder_id());
  }
  metrics_->Record("open_workgroup");
}

void JsSyncerLoader::LoadAllDocuments() {
  LoadIndex("Folder/standard/shared");
  LoadIndex("Workgroup/all");
  LoadIndex("Thread/shared");
}

}  // namespace syncer
