/*
 * Builds a certificate authority for tests with OpenSSL. The constructor makes a key and a
 * certificate signed with that same key, then writes the certificate as a PEM file and into a
 * folder of hashed names. Certify makes a server's key and certificate, signed by the authority.
 * Names, dates and extensions have to be in place before Sign, because the signature covers them.
 */
#include "testing/authority.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <cstdio>

namespace syncer {
namespace {

std::string UniqueName() {
  // Verification looks for an issuer by its name, so authorities of one process need different
  // ones.
  static std::atomic<int> count = 0;
  return "authority " + std::to_string(++count);
}

std::shared_ptr<EVP_PKEY> NewKey() {
  return {EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free};
}

std::shared_ptr<X509> NewCertificate(const std::string& subject, EVP_PKEY* key,
                                     int days_left) {
  X509* certificate = X509_new();
  X509_set_version(certificate, X509_VERSION_3);
  X509_NAME_add_entry_by_txt(
      X509_get_subject_name(certificate), "O", MBSTRING_ASC,
      reinterpret_cast<const unsigned char*>(subject.c_str()), -1, -1, 0);
  X509_set_pubkey(certificate, key);
  // Both offsets are in days: the certificate is valid since 30 days ago, and a `days_left` of -1
  // makes it expired since yesterday.
  X509_time_adj_ex(X509_getm_notBefore(certificate), -30, 0, nullptr);
  X509_time_adj_ex(X509_getm_notAfter(certificate), days_left, 0, nullptr);
  return {certificate, X509_free};
}

void Extend(X509* certificate, int kind, const std::string& value) {
  X509_EXTENSION* extension =
      X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
  CHECK(extension != nullptr);
  // The certificate takes a copy, so the extension still has to be freed here.
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

void Sign(X509* certificate, const X509* issuer, EVP_PKEY* issuer_key) {
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
  CHECK(X509_sign(certificate, issuer_key, EVP_sha256()) > 0);
}

void Write(const X509* certificate, const std::string& path) {
  BIO* file = BIO_new_file(path.c_str(), "w");
  CHECK(PEM_write_bio_X509(file, certificate) == 1);
  BIO_free(file);
}

}  // namespace

Authority::Authority()
    : key_(NewKey()),
      certificate_(NewCertificate(UniqueName(), key_.get(), 1)) {
  Extend(certificate_.get(), NID_basic_constraints, "critical,CA:TRUE");
  Sign(certificate_.get(), certificate_.get(), key_.get());

  Write(certificate_.get(), bundle());
  char hashed_name[32];
  // OpenSSL searches such a folder by the subject's hash in eight hex digits and a counter that
  // starts at 0: a hash of 0x1a2b gives /00001a2b.0.
  std::snprintf(hashed_name, sizeof(hashed_name), "/%08lx.0",
                X509_subject_name_hash(certificate_.get()));
  std::filesystem::create_directory(folder());
  Write(certificate_.get(), folder() + hashed_name);
}

std::shared_ptr<SSL_CTX> Authority::Certify(const std::string& name,
                                            int days_left) const {
  const auto key = NewKey();
  const auto certificate = NewCertificate("server", key.get(), days_left);
  // Clients compare the host they asked for with this extension; the subject is "server" whatever
  // the name.
  Extend(certificate.get(), NID_subject_alt_name, name);
  Sign(certificate.get(), certificate_.get(), key_.get());

  SSL_CTX* tls = SSL_CTX_new(TLS_server_method());
  // The context keeps its own references, so the local key and certificate may go when this
  // returns.
  CHECK(SSL_CTX_use_certificate(tls, certificate.get()) == 1);
  CHECK(SSL_CTX_use_PrivateKey(tls, key.get()) == 1);
  return {tls, SSL_CTX_free};
}

}  // namespace syncer
