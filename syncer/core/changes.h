#ifndef SYNCER_CORE_CHANGES_H_
#define SYNCER_CORE_CHANGES_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/types/any_record.h"

namespace proto::id {
enum Type : int;
}
namespace proto::rollouts {
class RolloutState;
}

namespace syncer {

class ChangesData;
class Parcel;
class Payload;
class Session;
class Type;
class UserPresence;
enum Parcel_Type : int;
enum Source_Type : int;

// What one unit of work changed in the local data: one applied server response,
// one call of the editor, one save. The code that changes the data records into
// it, and at the end its owner hands it to the editor, which brings its own
// copies up to date. Nothing tells the editor of a change by another road.
//
// A change set has no lock: one thread at a time fills, reads and moves it.
class Changes {
 public:
  // Who caused the work.
  enum Origin { SERVER = 1, EDITOR = 2 };

  // Which of the recorded objects travel to the editor as copies. Objects of
  // the types loaded at start-up and objects with unsent edits always do.
  enum CachePolicy {
    PRIMED_OBJECTS = 0,
    ALL_BUT_SECTIONS = 1,
    ALL_OBJECTS = 2,
  };

  explicit Changes(Origin origin);
  Changes(Changes&&);
  Changes& operator=(Changes&&);
  ~Changes();

  // An independent copy.
  Changes Clone() const;

  Origin origin() const { return origin_; }

  // Holds for the objects recorded from now on.
  void set_cache_policy(CachePolicy policy) { cache_policy_ = policy; }

  // Records one written object. Only the first record of an id counts. With
  // `add_index_changes` the indexes that it belongs to count as changed too.
  void AddObject(const Type& type, const AnyRecord& object,
                 bool add_index_changes);

  // Records that the object's entry in an index changed. `in_place` means that
  // it stands where it stood.
  void AddIndexId(const std::string& index, const std::string& object_id,
                  bool in_place);

  // Records that an index has to be read anew.
  void MarkIndexChanged(const std::string& index);

  // Records a changed row of a spreadsheet; `container_id` is the spreadsheet.
  void AddCellSectionRow(const std::string& document_id,
                         const std::string& container_id,
                         const std::string& row_id);

  // Records that the server gave an object made here its id, and the indexes
  // named after it their names.
  void AddTempId(const std::string& temp_id, const std::string& real_id);
  void AddIndexTempId(const std::string& temp_name,
                      const std::string& real_name);

  // Takes both back: the object could not be stored under its new id.
  void RemoveTempId(const std::string& temp_id);

  void AddParcel(const Parcel& parcel);
  void AddPendingParcel(Parcel_Type type);

  void AddSession(const Session& session);
  void AddUserPresence(const UserPresence& presence);

  // Records objects that the server withdrew. The editor is not told of them
  // here.
  void AddTombstonedIds(const std::vector<std::string>& ids);

  void SetRolloutState(const proto::rollouts::RolloutState& state);
  void set_unread_count_changed() { unread_count_changed_ = true; }
  void set_leveldb_write_error() { leveldb_write_error_ = true; }

  bool unread_count_changed() const { return unread_count_changed_; }
  bool leveldb_write_error() const { return leveldb_write_error_; }
  const std::map<std::string, std::string>& temp_ids() const {
    return temp_ids_;
  }
  const std::set<std::string>& tombstoned_ids() const {
    return tombstoned_ids_;
  }

  // The ids recorded for an index.
  const std::set<std::string>& GetIndexIds(const std::string& index) const;

  // Whether there is nothing to tell the editor.
  bool empty(bool ignore_presence) const;

  // Writes one line that counts what changed, if objects or parcels did.
  void Log(Source_Type source) const;

  // Adds everything to an empty message. The form for the editor's JavaScript
  // leaves out which objects changed in an index.
  void Serialize(ChangesData* changes_data) const;
  void SerializeForJs(ChangesData* changes_data) const;

 private:
  struct IndexChange {
    std::set<std::string> ids;
    bool in_place = true;
  };

  Changes(const Changes&);  // shares the data

  void Serialize(ChangesData* changes_data, bool for_js) const;

  Origin origin_;
  int64_t start_usec_;
  CachePolicy cache_policy_ = PRIMED_OBJECTS;
  std::set<std::string> ids_;
  std::set<std::string> tombstoned_ids_;
  std::map<std::string, IndexChange> indexes_;
  // Rows by document and spreadsheet.
  std::map<std::pair<std::string, std::string>, std::set<std::string>>
      cell_section_rows_;
  int cell_row_count_ = 0;  // repeats included
  std::map<std::string, std::string> temp_ids_;
  std::map<std::string, std::string> index_temp_ids_;
  std::map<proto::id::Type, uint32_t> type_counts_;
  std::map<Parcel_Type, uint32_t> pending_parcel_counts_;
  std::set<std::string> presence_user_ids_;
  std::set<std::string> presence_thread_ids_;
  std::set<std::string> presence_folder_ids_;
  std::set<std::string> presence_messaging_ids_;
  bool unread_count_changed_ = false;
  bool leveldb_write_error_ = false;
  std::shared_ptr<Payload> data_;  // the copies that travel to the editor
};

}  // namespace syncer

#endif  // SYNCER_CORE_CHANGES_H_
