#ifndef TESTING_FAULTY_ENV_H_
#define TESTING_FAULTY_ENV_H_

#include <leveldb/env.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>

namespace syncer {

// A file system that breaks when the test says so.
class FaultyEnv : public leveldb::EnvWrapper {
 public:
  FaultyEnv() : EnvWrapper(leveldb::Env::Default()) {}

  // Writes for which this answers true fail.
  std::function<bool(const leveldb::Slice& data)> fails;

  // Reads from tables and logs fail while this is set.
  std::atomic<bool> fails_reads = false;

  // After so many writes the process counts as killed: the next one gets to the
  // disk in part and nothing after it does, though all seem to succeed.
  void KillAfter(int writes) { writes_left_ = writes; }
  bool killed() const { return writes_left_ < 0; }

  // The files with content that a failure of the machine would lose: it was
  // written and never flushed to the disk.
  std::set<std::string> unflushed() const {
    const std::lock_guard lock(mutex_);
    return unflushed_;
  }

  leveldb::Status NewRandomAccessFile(
      const std::string& name, leveldb::RandomAccessFile** file) override {
    const leveldb::Status status = target()->NewRandomAccessFile(name, file);
    if (status.ok()) *file = new Table(this, *file);
    return status;
  }
  leveldb::Status NewSequentialFile(const std::string& name,
                                    leveldb::SequentialFile** file) override {
    return fails_reads && name.ends_with(".log")
               ? leveldb::Status::IOError("broken disk")
               : target()->NewSequentialFile(name, file);
  }
  leveldb::Status NewWritableFile(const std::string& name,
                                  leveldb::WritableFile** file) override {
    if (killed()) return OpenNothing(file);
    return Wrap(name, target()->NewWritableFile(name, file), file);
  }
  leveldb::Status NewAppendableFile(const std::string& name,
                                    leveldb::WritableFile** file) override {
    if (killed()) return OpenNothing(file);
    return Wrap(name, target()->NewAppendableFile(name, file), file);
  }
  leveldb::Status RemoveFile(const std::string& name) override {
    return killed() ? leveldb::Status::OK() : target()->RemoveFile(name);
  }
  leveldb::Status RenameFile(const std::string& from,
                             const std::string& to) override {
    if (killed()) return leveldb::Status::OK();
    SetFlushed(to, SetFlushed(from, true));
    return target()->RenameFile(from, to);
  }

 private:
  class Table : public leveldb::RandomAccessFile {
   public:
    Table(const FaultyEnv* env, leveldb::RandomAccessFile* target)
        : env_(env), target_(target) {}

    leveldb::Status Read(uint64_t offset, size_t size, leveldb::Slice* result,
                         char* scratch) const override {
      return env_->fails_reads ? leveldb::Status::IOError("broken disk")
                               : target_->Read(offset, size, result, scratch);
    }

   private:
    const FaultyEnv* const env_;
    const std::unique_ptr<leveldb::RandomAccessFile> target_;
  };

  class File : public leveldb::WritableFile {
   public:
    File(FaultyEnv* env, std::string name, leveldb::WritableFile* target)
        : env_(env), name_(std::move(name)), target_(target) {}

    leveldb::Status Append(const leveldb::Slice& data) override {
      if (env_->fails && env_->fails(data)) {
        return leveldb::Status::IOError("broken disk");
      }
      if (env_->killed() || !target_) return leveldb::Status::OK();
      env_->SetFlushed(name_, false);
      if (env_->writes_left_-- > 0) return target_->Append(data);
      target_->Append(leveldb::Slice(data.data(), data.size() / 2));
      return target_->Flush();
    }
    leveldb::Status Flush() override {
      return env_->killed() ? leveldb::Status::OK() : target_->Flush();
    }
    // The end of a process loses nothing that the system was given.
    leveldb::Status Sync() override {
      env_->SetFlushed(name_, true);
      return Flush();
    }
    leveldb::Status Close() override {
      return target_ ? target_->Close() : leveldb::Status::OK();
    }

   private:
    FaultyEnv* const env_;
    const std::string name_;
    const std::unique_ptr<leveldb::WritableFile> target_;
  };

  leveldb::Status OpenNothing(leveldb::WritableFile** file) {
    *file = new File(this, "", nullptr);
    return leveldb::Status::OK();
  }

  leveldb::Status Wrap(const std::string& name, const leveldb::Status& status,
                       leveldb::WritableFile** file) {
    if (status.ok()) *file = new File(this, name, *file);
    return status;
  }

  // Answers whether it was before.
  bool SetFlushed(const std::string& name, bool is_flushed) {
    const std::lock_guard lock(mutex_);
    const bool was_flushed = !unflushed_.contains(name);
    if (is_flushed) {
      unflushed_.erase(name);
    } else {
      unflushed_.insert(name);
    }
    return was_flushed;
  }

  std::atomic<int> writes_left_ = 1 << 30;
  mutable std::mutex mutex_;
  std::set<std::string> unflushed_;
};

}  // namespace syncer

#endif  // TESTING_FAULTY_ENV_H_
