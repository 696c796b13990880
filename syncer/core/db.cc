#include "syncer/core/db.h"

#include <leveldb/env.h>

#include <filesystem>
#include <vector>

#include "syncer/core/log.h"

namespace syncer::db {
namespace {

using leveldb::Slice;
using leveldb::Status;

constexpr uint64_t kRoomBesideLogs = 4 << 20;

// Of this thread's reads: those that have ended and failed, and the scans under
// way, which skip what they cannot read and go on.
thread_local int failed_reads = 0;
thread_local std::vector<const leveldb::Iterator*> open_scans;

bool IsFailedRead(const Status& status) { return status.IsIOError(); }

int CountFailedReads() {
  int count = failed_reads;
  for (const auto* scan : open_scans) count += IsFailedRead(scan->status());
  return count;
}

// Every key of the store as it is now, from the first one. The blocks read are
// not kept in memory.
std::unique_ptr<leveldb::Iterator> AllKeys(const DB* db) {
  leveldb::ReadOptions options;
  options.fill_cache = false;
  std::unique_ptr<leveldb::Iterator> all(db->leveldb()->NewIterator(options));
  all->SeekToFirst();
  return all;
}

// Whether the disk has room for tables with all that the logs hold. If it had
// none, LevelDB would refuse all writes until the next start, and its repair
// would drop the logs all the same.
Status TryRoomForTables(const std::string& path, leveldb::Env* env) {
  uint64_t room = kRoomBesideLogs;
  std::vector<std::string> names;
  env->GetChildren(path, &names);
  for (const std::string& name : names) {
    uint64_t size = 0;
    if (name.ends_with(".log")) env->GetFileSize(path + "/" + name, &size);
    room += size;
  }
  const std::string probe = path + "/probe";
  const Status status =
      leveldb::WriteStringToFile(env, std::string(room, '\0'), probe);
  env->RemoveFile(probe);
  return status;
}

}  // namespace

void Options::set_bloom_filter_bits_per_key(int bits) {
  filter_policy_.reset(leveldb::NewBloomFilterPolicy(bits));
  options_.filter_policy = filter_policy_.get();
}

Status DB::Open(const Options& options, const std::string& path,
                std::unique_ptr<DB>* db, int kind) {
  db->reset();
  if (kind == ROCKSDB) return Status::NotSupported("RocksDB not supported");
  if (kind != LEVELDB) return Status::NotSupported("Unknown DB type");
  leveldb::DB* opened = nullptr;
  const Status status = leveldb::DB::Open(options.leveldb(), path, &opened);
  if (status.ok()) {
    *db = std::make_unique<DB>(std::unique_ptr<leveldb::DB>(opened),
                               options.leveldb().env, path);
  }
  return status;
}

Status DB::Get(const Slice& key, std::string* value,
               const leveldb::ReadOptions& options) const {
  if (!leveldb_) return Status::OK();
  const Status status = leveldb_->Get(options, key, value);
  if (IsFailedRead(status)) ++failed_reads;
  return status;
}

Status DB::Put(const Slice& key, const Slice& value) {
  leveldb::WriteBatch batch;
  batch.Put(key, value);
  return Write(&batch);
}

Status DB::Write(leveldb::WriteBatch* batch) {
  if (!leveldb_) return Status::OK();
  const Lock lock(&write_mutex_);
  Status status;
  if (log_is_damaged_) status = BeginNewLog();
  if (status.ok()) status = leveldb_->Write({}, batch);
  log_is_damaged_ = !status.ok();
  return status;
}

// LevelDB's log cannot be read beyond a write that failed: all that came later
// would be gone at the next start.
Status DB::BeginNewLog() {
  const Status status = TryRoomForTables(path_, env_);
  if (!status.ok()) return status;
  // Compacting even an empty range writes the log's content to a table first.
  const Slice last("\xff");
  leveldb_->CompactRange(&last, &last);
  return status;
}

Status DB::Clear() {
  const auto all = AllKeys(this);
  for (; all->Valid(); all->Next()) {
    leveldb::WriteBatch batch;
    batch.Delete(all->key());
    const Status status = Write(&batch);
    if (!status.ok()) return status;
  }
  return all->status();
}

bool IsEmpty(const leveldb::WriteBatch& batch) {
  static const size_t kEmptySize = leveldb::WriteBatch().ApproximateSize();
  return batch.ApproximateSize() == kEmptySize;
}

ReadWatch::ReadWatch() : failed_before_(CountFailedReads()) {}

bool ReadWatch::failed() const { return CountFailedReads() != failed_before_; }

Snapshot::Snapshot(const DB* db)
    : leveldb_(db->leveldb()),
      snapshot_(leveldb_ ? leveldb_->GetSnapshot() : nullptr) {}

Snapshot::~Snapshot() {
  if (leveldb_) leveldb_->ReleaseSnapshot(snapshot_);
}

leveldb::ReadOptions Snapshot::read_options(bool fill_cache) const {
  leveldb::ReadOptions options;
  options.snapshot = snapshot_;
  options.fill_cache = fill_cache;
  return options;
}

// An iterator keeps to the state in which it was made, also when the snapshot
// is gone.
Scan::Scan(const DB* db, const Snapshot& snapshot, std::string prefix,
           bool fill_cache)
    : prefix_(std::move(prefix)),
      iterator_(db->leveldb() ? db->leveldb()->NewIterator(
                                    snapshot.read_options(fill_cache))
                              : leveldb::NewEmptyIterator()) {
  open_scans.push_back(iterator_.get());
  iterator_->Seek(prefix_);
}

Scan::Scan(const DB* db, std::string prefix, bool fill_cache)
    : Scan(db, Snapshot(db), std::move(prefix), fill_cache) {}

Scan::~Scan() {
  std::erase(open_scans, iterator_.get());
  const Status status = iterator_->status();
  if (status.ok()) return;
  if (IsFailedRead(status)) ++failed_reads;
  LOG(ERROR) << "Not all of \"" << prefix_
             << "\" could be read: " << status.ToString();
}

bool Scan::Valid() const {
  return iterator_->Valid() && iterator_->key().starts_with(prefix_);
}

void Scan::Next() { iterator_->Next(); }

void Scan::SeekToLast() {
  // The first key above all those with the prefix.
  std::string end = prefix_;
  while (!end.empty() && end.back() == '\xff') end.pop_back();
  if (!end.empty()) {
    ++end.back();
    iterator_->Seek(end);
  }
  if (end.empty() || !iterator_->Valid()) {
    iterator_->SeekToLast();
  } else {
    iterator_->Prev();
  }
}

void Scan::Previous() { iterator_->Prev(); }

Slice Scan::rest() const {
  Slice rest = key();
  rest.remove_prefix(prefix_.size());
  return rest;
}

Status TransferDB(DB* destination, const DB* source) {
  const Status cleared = destination->Clear();
  if (!cleared.ok()) return cleared;
  leveldb::WriteBatch batch;
  const auto all = AllKeys(source);
  for (; all->Valid(); all->Next()) {
    if (batch.ApproximateSize() > destination->max_batch_size()) {
      const Status written = destination->Write(&batch);
      if (!written.ok()) return written;
      batch.Clear();
    }
    batch.Put(all->key(), all->value());
  }
  const Status written = destination->Write(&batch);
  return written.ok() ? all->status() : written;
}

Status RepairDB(const std::string& path, const Options& options) {
  // The library would repair a store in use, and what its user writes after
  // that would be lost.
  leveldb::Env* const env = options.leveldb().env;
  leveldb::FileLock* lock = nullptr;
  Status status = env->LockFile(path + "/LOCK", &lock);
  if (!status.ok()) return status;
  status = TryRoomForTables(path, env);
  if (status.ok()) status = leveldb::RepairDB(path, options.leveldb());
  env->UnlockFile(lock);
  return status;
}

Status DestroyDB(const std::string& path, const Options& options) {
  // Where a repair puts the files that it replaced.
  std::error_code error;
  std::filesystem::remove_all(path + "/lost", error);
  return leveldb::DestroyDB(path, options.leveldb());
}

}  // namespace syncer::db
