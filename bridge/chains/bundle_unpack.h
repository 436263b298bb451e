// Unpacking a library bundle, which is a zip from anywhere.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <stdexcept>

inline constexpr std::uint64_t kMostZipMegabytes = 256, kMostUnpackedMegabytes = 512;

/// what() begins "unsafe zip entry", "bundle unpacks past", "zip error" for what is no zip, or "io error" for a file
/// that can't be read from it or written.
class BundleUnpackError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Writes the zip's files below `folder`, and nowhere else; kMostUnpackedMegabytes at most, whatever the zip says about
/// itself. Answers how many there were. What was written before an error stays.
std::size_t unpack_library_bundle(const std::filesystem::path& zip, const std::filesystem::path& folder);
