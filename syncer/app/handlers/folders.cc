// New folders.
//
// A folder is listed where it was made by an entry there (FolderObject). A
// shared folder at the top of its own tree needs none.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::ThreadAccess;
using proto::folders::FolderEnum;

namespace {

// Fills what new folders have in common. Parent, path and color are left to the caller, who also
// commits. Request can be any message with an optional title; a title that was not given stays
// unset.
template <typename Request>
Folder* CreateFolder(Edit* edit, const Request& request,
                     const std::string& creator_id, FolderEnum::Type type,
                     FolderEnum::Class folder_class) {
  // The id is a temporary one, which is replaced when the folder is saved. Other rows made in the
  // same call refer to the folder by it.
  Folder* folder = edit->Create<Folder>(ID::NewTempId(proto::id::FOLDER));
  SET_IF(folder, request, title);
  folder->set_folder_type(type);
  folder->set_folder_class(folder_class);
  folder->set_creator_id(creator_id);
  folder->set_updated_usec(timestamp());
  folder->set_created_usec(timestamp());
  return folder;
}

void RecordCreation(Metrics* metrics, const Folder& folder) {
  metrics->Record("create_folder",
                  {{"folder_id", folder.id()},
                   {"folder_type", std::to_string(folder.folder_type())},
                   {"folder_class", std::to_string(folder.folder_class())}});
}

}  // namespace

// The path is left unset, which is why ReadRootFolderWorkgroup climbs by the parents for such a
// folder.
bool Handlers::CreateChildFolder(const CreateChildFolder_Request& request,
                                 CreateChildFolder_Response* response,
                                 Changes* changes) {
  Edit edit(database_->storage(), changes);
  const Folder* parent = edit.Read<Folder>(request.parent_id());
  if (!parent) return false;
  // Both must hold: a SHARED parent of the class ARCHIVE gets a PRIVATE child.
  const bool is_shared = parent->folder_class() == FolderEnum::STANDARD &&
                         parent->folder_type() == FolderEnum::SHARED;
  Folder* folder =
      CreateFolder(&edit, request, user_id_,
                   is_shared ? FolderEnum::SHARED : FolderEnum::PRIVATE,
                   FolderEnum::STANDARD);
  // Taken from the folder that was read, not from the request, whose id may be a temporary one
  // that has since been replaced.
  folder->set_parent_id(parent->id());
  SET_IF(folder, request, color);

  FileObject(&edit, parent->id(), folder->id(), request.add_to_end());
  response->set_folder_id(folder->id());
  RecordCreation(metrics_, *folder);
  return edit.Commit();
}

// Needs the user's own row to be stored and refuses otherwise. No entry is made for the folder.
bool Handlers::CreateSharedFolder(const CreateSharedFolder_Request& request,
                                  CreateSharedFolder_Response* response,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  if (!edit.Read<User>(user_id_, false)) return false;
  Folder* folder = CreateFolder(&edit, request, user_id_, FolderEnum::SHARED,
                                FolderEnum::STANDARD);
  // A path of one id makes the folder its own root, so a search for the root ends at the folder
  // itself.
  folder->set_full_path(folder->id());
  SET_IF(folder, request, color);
  response->set_folder_id(folder->id());
  RecordCreation(metrics_, *folder);
  return edit.Commit();
}

// Checks all that the request names before it creates the first row, so a refusal leaves no
// changes. Then it makes the collection, its entry in the starred folder, and an entry in the
// collection for each object.
bool Handlers::CreateCollection(const CreateCollection_Request& request,
                                CreateCollection_Response* response,
                                Changes* changes) {
  Edit edit(database_->storage(), changes);
  if (!edit.Read<User>(user_id_, false)) return false;
  // Keeps the entries found while checking, so that the second loop need not read and check them
  // again.
  std::vector<FolderObject*> moved;
  for (const std::string& id : request.folder_object_ids()) {
    FolderObject* entry = edit.Read<FolderObject>(id);
    if (!entry || !CanBeFiled(entry->object_id())) return false;
    moved.push_back(entry);
  }
  for (const std::string& id : request.object_ids()) {
    if (!CanBeFiled(id)) return false;
  }
  const Folder* starred = edit.Read<Folder>(request.parent_id());
  // A collection can be made in a starred folder and nowhere else; an ordinary parent is refused.
  if (!starred || starred->folder_class() != FolderEnum::STARRED) return false;

  Folder* collection = CreateFolder(
      &edit, request, user_id_, starred->folder_type(), FolderEnum::COLLECTION);
  collection->set_parent_id(starred->id());
  // Its own id, although it has a parent: by its path, the collection counts as a root.
  collection->set_full_path(collection->id());
  FolderObject* entry = CreateFolderObject(&edit, starred->id(),
                                           collection->id(), ThreadAccess::OWN);
  // This position is for the collection among the starred entries, not for its contents.
  SET_IF(entry, request, position);

  // The server gives the contents their positions.
  for (FolderObject* old_entry : moved) {
    // An entry is not moved but replaced: the old one is marked as deleted and a new one made in
    // the collection. Unlike in RemoveFolderObject, the old position stays, so one field is dirty.
    old_entry->set_deleted(true);
    edit.Changed(old_entry, {FolderObject::kDeletedFieldNumber});
    CreateFolderObject(&edit, collection->id(), old_entry->object_id(),
                       ThreadAccess::OWN);
  }
  for (const std::string& id : request.object_ids()) {
    // The editor may still use a temporary id for an object that has been saved. Entries found by
    // folder_object_ids carry the object id they were stored with.
    CreateFolderObject(&edit, collection->id(), edit.storage()->PresentId(id),
                       ThreadAccess::OWN);
  }
  response->set_folder_id(collection->id());
  return edit.Commit();
}

}  // namespace syncer
