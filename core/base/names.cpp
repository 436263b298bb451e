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

}  // namespace

std::string file_word(std::string_view text) { return with_underscores(text, "-"); }

std::string safe_file_stem(std::string_view text) {
  const std::string stem = with_underscores(text, "-_.");
  const bool only_dots = !stem.empty() && stem.find_first_not_of('.') == std::string::npos;
  return only_dots ? "_" + stem : stem;
}
