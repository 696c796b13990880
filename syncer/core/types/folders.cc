// Folders, what is in them and who may see them.

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/order.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/known_type.h"

namespace syncer::types {
namespace {

// Decides in which lists folders, their contents, members and invitations stand, and what follows
// when a folder made here gets its id. Entries() gives a list's name, the sort key and whether the
// record belongs there, so a deleted record still names its lists. Those names end in an id where
// a list belongs to one folder or object, and Folder::ReplaceId() relies on that to move them.
class Folder : public KnownType<syncer::Folder, proto::id::FOLDER> {
 public:
  // The editor is never told of a folder that changed in its place.
  void AddIndexChanges(const AnyRecord&, Changes*) const override {}

  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    // No index begins with "Workgroup/" and a folder's id, but the editor is
    // told of the new name all the same.
    Index(storage->db())
        .ReplaceId(batch, old_id, new_id,
                   {"FolderObject/folder", "FolderObject/object",
                    "FolderMember", "InvitedFolderMember", "Workgroup"},
                   changes);
    // A folder may be referred to as the container, as the object inside another folder or as the
    // parent of a subfolder, hence the several types and fields.
    storage->ReplaceIdInDirtyObjects(
        batch, old_id, new_id,
        {proto::id::FOLDER_OBJECT, proto::id::FOLDER_MEMBER,
         proto::id::INVITED_FOLDER_MEMBER, proto::id::FOLDER},
        {"folder_id", "root_id", "object_id", "full_path", "parent_id"});
  }

  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    // Inaccessible folders reach the search as well; the flag matters to the lists below.
    local_indexes->autocomplete()->AddFolder(Cast(record));
  }

 protected:
  // Both lists are sorted by affinity. A root shared folder of class STANDARD stands in both, and
  // an inaccessible one in neither.
  std::vector<IndexEntry> Entries(const syncer::Folder& folder) const override {
    const std::string affinity = EncodeOrderedDouble(folder.affinity());
    const bool accessible = !folder.inaccessible();
    return {{"Folder/standard/shared", affinity,
             accessible && folder.is_root_shared_folder()},
            {"Folder/affinity", affinity,
             accessible && folder.folder_class() ==
                               proto::folders::FolderEnum::STANDARD}};
  }
};

class FolderObject
    : public KnownType<syncer::FolderObject, proto::id::FOLDER_OBJECT> {
 protected:
  // Keys sort upwards, so the position is reversed: aaa becomes ZZZ~ and aab becomes ZZY~, which
  // puts aab first. Without a position the object is missing from its folder's list, but is still
  // found by object_id.
  std::vector<IndexEntry> Entries(
      const syncer::FolderObject& object) const override {
    // The highest position comes first.
    return {{"FolderObject/folder/" + object.folder_id(),
             Order::Reverse(object.position()),
             !object.deleted() && !object.position().empty()},
            {"FolderObject/object/" + object.object_id(), object.id(),
             !object.deleted()}};
  }
};

class FolderMember
    : public KnownType<syncer::FolderMember, proto::id::FOLDER_MEMBER> {
 protected:
  // A member who is active but disabled is left out; an invitation has no such second condition.
  std::vector<IndexEntry> Entries(
      const syncer::FolderMember& member) const override {
    return {{"FolderMember/" + member.folder_id(), member.id(),
             IsActive(member) && !member.disabled()}};
  }
};

class InvitedFolderMember : public KnownType<syncer::InvitedFolderMember,
                                             proto::id::INVITED_FOLDER_MEMBER> {
 protected:
  std::vector<IndexEntry> Entries(
      const syncer::InvitedFolderMember& member) const override {
    return {{"InvitedFolderMember/" + member.folder_id(), member.id(),
             IsActive(member)}};
  }
};

}  // namespace

Types FolderTypes() {
  return {new Folder, new FolderObject, new FolderMember,
          new InvitedFolderMember,
          new KnownType<syncer::FolderUser, proto::id::FOLDER_USER>};
}

}  // namespace syncer::types
