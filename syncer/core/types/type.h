// What storage, indexes and loaders need to know of a record's type.
//
// The local database keeps 27 types of records, one message each in
// syncer.proto, all with the same header. Code that handles records of any type
// holds a Type and never switches on a type number:
//
//   const Type& type = Type::Get(id);
//   if (type.dirty(record)) ...
//
// Types hold no state: any thread may use them. The hooks that write add to the
// caller's batch, under the storage lock that the caller holds; those that
// touch memory take the locks of what they touch.

#ifndef SYNCER_CORE_TYPES_TYPE_H_
#define SYNCER_CORE_TYPES_TYPE_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "syncer/core/types/any_record.h"

namespace google::protobuf {
class FieldDescriptor;
}  // namespace google::protobuf
namespace leveldb {
class WriteBatch;
}
namespace proto::id {
enum Type : int;
}

namespace syncer {

class Changes;
class Checksum;
class LocalIndexes;
class Payload;
class Storage;
enum Source_Type : int;

class Type {
 public:
  // The type of a number or of an id. Never fails: what has no record class
  // gives a type that reads the header by field numbers, makes no records and
  // feeds no index.
  static const Type& Get(proto::id::Type type);
  static const Type& Get(const leveldb::Slice& id);

  // The type of the record's own id.
  static const Type& Get(const AnyRecord& record);

  // Every declared type, in ascending order of its number.
  static void ForEachType(const std::function<void(const Type&)>& callback);

  virtual ~Type() = default;

  // The record's header.
  virtual std::string id(const AnyRecord& record) const;
  virtual int64_t sequence(const AnyRecord& record) const;
  virtual int64_t overlay_sequence(const AnyRecord& record) const;
  virtual bool deleted(const AnyRecord& record) const;
  virtual std::string temp_id(const AnyRecord& record) const;
  // The thread, folder, user, workgroup or company that the record belongs to.
  virtual std::string root_id(const AnyRecord& record) const;
  virtual uint64_t part_checksum(const AnyRecord& record) const;
  virtual uint64_t modality(const AnyRecord& record) const;
  virtual bool is_guest(const AnyRecord& record) const;
  // Whether fields were edited here and not sent; sent and not answered.
  virtual bool dirty(const AnyRecord& record) const;
  virtual bool pending(const AnyRecord& record) const;

  virtual proto::id::Type type() const = 0;

  // A record of this type without any content, or null where the type has no
  // record class.
  virtual const AnyRecord* prototype() const { return nullptr; }

  // A new, empty record, or null.
  std::unique_ptr<AnyRecord> New() const;

  // Whether `record` is of the class that this type's records have; any is
  // where the type has no class. All casts in the hooks below rely on it:
  // storage refuses records of another class at its doors.
  bool IsRecord(const AnyRecord& record) const;

  // The hooks. An index is a stored list, a list in memory, or the words of the
  // search. Which hook keeps which:
  //
  //   UpdateIndexes            the stored lists (lists/index.h)
  //   AddIndexChanges          the same, only told to the editor
  //   AddToLocalIndexes        the lists, counts and look-ups in memory
  //                            (lists/local_indexes.h), and the search's words
  //   UpdateLocalIndexes       those lists, and the address book in the search
  //   InitializeLocalIndexes   those in memory; Database::InitializeIndexes
  //                            gives the search its words afterwards

  // Puts the record's entries of every index that it belongs to and deletes
  // those of the indexes that it doesn't; all of them with `remove`. `user_id`
  // is the signed-in user. Stores that are there already get a new index only
  // by a step in database/upgrades.cc that is due in each of them: a new line,
  // or a higher version in one that has no `is_due`.
  virtual void UpdateIndexes(leveldb::WriteBatch* batch, Storage* storage,
                             const std::string& user_id,
                             const AnyRecord& record, bool remove,
                             Changes* changes) const;

  // Names to storage the parcels that nobody needs without this record.
  virtual void DereferenceParcels(Storage* storage, const AnyRecord& record,
                                  bool removing) const;

  // The server gave an object made here its id: renames the indexes that are
  // named after it, and rewrites unsaved records that refer to it. Storage
  // finds those only by the fields of kReferenceFields
  // (storage/dirty_records.cc).
  virtual void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                         const std::string& old_id, const std::string& new_id,
                         Changes* changes) const;

  // Brings what is held in memory up to date with one written record.
  virtual void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                                 LocalIndexes* local_indexes,
                                 Changes* changes) const;

  // Computes anew what is held in memory of all records of the type, after some
  // were written. `changes` may be null.
  virtual void UpdateLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                                  Changes* changes) const;

  // Builds at start-up what is held in memory, from the records loaded whole.
  virtual void InitializeLocalIndexes(Storage* storage,
                                      LocalIndexes* local_indexes,
                                      const Payload& payload) const;

  // Tells the editor that the record changed where it stands in its indexes.
  virtual void AddIndexChanges(const AnyRecord& record, Changes* changes) const;

  virtual void UpdateChecksum(leveldb::WriteBatch* batch,
                              const AnyRecord& record, Checksum* checksum,
                              Source_Type source) const;

  // Whether the type's records are covered by the checksums that are settled
  // with the server.
  virtual bool keeps_checksums() const { return true; }

  // Marks a record as rewritten here, so that the server sends it again.
  void SetChecksumMarker(AnyRecord* record) const;
};

// The part checksum that SetChecksumMarker gives a record.
inline constexpr uint64_t CHECKSUM_MARKER_ = 666;

// The types whose records are all loaded when the database opens.
extern const std::set<proto::id::Type> PRIMED_TYPES_;

// Calls back for every record of a payload with its id: threads first, then
// documents, sections, messages and the rest in a fixed order; no cells. Stops
// and answers false when a callback answers false.
bool ForEachPayloadObject(
    const Payload& payload,
    const std::function<bool(const std::string& id, const Type& type,
                             const AnyRecord& record)>& callback);

// The payload's list of records of the type. Null when payloads carry none.
const google::protobuf::FieldDescriptor* PayloadField(proto::id::Type type);

// Appends an empty record of the id's type. Null when payloads carry none.
AnyRecord* AddPayloadObject(Payload* payload, const leveldb::Slice& id);

// Parcels are what the server delivers beside the records: thumbnails,
// manifests of elements, descriptions of Tavrel records.
struct ParcelType {
  // Whether this engine handles parcels of the type.
  static bool IsKnown(int type);

  // Whether a version is older than another one. A shorter version is older:
  // "9" comes before "10".
  static bool KeyLess(const std::string& version, const std::string& other);
};

}  // namespace syncer

#endif  // SYNCER_CORE_TYPES_TYPE_H_
