#ifndef TESTING_FAULTY_ENV_H_
#define TESTING_FAULTY_ENV_H_

#include <leveldb/env.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>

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
    return Wrap(target()->NewWritableFile(name, file), file);
  }
  leveldb::Status NewAppendableFile(const std::string& name,
                                    leveldb::WritableFile** file) override {
    if (killed()) return OpenNothing(file);
    return Wrap(target()->NewAppendableFile(name, file), file);
  }
  leveldb::Status RemoveFile(const std::string& name) override {
    return killed() ? leveldb::Status::OK() : target()->RemoveFile(name);
  }
  leveldb::Status RenameFile(const std::string& from,
                             const std::string& to) override {
    return killed() ? leveldb::Status::OK() : target()->RenameFile(from, to);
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
    File(FaultyEnv* env, leveldb::WritableFile* target)
        : env_(env), target_(target) {}

    leveldb::Status Append(const leveldb::Slice& data) override {
      if (env_->fails && env_->fails(data)) {
        return leveldb::Status::IOError("broken disk");
      }
      if (env_->killed() || !target_) return leveldb::Status::OK();
      if (env_->writes_left_-- > 0) return target_->Append(data);
      target_->Append(leveldb::Slice(data.data(), data.size() / 2));
      return target_->Flush();
    }
    leveldb::Status Flush() override {
      return env_->killed() ? leveldb::Status::OK() : target_->Flush();
    }
    // The end of a process loses nothing that the system was given.
    leveldb::Status Sync() override { return Flush(); }
    leveldb::Status Close() override {
      return target_ ? target_->Close() : leveldb::Status::OK();
    }

   private:
    FaultyEnv* const env_;
    const std::unique_ptr<leveldb::WritableFile> target_;
  };

  leveldb::Status OpenNothing(leveldb::WritableFile** file) {
    *file = new File(this, nullptr);
    return leveldb::Status::OK();
  }

  leveldb::Status Wrap(const leveldb::Status& status,
                       leveldb::WritableFile** file) {
    if (status.ok()) *file = new File(this, *file);
    return status;
  }

  std::atomic<int> writes_left_ = 1 << 30;
};

}  // namespace syncer

#endif  // TESTING_FAULTY_ENV_H_
