// The files of a store that is closed, for tests that damage them.

#ifndef TESTING_STORE_FILES_H_
#define TESTING_STORE_FILES_H_

#include <leveldb/env.h>
#include <leveldb/options.h>
#include <leveldb/table.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "syncer/core/base/log.h"

namespace syncer {

// The paths of the tables (".ldb") or the logs (".log"), the oldest first.
inline std::vector<std::string> StoreFiles(const std::string& store,
                                           const std::string& extension) {
  std::vector<std::string> paths;
  for (const auto& file : std::filesystem::directory_iterator(store)) {
    if (file.path().extension() == extension) paths.push_back(file.path());
  }
  std::sort(paths.begin(), paths.end());
  return paths;
}

inline std::string Content(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

inline void FlipBit(const std::string& path, uint64_t offset, int bit = 0) {
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  const int byte = file.seekg(offset).get();
  CHECK(file.seekp(offset).put(static_cast<char>(byte ^ 1 << bit)).good());
}

// Where the records of a log begin, or their parts if they span blocks.
inline std::vector<uint64_t> LogRecords(const std::string& path) {
  std::vector<uint64_t> offsets;
  std::ifstream file(path, std::ios::binary);
  unsigned char header[7];
  uint64_t at = 0;
  while (file.seekg(at).read(reinterpret_cast<char*>(header), sizeof(header))) {
    offsets.push_back(at);
    at += sizeof(header) + header[4] + (header[5] << 8);
    const uint64_t left = (32 << 10) - at % (32 << 10);
    if (left < sizeof(header)) at += left;
  }
  return offsets;
}

// Tells where the blocks of a table lie.
class TableFile {
 public:
  explicit TableFile(const std::string& path) {
    leveldb::RandomAccessFile* file = nullptr;
    CHECK(leveldb::Env::Default()->NewRandomAccessFile(path, &file).ok());
    file_.reset(file);
    leveldb::Table* table = nullptr;
    CHECK(
        leveldb::Table::Open({}, file, std::filesystem::file_size(path), &table)
            .ok());
    table_.reset(table);
  }

  // The offset of the block that has the key, or would have it.
  uint64_t BlockOf(const std::string& key) const {
    return table_->ApproximateOffsetOf(key);
  }

 private:
  std::unique_ptr<leveldb::RandomAccessFile> file_;
  std::unique_ptr<leveldb::Table> table_;
};

}  // namespace syncer

#endif  // TESTING_STORE_FILES_H_
