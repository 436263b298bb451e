/*
 * Turns what a panel notes of its making, and how its copies differ from the board, into faults
 * for the order, and folds findings that recur from copy to copy into one. Parts and copper become
 * pieces under the names of their originals; a piece is a copy when each coordinate, less the
 * first copy's shift, lies a whole number of pitches from the original's. errors_of_copies finds
 * the same violation on further copies by the same pitch. All this rests on the `mark`: its
 * counts, pitch, shift and name tables have to describe the panel as it is.
 */
#include "eda-checks/fabrication/panel_faults.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/members.h"
#include "core/base/text.h"
#include "eda-checks/base/geometry.h"
#include "eda-checks/base/records.h"
#include "eda-checks/fabrication/board_faults.h"

namespace eda {
namespace {

constexpr FaultKind kOnePlate{
    "uncut_panel", Severity::warning,
    "The panel's {} x {} copies come as one plate: nothing cuts them out. fusion_panelize with separation vscore or "
    "tabs does"};
constexpr FaultKind kNextCopy{
    "panel", Severity::warning,
    "{} reach over the edge of their copy, onto the next one and its parts, a rail or a V-cut, where nothing can be "
    "placed or cut: fusion_panelize with gapMm {} or more, and separation tabs"};
constexpr std::string_view kBeyondBoard =
    "beyond the board's edge, so perhaps on the neighbouring copies and the rails: {}";
constexpr FaultKind kOutlineLeftOut{
    "panel", Severity::error,
    "The panel lacks the outline of its board, which has no straight edge for tabs or V-cuts: the copies come square.",
    "Order the board itself, and the fab's own panel of it. Or give the board straight edges, and panelize it again."};
constexpr std::string_view kBrokenRuleHint = "fusion_panelize makes the panel anew.";
constexpr FaultKind kNotes{"panel", Severity::warning, "To be settled with the panel: {}"};
constexpr std::string_view kCorrectHint =
    "What is changed on a panel is changed in one copy: correct the board, and fusion_panelize makes the panel anew.";
constexpr FaultKind kOtherParts{"panel", Severity::error,
                                "Not all copies in the panel have these parts as its board has them: {}", kCorrectHint};
constexpr FaultKind kOtherTracks{"panel", Severity::error,
                                 "Not all copies in the panel have the tracks, vias and pours of its board: {}",
                                 kCorrectHint};
constexpr FaultKind kOwnParts{"panel", Severity::warning, "The panel has these parts otherwise than its board: {}",
                              kCorrectHint};
constexpr FaultKind kOwnTracks{
    "panel", Severity::warning,
    "The panel has other tracks, vias or pours than its board, perhaps in one copy alone, of {}", kCorrectHint};
constexpr double kSamePlace = 0.05;  // mm

/// Whether it leads from one copy to another, or nowhere, along an axis: 0 for x.
bool joins_copies(double way, int axis, const Json& mark) {
  // std::remainder measures to the nearest multiple, so a place just short of one counts like a
  // place just past it: at a pitch of 52 mm, ways of 51.97 and 104.02 leave -0.03 and 0.02, and
  // both pass. Without a pitch above 0 the way itself has to be under the tolerance.
  const double pitch = mark["pitchMm"][axis].as_double();
  return std::abs(pitch > 0 ? std::remainder(way, pitch) : way) < kSamePlace;
}

/// Whether two places on the panel are one on its board.
bool is_one_place(const Json& a, const Json& b, const Json& mark) {
  return std::ranges::all_of(
      std::array{0, 1}, [&](int axis) { return joins_copies(a[axis].as_double() - b[axis].as_double(), axis, mark); });
}

/// A part, or a piece of copper.
struct Piece {
  std::string what;
  // Flat, so even indexes are x and odd ones y; compare_copies takes the axis from i % 2.
  std::vector<double> places;  // x, y of each point
};

/// By part, or by net. What is copied stands under the name of its original.
using Pieces = std::map<std::string, std::vector<Piece>>;

/// Of the rows in these lists. `name` is the member by which they stand in `pieces`.
Pieces pieces_of(const Json& board, std::initializer_list<std::string_view> lists, std::string_view name,
                 const Json& originals) {
  Pieces pieces;
  for (const std::string_view list : lists) {
    for (const Json& row : board[list].items()) {
      if (name == "net" && row.contains("ref")) continue;  // it goes with its part
      Piece piece;
      // Whatever is copied unchanged goes into one text, so that a single comparison finds a part
      // turned, flipped or given another value.
      for (const char* key : {"rotation", "side", "pattern", "value", "layer", "width", "size", "drill", "kind"})
        piece.what += json_text(row[key]) + " ";
      for (const Json* at : {&row, &row["start"], &row["end"], &row["center"], &row["position"]})
        if (at->contains("x"))
          piece.places.insert(piece.places.end(), {(*at)["x"].as_double(), (*at)["y"].as_double()});
      // The angles' ends on the circle are compared as points: an arc that keeps its centre but
      // starts elsewhere then fails in is_copy like one that was moved.
      for (const char* angle : {"startAngle", "endAngle"}) {
        if (!row.contains(angle)) continue;
        const Point end = circle_point(record_point(row["center"]), row["radius"].as_double(), row[angle].as_double());
        piece.places.insert(piece.places.end(), {end.x, end.y});
      }
      // On the panel U1 and U1_2 both fall under U1, if the table leads there; the board passes an
      // empty table and keeps its names.
      pieces[original_of(row[name].as_text(), originals)].push_back(std::move(piece));
    }
  }
  return pieces;
}

Pieces parts_of(const Json& board, const Json& originals) { return pieces_of(board, {"components"}, "ref", originals); }

/// Of a pour only that it is there: a panel draws it back from the edge.
Pieces copper_of(const Json& board, const Json& originals) {
  return pieces_of(board, {"tracks", "arcs", "vias", "polygons"}, "net", originals);
}

/// The parts, or nets, that aren't as on the board.
struct Differences {
  std::vector<std::string> in_some;  // copies, or something is missing: what was corrected on the panel
  std::vector<std::string> in_all;   // or the panel has more, which may be meant
};

Differences compare_copies(const Pieces& panel, const Pieces& board, const Json& mark) {
  const std::int64_t copies = copies_on(mark);
  const std::array shift{mark["firstShift"][0].as_double(), mark["firstShift"][1].as_double()};
  const auto is_copy = [&](const Piece& one, const Piece& original) {
    if (one.what != original.what || one.places.size() != original.places.size()) return false;
    for (std::size_t i = 0; i < one.places.size(); ++i)
      if (!joins_copies(one.places[i] - original.places[i] - shift[i % 2], static_cast<int>(i % 2), mark)) return false;
    return true;
  };
  Differences found;
  // Only the board's names are walked, so a part that the panel alone has, such as a fiducial, is
  // not reported.
  for (const auto& [name, originals] : board) {
    const auto known = panel.find(name);
    const std::vector<Piece> pieces = known == panel.end() ? std::vector<Piece>() : known->second;
    // Each original is due once a copy. With 4 copies and 3 tracks in a net that makes 12 pieces:
    // 11 give -1, so something is missing, and 13 give 1, so the panel has more.
    const std::int64_t more = std::ssize(pieces) - copies * std::ssize(originals);
    bool in_some = more < 0;
    bool in_all = more > 0;
    for (const Piece& original : originals) {
      // A part moved on one of 4 copies leaves 3 unchanged, which sets in_some; one that differs
      // everywhere leaves 0, which sets in_all. More matches than copies are no difference, since
      // equal originals at one place match each other's copies.
      const auto unchanged = std::ranges::count_if(pieces, [&](const Piece& one) { return is_copy(one, original); });
      in_some = in_some || (unchanged > 0 && unchanged < copies);
      in_all = in_all || unchanged == 0;
    }
    if (in_some || in_all) (in_some ? found.in_some : found.in_all).push_back(name);
  }
  return found;
}

}  // namespace

std::int64_t copies_on(const Json& mark) { return mark["rows"].as_int() * mark["cols"].as_int(); }

std::string original_of(const std::string& copy, const Json& names) { return text_member(names, copy, copy); }

Json on_first_copy(Json found, const Json& mark) {
  const Json &at = found["at"], &shift = mark["firstShift"];
  found.set("at", Json::array({at[0].as_double() + shift[0].as_double(), at[1].as_double() + shift[1].as_double()}));
  return found;
}

Json::Array copy_faults(const Json& panel, const Json& board) {
  const Json& mark = panel["panel"];
  Json::Array faults;
  const auto add = [&](const FaultKind& kind, const std::vector<std::string>& of) {
    if (!of.empty()) faults.push_back(board_fault(kind, {some_of(of, ", ")}));
  };
  const Differences parts = compare_copies(parts_of(panel, mark["copies"]), parts_of(board, {}), mark);
  add(kOtherParts, parts.in_some);
  add(kOwnParts, parts.in_all);

  Pieces copper = copper_of(board, {});
  std::set<std::string> copied;
  for (const auto& [net, original] : mark["nets"].members()) copied.insert(original.as_text());
  // Nets without pads have no trace of their originals.
  const bool is_alone = copies_on(mark) == 1;
  // Copper without a net, and nets that no entry of mark["nets"] leads to, can't be counted by
  // their original's name and would pass for missing. On a panel of one copy the names are taken
  // as they stand.
  std::erase_if(copper,
                [&](const auto& net) { return net.first.empty() || !(is_alone || copied.contains(net.first)); });
  const Differences tracks = compare_copies(copper_of(panel, mark["nets"]), copper, mark);
  add(kOtherTracks, tracks.in_some);
  add(kOwnTracks, tracks.in_all);
  return faults;
}

Json::Array panel_faults(const Json& mark) {
  Json::Array faults;
  if (mark.is_null()) return faults;
  if (mark["outlineLeftOut"].is_true()) faults.push_back(board_fault(kOutlineLeftOut, {}));
  if (const std::vector<std::string> parts = text_items(mark["partsOnNextCopy"]); !parts.empty())
    faults.push_back(board_fault(kNextCopy, {join(parts, ", "), json_text(mark["gapNeeded"])}));
  std::vector<std::string> notes;
  for (const Json& rule : mark["rules"].items()) {
    const std::string name = text_member(rule, "rule"), detail = text_member(rule, "detail");
    // Only a rule with `ok` false that isn't mere advice becomes an error of its own. The rest, a
    // null `ok` included, is gathered in `notes` and leaves as one warning at the end.
    if (rule["ok"].is_false() && !rule["advice"].is_true())
      faults.push_back(board_fault({"panel", Severity::error, "{}: {}", text_member(rule, "hint", kBrokenRuleHint)},
                                   {name, detail}));
    else
      notes.push_back(fill("{} ({})", {name, detail}));
  }
  // Copper beyond the edge is among the next.
  for (const Json& warning : mark["warnings"].items())
    if (warning.is_text()) notes.push_back(warning.as_text());
  if (const std::vector<std::string> things = text_items(mark["beyondBoard"]); !things.empty())
    notes.push_back(fill(kBeyondBoard, {some_of(things, ", ")}));
  if (mark["onePlate"].is_true())
    faults.push_back(board_fault(kOnePlate, {json_text(mark["rows"]), json_text(mark["cols"])}));
  if (!notes.empty()) faults.push_back(board_fault(kNotes, {join(notes, "; ")}));
  return faults;
}

Json said_once(Json found, const Json& names) {
  if (names.empty()) return found;
  if (found.is_text()) {
    // With U1_2 standing for U1, "U1_2.3" is cut at the dot and becomes "U1.3"; a text that is
    // itself a name is taken whole, dot and all. Text that no entry matches comes back as it was.
    const std::string& text = found.as_text();
    // Of U1_2.3 the part's name is before the dot, and a net may be called P0.01_2.
    const std::size_t pad = names.contains(text) ? text.size() : std::min(text.find('.'), text.size());
    return original_of(text.substr(0, pad), names) + text.substr(pad);
  }
  found.for_each_value([&](Json& value) { value = said_once(std::move(value), names); });
  if (!found.is_array()) return found;
  // Equal rows are dropped only now, after the values were renamed, because U1_2's row equals U1's
  // just from then on.
  Json once = Json::array();
  for (Json& one : found.mutable_items())
    if (std::ranges::find(once.items(), one) == once.items().end()) once.push_back(std::move(one));
  return once;
}

bool is_on_another_copy(const Json& a, const Json& b, const Json& mark) {
  // At a pitch of 52 mm, x = 10 and x = 62 are on two copies, but 10 and 10.02 are one place on
  // one copy. The empty mark in the second test has no pitch, so the bare distance counts there.
  return is_one_place(a, b, mark) && !is_one_place(a, b, {});
}

Json errors_of_copies(Json drc, const Json& mark, const Json& boards_drc) {
  if (mark.is_null()) return drc;
  Json::Array approved, once;
  for (const Json& one : drc["violations"].items())
    if (one["approved"].is_true()) approved.push_back(one);
  for (const Json& one : boards_drc["violations"].items())
    if (one["approved"].is_true()) approved.push_back(on_first_copy(one, mark));
  // Counted down from the answer's own number: an error on 4 copies comes in as 4, its first row
  // stays and three are taken off, which leaves 1.
  std::int64_t errors = drc["errors"].as_int();
  for (Json& one : drc.member("violations").mutable_items()) {
    const auto is_known = [&](const Json::Array& known, const auto& is_there) {
      return std::ranges::any_of(known, [&](const Json& other) {
        return one["code"] == other["code"] && one["layer"] == other["layer"] && is_there(one["at"], other["at"], mark);
      });
    };
    if (one["approved"].is_true()) continue;
    // An approval also covers its own place, but an unapproved row absorbs only rows of other
    // copies, so two like violations at one place both stay. `one` is moved from in the first
    // branch alone, and the second can still read its severity.
    if (!is_known(approved, is_one_place) && !is_known(once, is_on_another_copy))
      once.push_back(std::move(one));
    else if (one["severity"] == Json("error"))
      --errors;
  }
  drc.set("violations", std::move(once));
  drc.set("errors", errors);
  return drc;
}

}  // namespace eda
