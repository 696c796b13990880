#ifndef PLATFORM_GZIP_H_
#define PLATFORM_GZIP_H_

#include <string>

namespace platform {

// The data as one gzip stream (RFC 1952).
std::string Gzip(const std::string& data);

}  // namespace platform

#endif  // PLATFORM_GZIP_H_
