#ifndef SYNCER_CORE_LISTS_INDEX_H_
#define SYNCER_CORE_LISTS_INDEX_H_

#include <leveldb/slice.h>

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace leveldb {
class WriteBatch;
}

namespace syncer {

class Changes;
namespace db {
class DB;
}

// The stored indexes: named lists of object ids in a fixed order, such as
// "Thread/all" or "Message/" and a thread's id. Which lists a record is in is
// decided by its Type.
//
// An object is a pointer to the store and costs nothing to make. Any thread may
// read; writers add to the caller's batch, and every change is recorded in the
// change set for the editor.
class Index {
 public:
  explicit Index(const db::DB* db) : db_(db) {}

  // Appends the ids of an index, in its order. An index that was never written
  // is empty.
  void Read(const std::string& name, std::vector<std::string>* ids) const;

  // The id at one end of an index, or an empty text.
  std::string First(const std::string& name) const;
  std::string Last(const std::string& name) const;

  // Calls back with the ids from the last to the first, until a callback
  // answers false.
  void ReadBackwards(
      const std::string& name,
      const std::function<bool(const std::string& id)>& callback) const;

  // Appends the ids with their sort keys.
  void ReadEntries(
      const std::string& name,
      std::vector<std::pair<std::string, std::string>>* entries) const;

  bool HasEntries(const std::string& name) const;

  // Whether any index whose name begins so has.
  bool AnyHasEntries(const std::string& name_prefix) const;

  // Puts one entry, or deletes it with `remove`. An entry whose sort key
  // changed is another entry: remove it under its old key first.
  static void Write(leveldb::WriteBatch* batch, Changes* changes,
                    const std::string& name, const std::string& id,
                    const std::string& sort_key, bool remove);
  static void WriteInt64(leveldb::WriteBatch* batch, Changes* changes,
                         const std::string& name, const std::string& id,
                         int64_t value, bool remove, bool descending);
  // Largest value first.
  static void WriteDouble(leveldb::WriteBatch* batch, Changes* changes,
                          const std::string& name, const std::string& id,
                          double value, bool remove);

  // Moves what is listed under family + "/" + old id to the new id, for each of
  // the families.
  void ReplaceId(leveldb::WriteBatch* batch, const std::string& old_id,
                 const std::string& new_id,
                 const std::vector<std::string>& families,
                 Changes* changes) const;

  // Deletes all entries of the indexes whose names begin so.
  void Clear(leveldb::WriteBatch* batch, const std::string& name_prefix) const;
  void ClearAll(leveldb::WriteBatch* batch) const { Clear(batch, ""); }

  // Whether the editor gets the index with sort values, which then are 64-bit
  // numbers in descending order.
  static bool HasSortKeys(const std::string& name);

  static std::string MakeKey(const std::string& name,
                             const std::string& sort_key,
                             const std::string& id);

 private:
  const db::DB* const db_;
};

// Eight bytes that sort like the number, for numbers that are not negative.
std::string EncodeOrderedInt64(int64_t value, bool descending);

// 0 for a text that is not eight bytes long.
int64_t DecodeOrderedInt64(const leveldb::Slice& text, bool descending);

// Eight bytes that sort the largest number first.
std::string EncodeOrderedDouble(double value);

}  // namespace syncer

#endif  // SYNCER_CORE_LISTS_INDEX_H_
