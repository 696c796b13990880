/*
 * Keeps working copies of records by id, remembers which of them changed, and hands those to the
 * storage in one write. The first read takes the storage lock, and the end of the edit releases
 * it. A commit keeps both the lock and the copies, so reading and changing can go on after it.
 */
#include "syncer/core/storage/edit.h"

#include <google/protobuf/message.h>

#include <algorithm>

#include "syncer/core/storage/records.h"
#include "syncer/core/types/type.h"

namespace syncer {

Edit::~Edit() = default;

void Edit::Changed(AnyRecord* record, std::initializer_list<int> fields) {
  for (const int field : fields) MarkDirty(record, field);
  if (std::find(changed_.begin(), changed_.end(), record) == changed_.end()) {
    changed_.push_back(record);
  }
}

bool Edit::Commit() {
  if (!storage_->CheckReads(reads_, changes_)) return false;
  if (changed_.empty()) return true;
  if (!storage_->Write(changed_, changes_)) return false;
  changed_.clear();
  reads_ = db::ReadWatch();  // as WriteState::Commit does
  return true;
}

AnyRecord* Edit::ReadRecord(const std::string& id, const AnyRecord& empty,
                            bool follow) {
  TakeLock();
  const auto known = records_.find(id);
  if (known != records_.end()) {
    const bool same_class =
        known->second->GetDescriptor() == empty.GetDescriptor();
    return same_class ? known->second.get() : nullptr;
  }
  std::unique_ptr<AnyRecord> record(empty.New());
  if (!storage_->Read(id, record.get(), follow)) return nullptr;
  const std::string record_id = Type::Get(id).id(*record);
  // It may have been read by the id that replaced this one.
  return records_.try_emplace(record_id, std::move(record)).first->second.get();
}

AnyRecord* Edit::CreateRecord(const std::string& id, const AnyRecord& empty) {
  auto& record = records_[id];
  // Creating over a known id frees the earlier copy. Its pointer must leave changed_ first, or
  // Commit would write a dead record; pointers that callers got for this id end here too.
  std::erase(changed_, record.get());
  record.reset(empty.New());
  Changed(record.get());
  return record.get();
}

void Edit::TakeLock() {
  if (!lock_) lock_ = std::make_unique<Lock>(storage_->mutex());
}

}  // namespace syncer
