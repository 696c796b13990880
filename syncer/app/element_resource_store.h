#ifndef SYNCER_APP_ELEMENT_RESOURCE_STORE_H_
#define SYNCER_APP_ELEMENT_RESOURCE_STORE_H_

#include <map>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

class Database;
class Parcel;

// The files of elements: the small applications that documents show in frames.
// Each element has a manifest, a parcel that names its scripts and style sheets
// with the hashes of their contents. One folder keeps the files, by element and
// hash: "E-h1" is the file with the hash h1 of the element E.
//
// Which hash belongs to a name is known from the manifests, for every version
// that came since the start. Any thread may call.
class ElementResourceStore {
 public:
  // The hashes of one element by version and name: "12:app.js" is app.js of the
  // manifest with the sequence 12.
  using Hashes = std::map<std::string, std::string>;

  // Borrows the database. Only the last folder of the path need not exist.
  ElementResourceStore(Database* database,
                       const std::string& resource_directory);

  // Reads the stored manifests and, if it could read them all, deletes the
  // files that none of them names. Does it once; answers each time whether the
  // files can be used.
  bool Initialize();

  // Appends the path of a resource's file. False when there is none here.
  bool GetLocalResourcePath(const std::string& element_config_id,
                            const std::string& version, const std::string& name,
                            std::string* path);

  // Adds what is known of an element.
  void GetHashes(const std::string& element_config_id, Hashes* hashes);

  // Where the file of a hash belongs, and whether it is there.
  std::string LocalFilePath(const std::string& element_config_id,
                            const std::string& hash) const;
  bool LocalFileExists(const std::string& element_config_id,
                       const std::string& hash) const;

  // Adds the hashes that a manifest names. False when it is malformed.
  static bool ExtractHashes(const Parcel& manifest, Hashes* hashes);

  // Makes them known. What is known already stays. Only after Initialize
  // answered true.
  void MergeHashes(const std::string& element_config_id, const Hashes& hashes);

 private:
  enum State { NEW, UNUSABLE, USABLE };

  // Empty when it is not known.
  std::string FindHash(const std::string& element_config_id,
                       const std::string& resource);
  void Clean();

  Database* const database_;
  const std::string resource_directory_;

  Mutex mutex_;  // guards the rest
  State state_ = NEW;
  std::map<std::string, Hashes> hashes_;  // by element
};

}  // namespace syncer

#endif  // SYNCER_APP_ELEMENT_RESOURCE_STORE_H_
