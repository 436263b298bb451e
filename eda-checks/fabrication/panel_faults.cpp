#include "eda-checks/fabrication/panel_faults.h"

#include <algorithm>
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

Json first_copys_errors(Json drc, const Json& panel) {
  if (panel.is_null()) return drc;
  // "pad U1_2.3", "a wire of GND_2"
  const auto is_copied = [&](const Json& object) {
    const std::string& text = object.as_text();
    const std::string name = text.substr(text.rfind(' ') + 1);
    return panel["nets"].contains(name) || panel["copies"].contains(name.substr(0, name.find('.')));
  };
  std::int64_t errors = drc["errors"].as_int();
  std::erase_if(drc.member("violations").mutable_items(), [&](const Json& one) {
    const bool goes = !one["objects"].empty() && std::ranges::all_of(one["objects"].items(), is_copied);
    if (goes && one["severity"] == Json("error") && !one["approved"].is_true()) --errors;
    return goes;
  });
  drc.set("errors", errors);
  return drc;
}

}  // namespace eda
