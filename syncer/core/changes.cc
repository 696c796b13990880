/*
 * Gathers what a unit of work changed and turns it into a ChangesData message or a log line.
 * Object ids, index entries and rows sit in sets and maps, so a repeated record adds nothing to
 * the message. Object copies, parcels and the rollout state go straight into the payload behind
 * `data_`, which Serialize copies whole. The order of calls matters for temporary ids: AddIndexId
 * swaps one for its real id if AddTempId came before.
 */
#include "syncer/core/changes.h"

#include <google/protobuf/generated_enum_reflection.h>

#include <numeric>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/presence.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Such as "3 THREAD, 2 MESSAGE".
template <typename Enum>
std::string Describe(const std::map<Enum, uint32_t>& counts) {
  const auto* values = google::protobuf::GetEnumDescriptor<Enum>();
  std::string text;
  for (const auto& [number, count] : counts) {
    // Null for a number that the enum does not declare; such a count is still printed, as
    // "UNKNOWN".
    const auto* value = values->FindValueByNumber(number);
    if (!text.empty()) text += ", ";
    text += std::to_string(count) + " " + (value ? value->name() : "UNKNOWN");
  }
  return text;
}

template <typename Enum>
uint32_t Sum(const std::map<Enum, uint32_t>& counts) {
  return std::accumulate(
      counts.begin(), counts.end(), uint32_t{0},
      [](uint32_t sum, const auto& entry) { return sum + entry.second; });
}

void AddTempIds(
    const std::map<std::string, std::string>& temp_ids,
    google::protobuf::RepeatedPtrField<ChangesData::TempId>* target) {
  for (const auto& [temp_id, real_id] : temp_ids) {
    ChangesData::TempId* entry = target->Add();
    entry->set_temp_id(temp_id);
    entry->set_real_id(real_id);
  }
}

}  // namespace

Changes::Changes(Origin origin)
    : origin_(origin),
      start_usec_(steady_timestamp()),
      data_(std::make_shared<Payload>()) {}
Changes::Changes(const Changes&) = default;
// A set that was moved from has a null `data_`, so methods that touch the payload, such as
// AddParcel or Serialize, must not be called on it.
Changes::Changes(Changes&&) = default;
Changes& Changes::operator=(Changes&&) = default;
Changes::~Changes() = default;

Changes Changes::Clone() const {
  Changes copy(*this);
  // The copy constructor duplicated the pointer alone. Without a payload of its own, an object
  // added to one set would show up in the other.
  copy.data_ = std::make_shared<Payload>(*data_);
  return copy;
}

void Changes::AddObject(const Type& type, const AnyRecord& object,
                        bool add_index_changes) {
  const std::string id = type.id(object);
  const proto::id::Type id_type = ID::Type(id);
  if (id_type == proto::id::CELL_SECTION) {
    LOG(WARN) << "AddObject should not be called on cell: " << id;
    return;
  }
  // A later record of the same id does not replace the copy, so an object written twice travels in
  // the state of its first record.
  if (!ids_.insert(id).second) return;
  // Counted under the type that the id names, which can differ from `type` when the server sends
  // an object with a foreign id.
  ++type_counts_[id_type];
  if (add_index_changes) type.AddIndexChanges(object, this);
  const bool copied =
      cache_policy_ == ALL_OBJECTS ||
      (cache_policy_ == ALL_BUT_SECTIONS && id_type != proto::id::SECTION) ||
      PRIMED_TYPES_.contains(id_type) || type.dirty(object);
  // The id picks the place in the payload, while the record's class follows from `type`. When the
  // two disagree, as for a thread with a user's id, the object is reported by its id and no copy
  // is made.
  if (copied && Type::Get(id).IsRecord(object)) {
    // Null for an id of a new form.
    AnyRecord* copy = AddPayloadObject(data_.get(), id);
    if (copy) copy->CopyFrom(object);
  }
}

void Changes::AddIndexId(const std::string& index, const std::string& object_id,
                         bool in_place) {
  // Looks the id up once and does not follow the result further, so two temporary ids that name
  // each other cause no loop. An id recorded before its AddTempId stays temporary in the index.
  const auto real_id =
      ID::IsTempId(object_id) ? temp_ids_.find(object_id) : temp_ids_.end();
  IndexChange& change = indexes_[index];
  change.ids.insert(real_id == temp_ids_.end() ? object_id : real_id->second);
  // Once false it stays false: a single entry that moved settles it for the whole index.
  change.in_place &= in_place;
}

void Changes::MarkIndexChanged(const std::string& index) {
  // Creates the entry if need be, so that an index without recorded ids is reported too.
  indexes_[index].in_place = false;
}

void Changes::AddCellSectionRow(const std::string& document_id,
                                const std::string& container_id,
                                const std::string& row_id) {
  cell_section_rows_[{document_id, container_id}].insert(row_id);
  ++cell_row_count_;
}

void Changes::AddTempId(const std::string& temp_id,
                        const std::string& real_id) {
  temp_ids_[temp_id] = real_id;
}

void Changes::AddIndexTempId(const std::string& temp_name,
                             const std::string& real_name) {
  index_temp_ids_[temp_name] = real_name;
}

void Changes::RemoveTempId(const std::string& temp_id) {
  temp_ids_.erase(temp_id);
  // Takes out names that end in a slash and the id: for "temp:A1" a name ending in "/temp:A1" goes
  // and one ending in "/temp:A12" stays. Index entries that already hold the real id are not
  // changed back.
  std::erase_if(index_temp_ids_, [&temp_id](const auto& names) {
    return names.first.ends_with("/" + temp_id);
  });
}

void Changes::AddParcel(const Parcel& parcel) {
  *data_->add_parcels() = parcel;
}

void Changes::AddPendingParcel(Parcel_Type type) {
  // Serialize does not pass these counts on; they show in the log and keep empty() from answering
  // true.
  ++pending_parcel_counts_[type];
}

void Changes::AddSession(const Session& session) {
  if (session.has_user_id()) presence_user_ids_.insert(session.user_id());
  if (session.has_thread_id()) presence_thread_ids_.insert(session.thread_id());
  if (!session.messaging().empty()) {
    std::map<std::string, int64_t> entries;
    ParseMessaging(session.messaging(), &entries);
    // The times are dropped: "t-1,m-2" records "t" and "m".
    for (const auto& [key, usec] : entries) presence_messaging_ids_.insert(key);
  }
  presence_folder_ids_.merge(SessionFolderIds(session));
}

void Changes::AddUserPresence(const UserPresence& presence) {
  presence_user_ids_.insert(presence.user_id());
}

void Changes::AddTombstonedIds(const std::vector<std::string>& ids) {
  tombstoned_ids_.insert(ids.begin(), ids.end());
}

void Changes::SetRolloutState(const proto::rollouts::RolloutState& state) {
  *data_->mutable_rollout_state() = state;
}

const std::set<std::string>& Changes::GetIndexIds(
    const std::string& index) const {
  // Gives the returned reference something to point to that outlives the call.
  static const std::set<std::string> kNone;
  const auto change = indexes_.find(index);
  return change == indexes_.end() ? kNone : change->second.ids;
}

bool Changes::empty(bool ignore_presence) const {
  // Temporary ids, tombstones and the rollout state do not count. A set with nothing else answers
  // true, although Serialize would still write its temporary ids and the rollout state.
  return ids_.empty() && indexes_.empty() && pending_parcel_counts_.empty() &&
         cell_section_rows_.empty() && data_->parcels().empty() &&
         !unread_count_changed_ && !leveldb_write_error_ &&
         (ignore_presence ||
          (presence_user_ids_.empty() && presence_thread_ids_.empty() &&
           presence_folder_ids_.empty() && presence_messaging_ids_.empty()));
}

// "PARTIAL: 3 THREAD, 2 MESSAGE, 1 PENDING_PARCEL (1 ELEMENT_RESOURCE_MANIFEST)
// : 6 total in 12.5ms", on one line.
void Changes::Log(Source_Type source) const {
  std::map<Parcel_Type, uint32_t> parcel_counts;
  for (const Parcel& parcel : data_->parcels()) ++parcel_counts[parcel.type()];

  std::vector<std::string> parts;
  if (!type_counts_.empty()) parts.push_back(Describe(type_counts_));
  if (cell_row_count_ != 0) {
    parts.push_back(std::to_string(cell_row_count_) + " CELL ROW");
  }
  const auto add_parcels = [&parts](const char* name, const auto& counts) {
    if (counts.empty()) return;
    parts.push_back(std::to_string(Sum(counts)) + name + Describe(counts) +
                    ")");
  };
  add_parcels(" PARCEL (", parcel_counts);
  add_parcels(" PENDING_PARCEL (", pending_parcel_counts_);
  // Index and presence changes add no part, so a set that holds just those writes no line.
  if (parts.empty()) return;

  std::string text = parts[0];
  for (size_t i = 1; i < parts.size(); ++i) text += ", " + parts[i];
  // Two threads, one message, two cell rows, one parcel and one pending parcel give 3 + 2 + 1 + 1
  // = 7.
  const uint32_t total = Sum(type_counts_) + cell_row_count_ +
                         Sum(parcel_counts) + Sum(pending_parcel_counts_);
  LOG(DATA) << Source_Type_Name(source) << ": " << text << ": " << total
            << " total in " << MillisecondsSince(start_usec_) << "ms";
}

void Changes::Serialize(ChangesData* changes_data) const {
  Serialize(changes_data, false);
}

void Changes::SerializeForJs(ChangesData* changes_data) const {
  Serialize(changes_data, true);
}

void Changes::Serialize(ChangesData* changes_data, bool for_js) const {
  CHECK(changes_data);
  for (const std::string& id : ids_) changes_data->add_ids(id);
  for (const auto& [name, change] : indexes_) {
    ChangesData::Index* index = changes_data->add_indexes();
    index->set_index_id(name);
    index->set_in_place(change.in_place);
    if (for_js) continue;
    for (const std::string& id : change.ids) index->add_ids(id);
  }
  AddTempIds(temp_ids_, changes_data->mutable_temp_ids());
  AddTempIds(index_temp_ids_, changes_data->mutable_index_temp_ids());

  for (const auto* ids :
       {&presence_user_ids_, &presence_thread_ids_, &presence_folder_ids_}) {
    for (const std::string& id : *ids) changes_data->add_presence_ids(id);
  }
  for (const std::string& id : presence_messaging_ids_) {
    // A thread that is in both sets has been added by the loop above and would appear twice.
    if (!presence_thread_ids_.contains(id)) changes_data->add_presence_ids(id);
  }

  for (const auto& [place, rows] : cell_section_rows_) {
    ChangesData::CellSections* cells = changes_data->add_cell_sections();
    cells->set_document_id(place.first);
    cells->set_container_id(place.second);
    for (const std::string& row : rows) {
      cells->add_changed_rows()->set_row_id(row);
    }
  }
  *changes_data->mutable_data() = *data_;
  // Set just when true, so that the field is absent from the message otherwise.
  if (unread_count_changed_) changes_data->set_unread_count_changed(true);
  if (leveldb_write_error_) changes_data->set_leveldb_write_error(true);
}

}  // namespace syncer
