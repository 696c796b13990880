/*
 * Walks up from a folder by its parents, to gather members, find the workgroup of the root or tell
 * whether the folder lies in a subtree, and down through entries to find where an object is filed.
 * The walks remember the ids they have met and stop at a repeat. Changes to entries are made in
 * the caller's Edit and wait for its Commit, except in RemoveFolderObjectsOfObject, which commits
 * by itself.
 */
#include "syncer/app/handlers/folder_tree.h"

#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"

namespace syncer {

using proto::folders::FolderEnum;
using proto::folders::FolderObjectEnum;
using proto::teams::WorkgroupEnum;

std::string ParentId(const Storage& storage, const Folder& folder) {
  return storage.PresentId(folder.parent_id());
}

// Takes the members of one folder, then goes on to its parent while the folder inherits. If C
// inherits from B and B does not inherit from A, the result holds the members of C and B. Ids are
// added to what the set already has.
void CollectFolderMemberUserIds(Edit* edit, const std::string& folder_id,
                                std::set<std::string>* user_ids) {
  std::set<std::string> visited;
  std::string id = folder_id;
  while (visited.insert(id).second) {
    ForEachIn<FolderMember>(edit, "FolderMember/" + id,
                            [user_ids](const FolderMember* member) {
                              user_ids->insert(member->user_id());
                              return true;
                            });
    // Read after its members were collected, so a folder that is not stored still contributes the
    // members known for it.
    const Folder* folder = edit->Read<Folder>(id);
    if (!folder || folder->parent_id().empty() ||
        folder->inherit_mode() != FolderEnum::INHERIT) {
      return;
    }
    id = ParentId(*edit->storage(), *folder);
  }
}

// Null with true means a root without a workgroup; null with false means that something is not
// stored. Callers have to look at both.
bool ReadRootFolderWorkgroup(Edit* edit, const Folder& folder,
                             const Workgroup** workgroup) {
  *workgroup = nullptr;
  const Folder* root = &folder;
  if (!folder.full_path().empty()) {
    const std::string& path = folder.full_path();
    // The path lists ids from the root down, parted by commas: 'a,b,c' gives 'a'. Without a comma,
    // find returns npos and the whole path is the root's id.
    root = edit->Read<Folder>(path.substr(0, path.find(',')));
  } else {
    // One made here has no path until the server has seen it.
    std::set<std::string> visited;
    // In a ring this stops at the first folder met twice, which then serves as the root.
    while (root && !root->parent_id().empty() &&
           visited.insert(root->id()).second) {
      root = edit->Read<Folder>(root->parent_id());
    }
  }
  if (!root) return false;
  if (root->workgroup_id().empty()) return true;
  *workgroup = edit->Read<Workgroup>(root->workgroup_id());
  return *workgroup != nullptr;
}

bool IsOpenToCompany(const Workgroup& workgroup,
                     const std::string& company_id) {
  const auto& privacy = workgroup.company_privacy_settings();
  return workgroup.company_id() == company_id &&
         privacy.privacy_type() == WorkgroupEnum::OPEN &&
         privacy.company_mode() == WorkgroupEnum::EDIT;
}

bool Subtree::Contains(std::string folder_id) {
  // Up to the first folder that is known. Those on the way count as outside
  // until then, which is what a ring comes to.
  std::vector<std::string> way;
  // One call both asks and marks: it succeeds for an unknown folder and enters it as outside. With
  // the top T, A in T and B in A, asking for B enters B and A, stops at T, and then turns both to
  // true; a later question about A reads nothing.
  while (known_.try_emplace(folder_id, false).second) {
    way.push_back(folder_id);
    const auto folder = storage_.Read<Folder>(folder_id);
    // A missing folder leads to the empty id, which the constructor entered as outside, so the
    // loop ends there.
    folder_id = folder ? ParentId(storage_, *folder) : "";
  }
  // By now folder_id is the folder where the walk stopped, not the one asked about.
  const bool is_inside = known_[folder_id];
  for (const std::string& id : way) known_[id] = is_inside;
  return is_inside;
}

FolderObject* FindFolderObjectInFolder(Edit* edit, const std::string& object_id,
                                       const std::string& folder_id) {
  // Depth first, but not on the call stack: the server sets the depth.
  std::vector<std::string> entry_ids;  // yet to be looked at, the next one last
  std::set<std::string> visited;
  const auto enter = [&](const std::string& id) {
    if (!visited.insert(id).second) return;
    const auto ids = IndexIds(*edit->storage(), "FolderObject/folder/" + id);
    // Added in reverse, so that the first entry is taken first from the back. The contents of a
    // collection land on top and are looked at before the entries that follow it.
    entry_ids.insert(entry_ids.end(), ids.rbegin(), ids.rend());
  };
  enter(folder_id);
  while (!entry_ids.empty()) {
    FolderObject* entry = edit->Read<FolderObject>(entry_ids.back());
    entry_ids.pop_back();
    if (!entry) continue;
    // Compared before the kind is looked at, so that a folder can itself be what is searched for.
    if (entry->object_id() == object_id) return entry;
    if (entry->object_type() != FolderObjectEnum::FOLDER) continue;
    const Folder* folder = edit->Read<Folder>(entry->object_id());
    // Ordinary folders are not entered: what is filed in a subfolder is not filed here.
    if (folder && folder->folder_class() == FolderEnum::COLLECTION) {
      enter(folder->id());
    }
  }
  return nullptr;
}

std::vector<FolderObject*> EntriesOf(Edit* edit, const std::string& object_id) {
  // Gathered before anything is altered, so that a caller can change the entries once the walk
  // over the index is over.
  std::vector<FolderObject*> entries;
  ForEachIn<FolderObject>(edit, "FolderObject/object/" + object_id,
                          [&](FolderObject* entry) {
                            entries.push_back(entry);
                            return true;
                          });
  return entries;
}

FolderObject* FileObject(Edit* edit, const std::string& folder_id,
                         const std::string& object_id, bool first) {
  FolderObject* entry = CreateFolderObject(edit, folder_id, object_id,
                                           proto::access::ThreadAccess::OWN);
  entry->set_position(GenerateFolderPosition(edit, folder_id, first));
  return entry;
}

// The row stays, marked as deleted and without a position, so that the removal can be sent on.
// Nothing is committed here.
void RemoveFolderObject(Edit* edit, FolderObject* entry) {
  entry->set_position("");
  entry->set_deleted(true);
  edit->Changed(entry, {FolderObject::kPositionFieldNumber,
                        FolderObject::kDeletedFieldNumber});
}

bool RemoveFolderObjectsOfObject(Edit* edit, const std::string& object_id,
                                 const std::string& deletion_id) {
  for (FolderObject* entry : EntriesOf(edit, object_id)) {
    RemoveFolderObject(edit, entry);
    // Goes under the mark of `deleted`: see kUnmarked (answers.cc).
    if (!deletion_id.empty()) entry->set_deletion_id(deletion_id);
  }
  return edit->Commit();
}

}  // namespace syncer
