/*
 * Turns a board's design rules, given as JSON, into single numbers in millimetres. Each public
 * function passes over disabled rules; where a rule can tell its value in two ways, number fields
 * such as `sizeMm` come before text in a descriptor. Lengths in text go through `length_mm`, which
 * knows the units. `rules_clearance_mm` condenses the list that `rules_clearances` builds, while
 * descriptors for vias and widths compete by `rule_order`. Nothing is kept between calls.
 */
#include "eda-checks/base/design_rules.h"

#include <algorithm>
#include <array>
#include <utility>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/geometry.h"

namespace eda {
namespace {

// A rule that speaks of one of these is no clearance between copper and copper.
constexpr std::array<std::string_view, 17> kOtherClearances{
    "dimension", "edge",      "board",     "mask", "silk",  "paste",    "hole",    "restrict", "keepout",
    "keep-out",  "courtyard", "component", "body", "plane", "same net", "samenet", "same-net"};
constexpr std::int64_t kClearanceKind = 0;  // where a rule's kind is a number

struct Unit {
  std::string_view name;
  double mm;
};
constexpr Unit kUnits[] = {{"mm", 1},    {"mil", 0.0254}, {"mils", 0.0254}, {"th", 0.0254},
                           {"in", 25.4}, {"inch", 25.4},  {"um", 0.001},    {"µm", 0.001}};

// Only an explicit false switches a rule off; one without the field counts as enabled.
bool is_enabled(const Json& rule) { return !rule["enabled"].is_false(); }

// One sign of a clearance is enough: 0 as the kind, or the word in one of the three texts. The
// words listed above then veto it wherever they stand, so "Silk To Solder Mask Clearance" passes
// the first test and falls out on "silk".
bool is_clearance_rule(const Json& rule) {
  const std::string kind = lower(rule["kind"].as_text()), name = lower(rule["name"].as_text());
  const std::string& kind_name = rule["kindName"].as_text();
  if (rule["kind"].as_int(-1) != kClearanceKind && !contains(kind, "clearance") && kind_name != "Clearance" &&
      !contains(name, "clearance")) {
    return false;
  }
  return std::ranges::none_of(kOtherClearances, [&](std::string_view word) {
    return contains(kind, word) || contains(name, word) || contains(lower(kind_name), word);
  });
}

/// "8mil", "0.2in". One without a unit is in `usual_unit`, or says nothing where that is empty.
std::optional<double> length_mm(std::string_view text, std::string_view usual_unit) {
  // Splits at the first character that is neither digit nor dot: "8mil" gives 8 and "mil", so 8 *
  // 0.0254 = 0.2032. With a sign or a space in front the whole text is taken for the unit, which
  // is unknown, and there is no length.
  const std::size_t digits = std::min(text.find_first_not_of("0123456789."), text.size());
  const std::string unit = lower(text.substr(digits));
  const auto known = std::ranges::find(kUnits, unit.empty() ? usual_unit : unit, &Unit::name);
  const std::optional<double> number = parse_number(text.substr(0, digits));
  if (!number || known == std::end(kUnits)) return std::nullopt;
  return *number * known->mm;
}

/// "... Gap=8mil ..."
std::optional<double> gap_mm(std::string_view descriptor) {
  constexpr std::string_view kGap = "Gap=";
  const std::size_t at = descriptor.find(kGap);
  if (at == std::string_view::npos) return std::nullopt;
  const std::string_view value = descriptor.substr(at + kGap.size());
  // The value ends at the first of these separators, or with the descriptor if none follows:
  // "Gap=8mil (All)" leaves "8mil".
  return length_mm(value.substr(0, value.find_first_of(" ),;")), "mm");
}

/// "(PreferredWidth=0.5mm)" under the key PreferredWidth is 0.5.
std::optional<double> descriptor_dimension(std::string_view descriptor, std::string_view key) {
  // The bracket and the equals sign pin the key down, so that "Preferred" doesn't match
  // "(PreferredWidth=".
  const std::string opening = "(" + std::string(key) + "=";
  const std::size_t at = descriptor.find(opening);
  if (at == std::string_view::npos) return std::nullopt;
  const std::string_view rest = descriptor.substr(at + opening.size());
  const std::size_t closing = rest.find(')');
  if (closing == std::string_view::npos) return std::nullopt;
  return length_mm(rest.substr(0, closing), "mm");
}

// Number fields count as millimetres already, and the first one in this order wins. Then comes the
// text in `value`, which needs a unit, and last the gap in the descriptor, which is in millimetres
// if it has none.
std::optional<double> clearance_mm(const Json& rule) {
  for (const char* key : {"clearanceMm", "gapMm", "minMm"}) {
    if (rule[key].is_number()) return rule[key].as_double();
  }
  // A copy, because the space has to go: `length_mm` would take it for part of the unit and find
  // no match.
  std::string value = rule["value"].as_text();
  std::erase(value, ' ');  // "0.2 mm"
  if (const auto mm = length_mm(value, "")) return mm;
  return gap_mm(rule["descriptor"].as_text());
}

// A missing or empty scope limits nothing. A single scope that names something other than all, in
// whatever letter case, is enough to make the rule a partial one.
bool covers_whole_board(const Json& rule) {
  for (const char* key : {"scope1", "scope2", "scope"}) {
    const std::string& scope = rule[key].as_text();
    if (!scope.empty() && !ascii_iequals(scope, "all")) return false;
  }
  return true;
}

/// Rules for the whole board first, then by priority.
bool rule_order(const Json& a, const Json& b) {
  // False sorts before true, so "All" in `scope1` comes first. After that the lower priority
  // number wins, and a rule without one counts as 99.
  const auto key = [](const Json& rule) {
    return std::pair(rule["scope1"].as_text() != "All", rule["priority"].as_int(99));
  };
  return key(a) < key(b);
}

}  // namespace

std::vector<RuleClearance> rules_clearances(const Json::Array& rules) {
  std::vector<RuleClearance> clearances;
  for (const Json& rule : rules) {
    if (!is_enabled(rule) || !is_clearance_rule(rule)) continue;
    // A clearance rule that tells no length is left out, not entered as 0, which would pull the
    // smallest value down.
    if (const auto mm = clearance_mm(rule)) clearances.push_back({*mm, covers_whole_board(rule)});
  }
  return clearances;
}

std::optional<double> rules_clearance_mm(const Json::Array& rules) {
  std::optional<double> largest_of_board, smallest;
  for (const RuleClearance& clearance : rules_clearances(rules)) {
    // The first value is compared with itself, which starts the maximum without a made-up number.
    // With 0.2 and 0.3 for the board and 0.15 for one net the answer is 0.3; with only net rules
    // of 0.15 and 0.25 it is 0.15.
    if (clearance.whole_board) largest_of_board = max_number(clearance.mm, largest_of_board.value_or(clearance.mm));
    smallest = min_number(clearance.mm, smallest.value_or(clearance.mm));
  }
  const std::optional<double> mm = largest_of_board ? largest_of_board : smallest;
  if (!mm) return std::nullopt;
  return round_mm(*mm);
}

std::optional<ViaSize> rules_via_size(const Json::Array& rules) {
  const Json* routing_via = nullptr;
  for (const Json& rule : rules) {
    if (!is_enabled(rule)) continue;
    // A via rule with both numbers ends the search at once, even if a fitting descriptor came
    // earlier in the list. With only one of them the rule can still take part through its
    // descriptor.
    if (ascii_iequals(rule["kind"].as_text(), "via") && rule["sizeMm"].is_number() && rule["drillMm"].is_number()) {
      return ViaSize{rule["sizeMm"].as_double(), rule["drillMm"].as_double()};
    }
    if (!rule["descriptor"].as_text().starts_with("Routing Via")) continue;
    // Only a strictly better rule replaces the kept one, so of equals the first in the list stays.
    if (!routing_via || rule_order(rule, *routing_via)) routing_via = &rule;
  }
  if (!routing_via) return std::nullopt;
  const std::string& descriptor = (*routing_via)["descriptor"].as_text();
  auto size = descriptor_dimension(descriptor, "PreferedWidth");  // as one tool spells it
  if (!size) size = descriptor_dimension(descriptor, "PreferredWidth");
  const auto drill = descriptor_dimension(descriptor, "PreferredHoleWidth");
  // Only the chosen rule is read: if it lacks size or drill, the next best one isn't tried.
  if (!size || !drill) return std::nullopt;
  return ViaSize{*size, *drill};
}

std::optional<double> rules_width_mm(const Json::Array& rules) {
  // Only the first enabled width rule is asked for numbers. If it has none of the three, the
  // search goes on among the descriptors.
  const auto named = std::ranges::find_if(
      rules, [](const Json& rule) { return is_enabled(rule) && ascii_iequals(rule["kind"].as_text(), "width"); });
  if (named != rules.end()) {
    for (const char* key : {"preferredMm", "widthMm", "minMm"}) {
      if ((*named)[key].is_number()) return (*named)[key].as_double();
    }
  }
  const Json* described = nullptr;
  for (const Json& rule : rules) {
    if (!is_enabled(rule) || !rule["descriptor"].as_text().starts_with("Width")) continue;
    if (!described || rule_order(rule, *described)) described = &rule;
  }
  if (!described) return std::nullopt;
  const std::string& descriptor = (*described)["descriptor"].as_text();
  auto width = descriptor_dimension(descriptor, "Preferred");
  if (!width) width = descriptor_dimension(descriptor, "Min");
  if (!width) return std::nullopt;
  // Four decimals keep 6mil at 0.1524, where three would make it 0.152.
  return round_to(*width, 4);
}

double least_allowed_mm(const Json::Array& rules, std::string_view kind) {
  double least = 0;
  for (const Json& rule : rules) {
    if (is_enabled(rule) && ascii_iequals(rule["kind"].as_text(), kind))
      least = max_number(least, rule["minMm"].as_double());
  }
  return least;
}

}  // namespace eda
