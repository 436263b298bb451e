/*
 * Shortens a list of findings by folding large groups of similar ones into a single line.
 * without_repeats sorts the findings into groups by check, severity and `missing`, then copies
 * small groups unchanged and passes larger ones to as_one. That builds the summary from the first
 * finding and uses subject_of to name what each of them is about.
 */
#include "eda-checks/review/repeated_findings.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/base/text.h"

namespace eda {
namespace {

constexpr std::size_t kMostAlike = 3;

/// Whom a finding is about, by the member that tells it best.
std::string subject_of(const Json& finding) {
  // Goes from the most telling combination to the least: pin with name, pin with net, a single
  // member, then a list if it has exactly one entry. The message is the last resort.
  if (finding["pin"].is_text() && finding["name"].is_text())
    return fill("{} {}", {finding["pin"].as_text(), finding["name"].as_text()});
  if (finding["pin"].is_text() && finding["net"].is_text())
    return fill("{} ({})", {finding["net"].as_text(), finding["pin"].as_text()});
  for (const char* member : {"pin", "net", "designator", "rule"})
    if (finding[member].is_text()) return finding[member].as_text();
  for (const char* member : {"nets", "refs"})
    if (finding[member].size() == 1) return finding[member][0].as_text();
  return finding["message"].as_text();
}

Json as_one(const std::vector<const Json*>& alike) {
  Json one = Json::object();
  // Members that the first finding lacks are left out.
  for (const char* member : {"check", "severity", "message", "fix", "missing"})
    if (const Json* value = alike.front()->find(member)) one.set(member, *value);
  if (one.contains("message"))
    one.set("message", fill("{} alike, such as: {}", {std::to_string(alike.size()), one["message"].as_text()}));
  // One differing fix is enough to mark the first one as an example, because it no longer holds
  // for the whole group.
  const auto has_other_fix = [&](const Json* finding) { return (*finding)["fix"] != one["fix"]; };
  if (std::ranges::any_of(alike, has_other_fix)) one.set("fix", "For example: " + one["fix"].as_text());
  Json& of = one.set("of", Json::array());
  for (const Json* finding : alike) of.push_back(subject_of(*finding));
  one.set("count", alike.size());
  return one;
}

}  // namespace

Json without_repeats(const Json& findings) {
  struct Group {
    Json kind;
    std::vector<const Json*> alike;
  };
  // A vector searched from the start, not a map, keeps the groups in order of first appearance.
  // Findings of kinds A, B, A come out as A, A, B.
  std::vector<Group> groups;
  for (const Json& finding : findings.items()) {
    const Json kind = Json::array({finding["check"], finding["severity"], finding["missing"]});
    auto group = std::ranges::find(groups, kind, &Group::kind);
    if (group == groups.end()) group = groups.insert(group, {kind, {}});
    group->alike.push_back(&finding);
  }
  Json lines = Json::array();
  for (const auto& [kind, alike] : groups) {
    if (alike.size() > kMostAlike)
      lines.push_back(as_one(alike));
    else
      for (const Json* finding : alike) lines.push_back(*finding);
  }
  return lines;
}

}  // namespace eda
