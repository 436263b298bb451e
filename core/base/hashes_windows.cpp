/*
 * Gets SHA-256 and random bytes from the Windows CNG library, and throws when a call reports
 * anything but 0.
 */
#include <windows.h>
// Needs the types of the one above.
#include <bcrypt.h>

#include <stdexcept>

#include "core/base/hashes.h"

namespace {

// CNG takes its input through pointers that aren't const.
PUCHAR as_bytes(const char* data) { return reinterpret_cast<PUCHAR>(const_cast<char*>(data)); }

}  // namespace

std::string sha256(std::string_view bytes) {
  // Opened by the first call and then shared by all threads.
  static const BCRYPT_ALG_HANDLE algorithm = [] {
    BCRYPT_ALG_HANDLE opened = nullptr;
    BCryptOpenAlgorithmProvider(&opened, BCRYPT_SHA256_ALGORITHM, nullptr, 0);
    return opened;
  }();
  std::string digest(32, '\0');
  // The length parameter has 32 bits; a longer input is refused, since the cast would hash only a
  // part.
  if (bytes.size() > MAXDWORD ||
      BCryptHash(algorithm, nullptr, 0, as_bytes(bytes.data()), static_cast<ULONG>(bytes.size()),
                 as_bytes(digest.data()), static_cast<ULONG>(digest.size())) != 0)
    throw std::runtime_error("the system computes no SHA-256");
  return digest;
}

std::string random_bytes(std::size_t count) {
  std::string bytes(count, '\0');
  if (BCryptGenRandom(nullptr, as_bytes(bytes.data()), static_cast<ULONG>(count), BCRYPT_USE_SYSTEM_PREFERRED_RNG) != 0)
    throw std::runtime_error("the system gives no random bytes");
  return bytes;
}
