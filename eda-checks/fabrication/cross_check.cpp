// cross_check: whether the board is the one that the schematic means. Its parts, their values and footprints, and which
// of their pads are joined, whatever the nets are called.

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <optional>
#include <set>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/part_values.h"
#include "eda-checks/checks.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "onSheetNotOnBoard: update the board from the schematic (update_pcb). onBoardNotOnSheet: parts placed by hand or "
    "left after a schematic change; remove them (remove_parts) or add them to a sheet. Parts kept out of the BOM by "
    "kind are not counted as missing from the board. joinedDifferently names each pad with its net on the sheets and "
    "on the board, where other pads share it: nets may have other names there.";

// ---- values and footprints

/// A board may keep a value without what a sheet adds: "100n" beside "100n 50V". So "10k" holds "10", but is another
/// one.
bool values_agree(std::string_view a, std::string_view b) {
  const std::optional<double> amount = value_amount(a), other_amount = value_amount(b);
  if (amount && other_amount && std::abs(*amount - *other_amount) > 1e-9 * *amount) return false;
  return values_meet(a, b);  // also where one is empty
}

bool footprints_agree(std::string_view a, std::string_view b) { return a.empty() || b.empty() || ascii_iequals(a, b); }

constexpr int kSupplyPin = 7;  // how sheet reads number that type of pins in `electrical`

using SheetParts = std::map<std::string, const Json*>;  // by upper-case designator

/// The parts of which `agree` says no.
template <typename Agree>
Json differing(const BoardModel& board, const SheetParts& sheet_parts, const char* on_sheet, const char* on_board,
               Agree agree) {
  Json rows = Json::array();
  for (const Component& component : board.components) {
    const auto part = sheet_parts.find(ascii_upper(board.ref(component)));
    if (part == sheet_parts.end()) continue;
    const std::string sheets = member_text((*part->second)[on_sheet]), boards = component.text(on_board);
    if (!agree(sheets, boards))
      rows.push_back(Json::object({{"ref", board.ref(component)}, {"schematic", sheets}, {"board", boards}}));
  }
  return rows;
}

// ---- nets

/// A pad's nets on the sheets and on the board, "" for none.
struct JoinedPad {
  std::string sheet, board;
};
using JoinedPads = std::map<std::string, JoinedPad>;  // by "U1.3"

/// A net that has one pad alone joins nothing: that pad is then on none.
void clear_single_pads(JoinedPads& pads, std::string JoinedPad::*net) {
  std::map<std::string, int> count;
  for (const auto& [label, pad] : pads) ++count[pad.*net];
  for (auto& [label, pad] : pads)
    if (count[pad.*net] == 1) (pad.*net).clear();
}

/// Those of the parts that both have.
JoinedPads joined_pads(const BoardModel& board, const SheetParts& sheet_parts, const Json& nets) {
  JoinedPads pads;
  for (const Pad& pad : board.pads)
    if (sheet_parts.contains(ascii_upper(board.ref(pad)))) pads[pad_label(board, pad)].board = board.net(pad);
  for (const auto& [net, labels] : nets.members())
    for (const Json& label : labels.items())
      if (const auto pad = pads.find(label.as_text()); pad != pads.end()) pad->second.sheet = net;
  // A supply pin whose symbol is on no sheet is on the net of its name.
  for (const auto& [ref, part] : sheet_parts)
    for (const Json& pin : (*part)["pins"].items()) {
      const auto pad = pads.find(member_text((*part)["designator"]) + "." + pin["number"].as_text());
      if (pad == pads.end() || pin["electrical"] != Json(kSupplyPin) || !pad->second.sheet.empty()) continue;
      if (pad->second.board == pin["name"].as_text()) pad->second.sheet = pad->second.board;
    }
  clear_single_pads(pads, &JoinedPad::sheet);
  clear_single_pads(pads, &JoinedPad::board);
  return pads;
}

/// For each net of the sheets the board's net that has most of its pads; of equal ones the one of its name.
std::map<std::string, std::string> counterparts(const JoinedPads& pads) {
  std::map<std::pair<std::string, std::string>, int> shared;  // pads of a net of the sheets and one of the board
  for (const auto& [label, pad] : pads)
    if (!pad.sheet.empty() && !pad.board.empty()) ++shared[{pad.sheet, pad.board}];
  struct Pair {
    int shared_pads;
    bool same_name;
    std::string sheet, board;

    auto operator<=>(const Pair&) const = default;
  };
  std::vector<Pair> pairs;
  for (const auto& [nets, count] : shared) pairs.push_back({count, nets.first == nets.second, nets.first, nets.second});
  std::ranges::sort(pairs, std::greater());
  std::map<std::string, std::string> found;
  std::set<std::string> taken;
  for (const Pair& pair : pairs)
    if (!found.contains(pair.sheet) && taken.insert(pair.board).second) found[pair.sheet] = pair.board;
  return found;
}

Json joined_differently(const JoinedPads& pads) {
  const std::map<std::string, std::string> of_board = counterparts(pads);
  Json rows = Json::array();
  for (const auto& [label, pad] : pads) {
    const auto wanted = of_board.find(pad.sheet);
    const bool agrees = pad.sheet.empty() ? pad.board.empty() : wanted != of_board.end() && wanted->second == pad.board;
    if (!agrees) rows.push_back(Json::object({{"pad", label}, {"schematic", pad.sheet}, {"board", pad.board}}));
  }
  return rows;
}

/// Of the parts that only the board has, those that somebody would solder.
Json strays(const BoardModel& board, const std::vector<std::string>& board_only) {
  const auto pads = pads_by_ref(board);
  Json refs = Json::array();
  for (const Component& component : board.components)
    if (component.bought && !pads[component.ref].empty() && is_one_of(board.ref(component), board_only))
      refs.push_back(board.ref(component));
  return refs;
}

/// The nets that lead from a part to another, or to copper that is drawn, such as an antenna.
std::set<NameId> joining_nets(const BoardModel& board) {
  std::set<NameId> nets;
  const auto add_all = [&](const auto& copper) {
    for (const auto& piece : copper) nets.insert(piece.net);
  };
  add_all(board.tracks);
  add_all(board.arcs);
  add_all(board.polygons);
  std::map<NameId, NameId> first_part;
  for (const Pad& pad : board.pads)
    if (first_part.try_emplace(pad.net, pad.ref).first->second != pad.ref) nets.insert(pad.net);
  nets.erase(0);
  return nets;
}

/// Whether a part has two pins or more that want wires: a heat sink and a spacer don't. Without any sheets the pads
/// alone tell.
bool wants_wires(const std::string& ref, const SheetParts& sheet_parts) {
  if (is_one_of(designator_prefix(ref), {"HS", "MH", "SH"})) return false;
  if (sheet_parts.empty()) return true;
  const auto part = sheet_parts.find(ascii_upper(ref));
  if (part == sheet_parts.end()) return false;
  std::set<std::string> pins;  // one may have several pads
  for (const Json& pin : (*part->second)["pins"].items())
    if (!pin["number"].as_text().empty()) pins.insert(pin["name"].as_text());
  return pins.size() > 1;
}

/// Parts that somebody would solder, and that no net joins to anything.
Json unwired(const BoardModel& board, const SheetParts& sheet_parts) {
  const std::set<NameId> nets = joining_nets(board);
  const auto is_wired = [&](const Pad* pad) { return nets.contains(pad->net); };
  const auto is_copper = [](const Pad* pad) { return has_copper(*pad); };
  const auto pads = pads_by_ref(board);
  Json refs = Json::array();
  for (const Component& component : board.components) {
    const std::vector<const Pad*>& own = pads[component.ref];
    if (component.bought && std::ranges::count_if(own, is_copper) > 1 && std::ranges::none_of(own, is_wired) &&
        wants_wires(board.ref(component), sheet_parts))
      refs.push_back(board.ref(component));
  }
  return refs;
}

}  // namespace

Json engine_cross_check(const CheckInput& input) {
  const Json::Array* parts = engine_sheet_parts(input);
  if (!parts) return engine_fail("bad_args", "pass the sheets' parts as sheetParts");
  const BoardModel& board = engine_board(input);

  const BomRecords found = bom_records(*parts, *board.json);
  const std::vector<BomRecord>& records = found.records;
  const auto matched =
      std::ranges::count_if(records, [](const BomRecord& record) { return record.placement.has_value(); });
  SheetParts sheet_parts;
  for (const Json& part : *parts) sheet_parts.emplace(ascii_upper(member_text(part["designator"])), &part);
  Json answer =
      Json::object({{"success", true},
                    {"schematicComponents", records.size()},
                    {"boardComponents", matched + static_cast<std::ptrdiff_t>(found.board_only.size())},
                    {"matched", matched},
                    {"onSheetNotOnBoard", designators_where(records, &BomRecord::is_missing_on_board)},
                    {"onBoardNotOnSheet", found.board_only},
                    {"strayParts", strays(board, found.board_only)},
                    {"valuesDiffer", differing(board, sheet_parts, "value", "value", values_agree)},
                    {"footprintsDiffer", differing(board, sheet_parts, "package", "pattern", footprints_agree)},
                    {"unwiredParts", unwired(board, sheet_parts)}});
  const Json& netlist = engine_companion(input, "netlist");
  if (!netlist.is_null())
    answer.set("joinedDifferently", joined_differently(joined_pads(board, sheet_parts, netlist["nets"])));
  answer.set("_hint", kHint);
  return answer;
}

}  // namespace eda
