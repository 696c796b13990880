#ifndef SYNCER_CORE_CHECKSUM_H_
#define SYNCER_CORE_CHECKSUM_H_

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "syncer/core/base/mutex.h"
#include "syncer/core/types/any_record.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf
namespace leveldb {
class WriteBatch;
}
namespace proto::api {
class ChecksumRequest;
class ObjectRequest;
class RootData;
}  // namespace proto::api

namespace syncer {

class Changes;
class ChecksumValue;
class NetworkDelegate;
class Root;
class Storage;
class Type;
enum Source_Type : int;
namespace db {
class DB;
}

// Lets the server find out where the local data is incomplete or out of date.
// It goes by roots: a root is a thread, folder, user, workgroup or company with
// all records that belong to it.
//
// For every record it keeps the part checksum that the server gave it, for
// every root the server's latest receipt, which goes back with each request for
// that root. No checksum is computed here. Any thread may call.
class Checksum {
 public:
  using Ids = google::protobuf::RepeatedPtrField<std::string>;

  explicit Checksum(db::DB* db) : db_(db) {}

  void set_network_delegate(NetworkDelegate* delegate) {
    network_delegate_ = delegate;
  }

  // Adds to the batch what a record without local changes is worth. Its id must
  // be permanent, its root id not empty, its sequence not 0.
  void Update(leveldb::WriteBatch* batch, const Type& type,
              const AnyRecord& record, Source_Type source);

  // Adds the end of the record's entry to the batch. False when it has none.
  bool Tombstone(leveldb::WriteBatch* batch, const Type& type,
                 const AnyRecord& record);

  // For a store that has lost records, it is not known which: adds the end of
  // all records' entries, all receipts and all marks of safe roots to the
  // batch. The roots stay listed. Comes before LoadSafeRootIds.
  void Withdraw(leveldb::WriteBatch* batch) const;

  // The roots that the server is told of, with their receipts, in the order of
  // their ids.
  void ForEachRoot(
      const std::function<void(const std::string& root_id,
                               const ChecksumValue& value)>& callback) const;

  // Ask for all of them, or for some, by receipt.
  void AddAllRootData(proto::api::ChecksumRequest* request) const;
  void AddRootData(proto::api::ChecksumRequest* request,
                   const Ids& root_ids) const;
  void FillObjectRequest(const std::string& root_id,
                         proto::api::ObjectRequest* request) const;

  void ReadRootReceipt(const std::string& root_id, Root* root) const;

  // The caller of these two holds the storage lock: writing a record changes
  // the same entry.
  bool WriteRootReceipt(const proto::api::RootData& root_data,
                        Changes* changes);
  void ClearRootReceipt(const std::string& root_id, Changes* changes);

  // The entry of a record. False, and `value` is left as it was, when there is
  // none.
  bool ReadObjectChecksum(const std::string& id, ChecksumValue* value) const;

  // The part checksums of those ids that have one.
  void ReadObjectHashes(const Ids& ids,
                        std::map<std::string, uint64_t>* hashes) const;

  // Roots that the server wants forgotten are not told to it until it names
  // them again, or until the next start.
  void AddDestroyedRootIds(const Ids& root_ids);
  void RemoveDestroyedRootIds(const Ids& root_ids);

  // Roots whose content is known to be complete enough to be shown. A mark
  // stays until Withdraw. The id must be permanent.
  bool MarkRootIdSafeToOpen(const std::string& root_id);
  void MarkRootIdSafeToOpen(const std::string& root_id,
                            leveldb::WriteBatch* batch);
  bool IsRootIdSafeToOpen(const std::string& root_id) const;
  void LoadSafeRootIds();
  bool PromoteFreshRoots(Changes* changes);

  // Whether the thread was ever opened in the editor.
  bool HasOpened(const std::string& root_id) const;
  bool MarkOpened(const std::string& root_id);

  // Compares the entries of the records whose ids begin with `id_prefix` with
  // the stored records, and logs every difference.
  bool Verify(Storage* storage, const std::string& id_prefix) const;

 private:
  db::DB* const db_;
  std::atomic<NetworkDelegate*> network_delegate_{nullptr};

  mutable Mutex destroyed_mutex_;
  std::set<std::string> destroyed_root_ids_;

  mutable Mutex safe_mutex_;
  std::set<std::string> safe_root_ids_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_CHECKSUM_H_
