/*
 * Turns what other checks measured and recorded about a board, held as JSON, into one common list
 * of faults with a check, a severity, a message and, where known, a place and a hint. Five
 * functions each take one subject (the rule check, the connections, the board's features, the
 * comparison with the schematic, the bill) and return their own array; they share no state and may
 * be called in any order. They group or thin out the records first, then pass a fault kind and the
 * texts for its message to `board_fault`. On a panel, what repeats on the copies is told once, by
 * `said_once`, `is_on_another_copy` or a lookup in the panel's `copies` and `nets`.
 */
#include "eda-checks/fabrication/board_faults.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/base/members.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/vias_in_pads.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace eda {
namespace {

// The most texts that `some_of` spells out before it counts the rest.
constexpr std::size_t kNamed = 3;
// Taken off the limit in `is_certain`, so that a gap which differs from it by rounding alone
// doesn't count as certainly too small.
constexpr double kSameGap = 0.002;  // mm; 5 mil are written as 0.127 and as 0.126
constexpr std::string_view kRuleHint =
    "fusion_run_drc lists them all. What is right as it is can be approved in Fusion's list of errors.";
constexpr std::string_view kMilledHint =
    "The fab mills along each line of the milling layer: move it, or route round it. Notes belong on another layer.";
constexpr std::string_view kClosedPadHint = "Its footprint leaves the opening out: edit it in the library.";

// In this and the following kinds, each {} of the message takes the next value given to
// `board_fault`, so a message and its calls have to be changed together.
constexpr FaultKind kNoNets{"connections", Severity::error, "No net joins any two pads",
                            "A board gets its nets from its schematic, or from fusion_build_board's nets."};
constexpr FaultKind kNoPads{"connections", Severity::warning,
                            "Nothing is to be soldered on this board: no part has pads",
                            "If parts were meant, place them first: an edit that failed may have left them out."};
constexpr FaultKind kMilledApart{"connections", Severity::error,
                                 "The milling cuts the pours of {}, which alone join {}", kMilledHint};
// Has no hint, so the fault gets no `hint` key.
constexpr FaultKind kUnrouted{"connections", Severity::error,
                              "{} connection(s) are still to be routed, of the nets {}"};

constexpr FaultKind kOpenEdge{
    "outline", Severity::error, "The board's edge is open: {}",
    "Draw the board's edge on the dimension layer as one closed line, and other boards in designs of their own."};
constexpr FaultKind kLooseLines{
    "outline", Severity::warning, "Besides its edge, the board is cut or milled along the dimension layer's {}",
    "Delete the lines that are left of another edge (fusion_electron_run: LAYER 20; DELETE (x y);)."};
constexpr FaultKind kOffBoard{"parts_off_board", Severity::error, "{} lie(s) beside the board",
                              "Fusion puts new parts there: place them with fusion_move_parts."};
constexpr FaultKind kHoleOffBoard{"holes_off_board", Severity::error,
                                  "The hole at {} lies beside the board or through its edge",
                                  "A screw needs board all round it: move the hole, or the edge. A notch that is meant "
                                  "is drawn as a part of the edge."};
constexpr FaultKind kCastellated{"castellated_holes", Severity::warning,
                                 "The board's edge halves the holes of {}: order castellated holes"};
constexpr FaultKind kSamePlace{"parts_on_one_place", Severity::error, "{} have pads in one place",
                               "Only one of them can be soldered there: move the other with fusion_move_parts, or mark "
                               "it as not fitted (DNP yes)."};
constexpr FaultKind kDrilled{"copper_at_hole", Severity::error, "The hole at {} is drilled through {}",
                             "Such a hole has no copper of its own: move it, or what it cuts."};
constexpr FaultKind kMilled{"copper_at_milling", Severity::error, "The milling from {} to {} cuts through {}",
                            kMilledHint};
// An error, since paste would be printed onto a pad that the mask covers; `kCovered` is the milder
// case of a covered pad that gets no paste anyway.
constexpr FaultKind kCoveredPaste{"mask_opening", Severity::error, "The solder mask covers {}", kClosedPadHint};
constexpr FaultKind kCovered{"mask_opening", Severity::warning, "The solder mask covers {}", kClosedPadHint};
constexpr FaultKind kNoPaste{"paste_opening", Severity::warning, "The stencil has no opening for {}", kClosedPadHint};
// The second {} takes `kViaInPadNote`, which names what the hint's "so" refers to.
constexpr FaultKind kOpenVias{
    "via_in_pad", Severity::warning, "Open vias draw the solder from {}: {}",
    "Order them so, which costs more, or move the vias out of the pads (fusion_remove_items, fusion_route_net)."};
constexpr FaultKind kPourAtEdge{
    "pour_at_edge", Severity::warning, "The plane of {} on {} reaches the board's edge, where the cutter tears it",
    "Pours keep the rules' distance from the edge: fusion_set_design_rules {druText: \"mdCopperDimension = 0.4mm\"}."};
constexpr FaultKind kEmptyPour{
    "empty_pour", Severity::warning, "The pour of {} on {} has no copper at all",
    "Copper of its own net has to reach it: place a via into it (fusion_place_vias) and order again, or take it away "
    "(fusion_remove_pours)."};
constexpr FaultKind kPictures{"silkscreen", Severity::warning, "The pictures on {} aren't printed",
                              "What is to be printed belongs on layer 21 (top) or 22 (bottom)."};

constexpr FaultKind kNotCompared{"cross_check", Severity::warning, "The board was compared with no schematic: {}"};
constexpr FaultKind kNamesake{"cross_check", Severity::warning,
                              "No schematic lies beside the board. It was compared with the open one of its name: {}"};
constexpr std::string_view kOutOfStepHint =
    "Fusion carries the schematic's changes over to a board that is open beside it. One that was corrected as a file "
    "may stay behind: correct it there, too (fusion_export_eagle_source, fusion_open_board). fusion_cross_check lists "
    "all differences.";
constexpr FaultKind kUnwired{"cross_check", Severity::warning, "No net joins {} to anything",
                             "Wire them in the schematic, or mark them as not fitted (DNP yes). What only holds "
                             "something has a symbol without pins."};

constexpr std::string_view kWrongPartHint =
    "The same part would be fitted for all of them. Give each its own number in the schematic.";
// The values are, in order: the field ("value" or "footprint"), the designators, what the field
// says, and the type with the source it was read from.
constexpr FaultKind kStaleNumber{
    "bom", Severity::warning, "The {} of {} is {}, but the part is {}",
    "It may be ordered by the number of an earlier one. Look up which part is meant, and write its value, MPN and "
    "shop numbers with fusion_sheet_params. Where its numbers are right, write these alone: then they count as meant."};
/// What tells of a part with a stale number which type is bought.
constexpr std::pair<const char*, const char*> kSourcesOfTypes[] = {
    {"mpn", " by the MPN"},
    {"libReference", " in the library"},
    {"libraryValue", " in the library"},
    {"givenFor", ", for which it was given its order number"}};
constexpr FaultKind kUnsoldered{
    "bom", Severity::warning, "The stencil has no opening for any pad of {}",
    "They would be placed and not soldered: edit their footprints in the library, or mark them as not fitted (DNP "
    "yes). What is soldered by hand, or only pressed on, has the attribute EXCLUDE_FROM_POS with the value yes."};
constexpr FaultKind kUnclearMark{
    "bom", Severity::warning, "Bought and placed, though the attribute {} says \"{}\": {}",
    "What isn't to be fitted has the attribute DNP with the value yes (fusion_sheet_params), and what is soldered by "
    "hand EXCLUDE_FROM_POS."};
// Takes attribute, text and designators in the same order as `kUnclearMark`, because one loop in
// `bill_faults` fills both messages.
constexpr FaultKind kMarkOfBoardAlone{"bom", Severity::warning,
                                      "Left out as the board has it, and not the schematic (attribute {}, \"{}\"): {}",
                                      "The schematic's word counts first. Give the part DNP, EXCLUDE_FROM_BOM or "
                                      "EXCLUDE_FROM_POS there, with no if it is "
                                      "to be fitted, bought or placed, else with yes (fusion_sheet_params)."};
constexpr FaultKind kTwoNumbers{
    "bom", Severity::warning, "{} has the {} number {} in the schematic and {} on the board",
    "The bill has the schematic's. Give the part the same number in both: fusion_sheet_params writes the schematic's."};

// Expects a point as an array of x and y; a point [10, 5] is written as (10, 5).
std::string place_text(const Json& at) { return fill("({}, {})", {json_text(at[0]), json_text(at[1])}); }

// The rule check

/// Whether a fab can't make it as it is drawn: two nets in one piece of copper, or a gap below its limit. Where nobody
/// has told that, JLCPCB's counts.
bool is_certain(const Json& violation, const Json& limits) {
  constexpr double kUsualClearance = 0.127;  // mm, in its own rule file for four layers
  const Json &gap = violation["gapMm"], &told = limits["minClearance"];
  // With a limit of 0.127 a gap of 0.126 isn't below 0.125 and stays doubtful, while 0.12 is
  // certain. Gaps of zero or less are tested apart from this, so they stay certain even where the
  // limit is smaller than the tolerance. Without a measured gap, the rule's name alone decides.
  const double least = told.is_number() ? told.as_double() : kUsualClearance;
  // Fusion tells overlaps of pours, too, whose copper isn't among the objects.
  return contains(ascii_lower(violation["rule"].as_text()), "overlap") ||
         (gap.is_number() && (!(gap.as_double() > 0) || gap.as_double() < least - kSameGap));
}

/// The errors of one rule, and where they are.
struct BrokenRule {
  std::string rule;
  // Part of the key together with `rule`: it decides between error and warning, so one rule can
  // have two entries.
  bool certain;
  // One text for each violation, so that its size is also the number of errors.
  std::vector<std::string> places;
  // Where the first violation of the group lies; it becomes the place of the whole fault.
  Json first;
};

// Groups the violations by rule and certainty, in the order in which each group first turns up.
std::vector<BrokenRule> broken_rules(const Json& violations, const Json& limits) {
  std::vector<BrokenRule> rules;
  for (const Json& one : violations.items()) {
    // Violations of lesser severity and those that were approved are left out here, and so out of
    // the counts in `rule_faults`, too.
    if (one["severity"] != Json("error") || one["approved"].is_true()) continue;
    const bool certain = is_certain(one, limits);
    auto rule = std::ranges::find_if(rules, [&](const BrokenRule& known) {
      return known.rule == one["rule"].as_text() && known.certain == certain;
    });
    // The iterator has to be taken anew from `insert`, since the vector may move its entries when
    // it grows.
    if (rule == rules.end()) rule = rules.insert(rule, {one["rule"].as_text(), certain, {}, one["at"]});
    // Builds a text such as "(10, 5) by A and B, 0.1 mm apart". The objects are left out if there
    // are none, and the gap if it isn't above zero, as with an overlap.
    std::string place = place_text(one["at"]);
    if (!one["objects"].empty()) place += " by " + join(text_items(one["objects"]), " and ");
    if (one["gapMm"].as_double() > 0) place += fill(", {} mm apart", {json_text(one["gapMm"])});
    rule->places.push_back(std::move(place));
  }
  return rules;
}

// The pads' openings

/// Pads on no net may be for tests, and a cell's holder touches the cell with bare copper.
bool needs_paste(const Json& pad) {
  return !pad["net"].as_text().empty() && !is_one_of(designator_prefix(pad["ref"].as_text()), {"BT", "BAT", "BATT"});
}

// Sorts each pad by its two openings. Mask and paste both open: no fault. Mask open, paste closed:
// a warning if `needs_paste` says so. Mask closed: an error if the pad gets paste, else a warning.
// Each of the three lists becomes at most one fault.
void add_closed_pads(const Json& board, Json::Array& faults) {
  std::vector<std::string> covered_paste, covered, without_paste;
  for (const Json& pad : board["pads"].items()) {
    // Pads of a part that is a copy in the panel are skipped, as the original has the same
    // openings.
    if (board["panel"]["copies"].contains(pad["ref"].as_text())) continue;
    const auto is_closed = [&](const char* opening) {
      return std::ranges::count(pad["closed"].items(), Json(opening)) > 0;
    };
    const std::string& name = pad["key"].as_text();
    // A drilled pad counts as one without paste, so a covered one gives the warning and not the
    // error.
    const bool has_paste = !is_closed("paste") && !(pad["drill"].as_double() > 0);
    if (!is_closed("mask")) {
      if (is_closed("paste") && needs_paste(pad)) without_paste.push_back(name);
    } else if (has_paste) {
      covered_paste.push_back(name);
    } else {
      covered.push_back(name);
    }
  }
  if (!covered_paste.empty()) faults.push_back(board_fault(kCoveredPaste, {some_of(covered_paste, ", ")}));
  if (!covered.empty()) faults.push_back(board_fault(kCovered, {some_of(covered, ", ")}));
  if (!without_paste.empty()) faults.push_back(board_fault(kNoPaste, {some_of(without_paste, ", ")}));
}

/// What one hole or one line of the milling cuts, which the records list piece by piece, and for each copy in a panel.
std::vector<std::pair<Json, std::vector<std::string>>> by_place(const Json& cuts, const Json& panel,
                                                                std::initializer_list<std::string_view> place) {
  // A vector and not a map, so that the places keep the order of the records.
  std::vector<std::pair<Json, std::vector<std::string>>> places;
  for (const Json& cut : cuts.items()) {
    // The place is an array of one point for each key: [hole] for a hole, [from, to] for a milled
    // line. Callers read it by the same positions.
    Json at = Json::array();
    for (const std::string_view key : place) at.push_back(cut[key]);
    // True if each point of this cut lies where a known place has it, but on another copy. It
    // relies on a point not counting as another copy of itself: otherwise the second piece of
    // copper at one hole would be dropped here and not added below.
    const auto is_told = [&](const auto& one) {
      return std::ranges::equal(one.first.items(), at.items(),
                                [&](const Json& a, const Json& b) { return is_on_another_copy(a, b, panel); });
    };
    if (std::ranges::any_of(places, is_told)) continue;
    // Two records for one hole, cutting A and B, thus end as one place with the texts A and B.
    auto known = std::ranges::find(places, at, [](const auto& one) { return one.first; });
    if (known == places.end()) known = places.insert(known, {at, {}});
    // Records of `holesOffBoard` pass through here as well; their caller doesn't use this text.
    known->second.push_back(cut["copper"].as_text());
  }
  return places;
}

// One fault for each hole or milled line, however many pieces of copper it cuts. A milled line's
// fault is placed at its start.
void add_cut_copper(const Json& measured, const Json& panel, Json::Array& faults) {
  for (const auto& [hole, copper] : by_place(measured["copperAtHoles"], panel, {"hole"}))
    faults.push_back(board_fault(kDrilled, {place_text(hole[0]), some_of(copper, ", ")}, hole[0]));
  for (const auto& [ends, copper] : by_place(measured["copperAtMilling"], panel, {"from", "to"}))
    faults.push_back(board_fault(kMilled, {place_text(ends[0]), place_text(ends[1]), some_of(copper, ", ")}, ends[0]));
}

void add_pour_faults(const Json& measured, const Json& panel, Json::Array& faults) {
  // Copies are recognised by their nets here, not by designators, as a pour's record names a net
  // and a layer.
  const auto add = [&](const FaultKind& kind, const Json& pours) {
    for (const Json& pour : said_once(pours, panel["nets"]).items())
      faults.push_back(board_fault(kind, {pour["net"].as_text(), pour["layer"].as_text()}));
  };
  add(kPourAtEdge, measured["poursAtEdge"]);
  add(kEmptyPour, measured["poursWithoutCopper"]);
}

// Spells out an empty name, so that a message reads "on GND there and on no net here".
std::string on_net(const Json& net) { return net.as_text().empty() ? "on no net" : "on " + net.as_text(); }

/// Slots and V-cuts are drawn so, but an earlier edge may have been forgotten there, too. A panel's are the program's.
void add_loose_lines(const Json& board, Json::Array& faults) {
  std::vector<std::string> lines;
  for (const Json& line : board["looseLines"].items()) {
    // Each line needs at least one point, since `front()` and `back()` are undefined for an empty
    // array.
    const Json::Array& points = line["points"].items();
    lines.push_back(fill("line from {} to {}", {place_text(points.front()), place_text(points.back())}));
  }
  // While the edge is open, `kOpenEdge` is told instead: loose lines may then be pieces of the
  // edge itself.
  if (board["outlineClosed"].is_true() && board["panel"].is_null() && !lines.empty())
    faults.push_back(board_fault(kLooseLines, {some_of(lines, ", ")}));
}

}  // namespace

// Builds the record that all faults here share. `at` and `hint` are set only if there is something
// to tell, so readers have to expect them to be missing. The values are views, which need to last
// just for this call, because the message is a text of its own.
Json board_fault(const FaultKind& kind, std::initializer_list<std::string_view> values, const Json& at) {
  Json fault = Json::object(
      {{"check", kind.check}, {"severity", severity_text(kind.severity)}, {"message", fill(kind.message, values)}});
  if (!at.is_null()) fault.set("at", at);
  if (!kind.hint.empty()) fault.set("hint", kind.hint);
  return fault;
}

// Joins the first `kNamed` texts and counts the others: five texts a to e with ", " between them
// give "a, b, c, and 2 more", three give "a, b, c".
std::string some_of(const std::vector<std::string>& texts, std::string_view between) {
  std::vector<std::string> named = texts;
  // Without the minimum, a shorter list would be filled up with empty texts, which would then be
  // joined, too.
  named.resize(std::min(texts.size(), kNamed));
  const std::size_t more = texts.size() - named.size();
  return join(named, between) + (more > 0 ? fill("{}and {} more", {between, std::to_string(more)}) : "");
}

// Gives one fault for each group from `broken_rules`, then one for errors that were counted but
// not listed.
Json::Array rule_faults(const Json& drc, const Json& limits) {
  Json::Array faults;
  std::int64_t listed = 0;
  for (const BrokenRule& rule : broken_rules(drc["violations"], limits)) {
    faults.push_back(board_fault(
        {"run_drc", rule.certain ? Severity::error : Severity::warning, "{}: {} error(s), at {}", kRuleHint},
        {rule.rule, std::to_string(rule.places.size()), some_of(rule.places, "; ")}, rule.first));
    listed += std::ssize(rule.places);
  }
  // The list may be shorter than the count: with 120 errors and 100 listed, the last fault tells
  // of 20 more. Approved errors aren't in `listed`, so `errors` must leave them out as well, or
  // they would be told here.
  if (const std::int64_t more = drc["errors"].as_int() - listed; more > 0)
    faults.push_back(board_fault({"run_drc", Severity::error, "{} more error(s)", kRuleHint}, {std::to_string(more)}));
  return faults;
}

// Tells first whether there is anything to join at all, then what the milling separates, and last
// what is still to be routed. The last two share one count of open connections, so that none is
// told twice.
Json::Array connection_faults(const Json& state) {
  Json::Array faults;
  // Pads by net, with those on no net under the empty name. Pads without a designator belong to no
  // part and aren't counted.
  std::map<std::string, int> pads;
  for (const Json& pad : state["pads"].items())
    if (!pad["ref"].as_text().empty()) ++pads[pad["net"].as_text()];
  const auto joins = [](const auto& net) { return !net.first.empty() && net.second > 1; };
  // Has to come before `pads[""]` is read below, which adds an entry to the map and would make it
  // non-empty.
  if (pads.empty()) faults.push_back(board_fault(kNoPads, {}));
  // A single pad on no net is no fault, as nothing could be joined to it. One named net with two
  // pads is enough to show that the board has nets.
  if (pads[""] > 1 && std::ranges::none_of(pads, joins)) faults.push_back(board_fault(kNoNets, {}));

  // Starts with all open connections and loses those that the milling causes, since routing isn't
  // what they lack.
  std::int64_t open = state["unconnected"].as_int();
  std::vector<std::string> nets;
  for (const Json& split : state["splitNets"].items()) {
    const std::string& net = split["net"].as_text();
    const std::int64_t milled_apart = split["milledApart"].as_int();
    // For the net of a copy in a panel the fault isn't repeated, but its connections still come
    // off the count below.
    if (milled_apart > 0 && !state["panel"]["nets"].contains(net))
      faults.push_back(board_fault(kMilledApart, {net, some_of(text_items(split["pads"]), ", ")}));
    // A net in n pieces lacks n - 1 connections. In 3 pieces with 1 milled apart, 2 > 1, so one is
    // left to route and the net is named; in 2 pieces with 1 milled apart, nothing is left.
    if (split["pieces"].as_int() - 1 > milled_apart) nets.push_back(net);
    open -= milled_apart;
  }
  // `said_once` shortens the names alone: the number still includes the connections on a panel's
  // copies.
  if (open > 0)
    faults.push_back(board_fault(
        kUnrouted, {std::to_string(open), join(text_items(said_once(nets, state["panel"]["nets"])), ", ")}));
  return faults;
}

// Collects the faults of the board's shape, holes, pads and pours, and ends with those of the
// panel. The order here is the order of the result.
Json::Array feature_faults(const Json& board, const Json& measured) {
  Json::Array faults;
  const Json& panel = board["panel"];
  // Asks for an explicit false, so a state that doesn't tell whether the outline is closed gives
  // no fault.
  if (board["outlineClosed"].is_false()) faults.push_back(board_fault(kOpenEdge, {board["outlineProblem"].as_text()}));
  add_loose_lines(board, faults);
  // Both kinds take the list of designators as their one value, which lets them share the loop.
  // The list is given in full, not cut by `some_of`.
  for (const auto& [kind, list] : {std::pair(kOffBoard, "partsOffBoard"), std::pair(kCastellated, "castellatedParts")})
    if (const Json parts = said_once(measured[list], panel["copies"]); !parts.empty())
      faults.push_back(board_fault(kind, {join(text_items(parts), ", ")}));
  // `by_place` serves here just to tell a hole once, also if it recurs on the copies of a panel.
  for (const auto& [hole, copper] : by_place(measured["holesOffBoard"], panel, {"hole"}))
    faults.push_back(board_fault(kHoleOffBoard, {place_text(hole[0])}, hole[0]));
  // The groups of parts already told, by their originals.
  Json::Array told;
  for (const Json& pair : measured["partsThatMeet"].items()) {
    // If R1 and R2 meet, their copies on the panel meet as well and come down to the same
    // originals, so one fault is told for all. The comparison heeds the order of the designators
    // within a group. The message names the parts of the group that came first.
    Json originals = said_once(pair, panel["copies"]);
    if (std::ranges::find(told, originals) != told.end()) continue;
    told.push_back(std::move(originals));
    faults.push_back(board_fault(kSamePlace, {join(text_items(pair), " and ")}));
  }
  add_cut_copper(measured, panel, faults);
  add_closed_pads(board, faults);
  // The pads are reduced to one copy before `some_of` counts them, so that "and 2 more" means pads
  // of the design and not of the panel.
  if (const Json pads = said_once(measured["leadsWithOpenVias"], panel["copies"]); !pads.empty())
    faults.push_back(board_fault(kOpenVias, {some_of(text_items(pads), ", "), kViaInPadNote}));
  add_pour_faults(measured, panel, faults);
  if (const Json& layers = board["pictureLayers"]; !layers.empty())
    faults.push_back(board_fault(kPictures, {join(text_items(layers), ", ")}));
  std::ranges::move(panel_faults(panel), std::back_inserter(faults));
  return faults;
}

// Says first whether and with what the board was compared, then gives one fault for each kind of
// difference, however many parts it concerns.
Json::Array comparison_faults(const Json& compared) {
  Json::Array faults;
  if (compared["compared"].is_false()) faults.push_back(board_fault(kNotCompared, {compared["why"].as_text()}));
  if (const Json& place = compared["liesAt"]; place.is_text())
    faults.push_back(board_fault(kNamesake, {place.as_text()}));
  // `tell` turns one record of the list into text; an empty list gives no fault. All kinds added
  // this way are errors with the same hint.
  const auto add = [&](std::string_view list, std::string_view what, const auto& tell) {
    std::vector<std::string> texts;
    for (const Json& one : compared[list].items()) texts.push_back(tell(one));
    if (!texts.empty())
      faults.push_back(board_fault({"cross_check", Severity::error, what, kOutOfStepHint}, {some_of(texts, "; ")}));
  };
  const auto name = [](const Json& ref) { return ref.as_text(); };
  // "There" is the schematic and "here" the board, as in the text for pads below.
  const auto both = [](const Json& one) {
    return fill("{} is {} there and {} here",
                {one["ref"].as_text(), one["schematic"].as_text(), one["board"].as_text()});
  };
  add("onSheetNotOnBoard", "The schematic has parts that the board lacks: {}", name);
  add("strayParts", "The board has parts that its schematic lacks: {}", name);
  add("valuesDiffer", "The schematic has other values than the board: {}", both);
  add("footprintsDiffer", "The schematic has other footprints than the board: {}", both);
  add("joinedDifferently", "The schematic joins pads otherwise than the board: {}", [](const Json& pad) {
    return fill("{} is {} there and {} here", {pad["pad"].as_text(), on_net(pad["schematic"]), on_net(pad["board"])});
  });
  if (const Json& parts = compared["unwiredParts"]; !parts.empty())
    faults.push_back(board_fault(kUnwired, {some_of(text_items(parts), ", ")}));
  return faults;
}

// Gathers the faults of ordering and placing: parts that share a number but differ, numbers that
// don't suit the part, missing paste, odd marks, and numbers that differ between schematic and
// board.
Json::Array bill_faults(const Json& checks) {
  Json::Array faults;
  struct Differences {
    std::vector<std::string> texts;
    Severity severity = Severity::warning;
  };
  // The key is the joined designators, so differences in several fields of the same parts end in
  // one fault; parts listed in another order would make another key.
  std::map<std::string, Differences> by_parts;  // that have one number
  for (const Json& one : checks["inconsistent"].items()) {
    // A difference marked neither as a wrong part nor as doubtful is passed over.
    const bool certain = one["wrongPart"].is_true();
    if (!certain && !one["doubtful"].is_true()) continue;
    Differences& all = by_parts[join(text_items(one["designators"]), ", ")];
    all.texts.push_back(fill("different {}s: {}", {one["field"].as_text(), join(text_items(one["values"]), ", ")}));
    // The severity is only ever raised: a doubtful difference in value and a certain one in
    // footprint make one error that names both, whichever comes first.
    if (certain) all.severity = Severity::error;
  }
  for (const auto& [parts, all] : by_parts)
    faults.push_back(board_fault({"bom", all.severity, "{} have one part number and {}", kWrongPartHint},
                                 {parts, join(all.texts, "; ")}));
  for (const Json& one : checks["staleNumbers"].items()) {
    // A record is about the footprint if it has that key at all, else about the value. The same
    // name then serves as the message's word and as the key to read.
    const char* const field = one.contains("footprint") ? "footprint" : "value";
    std::string type;
    // Doesn't stop at the first source found: if a record has several, the one furthest down in
    // `kSourcesOfTypes` wins, so the order of that table matters.
    for (const auto& [source, by] : kSourcesOfTypes)
      if (one.contains(source)) type = one[source].as_text() + by;
    faults.push_back(
        board_fault(kStaleNumber, {field, join(text_items(one["designators"]), ", "), one[field].as_text(), type}));
  }
  if (const Json& parts = checks["withoutPaste"]; !parts.empty())
    faults.push_back(board_fault(kUnsoldered, {join(text_items(parts), ", ")}));
  // One fault for each record, unlike the stencil's fault above, which names all its parts at
  // once.
  for (const auto& [list, kind] : {std::pair("marksOfBoardAlone", kMarkOfBoardAlone), {"unclearMarks", kUnclearMark}})
    for (const Json& one : checks[list].items())
      faults.push_back(board_fault(
          kind, {one["attribute"].as_text(), one["text"].as_text(), join(text_items(one["designators"]), ", ")}));
  for (const Json& one : checks["numbersDiffer"].items())
    faults.push_back(board_fault(kTwoNumbers, {one["ref"].as_text(), one["number"].as_text(),
                                               one["schematic"].as_text(), one["board"].as_text()}));
  return faults;
}

}  // namespace eda
