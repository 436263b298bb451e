/*
 * Gathers what speaks against making a board into two lists: issues, and notes that are merely to
 * be known. board_faults asks the rule check, the routing state, the comparison with the schematic
 * and the schematic review in turn. A check that fails becomes an issue itself while the others
 * still run, except that a review without a schematic to look at is no failure. The check
 * functions append to the caller's lists and return nothing. wrong_parts and measured_faults ask
 * nothing of Fusion: they turn results that the caller already has into issues of the same form.
 */
#include "bridge/exports/board_faults.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "bridge/checks/native_checks.h"
#include "bridge/common/output_files.h"
#include "bridge/schematic/design_comparison.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/records.h"

namespace {

// The most entries that some_of spells out in one message; the rest appear as a number.
constexpr std::size_t kPlacesNamed = 3;
constexpr std::string_view kRuleHint =
    "fusion_run_drc lists them all. What is right as it is can be approved in Fusion's list of errors.";

constexpr std::string_view kPlaneHint =
    "Pours keep the rules' distance from the edge: fusion_set_design_rules {expectDocument, druText: "
    "\"mdCopperDimension = 0.3mm\"}.";
constexpr std::string_view kOpenEdgeHint =
    "Draw the board's edge on the dimension layer as one closed line, and other boards in designs of their own.";
constexpr std::string_view kWrongPartHint =
    "The same part would be fitted for all of them. Give each its own number in the schematic.";
constexpr std::string_view kTwoNumbersHint =
    "The bill has the schematic's. Give the part the same number in both: fusion_sheet_params writes the schematic's.";
constexpr std::string_view kOutOfStepHint =
    "Fusion carries the schematic's changes over to a board that is open beside it. fusion_cross_check lists all "
    "differences.";
constexpr std::string_view kUnwiredHint =
    "Wire them in the schematic, or mark them as not fitted. What only holds something has a symbol without pins.";
constexpr std::string_view kCircuitHint =
    "No board made of such a schematic works. fusion_schematic_review lists all that it finds.";
constexpr std::string_view kEmptyPourHint =
    "Copper of its own net has to reach it: place a via into it (fusion_place_vias) and order again, or take it away "
    "(fusion_remove_pours).";
constexpr std::string_view kDrilledHint = "Such a hole has no copper of its own: move it, or what it cuts.";
constexpr std::string_view kMilledHint =
    "The fab mills along each line of the milling layer: move it, or route round it. Notes belong on another layer.";
constexpr std::string_view kMeetingHint =
    "Only one of them can be soldered there: move the other with fusion_move_parts, or mark it as not fitted.";
constexpr std::string_view kOnePlate =
    "The panel's {} copies come as one plate: nothing cuts them apart. fusion_panelize with separation vscore or tabs "
    "does.";
constexpr std::string_view kNoPasteHint =
    "They would be placed and not soldered: edit their footprints in the library, or mark them as not fitted. What is "
    "soldered by hand, or only pressed on, has the attribute EXCLUDE_FROM_POS with the value yes.";
constexpr std::string_view kClosedPadHint = "Its footprint leaves the opening out: edit it in the library.";

/// The first few of them, and how many more there are.
std::string some_of(const std::vector<std::string>& texts, const char* between) {
  // With five texts a to e and "; " between them, named is 3 and more is 2, which gives "a; b; c;
  // and 2 more". Three texts or fewer leave more at 0 and get no tail.
  const std::size_t named = std::min(texts.size(), kPlacesNamed), more = texts.size() - named;
  return join({texts.begin(), texts.begin() + static_cast<std::ptrdiff_t>(named)}, between) +
         (more > 0 ? fill("{}and {} more", {between, std::to_string(more)}) : "");
}

/// The errors of one rule, and where they are.
struct BrokenRule {
  std::string rule;
  std::vector<std::string> places;

  std::string text() const {
    // The number counts all the places, while some_of names the first three, so it can be larger
    // than the places shown.
    return fill("{}: {} error(s), at {}", {rule, std::to_string(places.size()), some_of(places, "; ")});
  }
};

// Groups by the rule's name, in the order in which the rules first appear. Errors of one rule thus
// become one issue however often it is broken, and their places keep the order of the violations.
std::vector<BrokenRule> broken_rules(const Json& violations) {
  std::vector<BrokenRule> rules;
  for (const Json& one : violations.items()) {
    // What isn't an error, or has been approved, is left out here, so it doesn't count as listed
    // in check_rules either.
    if (one["severity"] != Json("error") || one["approved"].is_true()) continue;
    auto rule = std::ranges::find(rules, one["rule"].as_text(), &BrokenRule::rule);
    // The insertion may move the vector's storage, so the iterator it returns replaces the old one
    // and is valid for the push_back below.
    if (rule == rules.end()) rule = rules.insert(rule, {one["rule"].as_text(), {}});
    const std::string at = fill("({}, {})", {json_text(one["at"][0]), json_text(one["at"][1])});
    // With the objects C1 and R2 a place reads like "(10, 5) by C1 and R2"; without objects the
    // bare position stands.
    rule->places.push_back(one["objects"].empty() ? at
                                                  : fill("{} by {}", {at, join(text_items(one["objects"]), " and ")}));
  }
  return rules;
}

void check_rules(HandlerContext& context, const Json& named, Json::Array& faults) {
  const Json check = live_module_call(context, "run_drc", named);
  // A check without success is itself an issue, as the board would otherwise look free of errors.
  // Testing for true also catches an answer that lacks the flag.
  if (!check["success"].is_true()) {
    faults.push_back(order_issue("run_drc", check["error"], check["_hint"]));
    return;
  }
  // The answer's `errors` can be larger than the number of errors listed in detail. With 120
  // counted and 100 listed, a last issue says "20 more error(s)"; a difference of zero or less
  // adds nothing.
  std::int64_t listed = 0;
  for (const BrokenRule& rule : broken_rules(check["violations"])) {
    faults.push_back(order_issue("run_drc", rule.text(), kRuleHint));
    listed += std::ssize(rule.places);
  }
  if (const std::int64_t more = check["errors"].as_int() - listed; more > 0)
    faults.push_back(order_issue("run_drc", fill("{} more error(s)", {std::to_string(more)}), kRuleHint));
}

// The schematic

std::string on_net(const Json& net) { return net.as_text().empty() ? "on no net" : "on " + net.as_text(); }

// Makes one issue of each list that isn't empty, so the five kinds of difference give at most five
// issues. In the texts, "there" is the schematic and "here" is the board.
void add_differences(const Json& compared, Json::Array& faults) {
  // `tell` turns one entry into its text, and `what` has a single gap for the shortened list of
  // those texts.
  const auto add = [&](std::string_view list, std::string_view what, const auto& tell) {
    std::vector<std::string> texts;
    for (const Json& one : compared[list].items()) texts.push_back(tell(one));
    if (!texts.empty())
      faults.push_back(order_issue("cross_check", fill(what, {some_of(texts, "; ")}), kOutOfStepHint));
  };
  const auto name = [](const Json& ref) { return ref.as_text(); };
  // R5 with 10k in the schematic and 4k7 on the board becomes "R5 is 10k there and 4k7 here".
  const auto both = [](const Json& one) {
    return fill("{} is {} there and {} here",
                {one["ref"].as_text(), one["schematic"].as_text(), one["board"].as_text()});
  };
  add("onSheetNotOnBoard", "The schematic has parts that the board lacks: {}", name);
  add("strayParts", "The board has parts that its schematic lacks: {}", name);
  add("valuesDiffer", "The schematic has other values than the board: {}", both);
  add("footprintsDiffer", "The schematic has other footprints than the board: {}", both);
  // The net may be empty on either side, and on_net then says "on no net", so a pad that is joined
  // in one design alone still gives a readable sentence.
  add("joinedDifferently", "The schematic joins pads otherwise than the board: {}", [](const Json& pad) {
    return fill("{} is {} there and {} here", {pad["pad"].as_text(), on_net(pad["schematic"]), on_net(pad["board"])});
  });
}

void check_schematic(HandlerContext& context, const Json& expect_document, BoardFaults& found) {
  // There are three outcomes: a comparison that failed is an issue, one that had no schematic to
  // go by is a note with its reason, and otherwise the differences are added. The flags are tested
  // for false, so an answer that merely lacks them goes on to the differences.
  const Json compared = compare_designs(context, expect_document);
  if (compared["success"].is_false())
    found.issues.push_back(order_issue("cross_check", compared["error"], compared["_hint"]));
  else if (compared["compared"].is_false())
    found.notes.push_back("The board was compared with no schematic: " + compared["why"].as_text());
  else
    add_differences(compared, found.issues);

  // Looked at after each of the three outcomes, so unwired parts are told even where no comparison
  // took place.
  if (compared["unwiredParts"].empty()) return;
  const std::string unwired =
      fill("No net joins {} to anything", {some_of(text_items(compared["unwiredParts"]), ", ")});
  // Where the board was compared with its schematic, a part without nets is an issue; otherwise
  // the same text is a note.
  if (compared["compared"].is_true())
    found.issues.push_back(order_issue("cross_check", unwired, kUnwiredHint));
  else
    found.notes.push_back(unwired);
}

/// Of the parts that have another pad on a net.
std::vector<std::string> open_pads(const Json& board) {
  // Two passes are needed, because a part's wired pad may come after its open ones in the list. If
  // U1 has pad 1 on GND and pad 2 on no net, U1 goes into `wired` and pad 2 is returned. A part
  // without a single pad on a net adds nothing.
  std::set<std::string> wired;
  for (const Json& pad : board["pads"].items())
    if (!pad["net"].as_text().empty()) wired.insert(pad["ref"].as_text());
  std::vector<std::string> pads;
  for (const Json& pad : board["pads"].items())
    if (pad["net"].as_text().empty() && wired.contains(pad["ref"].as_text())) pads.push_back(pad["key"].as_text());
  return pads;
}

/// What is wrong with the circuit is wrong with each board that follows it.
void check_circuit(HandlerContext& context, const Json& named, const Json& board, BoardFaults& found) {
  const Json review = handle_native_check("schematic_review", named, context);
  // A board without a schematic is no failure of the review. Its error is passed over, and the
  // open pads are told as a note at the end instead.
  const bool is_alone = review["errorCode"] == Json("no_schematic");
  if (review["success"].is_false() && !is_alone)
    found.issues.push_back(order_issue("schematic_review", review["error"], review["_hint"]));
  // The severity decides where a fault goes: errors are issues, the rest are notes. Entries of the
  // review's other list, `errors`, become notes at most, and unconnected pins among them are
  // dropped.
  for (const Json& fault : review["faults"].items()) {
    if (fault["severity"] == Json("error"))
      found.issues.push_back(order_issue("schematic_review", fault["message"], kCircuitHint));
    else
      found.notes.push_back(fault["message"]);
  }
  // They may be meant so: many chips pull their reset themselves, and many symbols call an open drain an output.
  for (const Json& finding : review["errors"].items())
    if (finding["check"] != Json("unconnected_pin")) found.notes.push_back(finding["message"]);
  // One of them may be a net that was forgotten.
  if (const std::vector<std::string> open = open_pads(board); is_alone && !open.empty())
    found.notes.push_back("On no net: " + join(open, ", "));
}

// The pads' openings

/// Pads on no net may be for tests, and a cell's holder touches the cell with bare copper.
bool needs_paste(const Json& pad) {
  return !pad["net"].as_text().empty() &&
         !eda::is_one_of(eda::designator_prefix(pad["ref"].as_text()), {"BT", "BAT", "BATT"});
}

void check_openings(const Json& board, Json::Array& faults) {
  // One issue for each kind of opening, with the pads collected over the whole board. needs_paste
  // is asked for the stencil alone, so a pad on no net that the solder mask covers is reported all
  // the same.
  for (const auto& [opening, what] :
       {std::pair("mask", "The solder mask covers {}"), std::pair("paste", "The stencil has no opening for {}")}) {
    std::vector<std::string> pads;
    for (const Json& pad : board["pads"].items())
      if (std::ranges::count(pad["closed"].items(), Json(opening)) > 0 &&
          (opening != std::string_view("paste") || needs_paste(pad)))
        pads.push_back(pad["key"].as_text());
    if (!pads.empty())
      faults.push_back(order_issue("routing_state", fill(what, {some_of(pads, ", ")}), kClosedPadHint));
  }
}

// Separates connections that the milling broke from those not yet routed, as they need different
// remedies. Say `unconnected` is 3, GND lies in 3 pieces with 1 milled apart, and VCC in 2 pieces
// with 0. GND gets a milling issue and open falls to 2. Both nets are named as still to be routed,
// since GND has 2 gaps against 1 milled and VCC has 1 against 0.
void check_connections(const Json& board, Json::Array& faults) {
  std::int64_t open = board["unconnected"].as_int();
  std::vector<std::string> nets;
  for (const Json& split : board["splitNets"].items()) {
    const std::string& net = split["net"].as_text();
    const std::int64_t milled_apart = split["milledApart"].as_int();
    if (milled_apart > 0)
      faults.push_back(order_issue("routing_state",
                                   fill("The milling cuts the pours of {}, which alone join {}",
                                        {net, some_of(text_items(split["pads"]), ", ")}),
                                   kMilledHint));
    // A net in n pieces lacks n - 1 connections. With 2 pieces and 1 milled apart nothing is left
    // to route, so the net isn't named a second time below.
    if (split["pieces"].as_int() - 1 > milled_apart) nets.push_back(net);
    // Taken off the total, so that a gap made by the milling isn't also counted as unrouted.
    open -= milled_apart;
  }
  // Where the milling accounts for the whole total, open ends at zero and this issue is left out.
  if (open > 0)
    faults.push_back(order_issue(
        "routing_state",
        fill("{} connection(s) are still to be routed, of the nets {}", {std::to_string(open), join(nets, ", ")}), {}));
}

}  // namespace

BoardFaults board_faults(HandlerContext& context, const Json& expect_document) {
  BoardFaults found;
  // A reference into `found`, so issues added through either name land in one list, in the order
  // of the calls below.
  Json::Array& faults = found.issues;
  // The checks get the same document, through `named` or as expect_document itself, so their
  // findings can stand together in one answer.
  const Json named = Json::object({{"expectDocument", expect_document}});
  check_rules(context, named, faults);
  const Json board = live_module_call(context, "routing_state", named);
  if (board["success"].is_false()) faults.push_back(order_issue("routing_state", board["error"], board["_hint"]));
  check_connections(board, faults);
  if (board["outlineClosed"].is_false())
    faults.push_back(
        order_issue("routing_state", "The board's edge is open: " + board["outlineProblem"].as_text(), kOpenEdgeHint));
  check_openings(board, faults);
  check_schematic(context, expect_document, found);
  check_circuit(context, named, board, found);
  // Goes to the notes and so doesn't count among the issues. The value is put in as the number of
  // copies and has to be a text, or nothing is said.
  if (board["uncutPanel"].is_text()) found.notes.push_back(fill(kOnePlate, {board["uncutPanel"].as_text()}));
  return found;
}

// Differing numbers give an issue for each entry, missing paste gives one issue for the parts
// together, and a shared part number gives one for each inconsistent entry that is marked as a
// wrong part.
Json::Array wrong_parts(const Json& checks) {
  Json::Array faults;
  for (const Json& one : checks["numbersDiffer"].items())
    faults.push_back(order_issue(
        "bom",
        fill("{} has the {} number {} in the schematic and {} on the board",
             {one["ref"].as_text(), one["number"].as_text(), one["schematic"].as_text(), one["board"].as_text()}),
        kTwoNumbersHint));
  // These parts are named in full, without the cut that some_of makes, as each of them needs its
  // own decision.
  if (const std::vector<std::string> parts = text_items(checks["withoutPaste"]); !parts.empty())
    faults.push_back(
        order_issue("bom", fill("The stencil has no opening for any pad of {}", {join(parts, ", ")}), kNoPasteHint));
  // Entries without wrongPart are passed over in silence. C1 and C2 with one number but the values
  // 100n and 1u read "C1, C2 have one part number and different values: 100n, 1u", where the
  // field's name gets its plural s from the message.
  for (const Json& one : checks["inconsistent"].items())
    if (one["wrongPart"].is_true())
      faults.push_back(order_issue("bom",
                                   fill("{} have one part number and different {}s: {}",
                                        {join(text_items(one["designators"]), ", "), one["field"].as_text(),
                                         join(text_items(one["values"]), ", ")}),
                                   kWrongPartHint));
  return faults;
}

// Parts beside the board share one issue. Meeting parts, cut copper and pours get an issue for
// each entry, so ten drilled places give ten issues.
Json::Array measured_faults(const Json& measured) {
  Json::Array faults;
  const std::vector<std::string> parts = text_items(measured["partsOffBoard"]);
  if (!parts.empty())
    faults.push_back(order_issue("fab_check", fill("{} lie(s) beside the board", {join(parts, ", ")}),
                                 "Fusion puts new parts there: place them with fusion_move_parts."));
  for (const Json& pair : measured["partsThatMeet"].items())
    faults.push_back(
        order_issue("fab_check", fill("{} stand in each other", {join(text_items(pair), " and ")}), kMeetingHint));
  for (const Json& cut : measured["copperAtHoles"].items())
    faults.push_back(order_issue("fab_check",
                                 fill("The hole at ({}, {}) is drilled through {}",
                                      {json_text(cut["hole"][0]), json_text(cut["hole"][1]), cut["copper"].as_text()}),
                                 kDrilledHint));
  // Shares its hint with the pours that check_connections finds milled apart, since the remedy is
  // the same. Both ends are told, as one point wouldn't identify a line.
  for (const Json& cut : measured["copperAtMilling"].items())
    faults.push_back(order_issue("fab_check",
                                 fill("The milling from ({}, {}) to ({}, {}) cuts through {}",
                                      {json_text(cut["from"][0]), json_text(cut["from"][1]), json_text(cut["to"][0]),
                                       json_text(cut["to"][1]), cut["copper"].as_text()}),
                                 kMilledHint));
  // A pour is told by net and layer together, because one net can have pours on several layers.
  for (const Json& pour : measured["poursAtEdge"].items())
    faults.push_back(order_issue("fab_check",
                                 fill("The plane of {} on {} reaches the board's edge, where the cutter tears it",
                                      {pour["net"].as_text(), pour["layer"].as_text()}),
                                 kPlaneHint));
  for (const Json& pour : measured["poursWithoutCopper"].items())
    faults.push_back(
        order_issue("fab_check",
                    fill("The pour of {} on {} has no copper at all", {pour["net"].as_text(), pour["layer"].as_text()}),
                    kEmptyPourHint));
  return faults;
}
