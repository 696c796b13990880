/*
 * Puts named lists into the response, each with the objects that the editor shows first. LoadIndex
 * is the way in: it returns a list that is already there, refuses sections that may not be shown,
 * fills the entries and then lets LoadShownFirst pick objects by the prefix of the name. Those go
 * through LoadObject, so an object that several lists share is added once.
 */
#include <algorithm>

#include "syncer.pb.h"
#include "syncer/app/loader/js_syncer_loader.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"

namespace syncer {

using ResponseIndex = LoadData_Response_Index;

const ResponseIndex* JsSyncerLoader::LoadIndex(const std::string& name,
                                               bool full) {
  // The name alone is the key, not `full`: a folder that was first loaded without it stays so for
  // this request, even when it is asked for again with `full`.
  const auto known = indexes_.find(name);
  if (known != indexes_.end()) return known->second;
  constexpr char kSections[] = "Section/";
  // sizeof counts the closing zero, hence the - 1: "Section/dddAB000002" leaves "dddAB000002". A
  // refused list is not remembered, so it is checked anew each time.
  if (name.starts_with(kSections) &&
      !MayShowSections(name.substr(sizeof(kSections) - 1))) {
    return nullptr;
  }

  ResponseIndex* index = response_->add_indexes();
  index->set_name(name);
  AddEntries(name, index);
  if (index->entries().empty()) {
    // The server may have named the object meanwhile, and moved the list.
    const auto new_name = database_->storage()->ReplacementOfIndex(name);
    // The index keeps the name that was asked for; only its entries come from the new one.
    if (new_name) AddEntries(*new_name, index);
  }
  LoadShownFirst(*index, full);
  indexes_[name] = index;
  return index;
}

void JsSyncerLoader::AddEntries(const std::string& name,
                                ResponseIndex* index) const {
  if (!Index::HasSortKeys(name)) {
    std::vector<std::string> ids;
    database_->ReadIndex(name, &ids);
    for (const std::string& id : ids) index->add_entries()->set_object_id(id);
    return;
  }
  index->set_numeric(true);
  std::vector<std::pair<std::string, std::string>> entries;
  database_->ReadIndexEntries(name, &entries);
  for (const auto& [id, sort_key] : entries) {
    auto* entry = index->add_entries();
    entry->set_object_id(id);
    // Keys are stored so that larger numbers sort first. Decoding gives back the plain number,
    // such as "70" ahead of "5".
    entry->set_sort_value(
        std::to_string(DecodeOrderedInt64(sort_key, /*descending=*/true)));
  }
}

// Sections are shown only when all of them are here.
bool JsSyncerLoader::MayShowSections(const std::string& document_id) const {
  const Storage* storage = database_->storage();
  const auto document = storage->Read<Document>(document_id);
  if (!document) return false;
  // This stands before the thread is read, so a thread with a temporary id need not be stored.
  if (ID::IsTempId(document->thread_id())) return true;
  const auto thread = storage->Read<Thread>(document->thread_id(), false);
  return thread && (thread->is_guest() ||
                    database_->checksum()->IsRootIdSafeToOpen(thread->id()));
}

void JsSyncerLoader::LoadShownFirst(const ResponseIndex& index, bool full) {
  const std::string& name = index.name();
  const int size = index.entries_size();
  const auto for_first = [&](int count, auto load) {
    for (int i = 0; i < std::min(count, size); ++i) {
      load(index.entries(i).object_id());
    }
  };
  const auto load_object = [this](const std::string& id) { LoadObject(id); };

  if (name.starts_with("FolderObject/folder/") && full) {
    for_first(size, [this](const std::string& id) {
      const FolderObject* entry = Load<FolderObject>(id);
      // A hidden entry still comes itself, but not the object behind it.
      if (entry && entry->has_object_id() &&
          entry->visibility() != proto::folders::FolderObjectEnum::HIDE) {
        LoadObject(entry->object_id());
      }
    });
  } else if (name.starts_with("FolderObject/folder/")) {
    for_first(LoadData::FOLDER_GRID_INITIAL_CHUNK_SIZE,
              [this](const std::string& id) { LoadFolderObject(id); });
    // Entries of the first chunk are already there, so this adds only the remaining ones, without
    // their objects.
    for_first(size, load_object);
  } else if (name == "UserRequest/all" ||
             name.starts_with("ThreadRecordView/")) {
    for_first(size, load_object);
  } else if (name == "Signal/all") {
    for_first(LoadData::SIGNALS_INITIAL_CHUNK_SIZE, load_object);
  } else if (name.starts_with("ThreadMember/")) {
    for_first(size, [this](const std::string& id) { LoadMember(id); });
  } else if (name == "Workgroup/all") {
    for_first(size, [this](const std::string& id) {
      const Workgroup* workgroup = Load<Workgroup>(id);
      if (workgroup && workgroup->has_folder_id()) {
        LoadObject(workgroup->folder_id());
      }
    });
  } else if (name == "Folder/standard/shared") {
    for_first(8, load_object);
  } else if (name.starts_with("CompanyMember/")) {
    for_first(100, load_object);
  }
}

// The editor has the people that the user deals with from the start.
void JsSyncerLoader::LoadMember(const std::string& id) {
  const ThreadMember* member = Load<ThreadMember>(id);
  if (!member || member->user_id() == database_->user_id()) return;
  double affinity = 0;
  // A person with a stored affinity other than 0 is one the editor already has. With no affinity,
  // or 0, the user record must come along.
  if (!database_->autocomplete()->GetAffinity(member->user_id(), &affinity) ||
      affinity == 0) {
    LoadObject(member->user_id());
  }
}

}  // namespace syncer
