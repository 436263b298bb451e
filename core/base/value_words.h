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
