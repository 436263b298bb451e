// What the value of a part says, word by word: 4k7, "100 nF", 10uF/50V, LM358DR. The modules below fusion/ read it by
// the same fusion/data/order_rules.json.
#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

struct ValueWord {
  /// A quantity as a number, all else in capitals: 0.1uF and 100 nF are both 1e-07.
  std::string text;
  /// V, A, W, HZ or % of a rating; "" for all else, since people leave out what they buy a part by: 10k, 100n.
  std::string rating;

  struct Quantity {
    double number;
    std::string prefix;  // p to G as it was written, or ""
    std::string unit;    // in capitals, or ""
  };
  std::optional<Quantity> quantity;

  bool operator==(const ValueWord& other) const { return text == other.text && rating == other.rating; }
  auto operator<=>(const ValueWord& other) const {
    return std::tie(text, rating) <=> std::tie(other.text, other.rating);
  }
};

/// In their order. What only says that a part isn't fitted is no word of its value.
std::vector<ValueWord> value_words(std::string_view value);

/// What an attribute says as a value would: 1% of a TOLERANCE, also where its unit is left out, and 50V or X7R under
/// any name. "" for all that is no rating.
std::string rating_text(std::string_view attribute, std::string_view text);

/// Whether what is bought as `old` is still right for the value, as 100nF is for 0.1uF, and "10k 1%" for 10k. What else
/// differs must be said by the `product`, this text about it: 10uF/25V isn't 10UF-6.3V, nor BAT54S a BAT54. Its
/// `attributes` may say what is added, but not what is left out, since they may be those of the old value.
bool means_the_same(std::string_view value, std::string_view old, std::string_view product = {},
                    std::string_view attributes = {});
