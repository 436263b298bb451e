// Rules of the board review on the board's own design rules: which are off,
// which are missing and which compete.

#include <algorithm>
#include <map>
#include <optional>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/review/board_rules.h"

namespace eda {
namespace {

// The spelling is shared: `kind_from_number` and `kind_from_words` return these very texts, and
// `missing_critical_rules` compares them whole. A kind spelt differently in one place would be
// reported as missing.
constexpr std::string_view kCriticalKinds[] = {"clearance", "width", "hole size", "short circuit"};

// Finds parts of words too, so "mask" also matches "soldermask". The text must already be in lower
// case.
bool has_any(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return contains(text, word); });
}

/// In lower case with blanks for "_" and "-".
std::string as_words(std::string_view text) { return replace_all(replace_all(lower(text), "_", " "), "-", " "); }

/// The kind as a text names it; one that isn't critical stays as it is.
std::string kind_from_name(std::string_view name) {
  const std::string kind = lower(name), words = as_words(name);
  for (const std::string_view critical : kCriticalKinds) {
    // The name may hold more than the kind: "Routing_Width" becomes "routing width" and gives
    // "width".
    if (contains(words, critical)) return std::string(critical);
    // The bare word counts only when it is the whole kind, so "hole to hole" isn't taken for a
    // hole size.
    if (critical == "hole size" && kind == "hole") return std::string(critical);
    if (critical == "short circuit" && kind == "short") return std::string(critical);
  }
  return kind;
}

// Without a match the caller falls back on the descriptor, not on a guess from the names.
std::optional<std::string> kind_from_number(std::int64_t number) {
  switch (number) {
    case 0: return "clearance";
    case 2: return "width";
    case 15: return "short circuit";
    case 42: return "hole size";
    default: return std::nullopt;
  }
}

/// A guess from every name of the rule.
std::optional<std::string> kind_from_words(const std::string& words) {
  // The order of these tests decides. Short circuit, width and hole size come before the
  // exclusions below, whose words may also occur in their names.
  if (has_any(words, {"short circuit", "shortcircuit"})) return "short circuit";
  // An annular width is no track width, so it goes on to the later tests.
  if (has_any(words, {"width", "minimum wire"}) && !has_any(words, {"annular", "conductor"})) return "width";
  if (has_any(words, {"drill", "hole size", "holesize"})) return "hole size";
  // Clearances of another sort than copper to copper.
  if (has_any(words, {"silk", "mask", "paste", "edge", "board", "courtyard", "component", "hole to hole", "plane"})) {
    // Must come before the test for "clearance": "silk to silk clearance" would otherwise pass for
    // the copper clearance and hide that this one is missing.
    return std::nullopt;
  }
  if (has_any(words, {"clearance", "wire wire", "pad via", "pad pad"})) return "clearance";
  return std::nullopt;
}

/// One of the critical kinds, or another name in lower case.
std::string rule_kind_name(const Json& rule) {
  const Json& kind = rule["kind"];
  // A kind given as text settles it; number, descriptor and names are not consulted.
  if (kind.is_text()) return kind_from_name(kind.as_text());

  const std::string descriptor = replace_all(lower(rule["descriptor"].as_text()), "-", " ");
  for (const std::string_view critical : kCriticalKinds) {
    // Only the start counts: "Short-Circuit Constraint (...)" gives "short circuit", while "Hole
    // To Hole Clearance Constraint" isn't taken for a clearance here.
    if (descriptor.starts_with(std::string(critical) + " constraint")) return std::string(critical);
  }
  const std::optional<std::string> known =
      kind.is_integer() ? kind_from_number(kind.as_int(-1))
                        : kind_from_words(as_words(
                              fill("{} {} {}", {rule["kindName"].as_text(), rule["name"].as_text(), descriptor})));
  // Keeps what stands before the first bracket: "routing layers (all)" gives "routing layers".
  // Without a bracket the whole descriptor stays.
  return known.value_or(std::string(trim(descriptor.substr(0, descriptor.find('(')))));
}

// Only an explicit false turns a rule off; one that doesn't say counts as enabled.
bool is_enabled(const Json& rule) { return !rule["enabled"].is_false(); }

}  // namespace

CheckFindings disabled_design_rules(const ReviewData& data) {
  CheckFindings findings;
  for (const Json& rule : data.design_rules) {
    if (is_enabled(rule)) continue;
    const std::string& name = rule["name"].as_text();
    // Decides the severity too: a disabled clearance rule is an error, a disabled rule of a kind
    // that isn't critical a warning.
    const std::string kind = rule_kind_name(rule);
    findings.push_back(
        {.subject = name,
         .message = fill("Design rule {} ({}) is disabled: DRC passes without ever applying it.", {name, kind}),
         .severity = is_one_of(kind, kCriticalKinds) ? Severity::error : Severity::warning});
  }
  return findings;
}

CheckFindings missing_critical_rules(const ReviewData& data) {
  std::vector<std::string> present;
  // Brought to the spelling of `kCriticalKinds`, so "Short_Circuit" from the caller matches "short
  // circuit".
  for (const std::string& kind : data.always_checked) present.push_back(as_words(kind));
  for (const Json& rule : data.design_rules) {
    // A disabled rule doesn't count as present. If it is the only one of its critical kind, it is
    // reported here and by `disabled_design_rules`.
    if (is_enabled(rule)) present.push_back(rule_kind_name(rule));
  }
  CheckFindings findings;
  for (const std::string_view kind : kCriticalKinds) {
    if (is_one_of(kind, present)) continue;
    // The subject is the kind, since there is no rule to name.
    findings.push_back({std::string(kind), fill("No enabled {} rule on this board.", {kind})});
  }
  return findings;
}

CheckFindings duplicate_rule_priority(const ReviewData& data) {
  // Rules compete only within one kind, so the key holds both kind and priority. Two width rules
  // of priority 1 share a group; a clearance rule of priority 1 has its own.
  std::map<std::pair<std::string, std::string>, std::vector<std::string>> groups;
  for (const Json& rule : data.design_rules) {
    const Json& priority = rule["priority"];
    // Rules that are off or have no priority can't tie with another.
    if (!is_enabled(rule) || priority.is_null()) continue;
    groups[{rule_kind_name(rule), json_text(priority)}].push_back(rule["name"].as_text());
  }
  CheckFindings findings;
  for (auto& [group, names] : groups) {
    if (names.size() < 2) continue;
    const auto& [kind, priority] = group;
    // Makes the subject and message independent of the order in which the rules were read.
    std::ranges::sort(names);
    const std::string all = join(names, ", ");
    findings.push_back({all, fill("{} enabled {} rules share priority {} ({}): which one wins is not readable from "
                                  "the board.",
                                  {std::to_string(names.size()), kind, priority, all})});
  }
  return findings;
}

}  // namespace eda
