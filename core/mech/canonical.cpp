#include "core/mech/canonical.h"

#include <algorithm>
#include <vector>

#include "core/base/hashes.h"
#include "core/base/text.h"

namespace {

constexpr std::size_t kLongestName = 128;

void write_code_unit(char32_t unit, std::string& out) {
  out += "\\u";
  for (int shift = 12; shift >= 0; shift -= 4) out += "0123456789abcdef"[(unit >> shift) & 15];
}

void write_escaped(char32_t code, std::string& out) {
  constexpr std::u32string_view kShortened = U"\"\\\b\t\n\f\r";
  if (const std::size_t found = kShortened.find(code); found != kShortened.npos) {
    out += '\\';
    out += "\"\\btnfr"[found];
  } else if (code > 0xFFFF) {
    write_code_unit(0xD800 + ((code - 0x10000) >> 10), out);
    write_code_unit(0xDC00 + (code & 0x3FF), out);
  } else {
    write_code_unit(code, out);
  }
}

void write_string(std::string_view text, std::string& out) {
  out += '"';
  for (std::size_t at = 0; at < text.size();) {
    const char c = text[at];
    if (c >= ' ' && c <= '~' && c != '"' && c != '\\') {
      out += c;
      ++at;
      continue;
    }
    const std::size_t length = utf8_sequence_length(text, at);
    write_escaped(length == 0 ? U'\uFFFD' : code_points(text.substr(at, length))[0], out);
    at += std::max<std::size_t>(length, 1);
  }
  out += '"';
}

void write_value(const Json& value, std::string& out);

void write_array(const Json::Array& items, std::string& out) {
  out += '[';
  for (const Json& item : items) {
    if (&item != &items.front()) out += ',';
    write_value(item, out);
  }
  out += ']';
}

void write_object(const Json::Members& members, std::string& out) {
  std::vector<const Json::Member*> sorted;
  sorted.reserve(members.size());
  for (const Json::Member& member : members) sorted.push_back(&member);
  std::ranges::sort(sorted, {}, &Json::Member::first);
  out += '{';
  for (const Json::Member* member : sorted) {
    if (member != sorted.front()) out += ',';
    write_string(member->first, out);
    out += ':';
    write_value(member->second, out);
  }
  out += '}';
}

void write_value(const Json& value, std::string& out) {
  if (value.is_text())
    write_string(value.as_text(), out);
  else if (value.is_array())
    write_array(value.items(), out);
  else if (value.is_object())
    write_object(value.members(), out);
  else
    out += json_text(value);  // its numbers are Python's already
}

bool fits_signed(const Json& value) { return value.is_integer() && Json(value.as_int()) == value; }

double as_number(const Json& value) { return value.is_bool() ? value.as_bool() : value.as_double(); }

}  // namespace

std::string canonical_json(const Json& value) {
  std::string out;
  write_value(value, out);
  return out;
}

std::string mech_record_size_check(const Json& value, std::size_t limit) {
  std::string text = canonical_json(value);
  if (text.size() > limit)
    throw JournalError{"operation_record_too_large", "Operation record exceeds its durable byte limit."};
  return text;
}

std::string request_digest(const Json& request) {
  return sha256_hex(mech_record_size_check(request, kRequestByteLimit));
}

Json canonical_request(const Json& request) {
  std::string problem;
  std::optional<Json> parsed = parse_json(mech_record_size_check(request, kRequestByteLimit), &problem);
  if (!parsed) throw JournalError{"operation_record_invalid", problem};
  return *std::move(parsed);
}

bool bounded_string(const Json& value) {
  return !value.as_text().empty() && is_utf8(value.as_text()) && char_count(value.as_text()) <= kLongestName;
}

std::optional<OperationKey> operation_key(const Json& value) {
  const Json &session = value["sessionId"], &operation = value["operationId"];
  if (!session.is_text() || !operation.is_text()) return std::nullopt;
  return OperationKey(session.as_text(), operation.as_text());
}

bool json_equal(const Json& a, const Json& b) {
  if (fits_signed(a) && fits_signed(b)) return a.as_int() == b.as_int();
  if ((a.is_number() || a.is_bool()) && (b.is_number() || b.is_bool())) return as_number(a) == as_number(b);
  if (a.is_array() && b.is_array()) return std::ranges::equal(a.items(), b.items(), json_equal);
  if (!a.is_object() || !b.is_object()) return a == b;
  return a.size() == b.size() && std::ranges::all_of(a.members(), [&](const Json::Member& member) {
           const Json* other = b.find(member.first);
           return other && json_equal(member.second, *other);
         });
}
