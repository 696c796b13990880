// The base of the types that have a record class, for the files of this folder.

#ifndef SYNCER_CORE_TYPES_KNOWN_TYPE_H_
#define SYNCER_CORE_TYPES_KNOWN_TYPE_H_

#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/types/type.h"

namespace syncer::types {

// Where a record stands in a stored index. It is listed under its own id.
struct IndexEntry {
  std::string name;
  std::string sort_key;
  bool listed;  // else the index must not hold it
};

// As Index::Write, for a list that is named after an object. The list is
// renamed when the server gives the object its id, while a record may go on
// naming the temporary one: its entry belongs under the present name.
void WriteEntry(leveldb::WriteBatch* batch, const Storage& storage,
                Changes* changes, const std::string& name,
                const std::string& id, const std::string& sort_key,
                bool remove);

// Whether somebody is a member, or still invited. Those removed have negative
// levels.
template <typename T>
bool IsActive(const T& member) {
  return !member.deleted() && member.level() >= 0;
}

// Reads the header through the accessors of the record class T.
template <typename T, proto::id::Type kType>
class KnownType : public Type {
 public:
  std::string id(const AnyRecord& record) const override {
    return Cast(record).id();
  }
  int64_t sequence(const AnyRecord& record) const override {
    return Cast(record).sequence();
  }
  int64_t overlay_sequence(const AnyRecord& record) const override {
    return Cast(record).overlay_sequence();
  }
  bool deleted(const AnyRecord& record) const override {
    return Cast(record).deleted();
  }
  std::string temp_id(const AnyRecord& record) const override {
    return Cast(record).temp_id();
  }
  std::string root_id(const AnyRecord& record) const override {
    const T& known = Cast(record);
    return known.has_root_id() ? known.root_id() : known.id();
  }
  uint64_t part_checksum(const AnyRecord& record) const override {
    return Cast(record).part_checksum();
  }
  uint64_t modality(const AnyRecord& record) const override {
    return Cast(record).modality();
  }
  bool is_guest(const AnyRecord& record) const override {
    return Cast(record).is_guest();
  }
  bool dirty(const AnyRecord& record) const override {
    return Cast(record).dirty_size() > 0;
  }
  bool pending(const AnyRecord& record) const override {
    return Cast(record).pending_size() > 0;
  }

  proto::id::Type type() const override { return kType; }
  const AnyRecord* prototype() const override { return &T::default_instance(); }

  void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                     const std::string&, const AnyRecord& record, bool remove,
                     Changes* changes) const override {
    const T& known = Cast(record);
    for (const IndexEntry& entry : Entries(known)) {
      WriteEntry(batch, *storage, changes, entry.name, known.id(),
                 entry.sort_key, remove || !entry.listed);
    }
  }

  void AddIndexChanges(const AnyRecord& record,
                       Changes* changes) const override {
    const T& known = Cast(record);
    for (const IndexEntry& entry : Entries(known)) {
      changes->AddIndexId(entry.name, known.id(), /*in_place=*/true);
    }
  }

  // Some roots say of themselves that they may be shown at once.
  void UpdateChecksum(leveldb::WriteBatch* batch, const AnyRecord& record,
                      Checksum* checksum, Source_Type source) const override {
    Type::UpdateChecksum(batch, record, checksum, source);
    if constexpr (requires(T t) { t.force_root_id_safe_to_open(); }) {
      const T& root = Cast(record);
      if (root.force_root_id_safe_to_open()) {
        checksum->MarkRootIdSafeToOpen(root.id(), batch);
      }
    }
  }

 protected:
  // The record's places in the stored indexes: UpdateIndexes writes them, and
  // AddIndexChanges tells the editor of them.
  virtual std::vector<IndexEntry> Entries(const T&) const { return {}; }

  static const T& Cast(const AnyRecord& record) {
    return static_cast<const T&>(record);
  }
};

// The server gave what messages comment on or reply to its id: the list of them
// is renamed, and those not saved yet name the new id.
void ReplaceAnnotationId(leveldb::WriteBatch* batch, Storage* storage,
                         const std::string& old_id, const std::string& new_id,
                         Changes* changes);

// The types of each file, for Type::Get, which makes each of them once.
using Types = std::vector<const Type*>;
Types ThreadTypes();
Types DocumentTypes();
Types FolderTypes();
Types UserTypes();
Types TeamTypes();
Types ElementTypes();

}  // namespace syncer::types

#endif  // SYNCER_CORE_TYPES_KNOWN_TYPE_H_
