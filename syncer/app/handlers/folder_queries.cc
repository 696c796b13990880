// What the editor asks about folders. Nothing here changes anything.

#include <algorithm>
#include <functional>
#include <set>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::folders::FolderEnum;
using proto::folders::FolderObjectEnum;

namespace {

// A folder that is to be moved.
class MovedFolder {
 public:
  // Works out the parent and the subtree once, as CanMoveTo is asked for each candidate. The
  // storage is kept by reference and must outlive this object, while the folder is copied.
  MovedFolder(const Storage& storage, const Folder& folder)
      : storage_(storage),
        folder_(folder),
        parent_id_(ParentId(storage, folder)),
        subtree_(storage, folder.id()) {}

  // A move to the present parent would change nothing, so that one is no target. A folder that
  // belongs to a workgroup may go into private folders only.
  bool CanMoveTo(const Folder& target) {
    const bool is_in_workgroup =
        folder_.has_workgroup_id() || folder_.direct_workgroup_ids_size() > 0;
    return target.id() != parent_id_ &&
           (!is_in_workgroup || target.folder_type() == FolderEnum::PRIVATE) &&
           !Contains(target);
  }

 private:
  // Whether the other is this folder or stands below it. The paths are the
  // server's, the parents may be newer.
  bool Contains(const Folder& other) {
    // The path of a folder below contains this one's: 'aaaAO000001' is found in
    // 'aaaAO000001,bbbAO000001'. An empty path would be found in every other, so a folder without
    // one relies on the parents alone. The parents also catch a folder moved in whose own path is
    // still the old one.
    const std::string& path = folder_.full_path();
    return other.id() == folder_.id() ||
           (!path.empty() &&
            other.full_path().find(path) != std::string::npos) ||
           subtree_.Contains(ParentId(storage_, other));
  }

  const Storage& storage_;
  const Folder folder_;
  const std::string parent_id_;
  Subtree subtree_;
};

// How good a target the folder is; none when not above 0. Affinity counts most,
// then how new it is. The user's own folders come first.
double RankTarget(const Folder& folder) {
  // The divisor keeps the time small beside affinity: 1.7e15 microseconds add 0.17, so with an
  // affinity of 0.5 the rank is 0.67.
  const double rank =
      static_cast<double>(folder.updated_usec()) / 1e16 + folder.affinity();
  switch (folder.folder_class()) {
    case FolderEnum::STANDARD:
      return rank;
    case FolderEnum::PERSONAL:
    case FolderEnum::TRASH:
      // Large enough to pass ordinary ranks, and it keeps these folders above 0 even when they
      // were not used at all.
      return rank + 100000;
    default:
      return 0;
  }
}

}  // namespace

bool Handlers::GetMoveTargetFolders(const GetMoveTargetFolders_Request& request,
                                    GetMoveTargetFolders_Response* response,
                                    Changes*) {
  const Storage& storage = *database_->storage();
  // Stays empty for a thread or another object, and then the limits on moving a folder don't
  // apply.
  std::optional<MovedFolder> moved;
  if (ID::Type(request.object_id()) == proto::id::FOLDER) {
    const auto folder = storage.Read<Folder>(request.object_id());
    if (!folder) return false;
    // A folder of another class can't be moved. That is no failure: the answer is just an empty
    // list.
    if (folder->folder_class() != FolderEnum::STANDARD) return true;
    moved.emplace(storage, *folder);
  }
  // Made comparable with the ids from autocomplete, as the request may carry a temporary one.
  const std::string current_id = storage.PresentId(request.current_folder_id());
  std::vector<std::string> ids;
  database_->autocomplete()->GetFolderIds(&ids);

  std::vector<std::pair<double, std::string>> targets;
  for (const std::string& id : ids) {
    if (id == current_id) continue;
    const auto folder = database_->LoadObject<Folder>(id);
    if (!folder || folder->inaccessible()) continue;
    const double rank = RankTarget(*folder);
    if (rank > 0 && (!moved || moved->CanMoveTo(*folder))) {
      targets.emplace_back(rank, id);
    }
  }
  // Sorts by falling rank and, where ranks are equal, by falling id, so the order is the same on
  // each call.
  std::sort(targets.begin(), targets.end(), std::greater<>());
  for (const auto& target : targets) response->add_folder_ids(target.second);
  return true;
}

bool Handlers::FolderContainedThreadCount(
    const FolderContainedThreadCount_Request& request,
    FolderContainedThreadCount_Response* response, Changes*) {
  const Storage& storage = *database_->storage();
  // Serves as the queue of a walk through the subtree, starting with the folder asked for. An id
  // that is unknown has no entries and gives a count of 0.
  std::vector<std::string> folder_ids = {
      storage.PresentId(request.folder_id())};
  // Lets each folder in only once. Without it, folders that are each other's parents would keep
  // the walk going forever.
  std::set<std::string> seen(folder_ids.begin(), folder_ids.end());
  int count = 0;
  for (size_t i = 0; i < folder_ids.size(); ++i) {
    // A copy, since adding to the list below may move its elements in memory.
    const std::string folder_id = folder_ids[i];
    for (const std::string& id :
         IndexIds(storage, "FolderObject/folder/" + folder_id)) {
      const auto entry = storage.Read<FolderObject>(id, false);
      // An entry without a position doesn't count as lying in the folder.
      if (!entry || entry->deleted() || entry->position().empty()) continue;
      // Counts entries, not distinct threads: one listed twice counts twice.
      if (entry->object_type() == FolderObjectEnum::THREAD) ++count;
      if (entry->object_type() != FolderObjectEnum::FOLDER) continue;
      // Mere links to folders elsewhere don't count.
      const auto folder = storage.Read<Folder>(entry->object_id(), false);
      if (folder && ParentId(storage, *folder) == folder_id &&
          seen.insert(folder->id()).second) {
        folder_ids.push_back(folder->id());
      }
    }
  }
  response->set_thread_count(count);
  return true;
}

bool Handlers::GetFolderIdsByRootFolderId(
    const GetFolderIdsByRootFolderId_Request& request,
    GetFolderIdsByRootFolderId_Response* response, Changes*) {
  std::vector<std::string> ids;
  // The folders come from the autocomplete index and are answered in its order. An id that is no
  // root gives an empty answer, not a failure.
  database_->autocomplete()->GetFolderIdsForRoot(
      database_->storage()->PresentId(request.root_folder_id()), &ids);
  for (const std::string& id : ids) response->add_folder_ids(id);
  return true;
}

}  // namespace syncer
