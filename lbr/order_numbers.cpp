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

/// Whether both say the same, as 100nF and 0.1uF do.
bool is_same_value(std::string_view one, std::string_view other) {
  const auto words = [](std::string_view value) {
    const std::vector<ValueWord> all = value_words(value);
    return std::set<ValueWord>(all.begin(), all.end());
  };
  return words(one) == words(other);
}

/// What stands under that name, in any letter case.
std::string named(const LbrParameters& params, std::string_view name) {
  const auto found = std::ranges::find_if(params, [&](const auto& each) { return upper(each.first) == name; });
  return found == params.end() ? "" : std::string(trim(found->second));
}

/// The old value and the new one. Some libraries have them as COMMENT, which can also say something else.
std::pair<std::string, std::string> values_of(const LbrParameters& has, const LbrParameters& wanted) {
  const std::pair values{named(has, "VALUE"), named(wanted, "VALUE")};
  const std::pair comments{named(has, "COMMENT"), named(wanted, "COMMENT")};
  const bool is_value = lbr_is_quantity(comments.first) && lbr_is_quantity(comments.second) &&
                        (values.first.empty() || is_same_value(values.first, comments.first)) &&
                        (values.second.empty() || is_same_value(values.second, values.first));
  return is_value ? comments : values;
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
  std::string attributes;
  for (const Json& each : has.items()) {
    const std::string &name = each["name"].as_text(), &text = each["value"].as_text();
    if (trim(text).empty()) continue;
    present.emplace_back(name, text);
    if (lbr_is_order_number(name)) numbers.emplace_back(name, text);
    if (!is_link(text)) attributes += " " + text;
  }

  const auto [old, now] = values_of(present, wanted);
  const bool is_other_value = !old.empty() && !now.empty() && !means_the_same(now, old, called, attributes);
  const bool is_other_number =
      std::ranges::any_of(wanted, [&](const auto& given) { return replaces_number(given, numbers); });
  Json lost = Json::object({});
  if (!is_other_value && !is_other_number) return lost;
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
