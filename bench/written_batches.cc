// LevelDB writes each batch to its log as one record, in fragments:
//
//   checksum (4)  length (2)  kind (1): whole, first, middle, last  data
//
// and the data of all fragments is the batch:
//
//   sequence (8)  count (4)  entries: 1 key value (put), 0 key (delete)
//
// A key or value is its length, 7 bits a byte, and its bytes.

#include "bench/written_batches.h"

#include <memory>

namespace syncer {
namespace {

using leveldb::Slice;

constexpr size_t kFragmentHeaderSize = 7;
constexpr size_t kBatchHeaderSize = 12;

Slice ReadText(Slice* rest) {
  size_t size = 0;
  for (int shift = 0;; shift += 7) {
    const unsigned char byte = (*rest)[0];
    rest->remove_prefix(1);
    size |= static_cast<size_t>(byte & 127) << shift;
    if (byte < 128) break;
  }
  const Slice text(rest->data(), size);
  rest->remove_prefix(size);
  return text;
}

leveldb::WriteBatch ReadBatch(Slice rest) {
  leveldb::WriteBatch batch;
  rest.remove_prefix(kBatchHeaderSize);
  while (!rest.empty()) {
    const bool is_put = rest[0] == 1;
    rest.remove_prefix(1);
    const Slice key = ReadText(&rest);
    if (is_put) {
      batch.Put(key, ReadText(&rest));
    } else {
      batch.Delete(key);
    }
  }
  return batch;
}

}  // namespace

class BatchRecorder::LogFile : public leveldb::WritableFile {
 public:
  LogFile(leveldb::WritableFile* target, std::vector<std::string>* records)
      : target_(target), records_(records) {}

  leveldb::Status Append(const Slice& data) override {
    // Headers come by themselves.
    if (next_is_data_) {
      if (starts_record_) records_->emplace_back();
      records_->back().append(data.data(), data.size());
    } else if (data.size() == kFragmentHeaderSize) {
      starts_record_ = data[6] == 1 || data[6] == 2;
    }
    next_is_data_ = !next_is_data_ && data.size() == kFragmentHeaderSize;
    return target_->Append(data);
  }
  leveldb::Status Flush() override { return target_->Flush(); }
  leveldb::Status Sync() override { return target_->Sync(); }
  leveldb::Status Close() override { return target_->Close(); }

 private:
  const std::unique_ptr<leveldb::WritableFile> target_;
  std::vector<std::string>* const records_;
  bool next_is_data_ = false;
  bool starts_record_ = false;
};

leveldb::Status BatchRecorder::NewWritableFile(const std::string& name,
                                               leveldb::WritableFile** file) {
  const leveldb::Status status = target()->NewWritableFile(name, file);
  if (status.ok() && name.ends_with(".log")) {
    *file = new LogFile(*file, &records_);
  }
  return status;
}

std::vector<leveldb::WriteBatch> BatchRecorder::Take() {
  std::vector<leveldb::WriteBatch> batches;
  for (const std::string& record : records_) {
    batches.push_back(ReadBatch(record));
  }
  records_.clear();
  return batches;
}

}  // namespace syncer
