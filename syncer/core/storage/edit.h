#ifndef SYNCER_CORE_STORAGE_EDIT_H_
#define SYNCER_CORE_STORAGE_EDIT_H_

#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "syncer/core/storage/storage.h"
#include "syncer/core/types/any_record.h"

namespace syncer {

// One local edit: records are read, changed and written back together, and
// nobody writes in between.
//
//   Edit edit(storage, changes);
//   Thread* thread = edit.Read<Thread>(id);
//   if (!thread) return false;
//   thread->set_title(title);
//   edit.Changed(thread, {Thread::kTitleFieldNumber});
//   return edit.Commit();
//
// It holds the storage lock from its first read to its end, so it must not live
// across a call to the server or the host. One thread uses it.
class Edit {
 public:
  Edit(Storage* storage, Changes* changes)
      : storage_(storage), changes_(changes) {}
  // What was not committed is dropped.
  ~Edit();

  Edit(const Edit&) = delete;
  Edit& operator=(const Edit&) = delete;

  Storage* storage() const { return storage_; }

  // The edit's copy of a record, the same one for the same record. Null as for
  // Storage::Read. It lives as long as the edit.
  template <typename T>
  T* Read(const std::string& id, bool follow = true) {
    return static_cast<T*>(ReadRecord(id, T::default_instance(), follow));
  }

  // A new record with this id, which is written and sent whole.
  template <typename T>
  T* Create(const std::string& id) {
    T* record = static_cast<T*>(CreateRecord(id, T::default_instance()));
    record->set_id(id);
    record->add_dirty(1);
    return record;
  }

  // Has the record written, and the fields sent. Without fields it is written
  // only.
  void Changed(AnyRecord* record, std::initializer_list<int> fields = {});

  // Writes all changed and created records in one batch. Where a later step
  // reads an index that an earlier one changes, commit there and go on. True
  // when nothing had to be written. False, and nothing is, once the disk has
  // failed any read of this thread since the edit was made or last committed.
  bool Commit();

 private:
  AnyRecord* ReadRecord(const std::string& id, const AnyRecord& empty,
                        bool follow);
  AnyRecord* CreateRecord(const std::string& id, const AnyRecord& empty);
  void TakeLock();

  Storage* const storage_;
  Changes* const changes_;
  db::ReadWatch reads_;
  std::unique_ptr<Lock> lock_;
  // By the id that the record itself has.
  std::map<std::string, std::unique_ptr<AnyRecord>> records_;
  std::vector<AnyRecord*> changed_;  // in the order of writing
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_EDIT_H_
