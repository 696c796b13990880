/*
 * Finds the local files of an element's resources through a table from version and name to hash,
 * kept per element. Initialize fills the table from the manifests in the database and then clears
 * the folder of files that no manifest names; GetLocalResourcePath runs it on demand, and
 * MergeHashes requires that it has succeeded. The files lie side by side in one folder, named
 * after element and hash. `mutex_` guards the table and the state.
 */
#include "syncer/app/element_resource_store.h"

#include <unistd.h>

#include <filesystem>
#include <set>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "syncer.pb.h"
#include "syncer/app/server_message.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {
namespace {

// The server chooses ids and hashes, and the editor names ids. Neither may lead
// to a file outside the folder.
bool IsSafeFileName(std::string_view part) {
  // The length 3 is needed because the last character is a NUL, at which a plain literal would
  // end. The id `..` may pass: LocalFilePath makes it `..-` and a hash, which is one ordinary
  // name.
  return part.find_first_of(std::string_view("/\\\0", 3)) == part.npos;
}

// A hash also ends the address that its file is fetched from.
bool IsSafeHash(std::string_view hash) {
  // In an address `?` and `#` would end the path and `%` would start an escape, while `.` and `..`
  // would be resolved as path segments.
  return IsSafeFileName(hash) && hash.find_first_of("?#%") == hash.npos &&
         hash != "." && hash != "..";
}

}  // namespace

ElementResourceStore::ElementResourceStore(
    Database* database, const std::string& resource_directory)
    : database_(database), resource_directory_(resource_directory) {}

bool ElementResourceStore::Initialize() {
  Lock lock(&mutex_);
  // The work is done once. A failure is final too: later calls return false without another
  // attempt.
  if (state_ != NEW) return state_ == USABLE;
  // Set in advance, so that the early returns below leave the store unusable.
  state_ = UNUSABLE;
  if (resource_directory_.empty()) return false;
  if (platform::MakePrivateFolder(resource_directory_)) {
    LOG(ERROR) << "Couldn't create resource directory: " << resource_directory_;
    return false;
  }
  // The folder alone decides this. If the manifests cannot be read, the store still works, with an
  // empty table and without a cleanup.
  state_ = USABLE;

  const db::ReadWatch watch;
  std::vector<Parcel> manifests;
  if (!database_->ReadElementResourceManifestParcels(&manifests)) return true;
  bool all_read = true;
  for (const Parcel& manifest : manifests) {
    // `&=` does not short-circuit, so the manifests after a bad one are still read.
    all_read &= ExtractHashes(manifest, &hashes_[manifest.key()]);
  }
  // A manifest that the disk did not give today may be there at the next start.
  if (all_read && !watch.failed()) Clean();
  return true;
}

// Appends to `path` what it finds and leaves it untouched on failure. Version 3 and the name
// `a.js` are looked up as `3:a.js`, the form in which ExtractHashes stores them.
bool ElementResourceStore::GetLocalResourcePath(
    const std::string& element_config_id, const std::string& version,
    const std::string& name, std::string* path) {
  if (!Initialize()) return false;
  const std::string hash = FindHash(element_config_id, version + ":" + name);
  if (hash.empty() || !LocalFileExists(element_config_id, hash)) {
    LOG(ERROR) << "Element Resource(" << element_config_id << " v" << version
               << "): Unable to find file for path " << name
               << " with hash: " << hash;
    return false;
  }
  *path += LocalFilePath(element_config_id, hash);
  return true;
}

// An empty result means unknown; ExtractHashes leaves out files without a hash, so the two do not
// mix.
std::string ElementResourceStore::FindHash(const std::string& element_config_id,
                                           const std::string& resource) {
  Lock lock(&mutex_);
  const auto element = hashes_.find(element_config_id);
  if (element == hashes_.end()) return "";
  const auto found = element->second.find(resource);
  return found == element->second.end() ? "" : found->second;
}

void ElementResourceStore::GetHashes(const std::string& element_config_id,
                                     Hashes* hashes) {
  Lock lock(&mutex_);
  const auto element = hashes_.find(element_config_id);
  if (element == hashes_.end()) return;
  // Entries that the caller's map already holds keep their value.
  hashes->insert(element->second.begin(), element->second.end());
}

std::string ElementResourceStore::LocalFilePath(
    const std::string& element_config_id, const std::string& hash) const {
  return resource_directory_ + "/" + element_config_id + "-" + hash;
}

bool ElementResourceStore::LocalFileExists(const std::string& element_config_id,
                                           const std::string& hash) const {
  if (!IsSafeFileName(element_config_id) || !IsSafeHash(hash)) return false;
  std::error_code error;
  // With the error code a failed lookup counts as a missing file and does not throw.
  return std::filesystem::exists(LocalFilePath(element_config_id, hash), error);
}

// Takes no lock, as Initialize calls it while holding it. False means that the manifest as a whole
// was refused; a single file with a bad hash is skipped and the result is still true.
bool ElementResourceStore::ExtractHashes(const Parcel& manifest,
                                         Hashes* hashes) {
  CHECK(manifest.type() == Parcel::ELEMENT_RESOURCE_MANIFEST);
  ElementResourceManifest content;
  if (!ParseServerMessage(manifest.data(), &content)) {
    LOG(ERROR) << "Encountered error when parsing parcel data for "
               << manifest.key();
    return false;
  }
  if (!IsSafeFileName(manifest.key())) {
    LOG(ERROR) << "Refused the manifest of an element with the id "
               << manifest.key();
    return false;
  }
  const std::string version = std::to_string(content.resources_sequence());
  // The first file of a name counts.
  for (const auto* files : {&content.js_files(), &content.localized_js_files(),
                            &content.css_files(), &content.other_resources()}) {
    for (const auto& file : *files) {
      if (file.hash().empty()) continue;
      if (!IsSafeHash(file.hash())) {
        LOG(WARN) << "Skipped " << file.name() << " of the element "
                  << manifest.key() << ": its hash is " << file.hash();
        continue;
      }
      // `emplace` leaves an existing entry alone, so for the same name a script listed in
      // `js_files` wins over the three lists after it.
      hashes->emplace(version + ":" + file.name(), file.hash());
    }
  }
  return true;
}

void ElementResourceStore::MergeHashes(const std::string& element_config_id,
                                       const Hashes& hashes) {
  Lock lock(&mutex_);
  // Initialize must have returned true before, or the process ends here.
  CHECK(state_ == USABLE);
  hashes_[element_config_id].insert(hashes.begin(), hashes.end());
}

// The caller holds the lock.
void ElementResourceStore::Clean() {
  // The paths to keep, written by LocalFilePath. Those found in the folder are put together in the
  // same form below, since they are compared as strings.
  std::set<std::string> known;
  for (const auto& [element_config_id, hashes] : hashes_) {
    for (const auto& [resource, hash] : hashes) {
      known.insert(LocalFilePath(element_config_id, hash));
    }
  }
  std::error_code error;
  std::filesystem::directory_iterator file(resource_directory_, error);
  if (error) LOG(INFO) << "Skipping element cleanup. No such directory.";
  for (; !error && file != end(file); file.increment(error)) {
    const std::string path =
        resource_directory_ + "/" + file->path().filename().string();
    // Unlike remove(), unlink() leaves folders alone.
    if (!known.contains(path) && unlink(path.c_str()) != 0) {
      LOG(WARN) << "Could not remove: " << path;
    }
  }
}

}  // namespace syncer
