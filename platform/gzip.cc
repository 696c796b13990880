#include "platform/gzip.h"

#include <zlib.h>

#include <memory>
#include <new>

namespace platform {
namespace {

constexpr int kGzipFormat = 15 + 16;  // with the largest window

// A whole stream ends in the size of what it holds, modulo 4 GiB: four bytes,
// the lowest first.
size_t StatedSize(const std::string& packed) {
  size_t size = 0;
  for (size_t i = 1; i <= 4 && i <= packed.size(); ++i) {
    size = size << 8 | static_cast<unsigned char>(packed[packed.size() - i]);
  }
  return size;
}

}  // namespace

std::string Gzip(const std::string& data) {
  constexpr int kMemoryLevel = 8;  // zlib's own
  z_stream stream = {};
  if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kGzipFormat,
                   kMemoryLevel, Z_DEFAULT_STRATEGY) != Z_OK) {
    throw std::bad_alloc();
  }
  std::string result(deflateBound(&stream, data.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = data.size();
  stream.next_out = reinterpret_cast<Bytef*>(result.data());
  stream.avail_out = result.size();
  deflate(&stream, Z_FINISH);  // ends in one step, as the result has room
  result.resize(stream.total_out);
  deflateEnd(&stream);
  return result;
}

std::optional<std::string> Gunzip(const std::string& packed, size_t largest,
                                  const std::stop_token& stop) {
  const size_t size = StatedSize(packed);
  if (size > largest) return std::nullopt;
  std::string result;
  result.reserve(size);  // no stop would be heard while it moves to more room

  z_stream stream = {};
  if (inflateInit2(&stream, kGzipFormat) != Z_OK) throw std::bad_alloc();
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, inflateEnd);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  stream.avail_in = packed.size();
  int status = Z_OK;
  while (status == Z_OK) {
    char piece[1 << 16];
    stream.next_out = reinterpret_cast<Bytef*>(piece);
    stream.avail_out = sizeof(piece);
    status = inflate(&stream, Z_NO_FLUSH);
    if (stream.total_out > size || stop.stop_requested()) return std::nullopt;
    result.append(piece, sizeof(piece) - stream.avail_out);
  }
  if (status != Z_STREAM_END || stream.total_in != packed.size()) {
    return std::nullopt;
  }
  return result;
}

}  // namespace platform
