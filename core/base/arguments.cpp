/*
 * Turns the JSON arguments of a verb into typed values. The small readers at the top return
 * nothing for a value they can't use, and the functions built on them decide what follows: the
 * lenient ones report it through ignore_argument and use the fallback, while the exact ones throw
 * BadArgument. A null argument counts as missing in both. Names are checked as well, so that a
 * misspelt one gets a suggestion, and thrown_failure makes an answer of whatever was thrown.
 */
#include "core/base/arguments.h"

#include <algorithm>
#include <cmath>

#include "core/base/choice.h"
#include "core/base/likeness.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"

namespace {

// An error message quotes no more than this of the value's JSON text, so a long list doesn't fill
// the answer.
constexpr std::size_t kShownOfValue = 80;
constexpr std::string_view kCount = "a whole number of 0 or more";

// A number in quotes counts as one, with spaces around it too. Lists, objects and flags give
// nothing.
std::optional<double> number_in(const Json& value) {
  if (value.is_text()) return parse_number(trim(value.as_text()), true);
  return value.is_number() ? std::optional(value.as_double()) : std::nullopt;
}

// A bare number becomes its text, so a name given as 12 is read as "12". Flags, lists and objects
// give nothing.
std::optional<std::string> text_in(const Json& value) {
  if (value.is_number()) return json_text(value);
  return value.is_text() ? std::optional(value.as_text()) : std::nullopt;
}

std::optional<std::int64_t> whole_number_in(const Json& value) {
  // An integer is taken as it is, which keeps all its digits. The limit stays below the largest
  // 64-bit value, about 9.22e18; anything above goes on to the test below and is turned down
  // there.
  if (value.is_integer() && value.as_double() < 9e18) return value.as_int();
  constexpr double kMost = 9e15;  // beyond it a double holds no odd numbers
  const std::optional<double> number = number_in(value);
  // "3.0" becomes 3 and 3.5 nothing. A NaN is unequal to itself and an infinity is beyond kMost,
  // so neither reaches the cast.
  if (!number || std::trunc(*number) != *number || std::abs(*number) > kMost) return std::nullopt;
  return static_cast<std::int64_t>(*number);
}

std::optional<std::int64_t> count_in(const Json& value) {
  const std::optional<std::int64_t> number = whole_number_in(value);
  return number && *number >= 0 ? number : std::nullopt;
}

// Takes true and false, also as words in any letter case. The numbers 1 and 0 are no flags and
// give nothing.
std::optional<bool> flag_in(const Json& value) {
  const std::string_view word = trim(value.as_text());
  if (value.is_true() || ascii_iequals(word, "true")) return true;
  if (value.is_false() || ascii_iequals(word, "false")) return false;
  return std::nullopt;
}

// Returns the word as the list spells it, not as the caller did: " SMD " becomes "smd" if that is
// what the list has. Callers can then compare it exactly.
std::optional<std::string> word_in(const Json& value, const std::vector<std::string>& words) {
  for (const std::string& word : words)
    if (value.is_text() && ascii_iequals(trim(value.as_text()), word)) return word;
  return std::nullopt;
}

/// What `read` finds in the argument; nothing without it, and where it finds nothing.
template <typename Read>
auto read_or_ignore(const Json& args, std::string_view key, const Read& read) -> decltype(read(args)) {
  // A missing argument returns in silence. Only one that is there and can't be read is reported as
  // ignored.
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  auto found = read(value);
  if (!found) ignore_argument(key, value);
  return found;
}

/// "0.6mm", "0,95" and "5 s" were meant as numbers, and another one would be taken in their place.
void refuse_unit(std::string_view key, const Json& value, std::string_view must_be) {
  const std::string_view text = trim(value.as_text());
  // Finds the first character that isn't a sign or a point. In ".5mm" that is the 5, and since the
  // whole is no number it is refused. "wide" starts with a letter and passes, to be ignored later
  // like other unusable values.
  const std::size_t digit = text.find_first_not_of("+-.");
  if (digit < text.size() && text[digit] >= '0' && text[digit] <= '9' && !number_in(value))
    throw BadArgument(key, value, must_be);
}

/// Whether two letters beside each other changed places, and all others are the same.
bool has_swapped_letters(std::string_view a, std::string_view b) {
  // For "widht" and "width" the first difference is at the fourth letter, h against t. The next
  // pair is the same two letters crossed and nothing follows, so they count as swapped.
  const auto [in_a, in_b] = std::ranges::mismatch(a, b);
  // Equal names leave nothing after the mismatch and are no swap. The test also makes sure that
  // the second letter read below exists.
  if (a.size() != b.size() || a.end() - in_a < 2) return false;
  return in_a[0] == in_b[1] && in_a[1] == in_b[0] && std::equal(in_a + 2, a.end(), in_b + 2);
}

/// "widht" is one of width, "ntes" of nets and "size" of sizeMm, and "libref" is none of libraryPath.
bool is_slip(std::string_view name, std::string_view known) {
  constexpr double kAlike = 0.8;
  constexpr std::size_t kLeastLetters = 4;  // of a name that the other one only continues
  // Compared in lower case, so a difference in capitals alone still counts as a slip.
  const std::string a = lower(name), b = lower(known);
  return likeness(a, b) >= kAlike || has_swapped_letters(a, b) ||
         (std::min(a.size(), b.size()) >= kLeastLetters && (a.starts_with(b) || b.starts_with(a)));
}

std::string place_in_list(std::string_view key, std::size_t index) {
  return fill("{}[{}]", {key, std::to_string(index)});
}

// Unlike the lenient readers this one throws, because a list with a number missing would shift the
// others into the wrong places.
std::vector<double> numbers_in(std::string_view name, const Json& value, std::size_t count) {
  std::vector<double> numbers;
  for (const Json& item : value.items())
    if (const auto number = number_in(item)) numbers.push_back(*number);
  // Both sizes are needed. With a count of 2, the list [1, "x", 2] yields two numbers but has
  // three items, and only the second test refuses it.
  if (numbers.size() != count || value.size() != count)
    throw BadArgument(name, value, fill("a list of {} numbers", {std::to_string(count)}));
  return numbers;
}

}  // namespace

BadArgument::BadArgument(std::string_view name, const Json& value, std::string_view must_be)
    : BadArgument(name, fill("must be {}, not {}", {must_be, first_chars(json_text(value), kShownOfValue)})) {}

// Name and fault are also kept apart from the message, so that within() can put a place before the
// name.
BadArgument::BadArgument(std::string_view name, std::string_view fault)
    : std::runtime_error(fill("{} {}", {name, fault})), name_(name), fault_(fault) {}

// Returns a new error and leaves this one as it was. A fault in "x" within "pads[2]" then reads as
// one in "pads[2].x".
BadArgument BadArgument::within(std::string_view place) const { return {fill("{}.{}", {place, name_}), fault_}; }

std::optional<std::string> arg_str(const Json& args, std::string_view key) {
  return read_or_ignore(args, key, text_in);
}

// The first key with a usable value wins. One whose value can't be read is reported as ignored,
// and the next key gets its turn.
std::optional<std::string> arg_str(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto value = arg_str(args, key)) return value;
  return std::nullopt;
}

std::string text_arg(const Json& args, std::string_view key, std::string_view fallback) {
  return arg_str(args, key).value_or(std::string(fallback));
}

std::string required_text_arg(const Json& args, std::initializer_list<std::string_view> keys) {
  // A text of nothing but spaces counts as missing and the next key is tried. What is returned
  // keeps its spaces.
  for (const std::string_view key : keys)
    if (std::string text = text_arg(args, key); !trim(text).empty()) return text;
  // The error names the first key, so that should be the preferred one. The list of keys must not
  // be empty.
  throw BadArgument(*keys.begin(), "is required");
}

// A word that isn't in the list is reported as ignored and the fallback used, where exact_word
// throws.
std::string word_arg(const Json& args, std::string_view key, const std::vector<std::string>& words,
                     std::string_view fallback) {
  return read_or_ignore(args, key, [&](const Json& value) { return word_in(value, words); })
      .value_or(std::string(fallback));
}

std::string exact_word(const Json& args, std::string_view key, const std::vector<std::string>& words,
                       std::string_view fallback) {
  const Json& value = args[key];
  if (value.is_null()) return std::string(fallback);
  const std::optional<std::string> word = word_in(value, words);
  // With a single allowed word the message says "must be" and that word; with more it says "must
  // be one of" and lists them.
  if (!word) throw BadArgument(key, value, (words.size() > 1 ? "one of " : "") + join(words, ", "));
  return *word;
}

std::optional<double> arg_number(const Json& args, std::string_view key) {
  // Comes before the lenient reading: "0.6mm" has to stop the call, while "wide" is only ignored.
  refuse_unit(key, args[key], "a number");
  return read_or_ignore(args, key, number_in);
}

double number_arg(const Json& args, std::string_view key, double fallback) {
  return arg_number(args, key).value_or(fallback);
}

// Nothing means that the argument is missing. Whatever is there but isn't a number throws, so the
// caller needn't tell the two apart.
std::optional<double> exact_number(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  const std::optional<double> number = number_in(value);
  if (!number) throw BadArgument(key, value, "a number");
  return number;
}

double exact_number(const Json& args, std::string_view key, double fallback) {
  return exact_number(args, key).value_or(fallback);
}

std::int64_t int_arg(const Json& args, std::string_view key, std::int64_t fallback) {
  refuse_unit(key, args[key], "a whole number");
  return read_or_ignore(args, key, whole_number_in).value_or(fallback);
}

std::int64_t count_arg(const Json& args, std::string_view key, std::int64_t fallback) {
  // Refuses only a number with something behind it. "-1" is a proper number and passes here, then
  // count_in turns it down, and the fallback is used with a note. exact_count throws for the same
  // value.
  refuse_unit(key, args[key], kCount);
  return read_or_ignore(args, key, count_in).value_or(fallback);
}

std::int64_t exact_count(const Json& args, std::string_view key, std::int64_t fallback) {
  const Json& value = args[key];
  if (value.is_null()) return fallback;
  const std::optional<std::int64_t> count = count_in(value);
  if (!count) throw BadArgument(key, value, kCount);
  return *count;
}

std::optional<bool> arg_flag(const Json& args, std::string_view key) { return read_or_ignore(args, key, flag_in); }

bool flag_arg(const Json& args, std::string_view key, bool fallback) { return arg_flag(args, key).value_or(fallback); }

std::optional<bool> exact_flag(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (value.is_null()) return std::nullopt;
  const std::optional<bool> flag = flag_in(value);
  if (!flag) throw BadArgument(key, value, "true or false");
  return flag;
}

// Hands out a reference and no copy, so the arguments must outlive its use. Something other than a
// list is reported as ignored.
const Json::Array& list_arg(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_null() && !value.is_array()) ignore_argument(key, value);
  return value.items();
}

// Checks the rows before any is used, so a caller doesn't stop halfway. The error names the place,
// such as "pads[1]" for the second row.
const Json::Array& rows_arg(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_null() && !value.is_array()) throw BadArgument(key, value, "a list");
  const Json::Array& rows = value.items();
  for (std::size_t i = 0; i < rows.size(); ++i)
    if (!rows[i].is_object()) throw BadArgument(place_in_list(key, i), rows[i], "an object");
  return rows;
}

const Json& object_arg(const Json& args, std::string_view key) {
  // Static, because the function returns a reference to it, which must stay valid after the call.
  static const Json kNone;
  const Json& value = args[key];
  if (value.is_null() || value.is_object()) return value;
  ignore_argument(key, value);
  return kNone;
}

const Json& exact_object(const Json& args, std::string_view key) {
  const Json& value = args[key];
  if (!value.is_null() && !value.is_object()) throw BadArgument(key, value, "an object");
  return value;
}

std::string slip_of(std::string_view name, const std::vector<std::string>& known, const Json& given) {
  std::string closest;
  double most = 0;
  for (const std::string& one : known) {
    const double its_likeness = likeness(lower(name), lower(one));
    // Passes over a name that isn't closer than the best so far, so the first of two equals stays.
    // One that the record already has can't be what was meant, and likeness alone isn't enough
    // without is_slip.
    if (its_likeness <= most || !given[one].is_null() || !is_slip(name, one)) continue;
    closest = one;
    most = its_likeness;
  }
  return closest;
}

// Works on a copy and moves other words for the same thing to the names used here. The record
// itself stays as it was.
Json part_in_own_words(const Json& record) {
  Json own = record;
  const auto take = [&](std::string_view name, std::initializer_list<std::string_view> others) {
    for (const std::string_view other : others) {
      // What is there already is kept, and the first other word with text wins. From designator
      // "R1" and name "10k" comes ref "R1", and the name stays "10k".
      if (!own[name].is_null() || own[other].as_text().empty()) continue;
      // Read from the record and not from the copy, since a reference into the copy might not
      // survive the change that set makes to it.
      own.set(name, record[other]);
      own.erase(other);
    }
  };
  take("ref", {"designator", "name"});
  take("footprint", {"package", "pattern"});
  return own;
}

// An unknown name that looks like a slip throws with the suggestion; any other is only reported as
// ignored. If the record has both "width" and "widht", the second is no slip any more and is
// ignored.
void check_members(const Json& record, std::initializer_list<std::string_view> known) {
  const std::vector<std::string> names(known.begin(), known.end());
  for (const auto& [name, value] : record.members()) {
    if (value.is_null() || std::ranges::count(names, name)) continue;
    if (const std::string meant = slip_of(name, names, record); !meant.empty())
      throw BadArgument(name, fill("isn't known here. Did you mean {}?", {meant}));
    ignore_argument(name, value);
  }
}

void check_default_target(std::string_view argument) {
  // Null when no ignored arguments are being collected. Otherwise a text that was ignored may have
  // named the target, and acting on the default could change the wrong thing.
  const IgnoredArguments* ignored = ignored_arguments();
  if (ignored && !ignored->first_text().empty())
    throw BadArgument(argument,
                      fill("is required here, since {} isn't known and may have named it", {ignored->first_text()}));
}

std::optional<double> number_in_list(const Json& args, std::string_view key, std::size_t index) {
  const std::string place = place_in_list(key, index);
  // Wraps the item in an object under its place, such as "at[1]", so that arg_number applies its
  // usual rules and its messages name that place.
  return arg_number(Json::object({{place, args[key][index]}}), place);
}

std::optional<std::vector<double>> arg_numbers(const Json& args, std::string_view key, std::size_t count) {
  // A missing list gives nothing, but one of the wrong length or with something other than numbers
  // throws.
  if (args[key].is_null()) return std::nullopt;
  return numbers_in(key, args[key], count);
}

std::vector<std::vector<double>> number_rows_arg(const Json& args, std::string_view key, std::size_t count) {
  std::vector<std::vector<double>> rows;
  // The rows read so far give the index of the current one, as each adds exactly one or throws.
  for (const Json& row : list_arg(args, key)) rows.push_back(numbers_in(place_in_list(key, rows.size()), row, count));
  return rows;
}

std::optional<std::vector<std::string>> arg_texts(const Json& args, std::string_view key) {
  const Json::Array& items = list_arg(args, key);
  // Nothing stands for a missing argument or one that isn't a list, while an empty list gives an
  // empty result. texts_arg drops that difference.
  if (!args[key].is_array()) return std::nullopt;
  std::vector<std::string> texts;
  // Unusable items are left out with a note, so a position in the result can differ from the one
  // in the argument.
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (const std::optional<std::string> text = text_in(items[i]))
      texts.push_back(*text);
    else
      ignore_argument(place_in_list(key, i), items[i]);
  }
  return texts;
}

std::vector<std::string> texts_arg(const Json& args, std::string_view key) {
  return arg_texts(args, key).value_or(std::vector<std::string>());
}

std::vector<std::string> names_arg(const Json& args, std::string_view key, std::string_view separator) {
  const Json& value = args[key];
  std::vector<std::string> names;
  // Takes a list or one text to be split. Empty pieces fall out: "R1, ,R2" split at commas gives
  // R1 and R2.
  for (const std::string& piece : value.is_array() ? texts_arg(args, key) : split(text_arg(args, key), separator))
    if (const std::string_view name = trim(piece); !name.empty()) names.emplace_back(name);
  return names;
}

std::optional<std::string> arg_path(const Json& args, std::string_view key) {
  const std::string text = text_arg(args, key);
  // An empty text counts as no path, so path_arg goes on to its next key.
  return text.empty() ? std::nullopt : std::optional(replace_all(text, "\\", "/"));
}

std::string path_arg(const Json& args, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys)
    if (auto path = arg_path(args, key)) return *path;
  return {};
}

Json thrown_failure(std::string_view verb, const std::exception& error) {
  // The kinds with an answer of their own are asked for first. Everything left is reported as a
  // fault of the program, so a new kind of error that is the caller's doing needs a branch here.
  if (dynamic_cast<const BadArgument*>(&error))
    return failure("bad_args", error.what(), "fusion_describe tells what a verb takes.");
  if (const auto* several = dynamic_cast<const Ambiguous*>(&error)) return several->answer();
  return failure("internal_error", fill("{} failed inside the program: {}", {verb, error.what()}),
                 "This is a fault of the program, not of your arguments. Other verbs go on working.");
}
