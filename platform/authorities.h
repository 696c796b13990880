// The bundle of certificate authorities, parsed once for all connections: that
// takes several times as long as all the rest of an exchange.

#ifndef PLATFORM_AUTHORITIES_H_
#define PLATFORM_AUTHORITIES_H_

#include <openssl/types.h>

namespace platform {

// Has a connection trust the authorities in the file, if there is one. It is
// read again when it has changed. False if it cannot be read or holds nothing.
// Any thread may call.
bool TrustBundle(const char* path, SSL_CTX* connection);

}  // namespace platform

#endif  // PLATFORM_AUTHORITIES_H_
