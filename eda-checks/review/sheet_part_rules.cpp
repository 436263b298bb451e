// Rules of the board review on the schematic's parts and their parameters.

#include <algorithm>
#include <string_view>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/review/board_rules.h"

namespace eda {
namespace {

/// Test points, fiducials, holes, logos and supply symbols: nobody orders them.
constexpr std::string_view kNotOrdered[] = {"TP", "FID", "MH", "H", "LOGO", "NET", "PWR", "GND"};

// A distributor with fewer than three aliases leaves the rest of the array as empty views, which a
// search has to skip.
struct Distributor {
  std::string_view name;
  std::string_view aliases[3];  // a part number shows by any of them
};
constexpr Distributor kDistributors[] = {
    {"Mouser", {"mouser"}},
    {"DigiKey", {"digikey", "digi-key", "digi key"}},
    {"LCSC", {"lcsc", "jlcpcb"}},
};

// The name is a copy in lower case, but value is a view into the part's JSON, so a Parameter must
// not outlive the part.
struct Parameter {
  std::string name;  // lower case
  std::string_view value;
};

// Raised to upper case first, so that tp3 is left out just as TP3 is.
bool is_bom_designator(std::string_view ref) { return !is_one_of(designator_prefix(upper(ref)), kNotOrdered); }

std::vector<Parameter> sheet_part_params(const Json& part) {
  std::vector<Parameter> params;
  for (const Json& param : part["params"].items()) {
    // Trimmed and lowered here once, so the rules can compare with plain lower-case words. A
    // parameter whose name is blank is dropped along with its value.
    std::string name = lower(trim(param["name"].as_text()));
    if (!name.empty()) params.push_back({std::move(name), trim(param["value"].as_text())});
  }
  return params;
}

std::vector<std::string> missing_distributors(const Json& part) {
  std::string text;
  // Names and values go into one text, because a distributor may stand in either: "Mouser Part
  // Number" as a name, or "Supplier" with the value "DigiKey". The spaces keep neighbours from
  // running into one word.
  for (const Parameter& param : sheet_part_params(part)) text += fill("{} {} ", {param.name, lower(param.value)});
  std::vector<std::string> missing;
  for (const Distributor& distributor : kDistributors) {
    // Mouser fills one of its three places; without the test for empty ones, the other two would
    // be found in every text.
    const bool named = std::any_of(std::begin(distributor.aliases), std::end(distributor.aliases),
                                   [&](std::string_view alias) { return !alias.empty() && contains(text, alias); });
    if (!named) missing.emplace_back(distributor.name);
  }
  return missing;
}

bool has_datasheet(const Json& part) {
  const std::vector<Parameter> params = sheet_part_params(part);
  // "component datasheet url" counts, since the word may stand anywhere in the name, while helpurl
  // has to be the whole name.
  return std::ranges::any_of(
      params, [](const Parameter& param) { return contains(param.name, "datasheet") || param.name == "helpurl"; });
}

}  // namespace

CheckFindings vendor_part_numbers(const ReviewData& data) {
  CheckFindings findings;
  for (const Json& part : *data.sheet_parts) {
    const std::string& ref = part["designator"].as_text();
    if (!is_bom_designator(ref)) continue;
    const std::vector<std::string> missing = missing_distributors(part);
    if (missing.empty()) continue;
    // The distributors are given twice: joined in the message for people, as in "Mouser / LCSC",
    // and as a list in missing.
    findings.push_back({.subject = ref,
                        .message = fill("{} has no {} part number (house rule: Mouser preferred, all three required).",
                                        {ref, join(missing, " / ")}),
                        .missing = missing});
  }
  return findings;
}

CheckFindings missing_datasheets(const ReviewData& data) {
  CheckFindings findings;
  for (const Json& part : *data.sheet_parts) {
    const std::string& ref = part["designator"].as_text();
    if (!is_bom_designator(ref) || has_datasheet(part)) continue;
    findings.push_back({ref, fill("{} has no Datasheet parameter.", {ref})});
  }
  return findings;
}

CheckFindings schematic_placeholder_values(const ReviewData& data) {
  CheckFindings findings;
  for (const Json& part : *data.sheet_parts) {
    // Some sheet reads name the value `value`, others `comment`.
    const std::string_view comment = trim(part[part.contains("comment") ? "comment" : "value"].as_text());
    if (!is_placeholder(comment)) continue;
    const std::string& ref = part["designator"].as_text();
    findings.push_back({ref, fill("{} on the sheet has the placeholder Comment {}.", {ref, comment})});
  }
  return findings;
}

}  // namespace eda
