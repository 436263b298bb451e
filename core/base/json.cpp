/*
 * Holds JSON values, parses them from text and writes them back. A type tag says which field of
 * value_ counts; texts, lists and objects are on the heap and belong to one value, so copies are
 * deep. Parser walks the text once by recursive descent and fills values through set() and
 * mutable_items(), while write_json walks a finished value the other way. Reading what isn't there
 * gives null or something empty, whereas writing turns a value into the object or list it has to
 * be.
 */
#include "core/base/json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <limits>
#include <ostream>

#include "core/base/numbers.h"
#include "core/base/text.h"

/// Members in their order, with a hash table of positions once there are many.
class JsonObject {
 public:
  Json::Members members;

  // Up to 16 members are compared one by one, as slots_ is empty then. Beyond that the hash gives
  // the slot where the search starts.
  std::size_t position(std::string_view key) const {
    if (slots_.empty()) {
      for (std::size_t i = 0; i < members.size(); ++i)
        if (members[i].first == key) return i;
      return kNone;
    }
    // The mask stands for a modulo, as the length is a power of two, and wraps the search around
    // at the end. The loop ends because at most half of the slots are taken, so it meets either
    // the key or a free slot.
    for (std::size_t slot = hash(key);; ++slot) {
      const std::uint32_t entry = slots_[slot & (slots_.size() - 1)];
      if (entry == 0) return kNone;
      if (members[entry - 1].first == key) return entry - 1;
    }
  }

  // The key must not be there yet: this doesn't look, and position() would find only one of two.
  // The reference holds until members are next added or removed.
  Json& add(std::string_view key, Json value) {
    members.emplace_back(std::string(key), std::move(value));
    if (members.size() > kIndexFrom) {
      // The 17th member finds no slots and builds 128 of them, the first power of two from 64 up
      // that is at least 17 * 4. These last to the 64th member; the 65th has them built anew.
      if (members.size() * 2 > slots_.size())
        build_index();
      else
        enter(members.size() - 1);
    }
    return members.back().second;
  }

  void remove(std::size_t position) {
    members.erase(members.begin() + static_cast<std::ptrdiff_t>(position));
    // Every later member has moved down by one, so the positions in the table are wrong and it is
    // made anew. With 16 members or fewer left it stays empty.
    build_index();
  }

  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

 private:
  static constexpr std::size_t kIndexFrom = 16;
  static std::size_t hash(std::string_view key) { return std::hash<std::string_view>{}(key); }

  void enter(std::size_t position) {
    std::size_t slot = hash(members[position].first);
    while (slots_[slot & (slots_.size() - 1)] != 0) ++slot;
    slots_[slot & (slots_.size() - 1)] = static_cast<std::uint32_t>(position + 1);
  }

  void build_index() {
    slots_.clear();
    if (members.size() <= kIndexFrom) return;
    std::size_t size = 64;
    while (size < members.size() * 4) size *= 2;
    slots_.resize(size);
    for (std::size_t i = 0; i < members.size(); ++i) enter(i);
  }

  std::vector<std::uint32_t> slots_;  // position + 1, 0 for free; a power of two long
};

namespace {

// Lookups that find nothing return a reference to this one, so they can be chained without a check
// in between.
const Json kNull;

}  // namespace

Json::Json(std::string_view text) : type_(Type::text) { value_.text = new std::string(text); }
Json::Json(std::string&& text) : type_(Type::text) { value_.text = new std::string(std::move(text)); }
Json::Json(Array items) : type_(Type::array) { value_.array = new Array(std::move(items)); }

// The pointer is copied first and then replaced by one to a copy of its own; otherwise two values
// would free the same memory. The table of an object can be copied as it is, since it holds
// positions and no addresses.
Json::Json(const Json& other) : type_(other.type_), value_(other.value_) {
  switch (type_) {
    case Type::text: value_.text = new std::string(*other.value_.text); break;
    case Type::array: value_.array = new Array(*other.value_.array); break;
    case Type::object: value_.object = new JsonObject(*other.value_.object); break;
    default: break;
  }
}

Json& Json::operator=(const Json& other) {
  // The copy is complete before anything here changes, so `other` may be a part of this value, and
  // a failed allocation leaves this value as it was.
  if (this != &other) *this = Json(other);
  return *this;
}

Json& Json::operator=(Json&& other) noexcept {
  // `other` may live inside this value, so take it out before anything is freed.
  Json taken(std::move(other));
  std::swap(type_, taken.type_);
  std::swap(value_, taken.value_);
  return *this;
}

void Json::release() {
  switch (type_) {
    case Type::text: delete value_.text; break;
    case Type::array: delete value_.array; break;
    case Type::object: delete value_.object; break;
    default: break;
  }
  // Without this a second release would free the same memory again.
  type_ = Type::null;
}

void Json::set_unsigned(std::uint64_t value) {
  // What fits a signed integer is stored as one, whichever way it came, because operator== takes
  // values of different types for unequal.
  if (value <= static_cast<std::uint64_t>(std::numeric_limits<std::int64_t>::max())) {
    type_ = Type::integer;
    value_.integer = static_cast<std::int64_t>(value);
  } else {
    type_ = Type::big_unsigned;
    value_.big_unsigned = value;
  }
}

Json Json::object(std::initializer_list<Member> members) {
  Json result;
  // Made an object before the loop, so that an empty list of members gives {} and not null. Of a
  // repeated key the last value stays, in the place of the first.
  JsonObject& object = result.make_object();
  object.members.reserve(members.size());
  for (const Member& member : members) result.set(member.first, member.second);
  return result;
}

Json Json::array(std::initializer_list<Json> items) { return Json(Array(items)); }

// Beyond 2^53 a whole number may be rounded. A text gives the fallback, even one that holds
// digits.
double Json::as_double(double fallback) const {
  switch (type_) {
    case Type::integer: return static_cast<double>(value_.integer);
    case Type::big_unsigned: return static_cast<double>(value_.big_unsigned);
    case Type::real: return value_.real;
    default: return fallback;
  }
}

const std::string& Json::as_text() const& {
  static const std::string empty;
  return is_text() ? *value_.text : empty;
}

const Json::Array& Json::items() const& {
  static const Array empty;
  return is_array() ? *value_.array : empty;
}

const Json::Members& Json::members() const& {
  static const Members empty;
  return is_object() ? value_.object->members : empty;
}

std::size_t Json::size() const {
  if (is_array()) return value_.array->size();
  if (is_object()) return value_.object->members.size();
  return 0;
}

const Json& Json::item(std::size_t index) const {
  return is_array() && index < value_.array->size() ? (*value_.array)[index] : kNull;
}

// Nothing is checked here, unlike in item(): the value must be a list or an object, and the index
// below size().
Json& Json::value_at(std::size_t index) {
  return is_array() ? (*value_.array)[index] : value_.object->members[index].second;
}

const Json* Json::find(std::string_view key) const {
  if (!is_object()) return nullptr;
  const std::size_t position = value_.object->position(key);
  return position == JsonObject::kNone ? nullptr : &value_.object->members[position].second;
}

// The constness may be cast away because this value itself isn't const here.
Json* Json::find(std::string_view key) { return const_cast<Json*>(std::as_const(*this).find(key)); }

const Json& Json::operator[](std::string_view key) const& {
  const Json* found = find(key);
  return found ? *found : kNull;
}

Json::Members Json::members() && { return is_object() ? std::move(value_.object->members) : Members(); }

// Called on a temporary, so the member is moved out; a reference into it would outlive what it
// points to.
Json Json::operator[](std::string_view key) && {
  Json* found = find(key);
  return found ? std::move(*found) : Json();
}

// Whatever else the value held is dropped. The type is set last, so that a failed allocation
// leaves null and not an object without memory.
JsonObject& Json::make_object() {
  if (!is_object()) {
    release();
    value_.object = new JsonObject;
    type_ = Type::object;
  }
  return *value_.object;
}

// A key that exists keeps its place in the order and only gets the new value.
Json& Json::set(std::string_view key, Json value) {
  JsonObject& object = make_object();
  const std::size_t position = object.position(key);
  if (position == JsonObject::kNone) return object.add(key, std::move(value));
  return object.members[position].second = std::move(value);
}

// A missing key is added as null, so even a mere look through this method changes the object. The
// reference holds until members are next added or removed.
Json& Json::member(std::string_view key) {
  JsonObject& object = make_object();
  const std::size_t position = object.position(key);
  return position == JsonObject::kNone ? object.add(key, Json()) : object.members[position].second;
}

bool Json::erase(std::string_view key) {
  if (!is_object()) return false;
  const std::size_t position = value_.object->position(key);
  if (position == JsonObject::kNone) return false;
  value_.object->remove(position);
  return true;
}

Json& Json::merge(const Json& other) {
  // NOLINTNEXTLINE(performance-unnecessary-copy-initialization): `other` may be this object or a part of it
  const Json source = other;
  // Needed for an empty `source`, which would otherwise leave a null or a text as it is. Members
  // are replaced whole; objects within them aren't merged.
  make_object();
  for (const Member& member : source.members()) set(member.first, member.second);
  return *this;
}

Json& Json::push_back(Json value) {
  Array& items = mutable_items();
  items.push_back(std::move(value));
  return items.back();
}

// A value that is no list loses what it held and becomes an empty one, which is how push_back can
// start from null.
Json::Array& Json::mutable_items() {
  if (!is_array()) {
    release();
    value_.array = new Array;
    type_ = Type::array;
  }
  return *value_.array;
}

bool operator==(const Json& a, const Json& b) {
  // This makes 1 and 1.0 unequal, as the parser reads the first as an integer and the second as
  // real.
  if (a.type_ != b.type_) return false;
  switch (a.type_) {
    case Json::Type::null: return true;
    case Json::Type::boolean: return a.value_.boolean == b.value_.boolean;
    case Json::Type::integer: return a.value_.integer == b.value_.integer;
    case Json::Type::big_unsigned: return a.value_.big_unsigned == b.value_.big_unsigned;
    case Json::Type::real: return a.value_.real == b.value_.real;
    case Json::Type::text: return *a.value_.text == *b.value_.text;
    case Json::Type::array: return *a.value_.array == *b.value_.array;
    case Json::Type::object:
      // The order of members doesn't count. With equal sizes it is enough to look up the members
      // of one side in the other.
      return a.size() == b.size() && std::all_of(a.members().begin(), a.members().end(), [&](const Json::Member& m) {
               const Json* other = b.find(m.first);
               return other && *other == m.second;
             });
  }
  return false;
}

namespace {

// Bounds the recursion, so that a long run of opening brackets can't exhaust the stack. The
// outermost value has depth 0, so 129 lists within each other are read and the 130th is refused.
constexpr int kMaxDepth = 128;

// Each parse method starts at the first character of its part and leaves at_ right behind it. A
// false goes straight up through all callers, so at_ still shows where reading stopped when
// parse() puts it into the message.
class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {}

  std::optional<Json> parse(std::string* problem) {
    Json value;
    skip_space();
    bool ok = parse_value(value, 0);
    if (ok) {
      skip_space();
      // Only space may follow the value: "1 2" is refused, not read as 1.
      if (at_ < text_.size()) ok = fail("trailing characters");
    }
    if (ok) return value;
    if (problem) *problem = problem_ + " at byte " + std::to_string(at_);
    return std::nullopt;
  }

 private:
  bool fail(const char* problem) {
    if (problem_.empty()) problem_ = problem;
    return false;
  }

  // The end reads as a zero byte, which starts no value and is no digit, so callers need no check
  // of their own. Where the end has to be told from a real zero byte, at_ is compared with the
  // size.
  char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }

  /// Steps over the character if it comes next.
  bool take(char wanted) {
    if (peek() != wanted) return false;
    ++at_;
    return true;
  }

  void skip_space() {
    while (at_ < text_.size() && (text_[at_] == ' ' || text_[at_] == '\n' || text_[at_] == '\t' || text_[at_] == '\r'))
      ++at_;
  }

  bool take_word(std::string_view word) {
    // Near the end substr gives a shorter piece, so "tru" simply differs from the word.
    if (text_.substr(at_, word.size()) != word) return fail("unexpected character");
    at_ += word.size();
    return true;
  }

  bool parse_value(Json& out, int depth) {
    if (depth > kMaxDepth) return fail("nested too deeply");
    switch (peek()) {
      case '{': return parse_object(out, depth);
      case '[': return parse_array(out, depth);
      case '"': {
        std::string text;
        if (!parse_text(text)) return false;
        out = Json(std::move(text));
        return true;
      }
      case 't': out = true; return take_word("true");
      case 'f': out = false; return take_word("false");
      case 'n': out = nullptr; return take_word("null");
      // Any other character ends up here too, and is refused by the first check for digits.
      default: return parse_number(out);
    }
  }

  bool parse_object(Json& out, int depth) {
    ++at_;
    out = Json::object();
    skip_space();
    if (take('}')) return true;
    while (true) {
      skip_space();
      std::string key;
      // A comma must be followed by another key, so {"a":1,} is refused.
      if (peek() != '"') return fail("expected a key");
      if (!parse_text(key)) return false;
      skip_space();
      if (!take(':')) return fail("expected a colon");
      skip_space();
      Json value;
      if (!parse_value(value, depth + 1)) return false;
      // A key that comes twice keeps its first place and gets the later value.
      out.set(key, std::move(value));
      skip_space();
      if (take('}')) return true;
      if (!take(',')) return fail("expected a comma or a closing brace");
    }
  }

  bool parse_array(Json& out, int depth) {
    ++at_;
    Json::Array& items = out.mutable_items();
    skip_space();
    if (take(']')) return true;
    while (true) {
      skip_space();
      // The element is read right in its place in the list. The reference to it stays good
      // meanwhile, because this list grows only in this loop.
      if (!parse_value(items.emplace_back(), depth + 1)) return false;
      skip_space();
      if (take(']')) return true;
      if (!take(',')) return fail("expected a comma or a closing bracket");
    }
  }

  bool parse_number(Json& out) {
    const std::size_t start = at_;
    const auto digits = [&] {
      const std::size_t first = at_;
      while (peek() >= '0' && peek() <= '9') ++at_;
      return at_ > first;
    };
    if (peek() == '-') ++at_;
    const bool leading_zero = peek() == '0';
    const std::size_t first_digit = at_;
    if (!digits()) return fail("unexpected character");
    // JSON allows "0", "-0" and "0.5", but not "01".
    if (leading_zero && at_ > first_digit + 1) return fail("a number with a leading zero");
    bool integer = true;
    if (peek() == '.') {
      integer = false;
      ++at_;
      if (!digits()) return fail("a number without digits after its point");
    }
    if (peek() == 'e' || peek() == 'E') {
      integer = false;
      ++at_;
      if (peek() == '+' || peek() == '-') ++at_;
      if (!digits()) return fail("a number without digits in its exponent");
    }
    return read_number(text_.substr(start, at_ - start), integer, out);
  }

  /// `text` has the form of a JSON number.
  bool read_number(std::string_view text, bool is_integer, Json& out) {
    const char *begin = text.data(), *end = begin + text.size();
    // The narrowest type that holds the number is taken: 9223372036854775807 is an integer,
    // 9223372036854775808 a big_unsigned, and 18446744073709551616 goes on to floating point and
    // loses exactness.
    if (is_integer) {
      std::int64_t number = 0;
      if (std::from_chars(begin, end, number).ec == std::errc()) {
        // Minus zero exists only among the floating-point numbers.
        out = (number == 0 && *begin == '-') ? Json(-0.0) : Json(number);
        return true;
      }
      std::uint64_t big = 0;
      if (*begin != '-' && std::from_chars(begin, end, big).ec == std::errc()) {
        out = Json(big);
        return true;
      }
    }
    double number = 0;
    // Out of range is reported for 1e999 and for 1e-999 alike; only the first is an error.
    if (std::from_chars(begin, end, number).ec != std::errc()) {
      // strtod tells the two apart: it gives infinity for 1e999, and zero or a tiny number for
      // 1e-999.
      number = std::strtod(std::string(text).c_str(), nullptr);
      if (!std::isfinite(number)) return fail("a number out of range");
    }
    out = Json(number);
    return true;
  }

  bool parse_hex(unsigned& code) {
    if (at_ + 4 > text_.size()) return fail("a cut-off escape");
    const char* begin = text_.data() + at_;
    // from_chars stops quietly at the first character that is no hexadecimal digit, so only the
    // end pointer shows whether all four were read.
    if (std::from_chars(begin, begin + 4, code, 16).ptr != begin + 4) return fail("a malformed escape");
    at_ += 4;
    return true;
  }

  /// Behind "\u". A character beyond U+FFFF is written as two such escapes.
  bool parse_unicode_escape(std::string& out) {
    unsigned code = 0;
    if (!parse_hex(code)) return false;
    if (code >= 0xD800 && code < 0xDC00 && text_.substr(at_, 2) == "\\u") {
      at_ += 2;
      unsigned low = 0;
      if (!parse_hex(low)) return false;
      if (low < 0xDC00 || low > 0xDFFF) return fail("a lone surrogate");
      code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
    }
    // Catches a first half with no escape behind it, and a second half that comes alone. Neither
    // is a character that UTF-8 can hold.
    if (code >= 0xD800 && code <= 0xDFFF) return fail("a lone surrogate");
    append_utf8(out, code);
    return true;
  }

  /// Behind the backslash.
  bool parse_escape(std::string& out) {
    const char escape = peek();
    ++at_;
    switch (escape) {
      case '"': out += '"'; return true;
      case '\\': out += '\\'; return true;
      case '/': out += '/'; return true;
      case 'b': out += '\b'; return true;
      case 'f': out += '\f'; return true;
      case 'n': out += '\n'; return true;
      case 'r': out += '\r'; return true;
      case 't': out += '\t'; return true;
      case 'u': return parse_unicode_escape(out);
      default: return fail("an unknown escape");
    }
  }

  bool parse_text(std::string& out) {
    ++at_;
    while (true) {
      // The run up to the next quote, backslash or control character is copied in one go. Bytes
      // from 128 up pass as they are; whether they are good UTF-8 is looked at only in write_text.
      const std::size_t plain = at_;
      while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\' &&
             static_cast<unsigned char>(text_[at_]) >= 32)
        ++at_;
      out.append(text_, plain, at_ - plain);
      // Asked before the two takes, as the end would otherwise be reported as a control character.
      if (at_ >= text_.size()) return fail("a text without end");
      if (take('"')) return true;
      if (!take('\\')) return fail("a control character in a text");
      if (!parse_escape(out)) return false;
    }
  }

  std::string_view text_;
  std::size_t at_ = 0;
  std::string problem_;
};

// Text from `plain` up to i needs no change and is still to be copied; it is written only when a
// byte comes that must be replaced, and once more at the end.
void write_text(std::string_view text, std::string& out) {
  out += '"';
  std::size_t plain = 0;
  for (std::size_t i = 0; i < text.size();) {
    const unsigned char c = static_cast<unsigned char>(text[i]);
    if (c >= 32 && c < 128 && c != '"' && c != '\\') {
      ++i;
      continue;
    }
    const std::size_t length = c < 128 ? 1 : utf8_sequence_length(text, i);
    // A whole UTF-8 sequence stays as it is. Where none is found, the single byte is replaced by
    // U+FFFD below, and reading goes on with the byte after it.
    if (c >= 128 && length > 0) {
      i += length;
      continue;
    }
    out.append(text, plain, i - plain);
    static const char* const hex = "0123456789abcdef";
    switch (c) {
      case '"': out += "\\\""; break;
      case '\\': out += "\\\\"; break;
      case '\b': out += "\\b"; break;
      case '\f': out += "\\f"; break;
      case '\n': out += "\\n"; break;
      case '\r': out += "\\r"; break;
      case '\t': out += "\\t"; break;
      default:
        if (c >= 128)
          out += "\xEF\xBF\xBD";
        else
          out.append("\\u00").append(1, hex[c >> 4]).append(1, hex[c & 15]);
    }
    plain = ++i;
  }
  out.append(text, plain, text.size() - plain);
  out += '"';
}

}  // namespace

/// `indent` below 0 writes the compact form.
void write_json(const Json& value, int indent, int depth, std::string& out) {
  const auto new_line = [&](int level) {
    if (indent < 0) return;
    out += '\n';
    out.append(static_cast<std::size_t>(indent * level), ' ');
  };
  switch (value.type_) {
    case Json::Type::null: out += "null"; break;
    case Json::Type::boolean: out += value.value_.boolean ? "true" : "false"; break;
    case Json::Type::integer: out += std::to_string(value.value_.integer); break;
    case Json::Type::big_unsigned: out += std::to_string(value.value_.big_unsigned); break;
    // JSON has no notation for infinity or NaN, so they become null and can't be read back.
    case Json::Type::real: out += std::isfinite(value.value_.real) ? float_text(value.value_.real) : "null"; break;
    case Json::Type::text: write_text(*value.value_.text, out); break;
    case Json::Type::array: {
      out += '[';
      bool first = true;
      for (const Json& item : value.items()) {
        if (!first) out += ',';
        first = false;
        new_line(depth + 1);
        write_json(item, indent, depth + 1, out);
      }
      // An empty list stays [] on one line in the indented form too.
      if (!first) new_line(depth);
      out += ']';
      break;
    }
    case Json::Type::object: {
      out += '{';
      bool first = true;
      for (const auto& [key, member] : value.members()) {
        if (!first) out += ',';
        first = false;
        new_line(depth + 1);
        write_text(key, out);
        out += indent < 0 ? ":" : ": ";
        write_json(member, indent, depth + 1, out);
      }
      if (!first) new_line(depth);
      out += '}';
      break;
    }
  }
}

std::optional<Json> parse_json(std::string_view text, std::string* problem) { return Parser(text).parse(problem); }

std::string json_text(const Json& value) {
  std::string out;
  write_json(value, -1, 0, out);
  return out;
}

std::ostream& operator<<(std::ostream& out, const Json& value) { return out << json_text(value); }

std::string json_pretty_text(const Json& value) {
  std::string out;
  write_json(value, 2, 0, out);
  return out;
}

// Null, 0 and whatever is empty count as false. A text counts by its length alone, so "false" and
// "0" are true.
bool json_truthy(const Json& value) {
  if (value.is_bool()) return value.as_bool();
  if (value.is_number()) return value.as_double() != 0;
  if (value.is_text()) return !value.as_text().empty();
  return value.size() > 0;
}

namespace {

// Searches depth first: an object's own member comes before those deeper down, and the first hit
// wins, even when its value is null. The result is a copy.
std::optional<Json> find_key_within(const Json& value, std::string_view key, int depth) {
  // Bounds the search, in which each text that has to be parsed counts as a level as well.
  if (depth > 7) return std::nullopt;
  if (value.is_object()) {
    if (const Json* own = value.find(key)) return *own;
    for (const auto& member : value.members())
      if (auto found = find_key_within(member.second, key, depth + 1)) return found;
  } else if (value.is_array()) {
    // Only the first 20 elements are searched, so a key that occurs just in the 21st isn't found.
    for (std::size_t i = 0; i < std::min<std::size_t>(value.size(), 20); ++i)
      if (auto found = find_key_within(value[i], key, depth + 1)) return found;
  } else if (value.is_text()) {
    const std::string_view text = trim_start(value.as_text());
    // A text may itself hold a JSON object. Looking for the key's letters first spares parsing
    // texts that lack them, and one that can't be parsed counts as not found.
    if (text.starts_with('{') && text.find(key) != std::string_view::npos)
      if (const auto parsed = parse_json(text)) return find_key_within(*parsed, key, depth + 1);
  }
  return std::nullopt;
}

}  // namespace

std::optional<Json> json_find_key(const Json& value, std::string_view key) { return find_key_within(value, key, 0); }

// A record that is no object has no name either, as the lookup gives null. An empty name is
// returned as it is.
std::optional<std::string> json_name(const Json& record) {
  const Json& name = record["name"];
  if (!name.is_text()) return std::nullopt;
  return name.as_text();
}
