/*
 * Breaks the value of a part into words that can be compared, and compares values by them. The
 * patterns come from the order rules and are compiled once, on first use. value_words rewrites the
 * whole text by these patterns, cuts it into words and has read_word turn quantities into numbers.
 * The comparisons at the end work on sets of such words, so neither order nor repetition counts.
 */
#include "core/base/value_words.h"

#include <re2/re2.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <set>
#include <utility>

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/order_rules.h"
#include "core/base/text.h"

namespace {

// Members are initialized in the order they stand, so json has to stay first: the patterns and
// read() use it.
struct Rules {
  const Json& json = order_rules();
  re2::RE2 quantity{json["QUANTITY"].as_text()};
  re2::RE2 quantity_around_letter{json["QUANTITY_AROUND_LETTER"].as_text()};
  re2::RE2 left_out{json["LEFT_OUT"].as_text()};
  using Spellings = std::vector<std::pair<std::unique_ptr<re2::RE2>, std::string>>;
  Spellings not_fitted = read("NOT_FITTED"), spellings = read("SPELLINGS");

  Spellings read(std::string_view list) const {
    Spellings all;
    for (const Json& each : json[list].items())
      all.emplace_back(std::make_unique<re2::RE2>(each[0].as_text()), each[1].as_text());
    return all;
  }
};

const Rules& rules() {
  static const Rules* const kRules = new Rules;  // background threads may still ask while the program ends
  return *kRules;
}

bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }
// Bytes from 0x80 on count as letters, which keeps a UTF-8 character of several bytes in one word.
bool is_letter(char letter) {
  return (letter >= 'A' && letter <= 'Z') || (letter >= 'a' && letter <= 'z') ||
         static_cast<unsigned char>(letter) >= 0x80;
}

ValueWord read_word(std::string word) {
  const Rules& known = rules();
  std::string whole, letter, rest, unit, number, prefix;
  // 4k7 is taken apart into 4, k and 7 and put together as 4.7k, which the next pattern can read.
  if (re2::RE2::FullMatch(word, known.quantity_around_letter, &whole, &letter, &rest, &unit))  // 4k7, 3V3
    word = fill("{}.{}{}{}", {whole, rest, letter, unit});
  if (!re2::RE2::FullMatch(word, known.quantity, &number, &prefix, &unit)) return {upper(word), "", {}};
  // Only m is looked up as written, so m and M stay apart while k and K are the same. A prefix
  // that isn't listed counts as a power of 0.
  const Json* exponent = known.json["POWERS"].find(prefix == "m" ? prefix : ascii_upper(prefix));
  // Read as one number: 100n and 0.1u are the same to the last digit, on every platform.
  const double amount = parse_number(fill("{}e{}", {number, exponent ? json_text(*exponent) : "0"})).value_or(0);
  char text[32];
  std::snprintf(text, sizeof text, "%.6g", amount);
  unit = ascii_upper(unit);
  // The unit becomes part of the comparison only for ratings; the quantity keeps it in any case.
  const bool is_rating = std::ranges::count(known.json["RATINGS"].items(), Json(unit)) > 0;
  return {text, is_rating ? unit : "", ValueWord::Quantity{amount, prefix, unit}};
}

using Words = std::set<ValueWord>;

Words read_words(std::string_view value) {
  const std::vector<ValueWord> words = value_words(value);
  return {words.begin(), words.end()};
}

/// As a tolerance, which may be missing in the value of a part that has it.
bool is_left_out(const ValueWord& word) { return re2::RE2::FullMatch(word.text + word.rating, rules().left_out); }

/// The unit of a rating, "" for what parts are bought by, as 10k and 100n; nothing for other words.
std::optional<std::string> measure(const ValueWord& word) {
  // An empty rating is still a measure: callers ask whether there is a result, not whether it has
  // text.
  if (word.quantity) return word.rating;
  return is_left_out(word) ? std::optional<std::string>("dielectric") : std::nullopt;
}

Words without(Words words, const Words& others) {
  std::erase_if(words, [&](const ValueWord& word) { return others.contains(word); });
  return words;
}

}  // namespace

std::vector<ValueWord> value_words(std::string_view value) {
  std::string text(value);
  // The patterns for unfitted parts go first, so they see the text before any spelling is changed.
  for (const Rules::Spellings* list : {&rules().not_fitted, &rules().spellings})
    for (const auto& [pattern, plain] : *list) re2::RE2::GlobalReplace(&text, *pattern, plain);
  std::vector<ValueWord> words;
  std::string word;
  // One step past the end reads as a space, which finishes the last word.
  for (std::size_t at = 0; at <= text.size(); ++at) {
    const char letter = at < text.size() ? text[at] : ' ';
    // A comma or point belongs to a number only between digits, or as a leading point: 4,7k is one
    // word, but 10uF,50V is two, since the comma follows an F.
    const bool is_point = (letter == '.' || letter == ',') && at + 1 < text.size() && is_digit(text[at + 1]) &&
                          (word.empty() ? letter == '.' : is_digit(word.back()));
    if (is_point) {
      word += '.';
    } else if (is_digit(letter) || is_letter(letter) || letter == '%') {
      word += letter;
    } else if (!word.empty()) {
      words.push_back(read_word(std::exchange(word, {})));
    }
  }
  return words;
}

bool says_unfitted(std::string_view text) {
  return std::ranges::any_of(rules().not_fitted,
                             [&](const auto& spelling) { return re2::RE2::PartialMatch(text, *spelling.first); });
}

std::string named_rating(std::string_view attribute, std::string_view text) {
  const std::optional<std::string> unit = rating_unit(attribute);
  const std::string_view said = trim(text);
  if (!unit || said.empty()) return {};
  // Digits, points and slashes alone have no unit: with W as the unit, 1/4 becomes 1/4W, while
  // 1/4W stays.
  const bool has_unit = said.find_first_not_of("0123456789./") != std::string_view::npos;
  return std::string(said) + (has_unit ? "" : *unit);
}

std::string rating_text(std::string_view attribute, std::string_view text) {
  if (std::string rating = named_rating(attribute, text); !rating.empty()) return rating;
  const std::vector<ValueWord> words = value_words(text);
  // all_of is true for an empty list, hence the check before it.
  return !words.empty() && std::ranges::all_of(words, is_left_out) ? std::string(trim(text)) : "";
}

bool says_new(std::string_view value, std::string_view old, std::string_view known) {
  const Words says = read_words(value), had = read_words(old), described = read_words(known);
  const auto is_known = [&](const ValueWord& word) { return described.contains(word); };
  const auto can_lack = [&](const ValueWord& word) { return measure(word) || is_known(word); };
  // For 10k against "10k 1%" nothing is added, and the missing 1% is a measure that may be left
  // out, so nothing is new.
  return !says.empty() && (replaces_quantity(value, old) || !std::ranges::all_of(without(says, had), is_known) ||
                           !std::ranges::all_of(without(had, says), can_lack));
}

bool replaces_quantity(std::string_view value, std::string_view old) {
  const Words says = read_words(value), had = read_words(old), gone = without(had, says);
  // 22k for 10k counts, as both have the measure "". 50V added to 10k doesn't, since no V is gone.
  // Words without a measure are ruled out first, or two of them would match each other.
  return std::ranges::any_of(without(says, had), [&](const ValueWord& word) {
    return measure(word) && std::ranges::count(gone, measure(word), measure) > 0;
  });
}
