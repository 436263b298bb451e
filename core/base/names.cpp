/*
 * Turns outside text into file names by replacing unwanted bytes with "_" and then guarding two
 * special cases, names made only of dots and names of Windows devices. file_word and
 * safe_file_stem share one byte filter, while local_file_name has a milder one of its own. The
 * device check comes last, since the replacing can change whether a name is one.
 */
#include "core/base/names.h"

#include <algorithm>

#include "core/base/text.h"

namespace {

bool is_plain(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }

std::string with_underscores(std::string_view text, std::string_view kept_signs) {
  const bool other_letters_stay = std::ranges::none_of(text, is_plain);
  std::string word;
  for (const char c : text) {
    // Beside an ASCII letter, "ö" (C3 B6) gives one "_": C3 writes it, B6 adds nothing.
    const auto byte = static_cast<unsigned char>(c);
    if (is_plain(c) || kept_signs.find(c) != std::string_view::npos || (byte >= 0x80 && other_letters_stay))
      word += c;
    else if (byte < 0x80 || byte >= 0xC0)  // the bytes between go on with a letter
      word += '_';
  }
  return word;
}

/// ".." is a folder.
std::string not_only_dots(const std::string& name) {
  const bool only_dots = !name.empty() && name.find_first_not_of('.') == std::string::npos;
  return only_dots ? "_" + name : name;
}

bool is_device_name(std::string_view name) {
  std::string stem = ascii_upper(name.substr(0, name.find('.')));
  // For a stem of blanks alone, npos + 1 wraps to 0 and all is erased.
  stem.erase(stem.find_last_not_of(' ') + 1);
  for (const std::string_view device : {"CON", "PRN", "AUX", "NUL", "CONIN$", "CONOUT$"})
    if (stem == device) return true;
  if (!stem.starts_with("COM") && !stem.starts_with("LPT")) return false;
  const std::string port = stem.substr(3);
  // The superscripts take two bytes in UTF-8, hence whole strings are compared.
  return (port.size() == 1 && port[0] >= '1' && port[0] <= '9') || port == "¹" || port == "²" || port == "³";
}

}  // namespace

std::string file_word(std::string_view text) { return with_underscores(text, "-"); }

std::string safe_file_stem(std::string_view text) { return not_a_device(not_only_dots(with_underscores(text, "-_."))); }

std::string local_file_name(std::string_view text) {
  std::string name;
  for (const char c : text) {
    const bool taken =
        static_cast<unsigned char>(c) >= 32 && std::string_view("/\\:*?\"<>|\x7f").find(c) == std::string_view::npos;
    name += taken ? c : '_';
  }
  // "a." keeps 1 byte and gives "a_"; for ".." npos + 1 is 0, which gives "__".
  const std::size_t kept = name.find_last_not_of(". ") + 1;
  return not_a_device(name.substr(0, kept) + std::string(name.size() - kept, '_'));
}

std::string not_a_device(std::string_view name) { return (is_device_name(name) ? "_" : "") + std::string(name); }

bool is_plain_file_name(std::string_view name) { return !name.empty() && local_file_name(name) == name; }
