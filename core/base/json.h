// The one JSON value of this program.
//
// Members keep the order in which they were set, an overwritten key keeps its
// place, 3 and 3.0 stay apart, and looking up a key in a large object is quick.
// Reading never throws: what is missing or has another type reads as null, "",
// 0 or the fallback given.
//
// Readers of a temporary answer values instead of references, so that
// `for (const Json& item : load()["items"].items())` is safe.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class JsonObject;

class Json {
 public:
  using Array = std::vector<Json>;
  using Member = std::pair<std::string, Json>;
  using Members = std::vector<Member>;

  Json() = default;
  Json(std::nullptr_t) {}
  template <std::same_as<bool> T>
  Json(T value) : type_(Type::boolean) {
    value_.boolean = value;
  }
  template <std::signed_integral T>
  Json(T value) : type_(Type::integer) {
    value_.integer = value;
  }
  template <std::unsigned_integral T>
  requires(!std::same_as<T, bool>) Json(T value) { set_unsigned(value); }
  template <std::floating_point T>
  Json(T value) : type_(Type::real) {
    value_.real = value;
  }
  Json(const char* text) : Json(std::string_view(text)) {}
  Json(std::string_view text);
  Json(const std::string& text) : Json(std::string_view(text)) {}
  Json(std::string&& text);
  Json(Array items);
  template <typename T>
  requires(!std::same_as<T, Json>) Json(const std::vector<T>& items) : Json(Array(items.begin(), items.end())) {}
  /// An empty optional is null.
  template <typename T>
  Json(const std::optional<T>& value) : Json(value ? Json(*value) : Json()) {}

  Json(const Json& other);
  Json(Json&& other) noexcept : type_(other.type_), value_(other.value_) { other.type_ = Type::null; }
  Json& operator=(const Json& other);
  Json& operator=(Json&& other) noexcept;
  ~Json() {
    if (type_ >= Type::text) release();
  }

  static Json object(std::initializer_list<Member> members = {});
  static Json array(std::initializer_list<Json> items = {});

  bool is_null() const { return type_ == Type::null; }
  bool is_bool() const { return type_ == Type::boolean; }
  bool is_number() const { return type_ >= Type::integer && type_ <= Type::real; }
  /// 3 is an integer, 3.0 is not.
  bool is_integer() const { return type_ == Type::integer || type_ == Type::big_unsigned; }
  bool is_text() const { return type_ == Type::text; }
  bool is_array() const { return type_ == Type::array; }
  bool is_object() const { return type_ == Type::object; }
  /// Exactly the JSON value true. `is_false` likewise.
  bool is_true() const { return is_bool() && value_.boolean; }
  bool is_false() const { return is_bool() && !value_.boolean; }

  bool as_bool(bool fallback = false) const { return is_bool() ? value_.boolean : fallback; }
  /// The integer; `fallback` for 3.0, for other types and beyond 64 signed bits.
  std::int64_t as_int(std::int64_t fallback = 0) const { return type_ == Type::integer ? value_.integer : fallback; }
  /// Any number, integers included.
  double as_double(double fallback = 0) const;
  /// The text, or an empty one for other types.
  const std::string& as_text() const&;
  std::string as_text() && { return std::as_const(*this).as_text(); }

  /// The elements; empty for anything but an array.
  const Array& items() const&;
  Array items() && { return std::move(mutable_items()); }
  /// The members in their order; empty for anything but an object.
  const Members& members() const&;
  Members members() &&;
  /// Elements of an array or members of an object; 0 for anything else.
  std::size_t size() const;
  bool empty() const { return size() == 0; }

  /// The member, or null when there is none or this is no object.
  const Json& operator[](std::string_view key) const&;
  Json operator[](std::string_view key) &&;
  /// The element, or null beyond the end or when this is no array.
  const Json& operator[](std::integral auto index) const& { return item(static_cast<std::size_t>(index)); }
  Json operator[](std::integral auto index) && { return item(static_cast<std::size_t>(index)); }
  const Json* find(std::string_view key) const;
  Json* find(std::string_view key);
  bool contains(std::string_view key) const { return find(key) != nullptr; }

  /// Sets a member and returns it; an existing key keeps its place. Anything
  /// but an object becomes an empty object first.
  Json& set(std::string_view key, Json value);
  /// The member, made as null when it is missing. For changing nested values.
  Json& member(std::string_view key);
  bool erase(std::string_view key);
  /// Copies every member of `other` over this object, in order.
  Json& merge(const Json& other);
  /// Appends; anything but an array becomes an empty array first.
  Json& push_back(Json value);
  /// The elements for changing; anything but an array becomes an empty array.
  Array& mutable_items();
  /// Visits values for changing; keys stay as they are.
  template <typename Visitor>
  void for_each_value(Visitor visit) {
    for (std::size_t i = 0; i < size(); ++i) visit(value_at(i));
  }

  /// Objects are equal whatever their order; 3 and 3.0 are not equal.
  friend bool operator==(const Json& a, const Json& b);

 private:
  enum class Type : std::uint8_t { null, boolean, integer, big_unsigned, real, text, array, object };
  union Value {
    bool boolean;
    std::int64_t integer;
    std::uint64_t big_unsigned;  // only above the signed range
    double real;
    std::string* text;
    Array* array;
    JsonObject* object;
  };

  void set_unsigned(std::uint64_t value);
  void release();
  const Json& item(std::size_t index) const;
  Json& value_at(std::size_t index);
  JsonObject& make_object();
  friend void write_json(const Json&, int, int, std::string&);

  Type type_ = Type::null;
  Value value_{};
};

/// Reads one JSON text (white space around it allowed). Nothing when it is
/// malformed, nested more than 128 levels deep or holds a number beyond a
/// double; `problem` then says what and where.
std::optional<Json> parse_json(std::string_view text, std::string* problem = nullptr);

/// Compact JSON. Never fails: invalid UTF-8 becomes U+FFFD, NaN and infinities null.
std::string json_text(const Json& value);
std::ostream& operator<<(std::ostream& out, const Json& value);
/// The same over several lines, indented by two spaces.
std::string json_pretty_text(const Json& value);

/// False for null, false, 0, "" and empty arrays and objects.
bool json_truthy(const Json& value);
/// A copy of the first value under `key`, searched depth first: an object's own
/// key before its members, at most 20 elements of each array, texts that hold a
/// JSON object too, at most 7 levels deep.
std::optional<Json> json_find_key(const Json& value, std::string_view key);
/// The `name` member when it is a text.
std::optional<std::string> json_name(const Json& record);
