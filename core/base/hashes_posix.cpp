/*
 * Gets SHA-256 and random bytes from OpenSSL.
 */
#include <openssl/rand.h>
#include <openssl/sha.h>

#include <stdexcept>

#include "core/base/hashes.h"

std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string random_bytes(std::size_t count) {
  std::string bytes(count, '\0');
  // Anything but 1 means failure. Without the throw, the caller would get the zeros that the
  // string was filled with as if they were random.
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)) != 1)
    throw std::runtime_error("the system gives no random bytes");
  return bytes;
}
