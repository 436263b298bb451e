#include "bridge/exports/order_faults.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "bridge/checks/engine_checks.h"
#include "bridge/common/design_look.h"
#include "bridge/common/panel_board.h"
#include "bridge/schematic/design_comparison.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/open_documents.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/fabrication/board_faults.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/fabrication/panel_faults.h"
#include "eda-checks/review/circuit_faults.h"

namespace {

constexpr std::int64_t kMostErrors = 2000;
constexpr const char* kUnsaved =
    "The design has changes that no version has: fusion_save_to_cloud keeps them as the next one";
constexpr const char* kNewerFileHint =
    "To have it made as the file is now, open that again (with beside true where the open one has changes) and name "
    "it by its documentId. To have it made as it is open, write that to the file first: fusion_export_eagle_source.";
constexpr const char* kSavedAsAnother =
    "This is a panel of {}, which was saved as {} since: it is bought with the order numbers that this has";
constexpr const char* kBoardNotOpen =
    "This is a panel of {}, which isn't open, or was opened anew or saved as another design since. If it was "
    "corrected, the old one is made. What its schematic says by now, such as an order number, was neither checked nor "
    "is it in the bill: open it and run this again before you pay";

constexpr const char* kBareCopper =
    "On no list, as copper of the board without an order number: {}. A test pad, a solder jumper and a fiducial are "
    "nothing to buy; a part that is to be soldered there needs a number";

/// What the review calls an error may be meant so: many chips pull their reset themselves, and many symbols call an
/// open drain an output.
void add_review(const Json& review, BoardFaults& found) {
  found.add(review["faults"].items());
  std::vector<std::pair<std::string, std::vector<std::string>>> causes;
  for (const Json& finding : review["errors"].items()) {
    const std::string& check = finding["check"].as_text();
    if (is_one_of(check, {"unconnected_pin", "polarity"})) continue;  // among the faults
    auto cause = std::ranges::find(causes, check, [](const auto& known) { return known.first; });
    if (cause == causes.end()) cause = causes.insert(cause, {check, {}});
    cause->second.push_back(finding["message"].as_text());
  }
  for (const auto& [check, messages] : causes) found.notes.push_back(eda::some_of(messages, "; "));
}

/// Where no schematic tells it: pads that are alone on their net, and open ones of parts that are wired.
void add_open_pads(const Json& board, BoardFaults& found) {
  std::map<std::string, std::set<std::string>> pads_on;  // by net
  std::set<std::string> wired;
  for (const Json& pad : board["pads"].items()) {
    const std::string& net = pad["net"].as_text();
    pads_on[net].insert(pad["key"].as_text());
    if (!net.empty()) wired.insert(pad["ref"].as_text());
  }
  Json lonely = Json::array(), open = Json::array();
  for (const auto& [net, pads] : pads_on)
    if (!net.empty() && pads.size() == 1 && !eda::is_port_name(eda::original_of(net, board["panel"]["nets"])))
      lonely.push_back(Json::array({*pads.begin(), net}));
  for (const Json& pad : board["pads"].items())
    if (pad["net"].as_text().empty() && wired.contains(pad["ref"].as_text())) open.push_back(pad["key"]);

  const Json& copies = board["panel"]["copies"];
  std::vector<std::string> alone;
  for (const Json& pad : eda::said_once(lonely, copies).items())
    alone.push_back(fill("{} on {}", {pad[0].as_text(), pad[1].as_text()}));
  if (!alone.empty()) found.notes.push_back(fill(eda::kAloneOnNet, {join(alone, ", ")}));
  if (!open.empty()) found.notes.push_back("On no net: " + join(text_items(eda::said_once(open, copies)), ", "));
}

/// What was ordered is looked up by its version later.
void add_unsaved_changes(const Json::Array& open, const DesignLook& look, BoardFaults& found) {
  for (const Json& row : open)
    if (row["documentId"] == look.board["documentId"] && row["isSaved"].is_true() && holds_work(row))
      found.notes.push_back(kUnsaved);
}

/// Somebody may have corrected the board's file, or its schematic's, and not opened it again.
void add_newer_files(const Json::Array& open, const DesignLook& look, BoardFaults& found) {
  for (const Json& row : open)
    if (row["fileIsNewer"].is_true() &&
        (row["documentId"] == look.board["documentId"] || row["documentId"] == look.schematic["documentId"]))
      found.add_issue(
          "file",
          fill("{} was written anew after it was opened, and what is open lacks that.", {row["openedFrom"].as_text()}),
          kNewerFileHint);
}

/// A panel holds its board as that was when it was made.
void add_panel_change(const Json::Array& open, const DesignLook& look, BoardFaults& found) {
  const Json& made_of = look.board["board"]["panel"]["of"];
  if (made_of.is_null()) return;
  const std::string& name = made_of["documentName"].as_text();
  if (!look.of) {
    found.notes.push_back(fill(kBoardNotOpen, {name}));
    return;
  }
  const Json& now = look.of->board;
  add_newer_files(open, *look.of, found);
  add_panel_change(open, *look.of, found);  // which may be a panel itself
  found.add_if_failed("panel", now);
  if (made_of["design"].as_text().starts_with("unsaved:") && now["design"] != made_of["design"])
    found.notes.push_back(fill(kSavedAsAnother, {name, now["documentName"].as_text()}));
  if (const std::string why = why_panel_is_old(made_of, now); !why.empty())
    found.add_issue("panel", why, kPanelAnewHint);
  else
    found.add(eda::copy_faults(look.board["board"], now["board"]));
}

/// "minTrack 0.1 mm against JLCPCB's 0.127 mm", with where the limit comes from, and for what it holds: only a person
/// can judge whether it does here. A number of layers has no unit.
Json limit_issue(const Json& finding) {
  const bool is_length = finding.contains("boardMm");
  const std::string board = eda::member_text(finding[is_length ? "boardMm" : "board"]);
  const std::string limit = eda::member_text(finding[is_length ? "limitMm" : "limit_"]), unit = is_length ? " mm" : "";
  const std::string what =
      fill("{} {}{} against JLCPCB's {}{}", {text_member(finding, "limit", "?"), board, unit, limit, unit});
  Json issue = Json::object({{"from", "fab_check"}, {"what", what}, {"at", finding["at"]}});
  copy_known(finding, {"condition", "source"}, issue);
  return issue;
}

/// What a fab's record limits, and a caller who passes his own may have left out.
std::vector<std::string> limits_not_given(const Json& fab) {
  std::vector<std::string> missing = {"minTrack",   "minClearance",      "minViaDrill",      "minViaDiameter",
                                      "minPadHole", "minPadAnnularRing", "minEdgeClearance", "minHoleToHoleVia"};
  for (const std::string& given : text_items(fab["limitsChecked"])) std::erase(missing, given);
  return missing;
}

void add_limits(const Json& fab, BoardFaults& found) {
  found.add_if_failed("fab_check", fab);
  for (const Json& finding : fab["outsideLimits"].items()) found.issues.push_back(limit_issue(finding));
  if (const auto missing = limits_not_given(fab); fab["success"].is_true() && fab["fab"].is_null() && !missing.empty())
    found.notes.push_back("Not checked, since no limit was passed for them: " + join(missing, ", "));
}

/// The copies' edge is that of their board: what lies beside it lies on the next copy, and copies that nothing cuts
/// apart have none on the panel.
void add_edge_of_copies(HandlerContext& context, const DesignLook& look, const Json& fab_args, Json& fab) {
  if (!look.of) return;
  const Json& panel = look.board["board"]["panel"];
  const Json of_board = run_engine_check("fab_check", fab_args, *look.of, context);
  for (const Json& fault : of_board["faults"].items())
    if (is_one_of(fault["check"].as_text(), {"holes_off_board", "parts_off_board"}))
      fab.member("faults").push_back(fault);

  const auto is_at_edge = [](const Json& finding) { return finding["limit"] == Json("minEdgeClearance"); };
  if (!panel["onePlate"].is_true() || std::ranges::any_of(fab["outsideLimits"].items(), is_at_edge)) return;
  for (const Json& finding : of_board["outsideLimits"].items())
    if (is_at_edge(finding)) fab.member("outsideLimits").push_back(eda::on_first_copy(finding, panel));
}

}  // namespace

void BoardFaults::add(const Json::Array& faults) {
  for (const Json& fault : faults) {
    if (fault["severity"] != Json("error")) {
      const std::string& hint = fault["hint"].as_text();
      notes.push_back(fault["message"].as_text() + (hint.empty() ? "" : ". " + hint));
      continue;
    }
    Json& issue = add_issue(fault["check"].as_text(), fault["message"], fault["hint"]);
    copy_known(fault, {"at"}, issue);
  }
}

void BoardFaults::add_bill(const Json& bill) {
  const Json& checks = bill.contains("checks") ? bill["checks"] : bill;
  add(eda::bill_faults(checks));
  std::vector<std::string> unfitted;
  for (const char* left_out : {"excluded", "dnp", "excludedKinds"})
    for (const std::string& part : text_items(checks[left_out])) unfitted.push_back(part);
  if (!unfitted.empty()) notes.push_back("Not fitted: " + join(unfitted, ", "));
  if (const Json& parts = checks["byHand"]; !parts.empty())
    notes.push_back("Bought, and soldered by hand: " + join(text_items(parts), ", "));
  if (const Json& copper = checks["bareCopper"]; !copper.empty())
    notes.push_back(fill(kBareCopper, {join(text_items(copper), ", ")}));
}

Json& BoardFaults::add_issue(std::string_view from, const Json& what, const Json& hint) {
  Json& issue = issues.mutable_items().emplace_back(Json::object({{"from", from}, {"what", what}}));
  if (hint.is_text()) issue.set("_hint", hint);
  return issue;
}

void BoardFaults::add_if_failed(std::string_view check, const Json& answer) {
  if (answer["success"].is_false()) add_issue(check, answer["error"], answer["_hint"]);
}

DesignLook look_for_order(HandlerContext& context, const Json& expect_document) {
  return look_at_design(context, expect_document, Json::object({{"after", "drc"}, {"limit", kMostErrors}}));
}

Json check_board(HandlerContext& context, const DesignLook& look, const Json& fab_args, BoardFaults& found) {
  const Json& board = look.board["board"];
  const Json compared = compare_designs(look);
  const Json review = run_engine_check("schematic_review", {}, look, context);
  Json fab = run_engine_check("fab_check", fab_args, look, context);
  add_edge_of_copies(context, look, fab_args, fab);

  const bool is_alone = look.has_no_schematic();
  found.add_if_failed("run_drc", look.board["drc"]);
  found.add_if_failed("routing_state", look.board);
  found.add_if_failed("cross_check", compared);
  if (!is_alone) found.add_if_failed("schematic_review", review);

  // The worst comes first, also among the notes.
  const Json listed = context.addin("document_info", Json::object({{"compare", look.board["documentId"]}}));
  const Json::Array& open = listed["data"]["openDocuments"].items();
  add_unsaved_changes(open, look, found);
  add_newer_files(open, look, found);
  add_panel_change(open, look, found);
  if (look.lacks_its_board() && compared["compared"].is_false())  // which was told
    found.add(eda::comparison_faults(Json::object({{"unwiredParts", compared["unwiredParts"]}})));
  else
    found.add(compared["faults"].items());
  add_review(review, found);
  if (const Json& inside = look.drawn().schematic["moduleParts"]; !inside.empty())
    found.notes.push_back("Neither reviewed nor compared, since the schematic has them in modules: " +
                          join(text_items(inside), ", "));
  const Json drc = eda::errors_of_copies(look.board["drc"], board["panel"], look.of ? look.of->board["drc"] : Json());
  found.add(eda::rule_faults(drc, fab["limits"]));
  found.add(eda::connection_faults(board));
  // Those need no fab's limits.
  found.add((fab["success"].is_false() ? run_engine_check("fab_check", {}, look, context) : fab)["faults"].items());
  if (is_alone) add_open_pads(board, found);
  add_limits(fab, found);
  return fab;
}
