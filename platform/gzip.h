#ifndef PLATFORM_GZIP_H_
#define PLATFORM_GZIP_H_

#include <optional>
#include <stop_token>
#include <string>

namespace platform {

// The data as one gzip stream (RFC 1952).
std::string Gzip(const std::string& data);

// The data in `packed`, if that is exactly one whole stream and holds `largest`
// bytes at most, which is less than 4 GiB. A stop makes it give up.
std::optional<std::string> Gunzip(const std::string& packed, size_t largest,
                                  const std::stop_token& stop);

}  // namespace platform

#endif  // PLATFORM_GZIP_H_
