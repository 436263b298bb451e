/*
 * Splits designators into prefix, number and rest, so that they sort by the value of their number
 * and not digit by digit. Both comparisons go through `designator_key`, while the filter compares
 * whole texts.
 */
#include "eda-checks/base/designators.h"

#include <algorithm>
#include <charconv>

#include "core/base/text.h"

namespace eda {
namespace {

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

}  // namespace

std::string designator_prefix(std::string_view ref) {
  return ascii_upper(ref.substr(0, std::min(ref.find_first_not_of(kLetters), ref.size())));
}

// "c12a" becomes "C", 12 and "a"; "3V3" has no prefix, 3 and "V3". Text without digits is all
// prefix, with the number 0. Only the prefix loses its letter case, and leading zeros vanish in
// the number, so R01 and R1 have equal keys.
DesignatorKey designator_key(std::string_view ref) {
  const std::size_t digits = std::min(ref.find_first_of(kDigits), ref.size());
  const std::size_t rest = std::min(ref.find_first_not_of(kDigits, digits), ref.size());
  DesignatorKey key{ascii_upper(ref.substr(0, digits)), 0, std::string(ref.substr(rest))};
  std::from_chars(ref.data() + digits, ref.data() + rest, key.number);  // stays 0 when it doesn't fit
  return key;
}

bool designator_less(std::string_view a, std::string_view b) { return designator_key(a) < designator_key(b); }

bool designator_not_after(std::string_view a, std::string_view b) { return designator_key(a) <= designator_key(b); }

bool refs_filter_hits(const std::optional<std::vector<std::string>>& filter, std::string_view ref) {
  return !filter || std::any_of(filter->begin(), filter->end(),
                                [&](const std::string& listed) { return ascii_iequals(listed, ref); });
}

}  // namespace eda
