/*
 * Writes bytes as hexadecimal or base64 text, reads base64 back, and computes a 64-bit SipHash.
 * sha256_hex and random_hex_id only put the raw bytes from sha256 and random_bytes into digits;
 * those two come from the platform's own library.
 */
#include "core/base/hashes.h"

#include <bit>
#include <cstdint>

#include "core/base/text.h"

namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

std::string hex_text(std::string_view bytes) {
  static const char digits[] = "0123456789abcdef";
  std::string out;
  for (const char c : bytes) {
    out += digits[static_cast<unsigned char>(c) >> 4];
    out += digits[static_cast<unsigned char>(c) & 15];
  }
  return out;
}

std::string base64_encode(std::string_view bytes) {
  std::string out;
  // Each group of three bytes, a partial one too, takes four characters: 4 bytes give (4 + 2) / 3
  // * 4 = 8.
  out.reserve((bytes.size() + 2) / 3 * 4);
  for (std::size_t at = 0; at < bytes.size(); at += 3) {
    std::uint32_t group = 0;
    const std::size_t count = std::min<std::size_t>(3, bytes.size() - at);
    for (std::size_t i = 0; i < 3; ++i)
      group = group << 8 | (i < count ? static_cast<unsigned char>(bytes[at + i]) : 0u);
    // One byte fills two digits and two bytes fill three; the rest of the four is padding.
    for (std::size_t i = 0; i < 4; ++i) out += i <= count ? kAlphabet[group >> (18 - 6 * i) & 63] : '=';
  }
  return out;
}

std::optional<std::string> base64_decode(std::string_view text) {
  while (text.ends_with('=')) text.remove_suffix(1);
  // A single digit left over holds 6 bits, too few for a byte, so no encoder ends like that.
  if (text.size() % 4 == 1) return std::nullopt;
  std::string out;
  std::uint32_t group = 0;
  int bits = 0;  // of the group, that are still to be written
  for (const char c : text) {
    const std::size_t digit = kAlphabet.find(c);
    if (digit == std::string_view::npos) return std::nullopt;
    // Bits already written are shifted out at the top. Those left at the end are dropped
    // unchecked: "QQ" and "QR" both give "A".
    group = group << 6 | static_cast<std::uint32_t>(digit);
    bits += 6;
    if (bits < 8) continue;
    bits -= 8;
    out += static_cast<char>(group >> bits & 255);
  }
  return out;
}

std::string base64url_encode(std::string_view bytes) {
  std::string out = replace_all(replace_all(base64_encode(bytes), "+", "-"), "/", "_");
  while (out.ends_with('=')) out.pop_back();
  return out;
}

std::string sha256_hex(std::string_view bytes) { return hex_text(sha256(bytes)); }

std::uint64_t siphash13(std::string_view bytes) {
  std::uint64_t a = 0x736f6d6570736575, b = 0x646f72616e646f6d, c = 0x6c7967656e657261, d = 0x7465646279746573;
  const auto round = [&] {
    a += b;
    b = std::rotl(b, 13) ^ a;
    a = std::rotl(a, 32);
    c += d;
    d = std::rotl(d, 16) ^ c;
    a += d;
    d = std::rotl(d, 21) ^ a;
    c += b;
    b = std::rotl(b, 17) ^ c;
    c = std::rotl(c, 32);
  };
  const auto take = [&](std::uint64_t word) {
    d ^= word;
    round();
    a ^= word;
  };
  const auto word_at = [&](std::size_t at, std::size_t count) {  // little-endian
    std::uint64_t word = 0;
    for (std::size_t i = 0; i < count; ++i)
      word |= static_cast<std::uint64_t>(static_cast<unsigned char>(bytes[at + i])) << (8 * i);
    return word;
  };
  const std::size_t rest = bytes.size() % 8;
  for (std::size_t at = 0; at + rest < bytes.size(); at += 8) take(word_at(at, 8));
  // The last word is taken even when no bytes are left. The length in its top byte, modulo 256,
  // tells apart inputs that differ only in zero bytes at their end.
  take(word_at(bytes.size() - rest, rest) | static_cast<std::uint64_t>(bytes.size()) << 56);
  c ^= 0xff;
  for (int i = 0; i < 3; ++i) round();
  return a ^ b ^ c ^ d;
}

std::string random_hex_id() { return hex_text(random_bytes(16)); }
