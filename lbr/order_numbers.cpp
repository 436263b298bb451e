#include "lbr/order_numbers.h"

#include <algorithm>
#include <iterator>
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

/// Of what a product is by, in words: a green LED is no red one.
bool says_otherwise(const LbrParameters::value_type& given, const LbrParameters& has) {
  const auto& [name, text] = given;
  const std::vector<ValueWord> says = value_words(named_rating(name, text));
  const std::vector<ValueWord> had = value_words(named_rating(name, named(has, upper(name))));
  return !says.empty() && !had.empty() &&
         std::ranges::none_of(says, [&](const ValueWord& word) { return std::ranges::count(had, word) > 0; });
}

/// Whether the new VALUE or a new rating says something new of the product.
bool is_other(const LbrParameters& has, const LbrParameters& wanted, std::string_view called) {
  const std::string old = named(has, "VALUE"), now = named(wanted, "VALUE");
  std::string known(called);
  bool is_its_number = false;
  for (const auto& [name, text] : has) {
    if (upper(name) != "VALUE" && !is_link(text)) known += " " + text;
    is_its_number |= lbr_is_order_number(name) && upper(trim(text)) == upper(now);
  }
  return (!old.empty() && !is_its_number && says_new(now, old, known)) ||
         replaces_quantity(ratings_of(wanted), fill("{} {} {}", {ratings_of(has), old, called})) ||
         replaces_quantity(comment_of(wanted), fill("{} {}", {comment_of(has), old})) ||
         std::ranges::any_of(wanted, [&](const auto& given) { return says_otherwise(given, has); });
}

/// Whether the attribute that is given puts another number in the place of one of the `numbers`: of its namesake, or
/// where there is none, of the same maker's or shop's.
bool replaces_number(const LbrParameters::value_type& given, const LbrParameters& numbers) {
  const auto& [name, text] = given;
  const std::string whose = order_number_source(name);
  if (whose.empty() || trim(text).empty() || is_link(text)) return false;
  LbrParameters old;
  std::ranges::copy_if(numbers, std::back_inserter(old),
                       [&](const auto& each) { return upper(each.first) == upper(name); });
  if (old.empty())
    std::ranges::copy_if(numbers, std::back_inserter(old), [&](const auto& each) {
      return order_number_source(each.first) == whose && !is_link(each.second);
    });
  const auto is_kept = [&](const auto& each) { return upper(trim(each.second)) == upper(trim(text)); };
  return !old.empty() && std::ranges::none_of(old, is_kept);
}

}  // namespace

bool lbr_is_quantity(std::string_view text) {
  const std::vector<ValueWord> words = value_words(text);
  const auto is_quantity = [](const ValueWord& word) { return word.quantity.has_value(); };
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
  const auto replaces = [&](const auto& given) { return replaces_number(given, numbers); };
  Json lost = Json::object({});
  if (!is_other(present, wanted, called) && std::ranges::none_of(wanted, replaces)) return lost;
  for (const auto& [name, number] : numbers) {
    const bool is_given = std::ranges::any_of(
        wanted, [&](const auto& given) { return upper(given.first) == upper(name) || given.second == number; });
    if (!is_given) lost.set(name, number);
  }
  return lost;
}

void lbr_tell_dropped(Json& dropped, const std::string& name, const Json& number) {
  const std::string told = dropped[name].as_text();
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
    if (!number.empty()) lbr_tell_dropped(dropped, lbr_name(attribute), number);
    return true;
  });
  return dropped;
}

}  // namespace lbr
