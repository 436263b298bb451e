// Reading zip archives, which is also what Fusion's own files are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

struct zip;  // libzip's

/// what() is the reason, without the file's name.
class ZipError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

struct ZipEntry {
  std::uint64_t index = 0;  // names may repeat
  std::string name;
  std::uint64_t size = 0;  // unpacked, as the archive claims it
};

/// `bytes` must outlive it.
class ZipArchive {
 public:
  explicit ZipArchive(std::string_view bytes);

  static bool looks_like_one(std::string_view bytes) { return bytes.starts_with("PK"); }

  /// With the folders inside the archive: "sub/b.sch".
  std::vector<std::string> names() const;
  /// The whole entry. A few bytes can unpack to gigabytes: more than `most` is an error.
  std::string read(const std::string& name, std::size_t most) const;

  /// In the order of the archive's directory.
  std::vector<ZipEntry> entries() const;
  /// The whole entry; more than it claims is an error.
  std::string read(const ZipEntry& entry) const;

 private:
  struct Closer {
    void operator()(zip* archive) const;
  };
  std::unique_ptr<zip, Closer> archive_;
};
