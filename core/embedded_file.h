#pragma once

#include <span>
#include <string_view>

/// A text file built into the program.
struct EmbeddedFile {
  std::string_view name;
  std::string_view text;
};
