#pragma once

#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

/// A text file built into the program.
struct EmbeddedFile {
  std::string_view name;
  std::string_view text;
};

/// The text of one of them; a name that isn't there is a fault of the program.
inline std::string_view embedded_file(std::span<const EmbeddedFile> files, std::string_view name) {
  for (const EmbeddedFile& file : files)
    if (file.name == name) return file.text;
  throw std::logic_error("no embedded file " + std::string(name));
}
