#include "core/base/names.h"

namespace {

std::string with_underscores(std::string_view text, std::string_view kept_signs) {
  std::string word;
  for (const char c : text) {
    const bool kept = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
                      kept_signs.find(c) != std::string_view::npos;
    const bool continues = (static_cast<unsigned char>(c) & 0xC0) == 0x80;  // the rest of a character in UTF-8
    if (!continues) word += kept ? c : '_';
  }
  return word;
}

/// ".." is a folder.
std::string not_only_dots(const std::string& name) {
  const bool only_dots = !name.empty() && name.find_first_not_of('.') == std::string::npos;
  return only_dots ? "_" + name : name;
}

}  // namespace

std::string file_word(std::string_view text) { return with_underscores(text, "-"); }

std::string safe_file_stem(std::string_view text) { return not_only_dots(with_underscores(text, "-_.")); }

std::string local_file_name(std::string_view text) {
  std::string name;
  for (const char c : text) {
    const bool taken =
        static_cast<unsigned char>(c) >= 32 && std::string_view("/\\:*?\"<>|\x7f").find(c) == std::string_view::npos;
    name += taken ? c : '_';
  }
  return not_only_dots(name);
}
