/*
 * Fills a new index with the emoji, hides objects whose ids are gone and answers look-ups by exact
 * key. Names, words and affinities sit in the word index, where an object is a number; links,
 * contacts, company members and folder roots sit in maps beside it. One mutex guards both.
 * RemoveObjects and the look-ups take it themselves, so none of them may be called while it is
 * held.
 */
#include "syncer/core/autocomplete/autocomplete.h"

#include <algorithm>

#include "autocomplete.pb.h"
#include "rollouts.pb.h"
#include "syncer/core/autocomplete/emoji_names.h"
#include "syncer/core/autocomplete/word_index.h"

namespace syncer {

using autocomplete::kNone;
using autocomplete::Object;

Autocomplete::Autocomplete(const proto::rollouts::RolloutState& rollout_state,
                           const std::string& user_id)
    : index_(std::make_unique<autocomplete::WordIndex>()),
      user_id_(user_id),
      finds_company_members_(
          !rollout_state.company_member_autocomplete_wexa()) {
  // No lock is needed yet, as no other thread can know the object. The id keeps its underscores
  // while the name gets spaces: "blond-haired_woman" is named "blond-haired woman".
  for (const std::string id : EMOJI_SHORT_NAMES_) {
    std::string name = id;
    std::replace(name.begin(), name.end(), '_', ' ');
    UpdateEntry(proto::autocomplete::EMOJI, id, name, false, 0);
  }
}

Autocomplete::~Autocomplete() = default;

void Autocomplete::RemoveObjects(
    const std::map<std::string, std::string>& ids) {
  if (ids.empty()) return;
  Lock lock(&mutex_);
  for (const auto& [id, value] : ids) {
    HideEntry(id);
    // GetFolderIdsForRoot does not look at whether a folder is hidden, so a hidden one has to
    // leave its root as well.
    if (folder_roots_.contains(id)) SetFolderRoot(id, nullptr);
    // Entries and threads are found by separate look-ups, so an id is tried as both.
    const uint32_t thread = index_->FindThread(id);
    if (thread != kNone) HideThread(thread);
  }
}

bool Autocomplete::GetAffinity(const std::string& id, double* affinity) {
  Lock lock(&mutex_);
  uint32_t object = index_->FindEntry(id);
  // An entry goes before a thread of the same id.
  if (object == kNone) object = index_->FindThread(id);
  if (object == kNone) return false;
  *affinity = index_->objects()[object].affinity;
  return true;
}

void Autocomplete::SetId(IdMap* ids, const std::string& key,
                         const std::string& id) {
  if (!key.empty()) (*ids)[key] = id;
}

bool Autocomplete::LookUp(const IdMap& ids, const std::string& key,
                          std::string* id) {
  // The callers pass a reference to a member without reading it, so the map is first read here,
  // under the lock.
  Lock lock(&mutex_);
  const auto found = ids.find(key);
  if (found == ids.end()) return false;
  *id = found->second;
  return true;
}

template <typename T>
bool Autocomplete::LookUp(const UserMap<T>& records, const std::string& user_id,
                          std::string* id) {
  Lock lock(&mutex_);
  const auto found = records.find(user_id);
  // An empty map means that no live record is left, and rbegin() must not be read on it. The last
  // key is the highest id: of "c1" and "c2", "c2" is answered.
  if (found == records.end() || found->second.empty()) return false;
  *id = found->second.rbegin()->first;
  return true;
}

bool Autocomplete::GetIdForSecretPath(const std::string& secret_path,
                                      std::string* id) {
  return LookUp(secret_path_ids_, secret_path, id);
}

bool Autocomplete::GetIdForThreadSlug(const std::string& slug,
                                      std::string* id) {
  return LookUp(thread_slug_ids_, slug, id);
}

bool Autocomplete::GetIdForFolderSlug(const std::string& slug,
                                      std::string* id) {
  return LookUp(folder_slug_ids_, slug, id);
}

bool Autocomplete::GetContactIdForUserId(const std::string& user_id,
                                         std::string* contact_id) {
  return LookUp(contacts_, user_id, contact_id);
}

bool Autocomplete::GetContactIdForThreadId(const std::string& thread_id,
                                           std::string* contact_id) {
  return LookUp(contact_ids_by_thread_, thread_id, contact_id);
}

bool Autocomplete::GetCompanyMemberIdForUserId(const std::string& user_id,
                                               std::string* company_member_id) {
  return LookUp(company_members_, user_id, company_member_id);
}

bool Autocomplete::GetFolderIdsForRoot(const std::string& root,
                                       std::vector<std::string>* folder_ids) {
  Lock lock(&mutex_);
  const auto found = folder_ids_by_root_.find(root);
  if (found == folder_ids_by_root_.end()) return false;
  // The set is sorted already. A root whose last folder has left appends nothing and still answers
  // true.
  folder_ids->insert(folder_ids->end(), found->second.begin(),
                     found->second.end());
  return true;
}

void Autocomplete::GetFolderIds(std::vector<std::string>* folder_ids) {
  Lock lock(&mutex_);
  // Only what is appended gets sorted; what the caller had in front keeps its place.
  const size_t old_size = folder_ids->size();
  const std::vector<Object>& objects = index_->objects();
  for (uint32_t i = 0; i < objects.size(); ++i) {
    if (objects[i].type == proto::autocomplete::FOLDER && !objects[i].hidden) {
      folder_ids->push_back(*index_->details(i).id);
    }
  }
  std::sort(folder_ids->begin() + old_size, folder_ids->end());
}

bool Autocomplete::FilterThreadsWithTables(
    const std::vector<std::string>& thread_ids,
    std::vector<std::string>* with_tables) {
  Lock lock(&mutex_);
  for (const std::string& id : thread_ids) {
    if (threads_with_tables_.contains(id)) with_tables->push_back(id);
  }
  return true;
}

}  // namespace syncer
