// An index is a run of keys, one for each entry, with the object's id as value:
//
//   index/Thread/all/SORTKEYS#tttAA000001    -> tttAA000001
//   index/Message/tttAA000001/SORTKEYS#mmmAD000001    -> mmmAD000001
//
// The bytes of the keys are the order of the index. An index exists as long as
// it has entries. Reading "Thread/workgroup" gives the entries of all indexes
// whose names go on after it with "/".

#include "syncer/core/lists/index.h"

#include <leveldb/write_batch.h>

#include <bit>
#include <unordered_set>

#include "syncer/core/changes.h"
#include "syncer/core/db.h"

namespace syncer {
namespace {

constexpr char kPrefix[] = "index/";

std::string EntryPrefix(const std::string& name) {
  return kPrefix + name + "/";
}

}  // namespace

void Index::Read(const std::string& name, std::vector<std::string>* ids) const {
  for (db::Scan scan(db_, EntryPrefix(name)); scan.Valid(); scan.Next()) {
    ids->push_back(scan.value().ToString());
  }
}

std::string Index::First(const std::string& name) const {
  const db::Scan scan(db_, EntryPrefix(name));
  return scan.Valid() ? scan.value().ToString() : "";
}

std::string Index::Last(const std::string& name) const {
  db::Scan scan(db_, EntryPrefix(name));
  scan.SeekToLast();
  return scan.Valid() ? scan.value().ToString() : "";
}

void Index::ReadBackwards(
    const std::string& name,
    const std::function<bool(const std::string& id)>& callback) const {
  db::Scan scan(db_, EntryPrefix(name));
  for (scan.SeekToLast(); scan.Valid(); scan.Previous()) {
    if (!callback(scan.value().ToString())) return;
  }
}

void Index::ReadEntries(
    const std::string& name,
    std::vector<std::pair<std::string, std::string>>* entries) const {
  for (db::Scan scan(db_, EntryPrefix(name)); scan.Valid(); scan.Next()) {
    // Sort keys and ids may hold "#" themselves: only the length tells where
    // the id begins.
    const size_t id_size = scan.value().size() + 1;
    if (scan.rest().size() < id_size) continue;  // damaged
    entries->emplace_back(
        scan.value().ToString(),
        std::string(scan.rest().data(), scan.rest().size() - id_size));
  }
}

bool Index::HasEntries(const std::string& name) const {
  return db::Scan(db_, EntryPrefix(name)).Valid();
}

bool Index::AnyHasEntries(const std::string& name_prefix) const {
  return db::Scan(db_, kPrefix + name_prefix).Valid();
}

void Index::Write(leveldb::WriteBatch* batch, Changes* changes,
                  const std::string& name, const std::string& id,
                  const std::string& sort_key, bool remove) {
  if (remove) {
    batch->Delete(MakeKey(name, sort_key, id));
  } else {
    batch->Put(MakeKey(name, sort_key, id), id);
  }
  changes->AddIndexId(name, id, /*in_place=*/false);
}

void Index::WriteInt64(leveldb::WriteBatch* batch, Changes* changes,
                       const std::string& name, const std::string& id,
                       int64_t value, bool remove, bool descending) {
  Write(batch, changes, name, id, EncodeOrderedInt64(value, descending),
        remove);
}

void Index::WriteDouble(leveldb::WriteBatch* batch, Changes* changes,
                        const std::string& name, const std::string& id,
                        double value, bool remove) {
  Write(batch, changes, name, id, EncodeOrderedDouble(value), remove);
}

void Index::ReplaceId(leveldb::WriteBatch* batch, const std::string& old_id,
                      const std::string& new_id,
                      const std::vector<std::string>& families,
                      Changes* changes) const {
  for (const std::string& family : families) {
    const std::string old_name = family + "/" + old_id;
    const std::string new_name = family + "/" + new_id;
    for (db::Scan scan(db_, EntryPrefix(old_name)); scan.Valid(); scan.Next()) {
      batch->Delete(scan.key());
      batch->Put(EntryPrefix(new_name) + scan.rest().ToString(), scan.value());
    }
    changes->AddIndexTempId(old_name, new_name);
  }
}

void Index::Clear(leveldb::WriteBatch* batch,
                  const std::string& name_prefix) const {
  for (db::Scan scan(db_, kPrefix + name_prefix); scan.Valid(); scan.Next()) {
    batch->Delete(scan.key());
  }
}

bool Index::HasSortKeys(const std::string& name) {
  static const std::unordered_set<std::string> kNames = {
      "Thread/all",          "Thread/created",         "Thread/private",
      "Thread/messages/all", "Thread/messages/unread", "Thread/unread",
      "Thread/channel/all",  "Thread/shared",          "Signal/all",
      "Signal/unread",       "Thread/chat/all"};
  return kNames.contains(name) || name.starts_with("Thread/workgroup") ||
         name.starts_with("Message/reply-chain");
}

std::string Index::MakeKey(const std::string& name, const std::string& sort_key,
                           const std::string& id) {
  std::string key;
  key.reserve(sizeof(kPrefix) + name.size() + sort_key.size() + id.size() + 1);
  return key.append(kPrefix)
      .append(name)
      .append("/")
      .append(sort_key)
      .append("#")
      .append(id);
}

// The sign is not treated apart, so negative values come last in ascending
// order. Stored keys have this form.
std::string EncodeOrderedInt64(int64_t value, bool descending) {
  const uint64_t bits = descending ? ~static_cast<uint64_t>(value) : value;
  std::string text(8, '\0');
  for (int i = 0; i < 8; ++i) text[i] = static_cast<char>(bits >> (56 - 8 * i));
  return text;
}

int64_t DecodeOrderedInt64(const leveldb::Slice& text, bool descending) {
  if (text.size() != 8) return 0;
  uint64_t bits = 0;
  for (int i = 0; i < 8; ++i) bits = bits << 8 | static_cast<uint8_t>(text[i]);
  return static_cast<int64_t>(descending ? ~bits : bits);
}

// The bits of negative numbers grow with their distance from 0, so they are
// turned round; the others go above them.
std::string EncodeOrderedDouble(double value) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  const uint64_t bits = std::bit_cast<uint64_t>(value);
  const uint64_t ordered = bits & kSign ? -bits : bits ^ kSign;
  return EncodeOrderedInt64(static_cast<int64_t>(ordered), /*descending=*/true);
}

}  // namespace syncer
