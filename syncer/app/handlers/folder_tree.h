// Folders within folders, and what is filed in them.
//
// A folder knows its parent; members of a folder are members of those below it
// as long as they inherit. Stored parents may form a ring: every walk here ends
// all the same.

#ifndef SYNCER_APP_HANDLERS_FOLDER_TREE_H_
#define SYNCER_APP_HANDLERS_FOLDER_TREE_H_

#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace syncer {

class Edit;
class Folder;
class FolderObject;
class Storage;
class Workgroup;

// The id that the folder's parent has by now; empty when it has none. Compare
// this, never `parent_id`: a folder of the server's that was moved into a new
// one keeps that one's temporary id until the move is saved.
std::string ParentId(const Storage& storage, const Folder& folder);

// Adds the users who are members of the folder, by it or by those above it.
void CollectFolderMemberUserIds(Edit* edit, const std::string& folder_id,
                                std::set<std::string>* user_ids);

// The workgroup that the folder's root belongs to, or null. False when the root
// or its workgroup is not stored.
bool ReadRootFolderWorkgroup(Edit* edit, const Folder& folder,
                             const Workgroup** workgroup);

// Whether everybody in the company may write in the workgroup's folders.
bool IsOpenToCompany(const Workgroup& workgroup, const std::string& company_id);

// A folder and all that lie below it, by their parents. However many folders it
// is asked about, it reads none twice. For the time of one call.
class Subtree {
 public:
  Subtree(const Storage& storage, const std::string& top_id)
      : storage_(storage), known_{{"", false}, {top_id, true}} {}

  bool Contains(std::string folder_id);

 private:
  const Storage& storage_;
  std::unordered_map<std::string, bool> known_;  // the answers, by folder
};

// The entry that files an object in a folder, or in a collection within it.
// Null when there is none.
FolderObject* FindFolderObjectInFolder(Edit* edit, const std::string& object_id,
                                       const std::string& folder_id);

// All entries of an object, in whatever folder.
std::vector<FolderObject*> EntriesOf(Edit* edit, const std::string& object_id);

// Files an object, which must pass CanBeFiled, in a folder with the access OWN,
// at a position that GenerateFolderPosition gives.
FolderObject* FileObject(Edit* edit, const std::string& folder_id,
                         const std::string& object_id, bool first);

// Takes an entry out of its folder.
void RemoveFolderObject(Edit* edit, FolderObject* entry);

// Takes an object out of all folders, and commits. The deletion id, where there
// is one, joins what was deleted together.
bool RemoveFolderObjectsOfObject(Edit* edit, const std::string& object_id,
                                 const std::string& deletion_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_FOLDER_TREE_H_
