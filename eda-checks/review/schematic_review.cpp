// The schematic review: pins, their electrical types and the compiled netlist
// against each other, then the design of the parts and the drawing of the sheets.

#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "core/base/members.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/checks.h"
#include "eda-checks/review/circuit_faults.h"
#include "eda-checks/review/drawing_review.h"
#include "eda-checks/review/part_heuristics.h"
#include "eda-checks/review/repeated_findings.h"
#include "eda-checks/review/schematic.h"

namespace eda {
namespace {

// Checks a schematic against its netlist: a Schematic is built from both, each check reads it and
// adds to one shared SchFindings, which keeps a list per severity. The checks do not depend on
// each other's findings, so their order only decides the order within a list. The decoupling check
// also returns a record per IC supply net, and the circuit faults go into the answer whole besides
// the errors drawn from them. The summary has to be made after the last check, since it works on a
// copy of the filled lists.
constexpr std::string_view kHint =
    "errors stop a board (a power pin on no net, two outputs on one net, a floating reset or enable, a designator "
    "unannotated or used twice); warnings deserve a look (pins on no net, one-pin nets, inputs nothing drives, an IC "
    "supply with no capacitor to ground, I2C with no pull-up, an LED with no resistor, a regulator without its "
    "capacitors, a no-connect flag on a wired pin, two names on one net); infos are gaps (a rail with no bulk "
    "capacitor). Each design finding has message and fix. Pin types come from the symbols: a passive pin is never "
    "'undriven'. Fix on the sheets (sch_connect, sch_place_part), then update_pcb. summary has all of them in short, "
    "the worst first; faults has what is wrong with each board made of it.";

/// Where the summary has a check among those of its severity. Many pins are unused on purpose.
struct Rank {
  std::string_view check;
  int rank;  // all other checks have 0
};
// Ranks below 0 sort ahead of unlisted checks and ranks above 0 behind them: among the warnings,
// shorted_nets (-2) comes before no_decoupling (-1), then the unlisted ones, and overlap (6) comes
// last.
constexpr Rank kRanks[] = {
    {"shorted_nets", -2},   {"no_decoupling", -1},    {"single_pin_net", 1}, {"undriven_input", 2},
    {"unconnected_pin", 3}, {"dangling_wire_end", 4}, {"floating_label", 5}, {"overlap", 6},
};

using Names = std::set<std::string_view>;

// The sets hold views of designators that the schematic owns, so it must outlive them. The array
// comes out in byte order and without duplicates.
Json names_json(const Names& names) { return std::vector<std::string_view>(names.begin(), names.end()); }

void check_unconnected_pins(const Schematic& schematic, SchFindings& findings) {
  for (const auto& [key, pin] : schematic.pins()) {
    if (pin.net || is_meant_to_be_open(pin)) continue;
    // at() relies on every pin's designator having an entry in parts(); it throws if there is
    // none.
    if (is_reset_input(schematic.parts().at(pin.designator), pin)) continue;  // reported as floating
    // An unconnected power pin stops a board, so it is an error; other types, inputs included,
    // give a warning.
    findings.add(
        pin.type == "power" ? Severity::error : Severity::warning,
        Json::object({{"check", "unconnected_pin"}, {"pin", pin.label()}, {"name", pin.name}, {"type", pin.type}}));
  }
}

// The one-pin check counts the netlist's own entries, the type checks count only nodes found on
// the sheets. A pin that the sheets lack therefore keeps a net from being a one-pin net, but says
// nothing about what drives it.
void check_net(const SchNet& net, SchFindings& findings) {
  if (net.entries->is_array() && net.entries->size() == 1) {
    findings.add(Severity::warning,
                 Json::object({{"check", "single_pin_net"}, {"net", net.name}, {"pin", (*net.entries)[0]}}));
  }
  int typed = 0, inputs = 0, outputs = 0;
  std::set<std::array<std::string_view, 3>> counted;  // a pin may be on several pads
  for (const SchNode& node : net.nodes) {
    const SchPin* pin = node.pin;
    // Pads with the same part, gate and pin name count once: if U1.3 and U1.7 are both OUT of one
    // gate, the net has one output, not two that fight each other.
    if (!pin || !counted.insert({pin->designator, pin->gate, pin->name}).second) continue;
    ++typed;
    inputs += pin->type == "input";
    outputs += pin->type == "output";
  }
  if (outputs >= 2) {
    findings.add(Severity::error,
                 Json::object({{"check", "outputs_together"},
                               {"net", net.name},
                               {"outputs", outputs},
                               {"message", fill("{} outputs drive {}", {std::to_string(outputs), net.name})}}));
  }
  // Every typed pin has to be an input: two inputs and a passive pin give 2 against 3, and no
  // finding. Without typed > 0, a net of unknown pins would match as 0 == 0. A net with one lone
  // input gets this finding besides single_pin_net.
  if (typed > 0 && inputs == typed) {
    findings.add(Severity::warning, Json::object({{"check", "undriven_input"}, {"net", net.name}, {"inputs", inputs}}));
  }
}

/// For each net but ground, the capacitors that tie it to ground.
std::map<const SchNet*, Names> decoupled_nets(const Schematic& schematic) {
  std::map<const SchNet*, Names> capacitors;
  for (const auto& [designator, part] : schematic.parts()) {
    if (designator_prefix(designator) != "C") continue;
    // One pin on a ground net is enough to make the capacitor count for the nets on its other
    // pins.
    const bool grounded =
        std::ranges::any_of(part.pins, [](const SchPin* pin) { return pin->net && pin->net->ground; });
    if (!grounded) continue;
    for (const SchPin* pin : part.pins) {
      // A capacitor with all its pins on ground adds nothing, as ground nets are left out here
      // too.
      if (pin->net && !pin->net->ground) capacitors[pin->net].insert(designator);
    }
  }
  return capacitors;
}

/// The ICs on each net that feeds one.
std::map<std::string_view, std::pair<const SchNet*, Names>> ic_supplies(const Schematic& schematic) {
  // Keyed by name and not by pointer, so that records and findings come in the same order on every
  // run.
  std::map<std::string_view, std::pair<const SchNet*, Names>> supplies;
  for (const auto& [key, pin] : schematic.pins()) {
    if (pin.type != "power" || !pin.net || pin.net->ground) continue;
    if (!is_one_of(designator_prefix(pin.designator), {"U", "IC"})) continue;
    // The first pin of a net creates the entry with a null net, which the next line fills. The set
    // drops an IC that is met again through another of its supply pins.
    auto& [net, ics] = supplies[pin.net->name];
    net = pin.net;
    ics.insert(pin.designator);
  }
  return supplies;
}

/// The output of a switching regulator reaches its capacitors through an inductor.
bool has_inductor(const SchNet& net) {
  // Reads the netlist's entries and not the nodes, so an inductor counts even when the sheets lack
  // it. "L3.1" is cut to L3, whose prefix is L; an entry without a point is taken whole.
  return std::ranges::any_of(net.entries->items(), [](const Json& entry) {
    const std::string& pin = entry.as_text();
    return designator_prefix(pin.substr(0, pin.find('.'))) == "L";
  });
}

Json check_decoupling(const Schematic& schematic, SchFindings& findings) {
  Json records = Json::array();
  const std::map<const SchNet*, Names> decoupled = decoupled_nets(schematic);
  for (const auto& [name, supply] : ic_supplies(schematic)) {
    const auto& [net, ics] = supply;
    const auto found = decoupled.find(net);
    const Names capacitors = found == decoupled.end() ? Names() : found->second;
    // An inductor on the net excuses it from having a capacitor of its own, so a net can be ok
    // with an empty capacitor list; switchNode in the record tells that case apart.
    const bool switch_node = has_inductor(*net), ok = switch_node || !capacitors.empty();
    if (!ok) {
      findings.add(Severity::warning,
                   Json::object({{"check", "no_decoupling"}, {"net", name}, {"ics", names_json(ics)}}));
    }
    // Nets that pass get a record too, so that the answer shows which capacitors were counted for
    // them.
    records.push_back(Json::object({{"net", name},
                                    {"ics", names_json(ics)},
                                    {"capacitors", names_json(capacitors)},
                                    {"ok", ok},
                                    {"switchNode", switch_node}}));
  }
  return records;
}

/// `names` lists, for each net, the names that the sheets give it.
void check_shorted_nets(const Json& names, SchFindings& findings) {
  for (const auto& [net, list] : names.members()) {
    const std::vector<std::string> texts = text_items(list);
    // A name given several times counts once: VCC and VCC make one name and no finding, VCC and
    // 3V3 make two. The set also sorts them, so the message reads "3V3 and VCC name the same net".
    const std::set<std::string> distinct(texts.begin(), texts.end());
    if (distinct.size() < 2) continue;
    const std::vector<std::string> merged(distinct.begin(), distinct.end());
    findings.add(Severity::warning,
                 Json::object({{"check", "shorted_nets"},
                               {"refs", Json::array()},
                               {"nets", Json::array({net})},
                               {"names", merged},
                               {"message", join(merged, " and ") + " name the same net"},
                               {"fix",
                                "If they are meant to be one net, keep one name; if not, a wire or label joins "
                                "two nets by mistake: find it and split them."}}));
  }
}

/// Those that are certain are errors. The others are about pins, which have findings of their own.
void add_certain_faults(const Json::Array& faults, SchFindings& findings) {
  for (const Json& fault : faults) {
    if (fault["severity"] != Json("error")) continue;
    // The fault's hint becomes the finding's fix, the member under which design findings carry
    // their remedy.
    findings.add(Severity::error, Json::object({{"check", fault["check"]},
                                                {"refs", fault["refs"]},
                                                {"nets", fault["nets"]},
                                                {"message", fault["message"]},
                                                {"fix", fault["hint"]}}));
  }
}

int rank_of(const Json& finding) {
  // For a check that is not listed, the search gives the end of the array, which must not be
  // dereferenced.
  const auto* known = std::ranges::find(kRanks, finding["check"].as_text(), &Rank::check);
  return known == std::end(kRanks) ? 0 : known->rank;
}

Json summary(const SchFindings& findings) {
  Json lines = Json::array();
  for (const Severity severity : {Severity::error, Severity::warning, Severity::info}) {
    // A copy, so that sorting and the added severity leave the answer's own lists as they are.
    Json::Array list = findings[severity].items();
    // Stable, so that findings of equal rank stay in the order in which the checks added them.
    std::ranges::stable_sort(list, {}, rank_of);
    for (Json& finding : list) {
      // Once the three lists are joined, only this member tells which one a finding came from.
      finding.set("severity", severity_text(severity));
      lines.push_back(std::move(finding));
    }
  }
  return without_repeats(lines);
}

/// The member when there is one, else the companion itself.
const Json& member_or_self(const Json& companion, std::string_view member) {
  // Lets a caller pass either {nets: {...}} or the bare object of nets. The result refers into the
  // companion and is valid only as long as that is.
  const Json* value = companion.find(member);
  return value ? *value : companion;
}

}  // namespace

Json engine_schematic_review(const CheckInput& input) {
  const Json::Array& sheet_parts = required_sheet_parts(input);
  const Json& netlist = engine_companion(input, "netlist");
  // The netlist is indispensable, so its absence ends the review; a missing sheet drawing further
  // down only leaves some checks unread.
  if (netlist.is_null()) {
    return engine_fail("bad_args", R"(pass the compiled netlist ({nets: {net: ["U1.8", ...]}}) as netlist)");
  }
  // Both arguments refer to the input's data and are not copies: the schematic keeps pointing into
  // them, so a temporary here would dangle.
  const Schematic schematic(sheet_parts, member_or_self(netlist, "nets"));
  SchFindings findings;
  review_part_heuristics(schematic, findings);
  check_unconnected_pins(schematic, findings);
  for (const SchNet& net : schematic.nets()) check_net(net, findings);
  const Json decoupling = check_decoupling(schematic, findings);
  // The names stand beside nets in the companion, so they are read from the netlist itself and not
  // from the object that the schematic was given.
  check_shorted_nets(netlist["names"], findings);
  const Json::Array faults = circuit_faults(schematic, find_board(input));
  add_certain_faults(faults, findings);
  const Json& drawing = engine_companion(input, "sheetDrawing");
  for (Json& finding : review_drawing(member_or_self(drawing, "sheets").items())) {
    findings.add(Severity::warning, std::move(finding));
  }

  // Here ok depends on errors alone: a schematic with warnings is still ok.
  Json answer = Json::object({{"pins", schematic.pins().size()},
                              {"nets", schematic.nets().size()},
                              {"errors", findings[Severity::error]},
                              {"warnings", findings[Severity::warning]},
                              {"infos", findings[Severity::info]},
                              {"decoupling", decoupling},
                              {"ok", findings[Severity::error].empty()},
                              {"drawingChecked", !drawing.is_null()}});
  // Names the checks that depend on the drawing, so that their absence from the findings is not
  // taken for a pass.
  if (drawing.is_null()) answer.set("unread", Json::array({"dangling_wire_end", "floating_label", "overlap"}));
  answer.set("success", true);
  answer.set("counts", Json::object({{"error", findings[Severity::error].size()},
                                     {"warning", findings[Severity::warning].size()},
                                     {"info", findings[Severity::info].size()}}));
  answer.set("summary", summary(findings));
  answer.set("faults", faults);
  answer.set("_hint", kHint);
  return answer;
}

}  // namespace eda
