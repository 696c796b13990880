/*
 * Adds the certificates of a PEM file to the store of a TLS context. The parsed entries are shared
 * by all calls in the process and read again only when the file has changed, but every context
 * needs its own call.
 */
#include "platform/authorities.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <sys/stat.h>

#include <mutex>
#include <tuple>

namespace platform {
namespace {

// Tells a file from any other, and from what it was before a change.
auto Version(const struct stat& file) {
  // Device and inode reveal a file put in place of the old one; size and time reveal one rewritten
  // in place.
  return std::tuple(file.st_dev, file.st_ino, file.st_size, file.st_mtim.tv_sec,
                    file.st_mtim.tv_nsec);
}

STACK_OF(X509_INFO) * Read(const char* path) {
  // The "e" closes the file on exec, so child processes do not inherit it.
  BIO* file = BIO_new_file(path, "re");
  if (file == nullptr) return nullptr;
  auto* entries = PEM_X509_INFO_read_bio(file, nullptr, nullptr, nullptr);
  BIO_free(file);
  return entries;
}

}  // namespace

bool TrustBundle(const char* path, SSL_CTX* connection) {
  struct stat file;
  // No file is no error: the context keeps the store it has.
  if (stat(path, &file) != 0) return true;

  static std::mutex mutex;
  static struct stat file_read;
  static STACK_OF(X509_INFO)* entries = nullptr;  // stay to the process's end
  // Held through the loop too, as another call could otherwise free the entries in use.
  const std::lock_guard lock(mutex);
  if (entries == nullptr || Version(file) != Version(file_read)) {
    // Stores filled earlier hold their own references, so their certificates survive this.
    sk_X509_INFO_pop_free(entries, X509_INFO_free);
    entries = Read(path);
    // Taken before reading, so a change made meanwhile shows up at the next call.
    file_read = file;
  }

  X509_STORE* trusted = SSL_CTX_get_cert_store(connection);
  for (int i = 0; i < sk_X509_INFO_num(entries); ++i) {
    // An entry may hold only a key or a revocation list, and then has no certificate.
    X509* certificate = sk_X509_INFO_value(entries, i)->x509;
    if (certificate != nullptr) X509_STORE_add_cert(trusted, certificate);
  }
  return sk_X509_INFO_num(entries) > 0;
}

}  // namespace platform
