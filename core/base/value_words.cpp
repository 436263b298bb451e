#include "core/base/value_words.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <utility>

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "embedded/order_rules.h"

namespace {

struct Rules {
  Json json = parse_json(embedded_file(embedded_order_rules(), "order_rules.json")).value();
  re2::RE2 quantity{json["QUANTITY"].as_text()};
  re2::RE2 quantity_around_letter{json["QUANTITY_AROUND_LETTER"].as_text()};
  std::vector<std::pair<std::unique_ptr<re2::RE2>, std::string>> spellings;

  Rules() {
    for (const Json& each : json["SPELLINGS"].items())
      spellings.emplace_back(std::make_unique<re2::RE2>(each[0].as_text()), each[1].as_text());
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
  const double amount = parse_number(number).value_or(0) * std::pow(10, exponent ? exponent->as_double() : 0);
  char text[32];
  std::snprintf(text, sizeof text, "%.6g", amount);
  unit = ascii_upper(unit);
  const bool is_rating = std::ranges::count(known.json["RATINGS"].items(), Json(unit)) > 0;
  return {text, is_rating ? unit : "", ValueWord::Quantity{amount, prefix, unit}};
}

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
