#include "eda-checks/fabrication/panel_faults.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "core/base/members.h"
#include "core/base/text.h"
#include "eda-checks/fabrication/board_faults.h"

namespace eda {
namespace {

constexpr std::string_view kOnePlate =
    "The panel's {} x {} copies come as one plate: nothing cuts them out. fusion_panelize with separation vscore or "
    "tabs does";
constexpr std::string_view kNextCopy = "{} reach onto the next copy, which {} mm between the copies would prevent";
constexpr std::string_view kBeyondBoard =
    "beyond the board's edge, so perhaps on the neighbouring copies and the rails: {}";
constexpr const char* kOutlineLeftOut =
    "The panel lacks the outline of its board, which has no straight edge for tabs or V-cuts: the copies come square.";
constexpr std::string_view kShapeHint =
    "Order the board itself, and the fab's own panel of it. Or give the board straight edges, and panelize it again.";
constexpr std::string_view kAnewHint = "fusion_panelize makes the panel anew.";
constexpr double kSamePlace = 0.05;  // mm

/// Whether two places on the panel are one on its board.
bool is_one_place(const Json& a, const Json& b, const Json& panel) {
  return std::ranges::all_of(std::array{0, 1}, [&](int axis) {
    const double way = a[axis].as_double() - b[axis].as_double(), pitch = panel["pitchMm"][axis].as_double();
    return std::abs(pitch > 0 ? std::remainder(way, pitch) : way) < kSamePlace;
  });
}

/// What was found on the board, at its place on the panel's first copy.
Json on_first_copy(Json found, const Json& panel) {
  const Json &at = found["at"], &shift = panel["firstShift"];
  found.set("at", Json::array({at[0].as_double() + shift[0].as_double(), at[1].as_double() + shift[1].as_double()}));
  return found;
}

}  // namespace

Json::Array panel_faults(const Json& panel) {
  Json::Array faults;
  if (panel.is_null()) return faults;
  if (panel["outlineLeftOut"].is_true())
    faults.push_back(board_fault("panel", Severity::error, kOutlineLeftOut, kShapeHint));
  std::vector<std::string> notes;
  for (const Json& rule : panel["rules"].items()) {
    const std::string name = text_member(rule, "rule"), detail = text_member(rule, "detail");
    if (rule["ok"].is_false() && !rule["advice"].is_true())
      faults.push_back(board_fault("panel", Severity::error, fill("{}: {}", {name, detail}), kAnewHint));
    else
      notes.push_back(fill("{} ({})", {name, detail}));
  }
  if (const std::vector<std::string> parts = text_items(panel["partsOnNextCopy"]); !parts.empty())
    notes.insert(notes.begin(), fill(kNextCopy, {join(parts, ", "), json_text(panel["gapNeeded"])}));
  // Copper beyond the edge is among the next.
  for (const Json& warning : panel["warnings"].items())
    if (warning.is_text()) notes.push_back(warning.as_text());
  if (const std::vector<std::string> things = text_items(panel["beyondBoard"]); !things.empty())
    notes.push_back(fill(kBeyondBoard, {some_of(things, ", ")}));
  if (panel["onePlate"].is_true())
    faults.push_back(board_fault("uncut_panel", Severity::warning,
                                 fill(kOnePlate, {json_text(panel["rows"]), json_text(panel["cols"])})));
  if (!notes.empty())
    faults.push_back(board_fault("panel", Severity::warning, "To be settled with the panel: " + join(notes, "; ")));
  return faults;
}

Json said_once(Json found, const Json& names) {
  if (names.empty()) return found;
  if (found.is_text()) {
    const std::string& text = found.as_text();
    // Of U1_2.3 the part's name is before the dot, and a net may be called P0.01_2.
    const std::size_t pad = names.contains(text) ? text.size() : std::min(text.find('.'), text.size());
    const Json& original = names[text.substr(0, pad)];
    return original.is_text() ? Json(original.as_text() + text.substr(pad)) : found;
  }
  found.for_each_value([&](Json& value) { value = said_once(std::move(value), names); });
  if (!found.is_array()) return found;
  Json once = Json::array();
  for (Json& one : found.mutable_items())
    if (std::ranges::find(once.items(), one) == once.items().end()) once.push_back(std::move(one));
  return once;
}

bool is_on_another_copy(const Json& a, const Json& b, const Json& panel) {
  return is_one_place(a, b, panel) && !is_one_place(a, b, {});
}

Json errors_of_copies(Json drc, const Json& panel, const Json& boards_drc) {
  if (panel.is_null()) return drc;
  Json::Array approved, once;
  for (const Json& one : drc["violations"].items())
    if (one["approved"].is_true()) approved.push_back(one);
  for (const Json& one : boards_drc["violations"].items())
    if (one["approved"].is_true()) approved.push_back(on_first_copy(one, panel));
  std::int64_t errors = drc["errors"].as_int();
  for (Json& one : drc.member("violations").mutable_items()) {
    const auto is_known = [&](const Json::Array& known, const auto& is_there) {
      return std::ranges::any_of(known, [&](const Json& other) {
        return one["code"] == other["code"] && one["layer"] == other["layer"] &&
               is_there(one["at"], other["at"], panel);
      });
    };
    if (one["approved"].is_true()) continue;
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
