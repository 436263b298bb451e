/*
 * Answers questions about part attributes from rules kept in an embedded JSON text. The rules are
 * parsed on first use; the compiled patterns and the lists of names for the bill are built from
 * them once, when first asked for, and are never freed. Attribute names go through plain_name
 * before they meet a pattern, so patterns for them see only capitals and digits.
 */
#include "core/base/order_rules.h"

#include <re2/re2.h>

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "core/base/text.h"
#include "embedded/order_rules.h"

namespace {

struct Patterns {
  re2::RE2 order_number{order_rules()["ORDER_NUMBER"].as_text()};
  re2::RE2 manufacturer{order_rules()["MANUFACTURER"].as_text()};
  re2::RE2 shop_page{order_rules()["SHOP_PAGE"].as_text()};
  // An RE2 can be neither copied nor moved, so the growing vector holds pointers.
  std::vector<std::pair<std::unique_ptr<re2::RE2>, std::string>> ratings;

  Patterns() {
    for (const auto& [pattern, unit] : order_rules()["RATING_ATTRIBUTES"].members())
      ratings.emplace_back(std::make_unique<re2::RE2>(pattern), unit.as_text());
  }
};

const Patterns& patterns() {
  static const Patterns* const kPatterns = new Patterns;  // background threads may still ask while the program ends
  return *kPatterns;
}

using NamesOnBill = std::map<std::string_view, std::vector<std::string_view>>;

// The map holds views, not copies, and relies on order_rules() never freeing its JSON.
NamesOnBill read_names_on_bill() {
  NamesOnBill names;
  for (const auto& [member, list] : order_rules()["ON_BILL"].members())
    for (const Json& name : list.items()) names[member].push_back(name.as_text());
  return names;
}

}  // namespace

const Json& order_rules() {
  static const Json* const kRules =
      new Json(parse_json(embedded_file(embedded_order_rules(), "order_rules.json")).value());
  return *kRules;
}

std::span<const std::string_view> names_on_bill(std::string_view member) {
  static const NamesOnBill* const kNames = new NamesOnBill(read_names_on_bill());
  // Throws std::out_of_range for a member the rules don't have, or whose list is empty.
  return kNames->at(member);
}

std::string plain_name(std::string_view attribute) {
  std::string name = ascii_upper(attribute);
  // Must follow the change to capitals, or small letters would be dropped too.
  std::erase_if(name, [](char c) { return !((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z')); });
  return name;
}

std::string order_number_source(std::string_view attribute) {
  std::string shop, store, rank;
  if (!re2::RE2::FullMatch(plain_name(attribute), patterns().order_number, &shop, &store, &rank)) return {};
  if (const Json* same = order_rules()["SAME_SHOP"].find(shop)) shop = same->as_text();
  // A shop goes before a store, and with neither the number is the maker's; a rank of "2" then
  // gives "MAKER2".
  return (!shop.empty() ? shop : !store.empty() ? "STORE" : "MAKER") + rank;
}

std::string shop_page_number(std::string_view text) {
  std::string number;
  // Without a match `number` stays empty, and so does the result.
  re2::RE2::PartialMatch(trim(text), patterns().shop_page, &number);
  return ascii_upper(number);
}

bool names_manufacturer(std::string_view attribute) {
  return re2::RE2::FullMatch(plain_name(attribute), patterns().manufacturer);
}

std::optional<std::string> rating_unit(std::string_view attribute) {
  const std::string name = plain_name(attribute);
  // The first pattern that matches decides.
  for (const auto& [pattern, unit] : patterns().ratings)
    if (re2::RE2::FullMatch(name, *pattern)) return unit;
  return {};
}
