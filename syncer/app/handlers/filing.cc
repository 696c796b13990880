// Where threads, folders and contacts are filed.
//
// A folder's contents are the entries (FolderObject) that name it. An object
// moves by a new entry in the one folder and the end of its entry in the other.
// A folder knows its parent besides: an entry in any other folder is a mere
// link to it.

#include <algorithm>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_members.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::ThreadAccess;
using proto::folders::FolderEnum;

namespace {

// Whether one of an object's entries is listed in the folder.
bool IsListedIn(const std::vector<FolderObject*>& entries,
                const std::string& folder_id) {
  return std::any_of(
      entries.begin(), entries.end(), [&](const FolderObject* entry) {
        // An entry without a position does not count as listed, even if it names the folder.
        return entry->folder_id() == folder_id && !entry->position().empty();
      });
}

// Only marks the record. It stays in memory with its fields, and MoveFolderObject still reads the
// entry after deleting it.
template <typename T>
void Delete(Edit* edit, T* record) {
  record->set_deleted(true);
  edit->Changed(record, {T::kDeletedFieldNumber});
}

void SetParent(Edit* edit, Folder* folder, const std::string& parent_id) {
  folder->set_parent_id(parent_id);
  edit->Changed(folder, {Folder::kParentIdFieldNumber});
}

// Tells by the class of the listing folder whether entries may be taken out of it. Any class not
// named here, a new one included, refuses.
bool AllowsRemoval(FolderEnum::Class folder_class) {
  switch (folder_class) {
    case FolderEnum::STANDARD:
    case FolderEnum::DESKTOP:
    case FolderEnum::ARCHIVE:
    case FolderEnum::PERSONAL:
    case FolderEnum::COLLECTION:
      return true;
    default:
      return false;
  }
}

}  // namespace

// Turns a shared folder into one that only this user still has, in the archive: it is filed there,
// its other entries are ended, and the other members and the invited lose it. Everything goes
// through one edit, committed at the end.
bool Handlers::FolderDeleteAndArchive(
    const FolderDeleteAndArchive_Request& request,
    FolderDeleteAndArchive_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  const User* user = edit.Read<User>(user_id_, false);
  Folder* folder = edit.Read<Folder>(request.folder_id(), false);
  // The folder must not hold the archive, at any depth: filed into it, the two would contain each
  // other.
  if (!user || user->archive_folder_id().empty() || !folder ||
      folder->folder_type() != FolderEnum::SHARED ||
      Subtree(*edit.storage(), folder->id())
          .Contains(user->archive_folder_id())) {
    return false;
  }
  const std::string& archive_id = user->archive_folder_id();
  // Collected before the archive entry is made, so the new entry is not in this list.
  const std::vector<FolderObject*> entries = EntriesOf(&edit, folder->id());
  if (!IsListedIn(entries, archive_id)) {
    FileObject(&edit, archive_id, folder->id(), /*first=*/false);
  }
  // Goes under the mark of `parent_id`: see kUnmarked (answers.cc).
  folder->set_delete_and_archive(true);
  edit.Changed(folder);
  // The parent is written only if it differs, so an already archived folder does not report a
  // changed parent.
  if (ParentId(*edit.storage(), *folder) != archive_id) {
    SetParent(&edit, folder, archive_id);
  }

  for (FolderObject* entry : entries) {
    // Entries in the archive are spared, so one that was there before keeps its place.
    if (entry->folder_id() != archive_id) Delete(&edit, entry);
  }
  ForEachIn<FolderMember>(&edit, "FolderMember/" + folder->id(),
                          [&](FolderMember* member) {
                            // The user's own membership stays; without this check the user would
                            // lose the folder too.
                            if (member->user_id() != user_id_) {
                              Delete(&edit, member);
                            }
                            return true;
                          });
  // Invited people are in an index of their own, which the pass over the members does not reach.
  for (const std::string& id :
       IndexIds(*edit.storage(), "InvitedFolderMember/" + folder->id())) {
    WithdrawInvitation(&edit, id);
  }
  return edit.Commit();
}

bool Handlers::DeleteFolder(const DeleteFolder_Request& request,
                            DeleteFolder_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Folder* folder = edit.Read<Folder>(request.folder_id());
  if (!folder) return false;
  Delete(&edit, folder);
  metrics_->Record("delete_folder", {{"folder_id", folder->id()}});
  // The entries that list the folder are removed only after its deletion was committed; if that
  // fails, they stay.
  return edit.Commit() && RemoveFolderObjectsOfObject(&edit, folder->id(), "");
}

// Ends the entry in the old folder, makes one in the new folder unless the object is listed there
// already, and for a folder adjusts its parent where the moved entry was more than a link.
bool Handlers::MoveFolderObject(const MoveFolderObject_Request& request,
                                MoveFolderObject_Response*, Changes* changes) {
  if (ID::Type(request.new_folder_id()) != proto::id::FOLDER) return false;
  Edit edit(database_->storage(), changes);
  FolderObject* entry = edit.Read<FolderObject>(request.folder_object_id());
  if (!entry) return false;
  const std::string target_id =
      edit.storage()->PresentId(request.new_folder_id());
  // Nothing to move, which counts as success. A position in the request is not applied here;
  // UpdateFolderObject changes positions.
  if (target_id == entry->folder_id()) return edit.Commit();
  const User* user = edit.Read<User>(user_id_, false);
  // A folder must not go into itself or below itself. If A holds B, moving A into B would cut both
  // off from the rest of the tree.
  if (!user || !CanBeFiled(entry->object_id()) ||
      Subtree(*edit.storage(), entry->object_id()).Contains(target_id)) {
    return false;
  }

  Delete(&edit, entry);
  // The entry just deleted cannot be taken for one in the target, since it names another folder.
  // An object that is already listed in the target keeps its entry and position there, and the
  // move only ends the old one.
  if (!IsListedIn(EntriesOf(&edit, entry->object_id()), target_id)) {
    // A position in the request wins; add_to_end matters only when one has to be generated.
    CreateFolderObject(&edit, target_id, entry->object_id(), ThreadAccess::OWN)
        ->set_position(request.has_position()
                           ? request.position()
                           : GenerateFolderPosition(&edit, target_id,
                                                    request.add_to_end()));
  }
  if (entry->object_type() == proto::folders::FolderObjectEnum::FOLDER) {
    Folder* folder = edit.Read<Folder>(entry->object_id());
    if (!folder) return false;
    const std::string parent_id = ParentId(*edit.storage(), *folder);
    // The personal folder also lists what stands on the desktop.
    const bool is_on_desktop = folder->has_parent_id() &&
                               parent_id == user->desktop_folder_id() &&
                               entry->folder_id() == user->personal_folder_id();
    // Moving a link must not move the folder itself. If F has parent A and a link in B, moving the
    // entry from B to C leaves A as parent, while moving the one from A makes C the parent. An
    // entry in the personal folder counts like one in the parent if the parent is the desktop.
    if (parent_id == entry->folder_id() || is_on_desktop) {
      SetParent(&edit, folder, target_id);
    }
  }
  return edit.Commit();
}

// Changes an entry's position within its folder. No other field is taken from the request, so this
// cannot move the object elsewhere.
bool Handlers::UpdateFolderObject(const UpdateFolderObject_Request& request,
                                  UpdateFolderObject_Response*,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  FolderObject* entry = edit.Read<FolderObject>(request.folder_object_id());
  if (!entry) return false;
  TAKE(&edit, entry, request, position, kPositionFieldNumber);
  edit.Changed(entry);
  return edit.Commit();
}

bool Handlers::DeleteFolderObject(const DeleteFolderObject_Request& request,
                                  DeleteFolderObject_Response*,
                                  Changes* changes) {
  Edit edit(database_->storage(), changes);
  FolderObject* entry = edit.Read<FolderObject>(request.folder_object_id());
  if (!entry) return false;
  const Folder* folder = edit.Read<Folder>(entry->folder_id());
  // What decides is the folder that the entry is in, not the object that it lists. If that folder
  // cannot be read, the entry stays.
  if (!folder || !AllowsRemoval(folder->folder_class())) return false;
  RemoveFolderObject(&edit, entry);
  return edit.Commit();
}

}  // namespace syncer
