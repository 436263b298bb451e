#include "eda-checks/review/circuit_faults.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <map>
#include <set>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/fabrication/board_faults.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/review/part_heuristics.h"

namespace eda {
namespace {

constexpr std::size_t kPinsNamed = 40;
constexpr std::string_view kNeededHint =
    "The part does nothing without it: join it in the schematic, or mark the part as not fitted. fusion_sheet_params "
    "does that with DNP yes; EXCLUDE_FROM_POS yes has it soldered by hand, and EXCLUDE_FROM_BOM yes takes it off the "
    "bill.";
constexpr std::string_view kPinlessHint =
    "Its datasheet tells whether it may be: an exposed pad is often the only ground.";

// ---- polarity

/// By its name, as -5V, VCC-, N12V, or by the chip that has it as its negative supply.
bool is_below_ground(const SchNet& net) {
  static const RE2 rails(
      R"((?i)-.*|V-.*|.*(?:VEE|NEG|MINUS).*|[MN]\d+(?:\.\d+)?V.*|(?:V(?:CC|DD|S)|\d+(?:\.\d+)?V\d*)[-N]|VN)");
  static const RE2 pins(R"((?:P\$)?(?:V-|-VS?|VS?-|V(?:CC|DD)-|VEE))");
  if (RE2::FullMatch(net.name, rails)) return true;
  return (!net.ground || ascii_iequals(net.name, "VSS")) && std::ranges::any_of(net.nodes, [](const SchNode& node) {
           return node.pin && node.is(PartRole::ic) && RE2::FullMatch(normalize_pin_name(node.pin->name), pins);
         });
}

const SchNet* net_of_pin(const SchPart& part, std::initializer_list<std::string_view> names) {
  for (const SchPin* pin : part.pins)
    if (is_one_of(normalize_pin_name(pin->name), names)) return pin->net;
  return nullptr;
}

/// Whether a resistor joins the net to a supply, other than that one.
bool is_fed(const Schematic& schematic, const SchNet& net, const SchNet& other_than) {
  return std::ranges::any_of(schematic.two_pin_parts_on_net(net, PartRole::resistor), [&](const TwoPinPart& resistor) {
    return resistor.other_net->supply && resistor.other_net != &other_than;
  });
}

/// An LED that would never light, or a capacitor across a supply that would burst.
bool is_wrong_way_round(const Schematic& schematic, PartRole role, const SchNet& plus, const SchNet& minus) {
  const bool from_ground = plus.ground && !minus.ground, to_supply = minus.supply && !plus.supply;
  if (role == PartRole::capacitor) return from_ground && to_supply;
  // An LED may lead from 5V to 3V3, or to a chip's signal that is called after a rail, such as 3V3_PG.
  return role == PartRole::led && (from_ground || (to_supply && !is_fed(schematic, plus, minus)));
}

void add_wrong_polarity(const Schematic& schematic, Json::Array& faults) {
  // With a supply below ground nobody can tell the right way round.
  if (std::ranges::any_of(schematic.nets(), is_below_ground)) return;
  for (const auto& [designator, part] : schematic.parts()) {
    const SchNet *plus = net_of_pin(part, {"A", "ANODE", "+"}), *minus = net_of_pin(part, {"C", "K", "CATHODE", "-"});
    if (part.pins.size() != 2 || !plus || !minus || !is_wrong_way_round(schematic, part.role, *plus, *minus)) continue;
    const std::string hint = fill("Exchange the nets of the two pins of {}.", {designator});
    Json fault = board_fault({"polarity", Severity::error,
                              "{} is the wrong way round: its positive pin is on {}, its negative one on {}", hint},
                             {designator, plus->name, minus->name});
    fault.set("refs", Json::array({designator}));
    fault.set("nets", Json::array({plus->name, minus->name}));
    faults.push_back(std::move(fault));
  }
}

// ---- open pins

/// VDD, 18-VDD, VSS_PA@F23, but not VDDOUT. Most symbols that vendors give away have such pins as plain I/O.
bool is_named_like_supply(std::string_view pin) {
  static const RE2 names(
      R"((?i)^(?:[\d-]+-)?(?:[ADP]|IO)?(?:(?:GND|VSS).*|V(?:DD|CC)(?:[ADHQ]|IO|PLL|USB)?\d*(?:[_@*].*)?)$)");
  return RE2::FullMatch(pin, names) && !contains(ascii_upper(pin), "OUT");
}

bool is_chip(const SchPart& part) { return part.role == PartRole::ic || part.role == PartRole::regulator; }

/// Whatever type its symbol gives it.
bool is_supply_pin(const SchPart& part, const SchPin& pin) {
  const bool gives = is_one_of(pin.type, {"supply", "output", "not_connected"});
  return pin.type == "power" || (is_chip(part) && !gives && is_named_like_supply(pin.name));
}

/// Modules have supply pins that are called after their voltage, as 3V3; those of chips are VDD and the like.
bool is_module(const SchPart& part) {
  static const RE2 names(R"(\+?\d+(?:\.\d+)?V\d*(?:[_@]\d+)?|RAW)");
  return std::ranges::any_of(part.pins,
                             [](const SchPin* pin) { return RE2::FullMatch(normalize_pin_name(pin->name), names); });
}

/// An output for others, a reference, a backup battery.
bool is_named_like_option(const SchPin& pin) {
  static const RE2 names(
      R"(.*OUT.*|3?VO|(?:ADC_)?[AV]?_?REF.*|V?_?(?:BAT|BCKP|BKP|BACKUP).*|VPP|V_?(?:BUS|USB)|RAW|RSVD.*)");
  return RE2::FullMatch(normalize_pin_name(pin.name), names);
}

/// Whether another pin feeds the part, or grounds it where this one is a ground.
bool has_other_supply(const SchPart& part, const SchPin& pin) {
  const bool is_ground = is_ground_name(pin.name);
  return std::ranges::any_of(part.pins, [&](const SchPin* other) {
    const bool feeds = is_supply_pin(part, *other) || is_power_net(other->name);
    return feeds && is_ground_name(other->name) == is_ground && other->net && other->net->nodes.size() > 1;
  });
}

/// Whether the part works without this supply pin. A module joins its supplies, or makes them, itself.
bool is_spare_supply(const SchPart& part, const SchPin& pin) {
  return (is_module(part) || is_named_like_option(pin)) && has_other_supply(part, pin);
}

bool is_socket(const SchPart& part) {
  return part.role == PartRole::connector ||
         is_one_of(designator_prefix(part.designator), {"BAT", "CON", "JP", "K", "SV", "USB", "X"});
}

/// Of a resistor, a diode and the like whose other end is wired.
bool is_open_end(const SchPart& part) {
  const bool has_two_ends = part.pins.size() == 2 && (part.pins[0]->net || part.pins[1]->net);
  return has_two_ends &&
         (part.role == PartRole::capacitor || part.role == PartRole::resistor || part.role == PartRole::led ||
          is_one_of(designator_prefix(part.designator), {"D", "F", "FB", "L"}));
}

/// As "U1.8". The sheets don't tell what a module joins, nor the net of a supply pin without a symbol where no sheet
/// shows one of its name.
std::set<std::string> pads_joined_on(const BoardModel& board) {
  std::map<NameId, std::vector<std::string>> nets;
  for (const Pad& pad : board.pads)
    if (pad.net > 0) nets[pad.net].push_back(pad_label(board, pad));
  std::set<std::string> joined;
  for (const auto& [net, pads] : nets)
    if (pads.size() > 1) joined.insert(pads.begin(), pads.end());
  return joined;
}

/// Pads of chips that the sheets can't join. First come those that are large beside the chip's others: an exposed pad
/// is often its only ground.
std::vector<std::string> open_pads_without_pin(const Schematic& schematic, const BoardModel& board,
                                               const std::set<std::string>& not_fitted) {
  const auto area = [](const Pad* pad) { return pad->size_x * pad->size_y; };
  std::vector<std::pair<double, std::string>> open;
  for (const std::vector<const Pad*>& pads : pads_by_ref(board)) {
    const auto part = pads.empty() ? schematic.parts().end() : schematic.parts().find(board.ref(*pads[0]));
    if (part == schematic.parts().end() || !is_chip(part->second) || not_fitted.contains(part->first)) continue;
    std::vector<double> areas;
    std::ranges::transform(pads, std::back_inserter(areas), area);
    const double usual = std::max(median_value(std::move(areas)).value_or(0), 0.01);
    for (const Pad* pad : pads)
      if (const std::string label = pad_label(board, *pad);
          pad->net <= 0 && !schematic.pins().contains(ascii_upper(label)))
        open.emplace_back(area(pad) / usual, label);
  }
  std::ranges::stable_sort(open, std::greater(), &std::pair<double, std::string>::first);
  std::vector<std::string> labels;
  for (const auto& [size, label] : open) labels.push_back(label);
  return labels;
}

void add_open_pins(const Schematic& schematic, const BoardModel* board, Json::Array& faults) {
  const std::set<std::string> joined = board ? pads_joined_on(*board) : std::set<std::string>();
  std::set<std::string> not_fitted;
  for (const BomRecord& part : bom_records(schematic.sheet_parts(), {}).records)
    if (part.dnp) not_fitted.insert(part.designator);
  std::vector<std::string> supplies, ends, alone, others;
  for (const auto& [key, pin] : schematic.pins()) {
    const SchPart& part = schematic.parts().at(pin.designator);
    const bool is_joined = (pin.net && pin.net->nodes.size() > 1) || joined.contains(pin.label());
    if (is_joined || is_meant_to_be_open(pin) || not_fitted.contains(part.designator)) continue;
    if (is_reset_input(part, pin)) continue;  // reported as floating
    const std::string text = pin.label() + " " + pin.name;
    const bool needs_all = !is_socket(part);  // what a socket offers may stay open
    if (needs_all && is_supply_pin(part, pin) && !is_spare_supply(part, pin))
      supplies.push_back(text);
    else if (needs_all && is_open_end(part))
      ends.push_back(text);
    else if (!pin.net)
      others.push_back(text);
    else if (!is_port_name(pin.net->name))
      alone.push_back(fill("{} on {}", {text, pin.net->name}));
  }
  const auto add = [&](std::string_view what, const std::vector<std::string>& pins, std::string_view hint) {
    if (pins.empty()) return;
    const std::string which = pins.size() > kPinsNamed ? std::to_string(pins.size()) + " pins" : join(pins, ", ");
    faults.push_back(board_fault({"open_pin", Severity::warning, what, hint}, {which}));
  };
  add("A supply or ground pin is joined to nothing: {}", supplies, kNeededHint);
  add("One end of a part is joined to nothing: {}", ends, kNeededHint);
  add(kAloneOnNet, alone, {});
  add("On no net: {}", others, {});  // one of them may be a net that was forgotten
  if (!board) return;
  if (const auto pads = open_pads_without_pin(schematic, *board, not_fitted); !pads.empty())
    add("On no net, since the symbol has no pin for it: {}", {some_of(pads, ", ")}, kPinlessHint);
}

}  // namespace

Json::Array circuit_faults(const Schematic& schematic, const BoardModel* board) {
  Json::Array faults;
  add_wrong_polarity(schematic, faults);
  add_open_pins(schematic, board, faults);
  return faults;
}

}  // namespace eda
