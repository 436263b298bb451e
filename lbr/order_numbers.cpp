/*
 * Decides when new values make a part another product, and which of its order numbers are wrong
 * from then on. The old and new parameters are compared in two ways: by value and ratings, and by
 * the numbers of each maker or shop. Either one is enough. Numbers that the caller gives again are
 * kept, the others are reported as lost. Removing them from an element is a separate step that
 * doesn't judge again.
 */
#include "lbr/order_numbers.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "core/base/one_of.h"
#include "core/base/order_rules.h"
#include "core/base/text.h"
#include "core/base/value_words.h"

namespace lbr {

namespace {

bool is_link(std::string_view text) { return contains(text, "://"); }

/// What stands under that name, in any letter case.
std::string named(const LbrParameters& params, std::string_view name) {
  // The name must be given in capitals, as only the parameter's side is converted. An absent
  // parameter and a blank one both give an empty text.
  const auto found = std::ranges::find_if(params, [&](const auto& each) { return upper(each.first) == name; });
  return found == params.end() ? "" : std::string(trim(found->second));
}

/// Some libraries have the value there, others a note.
std::string comment_of(const LbrParameters& params) {
  const std::string comment = named(params, "COMMENT");
  return lbr_is_quantity(comment) ? comment : "";
}

std::string ratings_of(const LbrParameters& params) {
  std::string ratings;
  for (const auto& [name, text] : params) ratings += named_rating(name, text) + " ";
  return ratings;
}

/// Whether the new VALUE or a new rating says something new of the product.
bool is_other(const LbrParameters& has, const LbrParameters& wanted, std::string_view called) {
  const std::string old = named(has, "VALUE"), now = named(wanted, "VALUE");
  std::string known(called);
  bool is_its_number = false;
  for (const auto& [name, text] : has) {
    // All that is known of the product besides its VALUE, without links, whose text could match by
    // chance.
    if (upper(name) != "VALUE" && !is_link(text)) known += " " + text;
    // Some parts have their order number as VALUE. Writing such a number there names the same
    // product.
    is_its_number |= lbr_is_order_number(name) && upper(trim(text)) == upper(now);
  }
  // A VALUE where there was none replaces nothing, so only an old one can be contradicted.
  return (!old.empty() && !is_its_number && says_new(now, old, known)) ||
         replaces_quantity(ratings_of(wanted), fill("{} {} {}", {ratings_of(has), old, called})) ||
         replaces_quantity(comment_of(wanted), fill("{} {}", {comment_of(has), old}));
}

/// {whose: its numbers}, whatever the attributes are called. Some hold a link to the shop's page.
std::map<std::string, std::set<std::string>> numbers_by_source(const LbrParameters& params) {
  std::map<std::string, std::set<std::string>> numbers;
  for (const auto& [name, text] : params) {
    const std::string page = shop_page_number(text);
    // A link counts only if a number can be read from it; other links say nothing comparable.
    if (!lbr_is_order_number(name) || trim(text).empty() || (page.empty() && is_link(text))) continue;
    numbers[order_number_source(name)].insert(page.empty() ? upper(trim(text)) : page);
  }
  return numbers;
}

/// Whether a number among those that are given takes the place of another one of the same maker or shop.
bool replaces_number(const LbrParameters& wanted, const LbrParameters& has) {
  const auto old = numbers_by_source(has);
  return std::ranges::any_of(numbers_by_source(wanted), [&](const auto& given) {
    const auto found = old.find(given.first);
    // A source that the product had no number of is an addition. For a known source, old {A, B}
    // and given {B} is no change, but given {C} is. The sets are sorted, as `includes` needs.
    return found != old.end() && !std::ranges::includes(found->second, given.second);
  });
}

}  // namespace

bool lbr_is_quantity(std::string_view text) {
  const std::vector<ValueWord> words = value_words(text);
  const auto is_quantity = [](const ValueWord& word) { return word.quantity.has_value(); };
  // Runs only when every word has a quantity, which it reads without asking. It wants one word
  // with a prefix or a real unit, so a bare "100" or "5%" isn't enough, nor is an empty text.
  return std::ranges::all_of(words, is_quantity) && std::ranges::any_of(words, [](const ValueWord& word) {
           return !word.quantity->prefix.empty() || !is_one_of(word.quantity->unit, {"", "%"});
         });
}

bool lbr_is_order_number(std::string_view attribute) { return !order_number_source(attribute).empty(); }

Json lbr_numbers_lost(const Json& has, const LbrParameters& wanted, std::string_view called) {
  LbrParameters present, numbers;
  for (const Json& each : has.items()) {
    if (trim(each["value"].as_text()).empty()) continue;
    present.emplace_back(each["name"].as_text(), each["value"].as_text());
    if (lbr_is_order_number(present.back().first)) numbers.push_back(present.back());
  }
  Json lost = Json::object({});
  // As long as it is the same product, nothing is lost, whatever else changes.
  if (!is_other(present, wanted, called) && !replaces_number(wanted, numbers)) return lost;
  for (const auto& [name, number] : numbers) {
    // A number is kept from the list when its name is given anew, or when the same number is given
    // under another name.
    const bool is_given = std::ranges::any_of(
        wanted, [&](const auto& given) { return upper(given.first) == upper(name) || given.second == number; });
    if (!is_given) lost.set(name, number);
  }
  return lost;
}

void lbr_tell_dropped(Json& dropped, const std::string& name, const Json& number) {
  const std::string told = dropped[name].as_text();
  // "A" and then "B" make "A, B"; another "A" adds nothing. Whole entries are compared, so "12" is
  // still added to "123".
  if (told.empty())
    dropped.set(name, number);
  else if (std::ranges::count(split(told, ", "), number.as_text()) == 0)
    dropped.set(name, told + ", " + number.as_text());
}

Json lbr_drop_order_numbers(LbrElement& element) {
  Json dropped = Json::object({});
  lbr_remove_attributes(element, [&](const LbrElement& attribute) {
    if (!lbr_is_order_number(lbr_name(attribute))) return false;
    const std::string& number = lbr_attr_text(attribute.attributes, "value");
    // An empty order number is removed too, but there is nothing to tell of it.
    if (!number.empty()) lbr_tell_dropped(dropped, lbr_name(attribute), number);
    return true;
  });
  return dropped;
}

}  // namespace lbr
