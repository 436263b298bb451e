/*
 * Puts product names together from component, device and rating, and judges how closely a text
 * matches one. lbr_naming tries the matches from the most exact to the loosest and answers with
 * the first that holds: the full name, the device, looser forms and order numbers, then the rating
 * alone. For that last step is_rating compares value words, including those that lbr_limits finds
 * in the device's name.
 */
#include "lbr/product.h"

#include <re2/re2.h>

#include <algorithm>

#include "core/base/text.h"
#include "lbr/fusion_form.h"
#include "lbr/order_numbers.h"

namespace lbr {

namespace {

/// As people call a device: -SOT23 is SOT23.
std::string_view without_dashes(std::string_view device) {
  constexpr std::string_view kDashes = "-_ ";
  // In a name of nothing but dashes the search gives npos, which min cuts to the length. On the
  // empty rest npos + 1 wraps to 0, so the result is empty.
  device.remove_prefix(std::min(device.find_first_not_of(kDashes), device.size()));
  return device.substr(0, device.find_last_not_of(kDashes) + 1);
}

/// Whether the text is the rating or the volts alone, however written: 12V for a 7812.
bool is_rating(std::string_view text, const LbrElement& device, std::string_view rating) {
  std::set<ValueWord> known = lbr_limits(device);
  std::erase_if(known, [](const ValueWord& limit) { return limit.rating != "V"; });  // 10W of 1/10W names nothing
  if (!rating.empty())
    for (const std::string& each : {std::string(rating), fill("{}V", {rating})})
      for (const ValueWord& word : value_words(each)) known.insert(word);
  const std::vector<ValueWord> words = value_words(text);
  // Exactly one word may be there: a rating with anything beside it is no rating alone.
  return words.size() == 1 && known.contains(words.front());
}

}  // namespace

std::string lbr_product_name(std::string_view component, std::string_view device, std::string_view rating) {
  std::string name(component);
  // Without their signs, both come at the end.
  for (const auto& [sign, text] : {std::pair("*", rating), {"?", device}})
    name = contains(name, sign) ? replace_all(name, sign, text) : name + std::string(text);
  return name;
}

LbrNaming lbr_naming(std::string_view text, const LbrElement& component, const LbrElement& device,
                     std::string_view rating) {
  const std::string &whole = lbr_name(component), &own = lbr_name(device);
  const auto is_it = [&](std::string_view name) { return ascii_iequals(text, name); };
  if (is_it(lbr_product_name(whole, own, rating)) || is_it(fill("{}{}{}", {whole, own, rating})))
    return LbrNaming::fully;
  // Stands before the test for an empty text, which thus still names a device without a name.
  if (is_it(own)) return LbrNaming::device;
  // Past this line an empty text would match a device called "-", which is empty without its
  // dashes.
  if (text.empty()) return LbrNaming::none;
  if (is_it(lbr_product_name(whole, "", rating)) || is_it(without_dashes(own))) return LbrNaming::loosely;
  const LbrElement technologies = lbr_technologies(component, device);
  // The rating must be one that the component has in this device, as lbr_ratings lists them: the
  // result is used without a test for null. It points into `technologies`, which therefore has to
  // stay alive.
  const LbrElement& attributes = *lbr_find_named(technologies.children, "technology", rating);
  const bool is_its_number = std::ranges::any_of(attributes.children, [&](const LbrElement& each) {
    return lbr_is_order_number(lbr_name(each)) && is_it(trim(lbr_attr_text(each.attributes, "value")));
  });
  if (is_its_number) return LbrNaming::loosely;
  return is_rating(text, device, rating) ? LbrNaming::rating : LbrNaming::none;
}

std::set<ValueWord> lbr_limits(const LbrElement& device) {
  // Background threads may still ask while the program ends.
  static const re2::RE2* const kVolts = new re2::RE2(R"(^-(\d+\.\d+)($|[^\w.]))");
  std::string name = lbr_name(device);
  // Only a decimal at the very start is taken for volts: -3.3 becomes 3.3V, while -1.8V stays as
  // it is because a letter follows.
  re2::RE2::Replace(&name, *kVolts, R"(\1V\2)");
  std::set<ValueWord> limits;
  // Dashes turn into blanks so that they separate words and aren't read as part of a value.
  for (const ValueWord& word : value_words(replace_all(name, "-", " ")))
    if (!word.rating.empty()) limits.insert(word);
  return limits;
}

std::vector<std::string> lbr_ratings(const LbrElement& component, const LbrElement& device) {
  std::vector<std::string> ratings;
  for (const LbrElement& technology : lbr_technologies(component, device).children)
    ratings.push_back(lbr_name(technology));
  return ratings;
}

}  // namespace lbr
