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

struct Rules {
  const Json& json = order_rules();
  re2::RE2 quantity{json["QUANTITY"].as_text()};
  re2::RE2 quantity_around_letter{json["QUANTITY_AROUND_LETTER"].as_text()};
  re2::RE2 left_out{json["LEFT_OUT"].as_text()};
  std::vector<std::pair<std::unique_ptr<re2::RE2>, std::string>> spellings, rating_attributes;

  Rules() {
    for (const Json& each : json["SPELLINGS"].items())
      spellings.emplace_back(std::make_unique<re2::RE2>(each[0].as_text()), each[1].as_text());
    for (const auto& [pattern, unit] : json["RATING_ATTRIBUTES"].members())
      rating_attributes.emplace_back(std::make_unique<re2::RE2>(pattern), unit.as_text());
  }
};

const Rules& rules() {
  static const Rules* const kRules = new Rules;  // background threads may still ask while the program ends
  return *kRules;
}

bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }
bool is_letter(char letter) {
  return (letter >= 'A' && letter <= 'Z') || (letter >= 'a' && letter <= 'z') ||
         static_cast<unsigned char>(letter) >= 0x80;
}

ValueWord read_word(std::string word) {
  const Rules& known = rules();
  std::string whole, letter, rest, unit, number, prefix;
  if (re2::RE2::FullMatch(word, known.quantity_around_letter, &whole, &letter, &rest, &unit))  // 4k7, 3V3
    word = fill("{}.{}{}{}", {whole, rest, letter, unit});
  if (!re2::RE2::FullMatch(word, known.quantity, &number, &prefix, &unit)) return {upper(word), "", {}};
  const Json* exponent = known.json["POWERS"].find(prefix == "m" ? prefix : ascii_upper(prefix));
  // Read as one number: 100n and 0.1u are the same to the last digit, on every platform.
  const double amount = parse_number(fill("{}e{}", {number, exponent ? json_text(*exponent) : "0"})).value_or(0);
  char text[32];
  std::snprintf(text, sizeof text, "%.6g", amount);
  unit = ascii_upper(unit);
  const bool is_rating = std::ranges::count(known.json["RATINGS"].items(), Json(unit)) > 0;
  return {text, is_rating ? unit : "", ValueWord::Quantity{amount, prefix, unit}};
}

using Words = std::set<ValueWord>;

Words read_words(std::string_view value) {
  const std::vector<ValueWord> words = value_words(value);
  return {words.begin(), words.end()};
}

/// As LM358 is for LM358DR, but LM35 isn't.
bool is_short_for(std::string_view type, std::string_view other) {
  if (!other.starts_with(type)) return false;
  return other.size() == type.size() || !is_digit(type.back()) || !is_digit(other[type.size()]);
}

/// As a tolerance, which may be missing in the value of a part that has it.
bool is_left_out(const ValueWord& word) { return re2::RE2::FullMatch(word.text + word.rating, rules().left_out); }

}  // namespace

std::vector<ValueWord> value_words(std::string_view value) {
  std::string text(value);
  for (const auto& [pattern, plain] : rules().spellings) re2::RE2::GlobalReplace(&text, *pattern, plain);
  std::vector<ValueWord> words;
  std::string word;
  for (std::size_t at = 0; at <= text.size(); ++at) {
    const char letter = at < text.size() ? text[at] : ' ';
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

std::string rating_text(std::string_view attribute, std::string_view text) {
  std::string name = ascii_upper(attribute);
  std::erase_if(name, [](char letter) { return !is_digit(letter) && !(letter >= 'A' && letter <= 'Z'); });
  for (const auto& [pattern, unit] : rules().rating_attributes) {
    if (!re2::RE2::FullMatch(name, *pattern)) continue;
    const bool has_unit = trim(text).find_first_not_of("0123456789.") != std::string_view::npos;
    return std::string(trim(text)) + (has_unit || trim(text).empty() ? "" : unit);
  }
  const std::vector<ValueWord> words = value_words(text);
  return !words.empty() && std::ranges::all_of(words, is_left_out) ? std::string(trim(text)) : "";
}

bool means_the_same(std::string_view value, std::string_view old, std::string_view product,
                    std::string_view attributes) {
  const Words says = read_words(value), had = read_words(old), known = read_words(product);
  Words described = read_words(attributes);
  described.insert(had.begin(), had.end());
  described.insert(known.begin(), known.end());
  const auto is_short_for_one = [](const ValueWord& word, const Words& words) {
    return std::ranges::any_of(
        words, [&](const ValueWord& each) { return !each.quantity && is_short_for(word.text, each.text); });
  };
  const auto adds_nothing = [&](const ValueWord& word) {
    const auto is_replaced = [&](const ValueWord& each) { return each.quantity && each.rating == word.rating; };
    if (had.contains(word)) return true;
    if (word.quantity && std::ranges::any_of(had, is_replaced)) return false;
    return described.contains(word) || (word.rating.empty() && is_short_for_one(word, described));
  };
  const auto can_lack = [&](const ValueWord& word) {
    const auto is_amount = [](const ValueWord& each) { return each.quantity && !is_left_out(each); };
    if (says.contains(word) || known.contains(word) || is_left_out(word)) return true;
    if (is_short_for_one(word, says) || is_short_for_one(word, known)) return true;
    return word.quantity && word.rating.empty() && std::ranges::any_of(says, is_amount);  // as 0603 of "10k 0603"
  };
  return std::ranges::all_of(says, adds_nothing) && (says.empty() || std::ranges::all_of(had, can_lack));
}
