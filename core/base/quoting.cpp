/*
 * Quotes text for Python, XML, HTML, EAGLE commands, PowerShell, CSV and addresses, and undoes the
 * escapes of XML and addresses. The EAGLE and PowerShell forms share one quoting step, the XML and
 * HTML forms share the single-pass replacement of fill_names, and py_literal calls itself for
 * nested values. No state is kept between calls. Both decoders leave an escape they can't read as
 * it stands instead of failing.
 */
#include "core/base/quoting.h"

#include <charconv>

#include "core/base/hashes.h"
#include "core/base/json.h"
#include "core/base/text.h"

namespace {

// Counts the "&" and the ";" too. The highest code point, "&#1114111;", takes 10 characters, which
// leaves room for leading zeros; anything longer stays plain text.
constexpr std::size_t kLongestReference = 32;

/// 'text' with the quotes inside doubled; control characters can't stay, since
/// a line break would start a new command.
std::string doubled_quotes(std::string_view text) {
  std::string out = "'";
  for (const char c : text) {
    if (c == '\'') out += '\'';
    out += static_cast<unsigned char>(c) < 32 ? ' ' : c;
  }
  return out + "'";
}

/// What "amp", "#38" or "#x26" stands for; empty when that is no character.
std::string referenced_character(std::string_view name) {
  if (name == "amp") return "&";
  if (name == "lt") return "<";
  if (name == "gt") return ">";
  if (name == "quot") return "\"";
  if (name == "apos") return "'";
  if (!name.starts_with('#')) return {};
  const bool hex = name.starts_with("#x") || name.starts_with("#X");
  const std::string_view digits = name.substr(hex ? 2 : 1);
  unsigned code = 0;
  const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), code, hex ? 16 : 10);
  // All digits must be used up, so "#12a" is no number.
  const bool is_number = read.ec == std::errc() && read.ptr == digits.data() + digits.size();
  const bool is_surrogate = code >= 0xD800 && code <= 0xDFFF;
  std::string character;
  // Surrogates and codes above 0x10FFFF have no valid UTF-8 form, and zero is refused as well. The
  // empty result tells xml_unescape to keep the text.
  if (is_number && code > 0 && code <= 0x10FFFF && !is_surrogate) append_utf8(character, code);
  return character;
}

}  // namespace

std::string py_str_literal(std::string_view text) {
  // it's becomes "it's" without a backslash. With both kinds of quote inside, single quotes go
  // around and the inner ones are escaped.
  const char quote = contains(text, "'") && !contains(text, "\"") ? '"' : '\'';
  std::string out(1, quote);
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (c == '\\' || c == quote) {
      out += '\\';
      out += c;
    } else if (c == '\t') {
      out += "\\t";
    } else if (c == '\n') {
      out += "\\n";
    } else if (c == '\r') {
      out += "\\r";
    } else if (byte < 32 || byte == 127) {
      out += "\\x" + hex_text({&c, 1});
    } else {
      // Bytes from 0x80 up pass unchanged, so UTF-8 letters stay readable.
      out += c;
    }
  }
  return out += quote;
}

// Goes down through arrays and objects: {"a": [true, null]} becomes {'a': [True, None]}.
std::string py_literal(const Json& value) {
  if (value.is_null()) return "None";
  if (value.is_bool()) return value.as_bool() ? "True" : "False";
  if (value.is_text()) return py_str_literal(value.as_text());
  if (value.is_array()) {
    std::vector<std::string> items;
    for (const Json& item : value.items()) items.push_back(py_literal(item));
    return "[" + join(items, ", ") + "]";
  }
  if (value.is_object()) {
    std::vector<std::string> members;
    for (const auto& [key, member] : value.members())
      members.push_back(py_str_literal(key) + ": " + py_literal(member));
    return "{" + join(members, ", ") + "}";
  }
  // What is left is a number, which JSON and Python write alike.
  return json_text(value);
}

std::string xml_escape(std::string_view text) {
  // Line breaks and tabs become references because an XML parser turns raw ones in attribute
  // values into blanks. Inserted text is not looked at again, so the "&" of "&lt;" isn't escaped
  // twice.
  return fill_names(text, {{"&", "&amp;"},
                           {"<", "&lt;"},
                           {">", "&gt;"},
                           {"\"", "&quot;"},
                           {"'", "&apos;"},
                           {"\n", "&#10;"},
                           {"\r", "&#13;"},
                           {"\t", "&#9;"}});
}

std::string html_escape(std::string_view text) {
  return fill_names(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}});
}

std::string xml_unescape(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    // A reference is short; a text full of "&" must not be searched to its end for each of them.
    const std::string_view reference = text.substr(at, kLongestReference);
    const std::size_t end = text[at] == '&' ? reference.find(';') : std::string_view::npos;
    if (end == std::string_view::npos) {
      out += text[at++];
      continue;
    }
    // For "&lt;b" `end` is 3, the name is "lt", and reading goes on 4 bytes later at "b". The
    // output is never read again, so "&amp;lt;" gives "&lt;".
    const std::string character = referenced_character(reference.substr(1, end - 1));
    if (character.empty()) {
      // Only the "&" is copied, as a real reference may follow at once: "&&lt;" gives "&<".
      out += text[at++];
    } else {
      out += character;
      at += end + 1;
    }
  }
  return out;
}

std::string eagle_word(std::string_view text) { return doubled_quotes(text); }

std::string powershell_literal(std::string_view text) {
  // PowerShell expands nothing inside single quotes, so just the quote characters need doubling.
  std::string out = doubled_quotes(text);
  // For PowerShell, typographic quotes end a string too.
  for (const std::string quote : {"\u2018", "\u2019", "\u201A", "\u201B"}) out = replace_all(out, quote, quote + quote);
  return out;
}

std::string csv_cell(std::string_view text) {
  if (text.empty()) return {};
  const std::string_view first = text.substr(0, 1);
  // -5V and +3V3 are names, -2+3 is none.
  constexpr std::string_view kOfNames = "0123456789.ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_";
  // The search starts after the sign: "-5V" has nothing but characters of names there, while
  // "-2+3" has a second sign.
  const bool is_name = text.find_first_not_of(kOfNames, 1) == std::string_view::npos;
  const bool is_formula = contains("=@\t\r", first) || (contains("+-", first) && !is_name);
  // The "'" goes on before the quoting, so it ends up inside the quotes: =1,2 becomes "'=1,2".
  const std::string cell = (is_formula ? "'" : "") + std::string(text);
  return cell.find_first_of(",;\t\"\n\r") == std::string::npos ? cell : "\"" + replace_all(cell, "\"", "\"\"") + "\"";
}

std::string url_component(std::string_view text) {
  std::string out;
  // Works on bytes, so "ö" becomes %C3%B6.
  for (const char c : text) {
    if ((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || contains("-._~", {&c, 1}))
      out += c;
    else
      out += "%" + ascii_upper(hex_text({&c, 1}));
  }
  return out;
}

std::string url_decode(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size(); ++at) {
    unsigned byte = 0;
    // Both digits must exist and be read: "%4G" and a "%" at the end stay as they are. A decoded
    // "%" starts no new escape, so "%2541" gives "%41".
    if (text[at] == '%' && at + 2 < text.size() &&
        std::from_chars(text.data() + at + 1, text.data() + at + 3, byte, 16).ptr == text.data() + at + 3) {
      out += static_cast<char>(byte);
      at += 2;
    } else {
      // A bare "+" means a blank, as in form data; a real plus arrives as "%2B".
      out += text[at] == '+' ? ' ' : text[at];
    }
  }
  return out;
}
