// Hashes, base64, hexadecimal and random ids.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Two lower-case digits for each byte.
std::string hex_text(std::string_view bytes);
std::string base64_encode(std::string_view bytes);
/// Standard base64 with or without padding; nothing for other characters.
std::optional<std::string> base64_decode(std::string_view text);
/// URL-safe, without padding.
std::string base64url_encode(std::string_view bytes);

/// The 32 raw bytes.
std::string sha256(std::string_view bytes);
std::string sha256_hex(std::string_view bytes);

/// SipHash-1-3 with a key of zeros: quick and well spread, no secret is safe behind it.
std::uint64_t siphash13(std::string_view bytes);

/// Bytes from the system's random source.
std::string random_bytes(std::size_t count);
/// 32 hexadecimal digits of random.
std::string random_hex_id();
