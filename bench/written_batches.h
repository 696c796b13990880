#ifndef BENCH_WRITTEN_BATCHES_H_
#define BENCH_WRITTEN_BATCHES_H_

#include <leveldb/env.h>
#include <leveldb/write_batch.h>

#include <string>
#include <vector>

namespace syncer {

// Notes every batch that is written to a store, so that the same batches can be
// written again without what made them.
class BatchRecorder : public leveldb::EnvWrapper {
 public:
  BatchRecorder() : EnvWrapper(leveldb::Env::Default()) {}

  leveldb::Status NewWritableFile(const std::string& name,
                                  leveldb::WritableFile** file) override;

  // What was written since the last call.
  std::vector<leveldb::WriteBatch> Take();

 private:
  class LogFile;

  std::vector<std::string> records_;
};

}  // namespace syncer

#endif  // BENCH_WRITTEN_BATCHES_H_
