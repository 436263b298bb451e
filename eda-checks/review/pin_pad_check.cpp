// Whether each part's footprint on the board has a pad for every pin of its symbol.

#include <algorithm>
#include <map>
#include <set>

#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/review/schematic.h"

namespace eda {
namespace {

constexpr std::string_view kHint =
    "pinsWithoutPad is a part whose footprint cannot carry every pin's net (a wrong footprint, or pin numbers that do "
    "not match): fix the footprint or the symbol (swap_footprint, build_footprint) before routing. padsWithoutPin is "
    "copper no net reaches. onSheetsOnly / onBoardOnly differ until update_pcb.";

using Names = std::set<std::string>;
using NamesByRef = std::map<std::string, Names>;

/// Thermal and mounting pads, which symbols often leave out.
bool is_mechanical_name(std::string_view pad) {
  // Expects upper case, which collect_board_pads provides. Only the name 0 must match in full; the
  // others match by their start, so EP1 and SHIELD are mechanical too.
  if (pad == "0") return true;
  const std::string_view prefixes[] = {"MH", "MP", "SH", "EP", "PAD", "TAB"};
  return std::any_of(std::begin(prefixes), std::end(prefixes),
                     [&](std::string_view prefix) { return pad.starts_with(prefix); });
}

/// The pin numbers of each part. The gates of a part on several sheets add up.
NamesByRef collect_sheet_pins(const Json::Array& sheet_parts) {
  NamesByRef pins;
  for (const Json& part : sheet_parts) {
    if (!is_board_part(part)) continue;
    // Creates the entry even if no pin follows, so a part without pins still counts as being on
    // the sheets.
    Names& numbers = pins[part["designator"].as_text()];
    for (const Json& pin : part["pins"].items()) {
      if (pin["number"].is_text()) numbers.insert(ascii_upper(pin["number"].as_text()));
    }
  }
  return pins;
}

NamesByRef collect_board_pads(const BoardModel& board) {
  NamesByRef pads;
  for (const Pad& pad : board.pads) {
    // A part gets an entry only through a pad with a text name. Parts without one are missing from
    // the result, and the caller has to handle that.
    if (pad.ref > 0 && (*pad.json)["name"].is_text()) pads[board.ref(pad)].insert(ascii_upper(pad.name()));
  }
  return pads;
}

// std::set_difference needs sorted ranges, which the sets give.
Names without(const Names& names, const Names& others) {
  Names rest;
  std::set_difference(names.begin(), names.end(), others.begin(), others.end(), std::inserter(rest, rest.end()));
  return rest;
}

Json names_json(const Names& names) { return std::vector<std::string>(names.begin(), names.end()); }

/// Null when the part's pins and pads match.
Json mismatch(const std::string& ref, const Names& pins, const Names& pads) {
  const Names pins_without_pad = without(pins, pads);
  Names pads_without_pin = without(pads, pins);
  std::erase_if(pads_without_pin, [](const std::string& pad) { return pad.empty() || is_mechanical_name(pad); });
  if (pins_without_pad.empty() && pads_without_pin.empty()) return {};
  return Json::object({{"ref", ref},
                       {"pinsWithoutPad", names_json(pins_without_pad)},
                       {"padsWithoutPin", names_json(pads_without_pin)},
                       {"pins", pins.size()},
                       {"pads", pads.size()}});
}

}  // namespace

// Compares parts by designator. Those with named pads on both sides are matching or mismatched;
// the rest are sorted by where they occur. `success` says that the check ran, `ok` what it found.
Json engine_pin_pad_check(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const NamesByRef sheet_pins = collect_sheet_pins(required_sheet_parts(input)), board_pads = collect_board_pads(board);
  Names on_board;
  for (const Component& component : board.components) {
    if (component.ref >= 0) on_board.insert(board.ref(component));
  }

  Json mismatches = Json::array(), on_sheets_only = Json::array(), on_board_only = Json::array();
  int matching = 0;
  bool ok = true;
  for (const auto& [ref, pins] : sheet_pins) {
    const auto pads = board_pads.find(ref);
    if (pads == board_pads.end()) {
      // A component that is on the board but has no named pads is in neither list and isn't
      // counted as checked.
      if (!on_board.contains(ref)) on_sheets_only.push_back(ref);
      continue;
    }
    Json found = mismatch(ref, pins, pads->second);
    if (found.is_null()) {
      ++matching;
      continue;
    }
    // Only a pin without a pad clears `ok`; spare pads are listed but do no harm to it. `found` is
    // read here because the next line moves it away.
    ok = ok && found["pinsWithoutPad"].empty();
    mismatches.push_back(std::move(found));
  }
  for (const std::string& ref : on_board) {
    if (!sheet_pins.contains(ref)) on_board_only.push_back(ref);
  }
  return Json::object({{"partsChecked", matching + static_cast<int>(mismatches.size())},
                       {"matching", matching},
                       {"mismatches", mismatches},
                       {"onSheetsOnly", on_sheets_only},
                       {"onBoardOnly", on_board_only},
                       {"ok", ok},
                       {"success", true},
                       {"_hint", kHint}});
}

}  // namespace eda
