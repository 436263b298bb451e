#include "lbr/order_numbers.h"

#include <algorithm>
#include <span>
#include <string>

#include "core/base/text.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

constexpr std::string_view kShops[] = {"ARROW",  "DIGI",   "DIGIKEY", "DIST", "FARNELL", "JLC",   "JLCPCB",    "LCSC",
                                       "MOUSER", "NEWARK", "PROD",    "SF",   "SKU",     "STORE", "STOREFRONT"};
constexpr std::string_view kMakersNumbers[] = {"MP", "MPN", "PART", "PARTNUMBER", "PN"};
constexpr std::string_view kMakers[] = {"MANU", "MANUFACTURER", "MF", "MFG", "MFR"};

bool has_word(std::string_view attribute, std::span<const std::string_view> wanted) {
  std::string words = upper(attribute);
  for (char& letter : words)
    if ((letter < 'A' || letter > 'Z') && (letter < '0' || letter > '9')) letter = ' ';
  return std::ranges::any_of(split_words(words),
                             [&](const std::string& word) { return std::ranges::count(wanted, word) > 0; });
}

}  // namespace

bool lbr_is_order_number(std::string_view attribute) {
  return has_word(attribute, kShops) || has_word(attribute, kMakersNumbers) || has_word(attribute, kMakers);
}

bool lbr_is_shops_number(std::string_view attribute) { return has_word(attribute, kShops); }

bool lbr_is_makers_number(std::string_view attribute) {
  return has_word(attribute, kMakersNumbers) && !has_word(attribute, kShops);
}

Json lbr_drop_order_numbers(LbrElement& element) {
  Json dropped = Json::object({});
  lbr_remove_attributes(element, [&](const LbrElement& attribute) {
    if (!lbr_is_order_number(lbr_name(attribute))) return false;
    const std::string& number = lbr_attr_text(attribute.attributes, "value");
    if (!number.empty()) dropped.set(lbr_name(attribute), number);
    return true;
  });
  return dropped;
}

}  // namespace lbr
