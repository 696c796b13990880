// A certificate authority that a test makes for itself. No exchange trusts it
// until the test says so:
//
//   const Authority authority;
//   RawServer server(authority.Certify("IP:127.0.0.1"));
//   const platform::ScopedHttpSettings trust({.bundle = authority.bundle()});

#ifndef TESTING_AUTHORITY_H_
#define TESTING_AUTHORITY_H_

#include <openssl/types.h>

#include <memory>
#include <string>

#include "testing/temporary_folder.h"

namespace syncer {

class Authority {
 public:
  Authority();

  // Its own certificate, in the two forms in which a machine keeps them.
  std::string bundle() const { return files_.path() + "/bundle.pem"; }
  std::string folder() const { return files_.path() + "/hashed"; }

  // What a server needs to speak TLS as "DNS:example.com" or "IP:127.0.0.1".
  std::shared_ptr<SSL_CTX> Certify(const std::string& name,
                                   int days_left = 1) const;

 private:
  const TemporaryFolder files_;
  const std::shared_ptr<EVP_PKEY> key_;
  const std::shared_ptr<X509> certificate_;
};

}  // namespace syncer

#endif  // TESTING_AUTHORITY_H_
