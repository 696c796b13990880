// A log is a sequence of blocks of 32 KiB, the last of which may be shorter. It
// holds each record in one part, or in several when the block has no room:
//
//   4 bytes   checksum of what follows
//   2 bytes   length of the data
//   1 byte    ONLY part of its record, or FIRST, MIDDLE ..., LAST
//             data
//
// Numbers begin with their lowest byte. No part begins in the last 6 bytes of a
// block. Behind a bad part, whose length may be wrong too, the next one to be
// found begins the next block.

#include "syncer/core/sound_logs.h"

#include <google/protobuf/io/coded_stream.h>

#include <algorithm>
#include <array>
#include <cinttypes>
#include <cstdio>
#include <optional>
#include <string_view>
#include <vector>

#include "syncer/core/base/log.h"

namespace syncer::db {
namespace {

using leveldb::Slice;
using leveldb::Status;

constexpr size_t kBlockSize = 32 << 10;
constexpr size_t kHeaderSize = 7;

enum PartType { ONLY = 1, FIRST, MIDDLE, LAST };

struct Part {
  int type;
  std::string_view data;
};

uint64_t ReadNumber(std::string_view bytes) {
  uint64_t number = 0;
  for (size_t i = bytes.size(); i > 0; --i) {
    number = number << 8 | static_cast<uint8_t>(bytes[i - 1]);
  }
  return number;
}

void AppendNumber(uint32_t number, int size, std::string* bytes) {
  for (; size > 0; --size, number >>= 8) {
    bytes->push_back(static_cast<char>(number));
  }
}

// CRC-32C, rotated and moved as LevelDB stores it.
uint32_t ChecksumOf(std::string_view data) {
  static constexpr auto kOfByte = [] {
    std::array<uint32_t, 256> sums{};
    for (uint32_t byte = 0; byte < sums.size(); ++byte) {
      uint32_t sum = byte;
      for (int bit = 0; bit < 8; ++bit) {
        sum = sum >> 1 ^ (sum & 1) * 0x82F63B78;
      }
      sums[byte] = sum;
    }
    return sums;
  }();
  uint32_t sum = ~0u;
  for (const char byte : data) {
    sum = sum >> 8 ^ kOfByte[static_cast<uint8_t>(sum ^ byte)];
  }
  sum = ~sum;
  return (sum >> 15 | sum << 17) + 0xA282EAD8;
}

// The part that begins the rest of a block, unless it is bad.
std::optional<Part> ReadPart(std::string_view block, bool verify) {
  if (block.size() < kHeaderSize) return std::nullopt;
  const size_t length = ReadNumber(block.substr(4, 2));
  const Part part = {block[6], block.substr(kHeaderSize, length)};
  const bool is_sound =
      part.type >= ONLY && part.type <= LAST && part.data.size() == length &&
      (!verify || ReadNumber(block.substr(0, 4)) ==
                      ChecksumOf(block.substr(6, 1 + length)));
  return is_sound ? std::optional(part) : std::nullopt;
}

// Finds the whole records of a log.
class Reader {
 public:
  // Without `verify` no checksum is looked at.
  explicit Reader(std::string_view log, bool verify = true)
      : log_(log), verify_(verify) {}

  // False when there is no further one.
  bool Next();

  const std::string& record() const { return record_; }
  size_t end() const { return position_; }  // of the record, in the log

  // Whether there was something else so far.
  bool is_torn() const { return is_torn_; }

 private:
  const std::string_view log_;
  const bool verify_;
  size_t position_ = 0;
  std::string record_;
  bool is_torn_ = false;
};

bool Reader::Next() {
  bool in_record = false;
  while (position_ < log_.size()) {
    const size_t room = kBlockSize - position_ % kBlockSize;
    if (room < kHeaderSize) {
      position_ += room;
      continue;
    }
    const auto part = ReadPart(log_.substr(position_, room), verify_);
    position_ += part ? kHeaderSize + part->data.size() : room;
    const bool begins = part && (part->type == ONLY || part->type == FIRST);
    if (!part || begins == in_record) is_torn_ = true;
    in_record = begins || (part && in_record);
    if (!in_record) continue;
    if (begins) record_.clear();
    record_.append(part->data);
    if (part->type == ONLY || part->type == LAST) return true;
  }
  is_torn_ |= in_record;
  return false;
}

void AppendRecord(std::string_view record, std::string* log) {
  bool is_first = true;
  bool is_last = false;
  while (!is_last) {
    size_t room = kBlockSize - log->size() % kBlockSize;
    if (room < kHeaderSize) {
      log->append(room, '\0');
      room = kBlockSize;
    }
    const std::string_view data = record.substr(0, room - kHeaderSize);
    record.remove_prefix(data.size());
    is_last = record.empty();
    std::string checked(
        1, is_last ? (is_first ? ONLY : LAST) : (is_first ? FIRST : MIDDLE));
    checked.append(data);
    AppendNumber(ChecksumOf(checked), 4, log);
    AppendNumber(data.size(), 2, log);
    log->append(checked);
    is_first = false;
  }
}

// The oldest log that is not in a table yet, if this record of the list tells.
// It would come first, or behind the name of the order of keys.
std::optional<uint64_t> LogNumberIn(const std::string& record) {
  google::protobuf::io::CodedInputStream input(
      reinterpret_cast<const uint8_t*>(record.data()),
      static_cast<int>(record.size()));
  uint32_t field = 0;
  input.ReadVarint32(&field);
  uint32_t size = 0;
  if (field == 1 && input.ReadVarint32(&size) && input.Skip(size)) {
    input.ReadVarint32(&field);
  }
  uint64_t number = 0;
  if (field != 2 || !input.ReadVarint64(&number)) return std::nullopt;
  return number;
}

// A file in memory.
class Content : public leveldb::SequentialFile {
 public:
  explicit Content(std::string content) : content_(std::move(content)) {}

  Status Read(size_t size, Slice* result, char* /*scratch*/) override {
    *result = Slice(content_.data() + position_,
                    std::min(size, content_.size() - position_));
    position_ += result->size();
    return Status::OK();
  }
  Status Skip(uint64_t size) override {
    position_ += std::min<uint64_t>(size, content_.size() - position_);
    return Status::OK();
  }

 private:
  const std::string content_;
  size_t position_ = 0;
};

}  // namespace

Status SoundLogs::NewSequentialFile(const std::string& path,
                                    leveldb::SequentialFile** file) {
  *file = nullptr;
  const bool is_list = path.compare(path.rfind('/') + 1, 9, "MANIFEST-") == 0;
  if (!is_list && !path.ends_with(".log")) {
    return target()->NewSequentialFile(path, file);
  }
  std::string log;
  uint64_t size = 0;
  if (target()->GetFileSize(path, &size).ok()) log.reserve(size);
  Status status = leveldb::ReadFileToString(target(), path, &log);
  if (status.ok()) status = is_list ? CleanList(path, &log) : Clean(path, &log);
  if (status.ok()) *file = new Content(std::move(log));
  return status;
}

// The last change may be torn while the log is there that it was to replace. If
// that one is gone the change was complete, and with it the newest tables are
// missing in the list.
Status SoundLogs::CleanList(const std::string& path, std::string* list) {
  Reader reader(*list);
  size_t sound_size = 0;
  uint64_t log_number = 0;
  while (reader.Next()) {
    if (reader.is_torn()) return Status::Corruption(path, "a change is bad");
    sound_size = reader.end();
    log_number = LogNumberIn(reader.record()).value_or(log_number);
  }
  list->resize(sound_size);
  char name[32];
  std::snprintf(name, sizeof(name), "/%06" PRIu64 ".log", log_number);
  const std::string log = path.substr(0, path.rfind('/')) + name;
  return log_number == 0 || target()->FileExists(log)
             ? Status::OK()
             : Status::Corruption(path, "the last changes are missing");
}

// A record begins with the number of its first change, in 8 bytes, and their
// count, in 4. The numbers go on from one log to the next.
Status SoundLogs::Clean(const std::string& path, std::string* log) {
  Reader reader(*log, /*verify=*/mode_ == CLEAN);
  size_t sound_size = 0;
  std::vector<std::string> behind;  // the first that is bad
  bool has_gap = false;
  while (reader.Next()) {
    std::string numbers = reader.record().substr(0, 12);
    numbers.resize(12);
    const uint64_t first = ReadNumber(numbers.substr(0, 8));
    has_gap |= next_change_ ? first != *next_change_ : reader.is_torn();
    next_change_ = first + ReadNumber(numbers.substr(8));
    if (reader.is_torn()) {
      behind.push_back(reader.record());
    } else {
      sound_size = reader.end();
    }
  }
  // No change has the number 0: what follows a log without records shows a gap.
  if (!next_change_) next_change_ = 0;
  if (mode_ == REFUSE) {
    return reader.is_torn() || has_gap
               ? Status::Corruption(path, "not all of it is there")
               : Status::OK();
  }
  if (reader.is_torn()) {
    LOG(WARN) << "Only " << sound_size << " of " << log->size() << " bytes of "
              << path << " are sound, and " << behind.size()
              << " records behind them";
    log->resize(sound_size);
    for (const std::string& record : behind) AppendRecord(record, log);
  }
  return has_gap ? on_gap_() : Status::OK();
}

}  // namespace syncer::db
