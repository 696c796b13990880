// The key-value store under everything the engine keeps on disk: LevelDB, with
// what this engine needs beside it. Keys compare byte by byte.

#ifndef SYNCER_CORE_DB_H_
#define SYNCER_CORE_DB_H_

#include <leveldb/db.h>
#include <leveldb/env.h>
#include <leveldb/filter_policy.h>
#include <leveldb/iterator.h>
#include <leveldb/options.h>
#include <leveldb/slice.h>
#include <leveldb/status.h>
#include <leveldb/write_batch.h>

#include <atomic>
#include <memory>
#include <string>

#include "platform/files.h"
#include "syncer/core/base/mutex.h"

namespace syncer::db {

// How a store is opened, repaired or destroyed.
class Options {
 public:
  // Without it, compactions and repairs would copy a bad block's bytes into
  // sound blocks.
  Options() { options_.paranoid_checks = true; }

  void set_create_if_missing(bool create) {
    options_.create_if_missing = create;
  }
  void set_max_open_files(int count) { options_.max_open_files = count; }
  void set_bloom_filter_bits_per_key(int bits);

  // For tests: the file system to use, which must outlive the store.
  void set_env(leveldb::Env* env) { options_.env = env; }

  const leveldb::Options& leveldb() const { return options_; }

 private:
  leveldb::Options options_;
  std::shared_ptr<const leveldb::FilterPolicy> filter_policy_;
};

// The kinds of store that a path may be asked to hold.
enum Kind { LEVELDB = 1, ROCKSDB = 2 };

// One open store. Any thread may call it. No write is flushed to the disk at
// once: a crash of the machine may lose the last ones, one of the process none.
// They are in the log, of which only sound records are ever applied.
//
// Every block is verified when it is read. A bad one fails the reads that need
// it and, once a compaction has come upon it, all writes, until RepairDB.
//
// An object without a store (made from null) takes every write and finds
// nothing to read: Get, Put and Write answer OK.
class DB {
 public:
  // Only LEVELDB can be opened. `options` must live as long as the store. An
  // I/O error while anybody else has it open; a corruption when it must be
  // repaired first.
  static leveldb::Status Open(const Options& options, const std::string& path,
                              std::unique_ptr<DB>* db, int kind = LEVELDB);

  explicit DB(std::unique_ptr<leveldb::DB> leveldb,
              std::unique_ptr<leveldb::Env> env = nullptr,
              std::string path = "",
              std::unique_ptr<platform::FolderLock> lock = nullptr)
      : lock_(std::move(lock)),
        env_(std::move(env)),
        leveldb_(std::move(leveldb)),
        path_(std::move(path)) {}

  // An absent key answers NotFound and leaves `value` as it was.
  leveldb::Status Get(const leveldb::Slice& key, std::string* value,
                      leveldb::ReadOptions options = {}) const;
  leveldb::Status Put(const leveldb::Slice& key, const leveldb::Slice& value);

  // Applies the whole batch or nothing of it.
  leveldb::Status Write(leveldb::WriteBatch* batch);

  // Deletes every key.
  leveldb::Status Clear();

  // Whether a bad block was met since the last repair, in whatever opening, or
  // the log had bad records before sound ones.
  // Asking also keeps for later openings what a compaction has just met.
  bool NeedsRepair();

  // Whether keys were possibly lost to a repair, or set back to former values.
  // Holds, in later openings too, until the owner has dealt with that.
  bool WasRepaired() const;
  leveldb::Status ForgetRepair();

  leveldb::DB* leveldb() const { return leveldb_.get(); }

  // TransferDB writes out what it gathered once it is larger than this.
  size_t max_batch_size() const { return max_batch_size_; }
  void set_max_batch_size(size_t bytes) { max_batch_size_ = bytes; }

 private:
  friend class Scan;

  // Has the disk hold in tables all that was written.
  leveldb::Status BeginNewLog();

  // Leaves a mark for NeedsRepair if the status tells of a bad block.
  void NoteDamage(const leveldb::Status& status) const;

  const std::unique_ptr<platform::FolderLock> lock_;
  const std::unique_ptr<leveldb::Env> env_;
  const std::unique_ptr<leveldb::DB> leveldb_;
  const std::string path_;
  Mutex write_mutex_;            // held for each write
  bool log_is_damaged_ = false;  // by a write that failed
  mutable std::atomic<bool> met_damage_ = false;
  size_t max_batch_size_ = 10 << 20;
};

bool IsEmpty(const leveldb::WriteBatch& batch);

// Tells whether the disk failed one of this thread's reads, by DB::Get or a
// Scan, since the object was made. What was there is then not known, and a
// write could replace it unseen. Storage's writes keep one by themselves.
class ReadWatch {
 public:
  ReadWatch();

  bool failed() const;

 private:
  int failed_before_;
};

// The store as it was when the object was made.
class Snapshot {
 public:
  explicit Snapshot(const DB* db);
  ~Snapshot();

  Snapshot(const Snapshot&) = delete;
  Snapshot& operator=(const Snapshot&) = delete;

  // Reads at this state. `fill_cache` keeps the blocks read in memory, which
  // walks over much of the store should not do.
  leveldb::ReadOptions read_options(bool fill_cache = true) const;

 private:
  leveldb::DB* const leveldb_;
  const leveldb::Snapshot* const snapshot_;
};

// A walk over the keys that begin with a prefix, in order, on one state of the
// store. What the disk fails to give is left out and logged. It stays on the
// thread that made it.
//
//   for (Scan scan(db, "dirty/"); scan.Valid(); scan.Next()) {
//     Use(scan.rest(), scan.value());
//   }
class Scan {
 public:
  // Of a snapshot that the caller keeps.
  Scan(const DB* db, const Snapshot& snapshot, std::string prefix,
       bool fill_cache = true);
  // Of the store as it is now.
  Scan(const DB* db, std::string prefix, bool fill_cache = true);
  ~Scan();

  Scan(const Scan&) = delete;
  Scan& operator=(const Scan&) = delete;

  bool Valid() const;
  void Next();

  // For a walk from the end.
  void SeekToLast();
  void Previous();

  // Valid until the next step.
  leveldb::Slice key() const { return iterator_->key(); }
  leveldb::Slice rest() const;  // the key without the prefix
  leveldb::Slice value() const { return iterator_->value(); }

 private:
  const DB* const db_;
  const std::string prefix_;
  const std::unique_ptr<leveldb::Iterator> iterator_;
};

// Makes `destination` an exact copy of `source`.
leveldb::Status TransferDB(DB* destination, const DB* source);

// Saves the sound blocks of a damaged store; none of a table whose own index is
// bad. Fails, and touches nothing, while anybody has the store open, the disk
// has no room for a copy of it, or a log cannot be read.
leveldb::Status RepairDB(const std::string& path, const Options& options);

// Deletes the store and its files; none while anybody has it open.
leveldb::Status DestroyDB(const std::string& path, const Options& options);

}  // namespace syncer::db

#endif  // SYNCER_CORE_DB_H_
