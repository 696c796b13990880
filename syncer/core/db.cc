// Beside LevelDB's files in the store's folder, an empty one tells how far a
// repair has come, so that the process may end at any point:
//
//   DAMAGED     a block is bad, or records are missing between those that the
//               log had; the store still opens
//   REPAIRING   a repair is under way; the store does not open
//   REPAIRED    its owner has yet to deal with the losses
//
// Whoever opens, repairs or destroys the store first locks its folder.
// LevelDB's own lock does not do: it tells folders apart by their spelling, and
// a process loses it by asking for it a second time.

#include "syncer/core/db.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <functional>
#include <vector>

#include "syncer/core/base/log.h"
#include "syncer/core/sound_logs.h"

namespace syncer::db {
namespace {

using leveldb::Slice;
using leveldb::Status;

constexpr char kDamaged[] = "/DAMAGED";
constexpr char kRepairing[] = "/REPAIRING";
constexpr char kRepaired[] = "/REPAIRED";
constexpr char kLost[] = "/lost";  // the files that a repair replaced
constexpr char kProbe[] = "/probe";

constexpr uint64_t kSpareRoom = 4 << 20;

// Of this thread's reads: those that have ended and failed, and the scans under
// way, which skip what they cannot read and go on.
thread_local int failed_reads = 0;
thread_local std::vector<const leveldb::Iterator*> open_scans;

bool IsFailedRead(const Status& status) {
  return status.IsIOError() || status.IsCorruption();
}

// A table's footer has no checksum. A bad one may point beyond the file's end,
// and LevelDB calls that read an invalid argument.
bool IsDamage(const Status& status) {
  return status.IsCorruption() ||
         (status.IsIOError() &&
          status.ToString().ends_with(std::strerror(EINVAL)));
}

int CountFailedReads() {
  int count = failed_reads;
  for (const auto* scan : open_scans) count += IsFailedRead(scan->status());
  return count;
}

// Every key of the store as it is now, from the first one. The blocks read are
// not kept in memory.
std::unique_ptr<leveldb::Iterator> AllKeys(const DB* db) {
  leveldb::ReadOptions options;
  options.verify_checksums = true;
  options.fill_cache = false;
  std::unique_ptr<leveldb::Iterator> all(db->leveldb()->NewIterator(options));
  all->SeekToFirst();
  return all;
}

// The bytes in the store's logs (".log") or tables (".ldb").
uint64_t SizeOfFiles(const std::string& path, const char* extension,
                     leveldb::Env* env) {
  uint64_t total = 0;
  std::vector<std::string> names;
  env->GetChildren(path, &names);
  for (const std::string& name : names) {
    uint64_t size = 0;
    if (name.ends_with(extension)) env->GetFileSize(path + "/" + name, &size);
    total += size;
  }
  return total;
}

// Whether the disk has room for tables with all that the logs hold, and `more`.
// If it had none, LevelDB would refuse all writes until the next start, and its
// repair would drop what it could not copy.
Status TryRoomForTables(const std::string& path, leveldb::Env* env,
                        uint64_t more = 0) {
  const uint64_t room = kSpareRoom + SizeOfFiles(path, ".log", env) + more;
  leveldb::WritableFile* opened = nullptr;
  Status status = env->NewWritableFile(path + kProbe, &opened);
  const std::unique_ptr<leveldb::WritableFile> probe(opened);
  const std::string piece(1 << 20, '\0');
  for (uint64_t size = 0; status.ok() && size < room; size += piece.size()) {
    status = probe->Append(piece);
  }
  if (status.ok()) status = probe->Close();
  env->RemoveFile(path + kProbe);
  return status;
}

Status LockStatus(const platform::FolderLock& lock, const std::string& path) {
  if (!lock.error()) return Status::OK();
  return lock.error() == std::errc::no_such_file_or_directory
             ? Status::NotFound(path, lock.error().message())
             : Status::IOError("lock " + path, lock.error().message());
}

// What LevelDB would not notice before it deletes the tables that it finds in
// no list of its own.
Status CheckFiles(const std::string& path, leveldb::Env* env) {
  if (env->FileExists(path + kRepairing)) {
    return Status::Corruption(path, "its repair was cut off");
  }
  if (!env->FileExists(path + "/CURRENT") &&
      SizeOfFiles(path, ".ldb", env) + SizeOfFiles(path, ".log", env) > 0) {
    return Status::Corruption(path, "CURRENT is missing");
  }
  return Status::OK();
}

// Also answers the file system that the open store uses.
Status OpenLevelDB(const Options& options, const std::string& path,
                   SoundLogs::Mode mode, std::unique_ptr<leveldb::Env>* env,
                   std::unique_ptr<leveldb::DB>* db) {
  const auto note_gap = [target = options.leveldb().env, path] {
    return leveldb::WriteStringToFile(target, "", path + kDamaged);
  };
  *env = std::make_unique<SoundLogs>(options.leveldb().env, mode, note_gap);
  leveldb::Options with_env = options.leveldb();
  with_env.env = env->get();
  leveldb::DB* opened = nullptr;
  const Status status = leveldb::DB::Open(with_env, path, &opened);
  db->reset(opened);
  return status;
}

// Calls back for each file of the store until that fails.
Status ForEachFile(
    const std::string& path, leveldb::Env* env,
    const std::function<Status(const std::string& name)>& callback) {
  std::vector<std::string> names;
  Status status = env->GetChildren(path, &names);
  for (size_t i = 0; status.ok() && i < names.size(); ++i) {
    status = callback(names[i]);
  }
  return status;
}

// LevelDB's repair drops a log that the disk fails to read.
Status TryLogs(const std::string& path, leveldb::Env* env) {
  return ForEachFile(path, env, [&](const std::string& name) {
    if (!name.ends_with(".log")) return Status::OK();
    leveldb::SequentialFile* opened = nullptr;
    const Status status = env->NewSequentialFile(path + "/" + name, &opened);
    delete opened;
    return status;
  });
}

// The repair sets a bad table aside before the copy of its sound blocks is
// whole. So one that was cut off gets those tables back, and no older ones.
Status BeginRepair(const std::string& path, leveldb::Env* env) {
  const bool was_cut_off = env->FileExists(path + kRepairing);
  std::vector<std::string> names;
  env->GetChildren(path + kLost, &names);
  for (const std::string& name : names) {
    if (!name.ends_with(".ldb")) continue;
    const std::string aside = path + kLost + "/" + name;
    const Status status = was_cut_off
                              ? env->RenameFile(aside, path + "/" + name)
                              : env->RemoveFile(aside);
    if (!status.ok()) return status;
  }
  return leveldb::WriteStringToFile(env, "", path + kRepairing);
}

// LevelDB's repair does not wait for the disk. With a failure of the machine
// the repaired tables would go, and the next repair drops the original ones.
Status FlushRepaired(const std::string& path, leveldb::Env* env) {
  return ForEachFile(path, env, [&](const std::string& name) {
    if (!name.ends_with(".ldb") && !name.starts_with("MANIFEST-")) {
      return Status::OK();
    }
    leveldb::WritableFile* opened = nullptr;
    const Status status = env->NewAppendableFile(path + "/" + name, &opened);
    const std::unique_ptr<leveldb::WritableFile> file(opened);
    return status.ok() ? file->Sync() : status;
  });
}

// A compaction tells of its failure only by failing the writes after it.
Status CompactionStatus(DB* db) {
  leveldb::WriteBatch nothing;
  return db->Write(&nothing);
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
  leveldb::Env* const env = options.leveldb().env;
  // Whoever may open the folder can lock it.
  platform::MakePrivateFolder(path);
  auto lock = std::make_unique<platform::FolderLock>(path);
  Status status = LockStatus(*lock, path);
  if (status.ok()) status = CheckFiles(path, env);
  if (!status.ok()) return status;
  std::unique_ptr<leveldb::Env> logs;
  std::unique_ptr<leveldb::DB> opened;
  status = OpenLevelDB(options, path, SoundLogs::REFUSE, &logs, &opened);
  if (status.IsCorruption()) {  // of a log, or of what a repair is for
    status = OpenLevelDB(options, path, SoundLogs::CLEAN, &logs, &opened);
  }
  if (!status.ok()) return status;
  auto store = std::make_unique<DB>(std::move(opened), std::move(logs), path,
                                    std::move(lock));
  if (store->WasRepaired()) {
    // A repair forgets which table lies over which: until they are merged, a
    // look-up may find a former value first, or one that was deleted.
    store->leveldb()->CompactRange(nullptr, nullptr);
    status = CompactionStatus(store.get());
  }
  if (status.ok()) *db = std::move(store);
  return status;
}

Status DB::Get(const Slice& key, std::string* value,
               leveldb::ReadOptions options) const {
  if (!leveldb_) return Status::OK();
  options.verify_checksums = true;
  const Status status = leveldb_->Get(options, key, value);
  if (IsFailedRead(status)) ++failed_reads;
  NoteDamage(status);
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
  // LevelDB's log cannot be read beyond a write that failed: all that came
  // later would be gone at the next start.
  if (log_is_damaged_) status = BeginNewLog();
  if (status.ok()) status = leveldb_->Write({}, batch);
  log_is_damaged_ = !status.ok() && !status.IsCorruption();
  NoteDamage(status);
  return status;
}

Status DB::BeginNewLog() {
  const Status status = TryRoomForTables(path_, env_.get());
  if (!status.ok()) return status;
  // Compacting even an empty range writes the log's content to a table first.
  const Slice last("\xff");
  leveldb_->CompactRange(&last, &last);
  return status;
}

void DB::NoteDamage(const Status& status) const {
  if (IsDamage(status) && !met_damage_.exchange(true)) {
    leveldb::WriteStringToFile(env_.get(), "", path_ + kDamaged);
  }
}

bool DB::NeedsRepair() {
  if (!leveldb_) return false;
  CompactionStatus(this);
  return met_damage_ || env_->FileExists(path_ + kDamaged);
}

bool DB::WasRepaired() const {
  return leveldb_ && env_->FileExists(path_ + kRepaired);
}

Status DB::ForgetRepair() {
  // Or a crash of the machine could undo the owner's work and not this.
  Status status = BeginNewLog();
  if (status.ok()) status = CompactionStatus(this);
  return status.ok() ? env_->RemoveFile(path_ + kRepaired) : status;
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
  options.verify_checksums = true;
  options.snapshot = snapshot_;
  options.fill_cache = fill_cache;
  return options;
}

// An iterator keeps to the state in which it was made, also when the snapshot
// is gone.
Scan::Scan(const DB* db, const Snapshot& snapshot, std::string prefix,
           bool fill_cache)
    : db_(db),
      prefix_(std::move(prefix)),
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
  db_->NoteDamage(status);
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
  const platform::FolderLock lock(path);
  Status status = LockStatus(lock, path);
  // Records are missing after any repair.
  SoundLogs logs(options.leveldb().env, SoundLogs::CLEAN,
                 [] { return Status::OK(); });
  leveldb::Env* const env = &logs;
  leveldb::Options with_env = options.leveldb();
  with_env.env = env;
  leveldb::FileLock* own_lock = nullptr;  // which other programs go by
  if (status.ok()) status = env->LockFile(path + "/LOCK", &own_lock);
  if (!status.ok()) return status;

  status = TryLogs(path, env);
  if (status.ok()) {
    status = TryRoomForTables(path, env, SizeOfFiles(path, ".ldb", env));
  }
  if (status.ok()) status = BeginRepair(path, env);
  if (status.ok()) status = leveldb::RepairDB(path, with_env);
  if (status.ok()) status = FlushRepaired(path, env);
  if (status.ok()) {
    env->RemoveFile(path + kDamaged);
    status = env->RenameFile(path + kRepairing, path + kRepaired);
  }
  env->UnlockFile(own_lock);
  return status;
}

Status DestroyDB(const std::string& path, const Options& options) {
  const platform::FolderLock lock(path);
  Status status = LockStatus(lock, path);
  if (status.IsNotFound()) return Status::OK();
  if (status.ok()) status = leveldb::DestroyDB(path, options.leveldb());
  if (!status.ok()) return status;
  std::error_code error;
  for (const char* name : {kLost, kDamaged, kRepairing, kRepaired, kProbe}) {
    std::filesystem::remove_all(path + name, error);
    if (error) return Status::IOError(path + name, error.message());
  }
  options.leveldb().env->RemoveDir(path);
  return status;
}

}  // namespace syncer::db
