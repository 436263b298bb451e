#include "bridge/exports/board_faults.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/common/output_files.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"

namespace {

constexpr std::size_t kPlacesNamed = 3;
constexpr std::string_view kRuleHint =
    "fusion_run_drc lists them all. What is right as it is can be approved in Fusion's list of errors.";

constexpr std::string_view kPlaneHint =
    "Pours keep the rules' distance from the edge: fusion_set_design_rules {druText: \"mdCopperDimension = 0.3mm\"}.";
constexpr std::string_view kOpenEdgeHint =
    "Draw the board's edge on the dimension layer as one closed line, and other boards in designs of their own.";
constexpr std::string_view kWrongPartHint =
    "The same part would be fitted for all of them. Give each value its own number in the schematic.";

/// The errors of one rule, and where they are.
struct BrokenRule {
  std::string rule;
  std::vector<std::string> places;

  std::string text() const {
    const std::size_t named = std::min(places.size(), kPlacesNamed), more = places.size() - named;
    const std::string at = join({places.begin(), places.begin() + static_cast<std::ptrdiff_t>(named)}, "; ");
    return fill("{}: {} error(s), at {}{}", {rule, std::to_string(places.size()), at,
                                             more > 0 ? fill("; and {} more", {std::to_string(more)}) : ""});
  }
};

std::vector<BrokenRule> broken_rules(const Json& violations) {
  std::vector<BrokenRule> rules;
  for (const Json& one : violations.items()) {
    if (one["severity"] != Json("error") || one["approved"].is_true()) continue;
    auto rule = std::ranges::find(rules, one["rule"].as_text(), &BrokenRule::rule);
    if (rule == rules.end()) rule = rules.insert(rule, {one["rule"].as_text(), {}});
    const std::string at = fill("({}, {})", {json_text(one["at"][0]), json_text(one["at"][1])});
    rule->places.push_back(one["objects"].empty() ? at
                                                  : fill("{} by {}", {at, join(text_items(one["objects"]), " and ")}));
  }
  return rules;
}

void check_rules(HandlerContext& context, const Json& named, Json::Array& faults) {
  const Json check = live_module_call(context, "run_drc", named);
  if (!check["success"].is_true()) {
    faults.push_back(order_issue("run_drc", check["error"], check["_hint"]));
    return;
  }
  for (const BrokenRule& rule : broken_rules(check["violations"]))
    faults.push_back(order_issue("run_drc", rule.text(), kRuleHint));
}

void check_connections(const Json& board, Json::Array& faults) {
  if (board["unconnected"].as_int() == 0) return;
  std::vector<std::string> nets;
  for (const Json& split : board["splitNets"].items()) nets.push_back(split["net"].as_text());
  faults.push_back(order_issue("routing_state",
                               fill("{} connection(s) are still to be routed, of the nets {}",
                                    {json_text(board["unconnected"]), join(nets, ", ")}),
                               {}));
}

}  // namespace

Json::Array board_faults(HandlerContext& context, const Json& expect_document) {
  Json::Array faults;
  const Json named = Json::object({{"expectDocument", expect_document}});
  check_rules(context, named, faults);
  const Json board = live_module_call(context, "routing_state", named);
  if (board["success"].is_false()) faults.push_back(order_issue("routing_state", board["error"], board["_hint"]));
  check_connections(board, faults);
  if (board["outlineClosed"].is_false())
    faults.push_back(
        order_issue("routing_state", "The board's edge is open: " + board["outlineProblem"].as_text(), kOpenEdgeHint));
  return faults;
}

Json::Array wrong_parts(const Json& inconsistent) {
  Json::Array faults;
  for (const Json& one : inconsistent.items())
    if (one["wrongPart"].is_true())
      faults.push_back(
          order_issue("bom",
                      fill("{} have one part number and different values: {}",
                           {join(text_items(one["designators"]), ", "), join(text_items(one["values"]), ", ")}),
                      kWrongPartHint));
  return faults;
}

Json::Array faults_at_edge(const Json& measured) {
  Json::Array faults;
  const std::vector<std::string> parts = text_items(measured["partsOffBoard"]);
  if (!parts.empty())
    faults.push_back(order_issue("fab_check", fill("{} lie(s) beside the board", {join(parts, ", ")}),
                                 "Fusion puts new parts there: place them with fusion_move_parts."));
  for (const Json& pour : measured["poursAtEdge"].items())
    faults.push_back(order_issue("fab_check",
                                 fill("The plane of {} on {} reaches the board's edge, where the cutter tears it",
                                      {pour["net"].as_text(), pour["layer"].as_text()}),
                                 kPlaneHint));
  return faults;
}
