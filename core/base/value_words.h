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

/// Whether a text says that the part isn't fitted, as "10k DNP" and "820pF(N.C.)" do.
bool says_unfitted(std::string_view text);

/// What a rating's attribute says as a value would: 1% of a TOLERANCE, also where its unit is left out. Else "".
std::string named_rating(std::string_view attribute, std::string_view text);

/// The same, and 50V or X7R under any name.
std::string rating_text(std::string_view attribute, std::string_view text);

/// Whether a value says something new of what was called `old`: they may differ in words of the text `known`.
/// Quantities and dielectrics may also be left out, but never replaced. So 100nF is 0.1uF, and 10k is "10k 1%".
bool says_new(std::string_view value, std::string_view old, std::string_view known = {});

/// Whether a quantity of the value takes the place of another one of the same unit.
bool replaces_quantity(std::string_view value, std::string_view old);
