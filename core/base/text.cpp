/*
 * Works on UTF-8 held in byte strings: letter case, trimming, splitting, filling of patterns, and
 * conversion to and from code points. utf8_sequence_length decides what counts as a character and
 * returns 0 where no valid sequence starts. is_utf8 stops there; the other loops over characters
 * step one byte on, so malformed input can't hold them up. The ascii_ functions change or compare
 * just ASCII, while lower, upper, trim and split_words use ICU's knowledge of Unicode.
 */
#include "core/base/text.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>

namespace {

char ascii_lower_char(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
char ascii_upper_char(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

bool is_ascii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 128; });
}

std::string from_icu(const icu::UnicodeString& text) {
  std::string out;
  text.toUTF8String(out);
  return out;
}

// `length` must come from utf8_sequence_length for the same place, since no bounds are checked
// here; its 0 gives U+FFFD. "é" is C3 A9: 3 << 6 | 0x29 = 0xE9.
char32_t decode(std::string_view text, std::size_t at, std::size_t length) {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[at + i]); };
  switch (length) {
    case 1: return byte(0);
    case 2: return (byte(0) & 0x1Fu) << 6 | (byte(1) & 0x3Fu);
    case 3: return (byte(0) & 0x0Fu) << 12 | (byte(1) & 0x3Fu) << 6 | (byte(2) & 0x3Fu);
    case 4: return (byte(0) & 0x07u) << 18 | (byte(1) & 0x3Fu) << 12 | (byte(2) & 0x3Fu) << 6 | (byte(3) & 0x3Fu);
    default: return 0xFFFD;
  }
}

bool is_space(char32_t code) { return u_isUWhiteSpace(static_cast<UChar32>(code)); }

/// Bytes of white space at the start of `text`, 0 when it starts with none.
std::size_t leading_space(std::string_view text) {
  // utf8_sequence_length reads the first byte unasked, so an empty text must leave before it.
  if (text.empty()) return 0;
  const std::size_t length = utf8_sequence_length(text, 0);
  return length > 0 && is_space(decode(text, 0, length)) ? length : 0;
}

}  // namespace

std::string ascii_lower(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), ascii_lower_char);
  return out;
}

std::string ascii_upper(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), ascii_upper_char);
  return out;
}

bool ascii_iequals(std::string_view a, std::string_view b) {
  // With both ends given, texts of different lengths are simply unequal.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return ascii_lower_char(x) == ascii_lower_char(y); });
}

std::string lower(std::string_view text) {
  // Pure ASCII needs no trip through UTF-16, and the result is the same.
  if (is_ascii(text)) return ascii_lower(text);
  // The root locale keeps the result independent of the user's language; Turkish rules would make
  // a dotless letter of "I". Malformed bytes come back as U+FFFD.
  return from_icu(
      icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())}).toLower(icu::Locale::getRoot()));
}

std::string upper(std::string_view text) {
  if (is_ascii(text)) return ascii_upper(text);
  // The number of characters can change: "ß" becomes "SS".
  return from_icu(
      icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())}).toUpper(icu::Locale::getRoot()));
}

std::string_view trim_start(std::string_view text) {
  while (const std::size_t length = leading_space(text)) text.remove_prefix(length);
  return text;
}

std::string_view trim_end(std::string_view text) {
  while (!text.empty()) {
    // Steps back from the last byte over continuation bytes to where the last character starts.
    std::size_t start = text.size() - 1;
    while (start > 0 && (static_cast<unsigned char>(text[start]) & 0xC0) == 0x80) --start;
    // The white space must reach exactly to the end. A blank followed by a stray 0x80 is 1 byte of
    // 2, so trimming stops.
    if (leading_space(text.substr(start)) != text.size() - start) break;
    text = text.substr(0, start);
  }
  return text;
}

// The result is a view into `text`, as with the two halves, and must not outlive it.
std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

std::string_view ascii_trim(std::string_view text) {
  // Only these five: a vertical tab or a no-break space stays, though trim removes both.
  const char* const space = " \t\n\f\r";
  const std::size_t first = text.find_first_not_of(space);
  // Without this, substr would throw for a text of nothing but blanks.
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(space) - first + 1);
}

bool contains(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
  // An empty `from` would be found at the same place again and again, and the loop would never
  // end.
  if (from.empty()) return std::string(text);
  std::string out;
  std::size_t at = 0;
  while (true) {
    const std::size_t found = text.find(from, at);
    out.append(text, at, found == std::string_view::npos ? found : found - at);
    if (found == std::string_view::npos) return out;
    out += to;
    // Goes on behind the match in the source, so `to` may contain `from`, as when a quote is
    // doubled.
    at = found + from.size();
  }
}

std::vector<std::string> split(std::string_view text, std::string_view separator) {
  std::vector<std::string> pieces;
  std::size_t at = 0;
  while (true) {
    const std::size_t found = text.find(separator, at);
    if (found == std::string_view::npos || separator.empty()) break;
    pieces.emplace_back(text.substr(at, found - at));
    at = found + separator.size();
  }
  // The rest is added even when empty, so there is always at least one piece: "a,,b" gives three,
  // and "" gives one empty piece.
  pieces.emplace_back(text.substr(at));
  return pieces;
}

std::vector<std::string> split_words(std::string_view text) {
  std::vector<std::string> words;
  std::string word;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t length = utf8_sequence_length(text, at);  // 0 for a stray byte, which stays as it is
    const std::size_t bytes = std::max<std::size_t>(1, length);
    // A stray byte decodes to U+FFFD, which is no white space, so it joins the word.
    if (is_space(decode(text, at, length))) {
      if (!word.empty()) words.push_back(std::move(word));
      // A string that was moved from has no certain content, so it is emptied before the next
      // word.
      word.clear();
    } else {
      word.append(text, at, bytes);
    }
    at += bytes;
  }
  if (!word.empty()) words.push_back(std::move(word));
  return words;
}

std::vector<std::string> split_lines(std::string_view text) {
  std::vector<std::string> lines = split(text, "\n");
  // A line break ends a line rather than starting another: "a\n" is one line and "" none. back()
  // is valid because split never returns an empty list.
  if (lines.back().empty()) lines.pop_back();
  for (std::string& line : lines)
    if (line.ends_with('\r')) line.pop_back();
  return lines;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
  std::string out;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    if (i > 0) out += separator;
    out += pieces[i];
  }
  return out;
}

std::string fill(std::string_view pattern, std::initializer_list<std::string_view> values) {
  std::string out;
  std::size_t at = 0;
  // Spare values are ignored and spare holes stay: "{} of {}" with just "2" gives "2 of {}". A
  // "{}" inside a value is not filled.
  for (const std::string_view value : values) {
    const std::size_t hole = pattern.find("{}", at);
    if (hole == std::string_view::npos) break;
    out.append(pattern, at, hole - at).append(value);
    at = hole + 2;
  }
  return out.append(pattern.substr(at));
}

std::string fill_names(std::string_view pattern,
                       std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
  std::string out;
  for (std::size_t at = 0; at < pattern.size();) {
    // The longest name that fits here wins, so "ab" goes before "a" whatever their order; among
    // equal names the first counts. Empty ones are skipped, as they would never move `at` on.
    const std::pair<std::string_view, std::string_view>* best = nullptr;
    for (const auto& entry : values)
      if (!entry.first.empty() && pattern.substr(at).starts_with(entry.first) &&
          (!best || entry.first.size() > best->first.size()))
        best = &entry;
    if (best) {
      out += best->second;
      at += best->first.size();
    } else {
      out += pattern[at++];
    }
  }
  return out;
}

// The caller must rule out surrogates and codes above 0x10FFFF, as referenced_character does. 0xE9
// is written as C3 A9, the reverse of decode.
void append_utf8(std::string& out, char32_t code) {
  const auto put = [&](char32_t byte) { out += static_cast<char>(byte); };
  if (code < 0x80) {
    put(code);
  } else if (code < 0x800) {
    put(0xC0 | code >> 6);
    put(0x80 | (code & 0x3F));
  } else if (code < 0x10000) {
    put(0xE0 | code >> 12);
    put(0x80 | (code >> 6 & 0x3F));
    put(0x80 | (code & 0x3F));
  } else {
    put(0xF0 | code >> 18);
    put(0x80 | (code >> 12 & 0x3F));
    put(0x80 | (code >> 6 & 0x3F));
    put(0x80 | (code & 0x3F));
  }
}

// `at` must lie inside `text`, as its byte is read before any check.
std::size_t utf8_sequence_length(std::string_view text, std::size_t at) {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned char first = byte(at);
  if (first < 0x80) return 1;
  // C0 and C1 could only start overlong forms, and F5 and above only codes beyond 0x10FFFF, so
  // none of them is a lead byte.
  const std::size_t length = first >= 0xC2 && first <= 0xDF   ? 2
                             : first >= 0xE0 && first <= 0xEF ? 3
                             : first >= 0xF0 && first <= 0xF4 ? 4
                                                              : 0;
  if (length == 0 || at + length > text.size()) return 0;
  for (std::size_t i = 1; i < length; ++i)
    if ((byte(at + i) & 0xC0) != 0x80) return 0;
  const char32_t code = decode(text, at, length);
  // E0 80 AF would be "/" in three bytes; its code 0x2F is below 0x800, so it is refused.
  const bool overlong = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
  return overlong || code > 0x10FFFF || (code >= 0xD800 && code <= 0xDFFF) ? 0 : length;
}

bool is_utf8(std::string_view bytes) {
  for (std::size_t at = 0; at < bytes.size();) {
    const std::size_t length = utf8_sequence_length(bytes, at);
    if (length == 0) return false;
    at += length;
  }
  return true;
}

std::string to_utf8(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size());
  for (std::size_t at = 0; at < bytes.size();) {
    const std::size_t length = utf8_sequence_length(bytes, at);
    // Each bad byte gets a U+FFFD of its own, so a sequence cut off after two bytes gives two.
    if (length == 0)
      out += "\xEF\xBF\xBD";
    else
      out.append(bytes, at, length);
    at += std::max<std::size_t>(1, length);
  }
  return out;
}

std::u32string code_points(std::string_view text) {
  std::u32string out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t length = utf8_sequence_length(text, at);
    // Bad bytes become U+FFFD, so the way through from_code_points and back gives the same as
    // to_utf8.
    out += decode(text, at, length);
    at += std::max<std::size_t>(1, length);
  }
  return out;
}

std::string from_code_points(std::u32string_view codes) {
  std::string out;
  out.reserve(codes.size());
  for (const char32_t code : codes) append_utf8(out, code);
  return out;
}

std::size_t char_count(std::string_view text) {
  std::size_t count = 0;
  // Counts code points, not what a reader sees as one letter: "e" with a combining accent is two.
  for (std::size_t at = 0; at < text.size(); ++count) at += std::max<std::size_t>(1, utf8_sequence_length(text, at));
  return count;
}

std::string first_chars(std::string_view text, std::size_t count) {
  std::size_t at = 0;
  // Takes the same steps as char_count, so a valid sequence is never cut in half; a text shorter
  // than `count` comes back whole.
  for (; at < text.size() && count > 0; --count) at += std::max<std::size_t>(1, utf8_sequence_length(text, at));
  return std::string(text.substr(0, at));
}
