// Zip archives for tests, also such as lie about what they hold.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct Zipped {
  std::string name;
  std::string bytes = {};
  std::optional<std::uint32_t> claimed_size = {};
};

/// Written by hand, since no zip library writes the lies that a test needs.
inline std::string zip_of(const std::vector<Zipped>& files) {
  const auto number = [](std::size_t value, int bytes) {
    std::string text;
    for (int i = 0; i < bytes; ++i) text += static_cast<char>(value >> 8 * i);
    return text;
  };
  std::array<std::uint32_t, 256> crcs;
  for (std::uint32_t byte = 0; byte < crcs.size(); ++byte) {
    crcs[byte] = byte;
    for (int bit = 0; bit < 8; ++bit) crcs[byte] = crcs[byte] >> 1 ^ (crcs[byte] & 1 ? 0xEDB88320 : 0);
  }
  std::string zip, directory;
  for (const Zipped& file : files) {
    std::uint32_t crc = ~0u;
    for (const unsigned char byte : file.bytes) crc = crc >> 8 ^ crcs[(crc ^ byte) & 0xFF];
    // The version 1.0, no flags, stored as it is, no time; then the checksum, both sizes and the length of the name.
    const std::string header = number(10, 2) + std::string(8, '\0') + number(~crc, 4) + number(file.bytes.size(), 4) +
                               number(file.claimed_size.value_or(file.bytes.size()), 4) + number(file.name.size(), 4);
    directory += "PK\1\2" + number(10, 2) + header + std::string(10, '\0') + number(zip.size(), 4) + file.name;
    zip += "PK\3\4" + header + file.name + file.bytes;
  }
  return zip + directory + "PK\5\6" + number(0, 4) + number(files.size(), 2) + number(files.size(), 2) +
         number(directory.size(), 4) + number(zip.size(), 4) + number(0, 2);
}
