#include "lbr/order_numbers.h"

#include <re2/re2.h>

#include <algorithm>
#include <set>
#include <span>
#include <string>

#include "core/base/text.h"

namespace lbr {

namespace {

constexpr std::string_view kShops[] = {"ARROW",  "DIGI",   "DIGIKEY", "DIST", "FARNELL", "JLC",   "JLCPCB",    "LCSC",
                                       "MOUSER", "NEWARK", "PROD",    "SF",   "SKU",     "STORE", "STOREFRONT"};
constexpr std::string_view kMakers[] = {"MANU", "MANUFACTURER", "MF",   "MFG",        "MFR",
                                        "MP",   "MPN",          "PART", "PARTNUMBER", "PN"};

bool has_word(std::string_view attribute, std::span<const std::string_view> wanted) {
  std::string words = upper(attribute);
  for (char& letter : words)
    if ((letter < 'A' || letter > 'Z') && (letter < '0' || letter > '9')) letter = ' ';
  return std::ranges::any_of(split_words(words),
                             [&](const std::string& word) { return std::ranges::count(wanted, word) > 0; });
}

/// By whose number the attribute lets a bill order: MAKER, a shop, or "".
std::string seller(const std::string& attribute) {
  static const re2::RE2 kNumber(
      "(?:(MOUSER|DIGIKEY)|(LCSC|JLC|JLCPCB))(?:PARTNUMBER|PART|PN)?\\d?"
      "|MPN?|(?:MANUFACTURER|MANU|MFR|MFG)?(?:PARTNUMBER|PART|PN)\\d?");
  std::string name = upper(attribute), shop, lcsc;
  std::erase_if(name, [](char letter) { return (letter < 'A' || letter > 'Z') && (letter < '0' || letter > '9'); });
  if (!re2::RE2::FullMatch(name, kNumber, &shop, &lcsc)) return {};
  return !shop.empty() ? shop : !lcsc.empty() ? "LCSC" : "MAKER";
}

/// People take 10k and "10 kΩ" for the same, and "red" and "Red". But 1m and 1M are worlds apart.
std::string as_read(std::string value) {
  static const re2::RE2 kMicro("[µμ]"), kUnit("(\\d) ?([PNUmKMGR]?)(?:[ΩΩ]|OH[mM]S?|F|H)(\\W|$)");
  re2::RE2::GlobalReplace(&value, kMicro, "u");
  for (char& letter : value)
    if (letter >= 'a' && letter <= 'z' && letter != 'm') letter = static_cast<char>(letter - 'a' + 'A');
  re2::RE2::GlobalReplace(&value, kUnit, "\\1\\2\\3");
  return value;
}

/// Whether the text holds the value, as "10k 1%" holds 10k and "1.10k" doesn't.
bool says(const std::string& text, const std::string& value) {
  const std::string word = re2::RE2::QuoteMeta(as_read(value));
  return re2::RE2::PartialMatch(as_read(text),
                                R"((?:^|[^\w.,]|(?:^|\D)[.,]))" + word + R"((?:$|[^\w.,]|[.,](?:\D|$)))");
}

bool is_link(const std::string& text) { return contains(text, "://"); }

}  // namespace

bool lbr_is_order_number(std::string_view attribute) {
  return has_word(attribute, kShops) || has_word(attribute, kMakers);
}

Json lbr_numbers_lost(const Json& has, const LbrParameters& wanted) {
  LbrParameters old;
  for (const Json& each : has.items())
    if (!trim(each["value"].as_text()).empty()) old.emplace_back(each["name"].as_text(), each["value"].as_text());

  std::set<std::string> renewed;
  const bool has_another_value = std::ranges::any_of(old, [&](const auto& each) {
    return upper(each.first) == "VALUE" && std::ranges::any_of(wanted, [&](const auto& now) {
             return upper(now.first) == "VALUE" && !says(now.second, each.second) && !says(each.second, now.second);
           });
  });
  for (const auto& [name, number] : wanted) {
    const std::string whose = seller(name);
    if (whose.empty() || number.empty() || is_link(number)) continue;
    const auto holds = [&](const auto& which) {  // whether there are such numbers, and none is the new one
      return std::ranges::any_of(old, which) &&
             std::ranges::none_of(old, [&](const auto& each) { return which(each) && each.second == number; });
    };
    const auto same_name = [&](const auto& each) { return upper(each.first) == upper(name); };
    const auto same_seller = [&](const auto& each) { return seller(each.first) == whose; };
    if (std::ranges::any_of(old, same_name) ? holds(same_name) : holds(same_seller)) renewed.insert(whose);
  }

  Json lost = Json::object({});
  for (const auto& [name, number] : old) {
    const bool is_given = std::ranges::any_of(
        wanted, [&](const auto& each) { return upper(each.first) == upper(name) || each.second == number; });
    const bool is_replaced = renewed.contains(seller(name)) && !is_link(number);
    if (is_given) continue;
    if (is_replaced || (renewed.contains("MAKER") && has_word(name, kShops)) ||
        (has_another_value && lbr_is_order_number(name)))
      lost.set(name, number);
  }
  return lost;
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
