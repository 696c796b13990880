#include "platform/gzip.h"

#include <zlib.h>

#include <new>

namespace platform {

std::string Gzip(const std::string& data) {
  constexpr int kGzipFormat = 15 + 16;  // with the largest window
  constexpr int kMemoryLevel = 8;       // zlib's own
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

}  // namespace platform
