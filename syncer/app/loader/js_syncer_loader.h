#ifndef SYNCER_APP_LOADER_JS_SYNCER_LOADER_H_
#define SYNCER_APP_LOADER_JS_SYNCER_LOADER_H_

#include <google/protobuf/message.h>

#include <map>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "syncer/core/types/any_record.h"

namespace syncer {

class Database;
class Document;
class LoadData_Request;
class LoadData_Request_BulkLoad;
class LoadData_Request_CellSectionLoad;
class LoadData_Response;
class LoadData_Response_Index;
class Metrics;
class Parcel;
class Section;
class Thread;

// Answers one request of the editor for data, from the local database alone.
//
// Everything that it loads goes into the response as it is met. It remembers
// what is there: an object or an index that is reached on several roads stands
// in the response once. What is not stored stands there empty.
//
// One thread uses it, for one request.
class JsSyncerLoader {
 public:
  // Parcels to fetch, by type, key and version.
  using PendingParcels = std::set<std::tuple<int, std::string, std::string>>;

  // Borrows everything.
  JsSyncerLoader(Database* database, Metrics* metrics,
                 const LoadData_Request& request, LoadData_Response* response);

  // A screen of the editor with all that it shows first. See bulk_loads.cc.
  void LoadBulk(const LoadData_Request_BulkLoad& load);

  // The record as it stands in the response, or null. What is `counted` is
  // limited for mobile clients: the rest is left to a further request, which
  // the response names.
  AnyRecord* LoadObject(const std::string& id, bool counted = false);

  // The same when it is a T, else null.
  template <typename T>
  T* Load(const std::string& id, bool counted = false) {
    AnyRecord* record = LoadObject(id, counted);
    return record && record->GetDescriptor() == T::descriptor()
               ? static_cast<T*>(record)
               : nullptr;
  }

  // An index with those of its objects that the editor shows first. `full`
  // counts for folders: everything in them. Null for the sections of a document
  // that is not complete enough to be shown.
  const LoadData_Response_Index* LoadIndex(const std::string& name,
                                           bool full = false);

  void LoadCellSections(const std::string& document_id,
                        const std::string& thread_id,
                        const std::string& spreadsheet_id,
                        const std::vector<std::string>& row_ids,
                        const std::set<std::string>& col_ids);

  // A parcel as far as it is stored. Adds it to those to fetch when there is
  // none or the version asked for is newer.
  void LoadParcel(const Parcel& wanted, PendingParcels* pending);

  // Adds the thumbnails and manifests that were missed on the way.
  void AddPendingParcels(PendingParcels* pending) const;

  void LoadFragmentCollection(const std::string& id);

 private:
  // In objects.cc.
  void LoadFolderObject(const std::string& id);
  void LoadThreadWithThumbnail(const std::string& id);
  void LoadElementConfig(const std::string& id);

  // In indexes.cc.
  void AddEntries(const std::string& name,
                  LoadData_Response_Index* index) const;
  bool MayShowSections(const std::string& document_id) const;
  void LoadShownFirst(const LoadData_Response_Index& index, bool full);
  void LoadMember(const std::string& id);

  // In thread_load.cc.
  void LoadThread(const LoadData_Request_BulkLoad& load);
  void LoadDocument(const Thread& thread);
  void LoadRows(const Thread& thread, const Document& document,
                const std::map<std::string, std::string>& tab_positions,
                std::vector<const Section*> rows);
  void LoadMessages(const LoadData_Request_BulkLoad& load, const Thread* thread,
                    const LoadData_Response_Index& index);
  void LoadMessageAnnotations();

  // In bulk_loads.cc.
  void LoadInbox();
  void LoadMessageListScroll();
  void LoadFolderGridScroll();
  void LoadSidebar(const std::string& user_id);
  void LoadFolder(const std::string& folder_id);
  void LoadWorkgroup(const std::string& workgroup_id);
  void LoadAllDocuments();

  Database* const database_;
  Metrics* const metrics_;
  const LoadData_Request& request_;
  LoadData_Response* const response_;

  int loaded_count_ = 0;
  size_t loaded_bytes_ = 0;
  std::unordered_map<std::string, AnyRecord*> objects_;
  std::map<std::string, const LoadData_Response_Index*> indexes_;
  int annotated_messages_ = 0;               // whose annotations are loaded
  std::vector<std::string> thumbnail_keys_;  // not stored
  std::vector<std::string> element_manifest_keys_;  // not stored
};

}  // namespace syncer

#endif  // SYNCER_APP_LOADER_JS_SYNCER_LOADER_H_
