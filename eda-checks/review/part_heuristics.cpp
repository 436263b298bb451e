/*
 * Runs seven independent checks over a finished Schematic and appends each problem to SchFindings
 * as one JSON record. Each check walks the nets, the parts or the raw sheet symbols, and passes
 * what it finds to add_design_finding, which gives the records a common shape. The checks share no
 * state besides the findings they add to. How far a check looks past a pin depends on the
 * question: pull-ups are sought along a whole line of linked nets, reset levels and LED resistors
 * only through closed jumpers, capacitors on the net itself. Where a capacitor's value can't be
 * read, the size checks stay silent.
 */
#include "eda-checks/review/part_heuristics.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/part_values.h"

namespace eda {
namespace {

// Both limits are 99 % of the nominal value, so a part marked 1 uF or 4.7 uF passes even if
// parsing lands slightly below it.
constexpr double kLeastOutputFarads = 9.9e-7;  // 1 uF, less what rounding may take
constexpr double kLeastBulkFarads = 4.653e-6;  // 4.7 uF likewise

// Compared with the result of normalize_pin_name, so entries must be upper case and free of
// braces, tildes, slashes, hashes and blanks: a pin ON/OFF arrives as ONOFF. Underscores survive,
// which is why both CHIP_EN and CHIPEN are listed.
constexpr std::string_view kResetNames[] = {"RESET", "RST",    "NRST", "RESETN",  "RSTN",   "NRESET", "MCLR",
                                            "EN",    "ENABLE", "CE",   "CHIP_EN", "CHIPEN", "SHDN",   "NSHDN",
                                            "SHDNN", "PWRDN",  "ON",   "ONOFF",   "RUN"};

/// {check, refs, nets, message, fix} and the members in `extra`.
void add_design_finding(SchFindings& findings, Severity severity, std::string_view check,
                        const std::vector<std::string>& refs, const std::vector<std::string>& nets,
                        std::string_view message, std::string_view fix,
                        std::initializer_list<Json::Member> extra = {}) {
  Json finding = Json::object({{"check", check}, {"refs", refs}, {"nets", nets}, {"message", message}, {"fix", fix}});
  findings.add(severity, std::move(finding.merge(Json::object(extra))));
}

/// Nothing else hangs on a net of one pin.
bool is_wired(const SchNet* net) { return net && net->nodes.size() >= 2; }

// Judges the last part of a hierarchical name, word by word: /MCU/I2C1_SDA becomes the words I2C1
// and SDA, and the second one matches. Words are tested by their start, so SDA1 and SCL_3V3 match
// too, while SCLK does not.
bool is_i2c_name(std::string_view net) {
  std::string name = ascii_upper(net.substr(net.rfind('/') + 1));  // npos + 1 is 0
  for (char& c : name) {
    const bool in_word = (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    // Whatever is not a letter or digit becomes a blank, so that one split handles underscores,
    // dashes and brackets alike.
    if (!in_word) c = ' ';
  }
  const std::vector<std::string> words = split(name, " ");
  return std::ranges::any_of(words, [](const std::string& word) {
    return word.starts_with("SDA") || (word.starts_with("SCL") && !word.starts_with("SCLK"));  // a clock of SPI
  });
}

// The pin names catch nets with a generated or unrelated name. They must match in full, unlike the
// words of a net name.
bool is_i2c_line(const SchNet& net) {
  return is_i2c_name(net.name) || std::ranges::any_of(net.nodes, [](const SchNode& node) {
           return node.pin && is_one_of(normalize_pin_name(node.pin->name), {"SDA", "SCL", "I2C_SDA", "I2C_SCL"});
         });
}

/// A rail, or what a pin feeds for both lines of a bus.
bool feeds_pullups(const Schematic& schematic, const SchNet& net) {
  // The far end of the resistor need not be a rail itself: a rail reached through a ferrite bead,
  // a jumper or a small series resistor counts as well.
  const auto is_supply = [](const SchNet* end) { return end->supply; };
  if (std::ranges::any_of(line_of(net), is_supply)) return true;
  std::set<const SchNet*> lines;
  // Every part in this index has both pins on nets, so other_net can be dereferenced without a
  // test.
  for (const TwoPinPart& resistor : schematic.two_pin_parts_on_net(net, PartRole::resistor))
    if (is_i2c_line(*resistor.other_net)) lines.insert(resistor.other_net);
  // Covers pull-ups fed from a pin that isn't known as a rail: a net with one resistor to SDA and
  // another to SCL gives two lines and passes. One resistor alone proves nothing, and an I2C net
  // or ground can't be the source.
  return !net.ground && !is_i2c_line(net) && lines.size() > 1;
}

bool has_pullup(const Schematic& schematic, const SchNet& net) {
  return std::ranges::any_of(schematic.two_pin_parts_on_net(net, PartRole::resistor),
                             [&](const TwoPinPart& resistor) { return feeds_pullups(schematic, *resistor.other_net); });
}

// Reports at most one finding per line, not per net. With SDA joined to SDA_MCU by 33R, a pull-up
// on either net serves both, and if there is none, the net that comes first gives the finding its
// name and refs.
void check_i2c_pullups(const Schematic& schematic, SchFindings& findings) {
  std::set<const SchNet*> checked;
  for (const SchNet& net : schematic.nets()) {
    if (!is_wired(&net) || !is_i2c_line(net) || checked.contains(&net)) continue;
    const std::set<const SchNet*> line = line_of(net);
    // Marked before the pull-up test, so the other pieces of this line are skipped whatever the
    // result is.
    checked.insert(line.begin(), line.end());
    if (std::ranges::any_of(line, [&](const SchNet* piece) { return has_pullup(schematic, *piece); })) continue;
    std::set<std::string> refs;
    for (const SchNode& node : net.nodes) refs.insert(node.designator);
    add_design_finding(findings, Severity::warning, "i2c_pullups", {refs.begin(), refs.end()}, {net.name},
                       fill("I2C line {} has no pull-up resistor to a supply rail", {net.name}),
                       fill("I2C drivers only pull low: add a resistor from {} to the I/O rail (4.7k for 100 "
                            "kHz, 2.2k for 400 kHz), once per bus, unless the pull-up is on another board.",
                            {net.name}));
  }
}

using NetsByName = std::map<std::string_view, const SchNet*>;

// A pin qualifies by its type or by its name, since symbols often have only one of them right.
// Keying by net name lists a net once however many pins share it. The keys are views into the
// names of the schematic's nets, so the map must not outlive the schematic.
NetsByName nets_of_pins(const SchPart& part, std::string_view type, std::initializer_list<std::string_view> names) {
  NetsByName nets;
  for (const SchPin* pin : part.pins) {
    if (pin->net && (pin->type == type || is_one_of(normalize_pin_name(pin->name), names))) {
      nets.emplace(pin->net->name, pin->net);
    }
  }
  return nets;
}

/// What feeds a regulator.
NetsByName input_nets(const SchPart& part) { return nets_of_pins(part, "power", {"VIN", "VI", "IN"}); }

/// Whether it is a rail or feeds the part, or another part, a resistor or a connector can set its level.
bool has_level(const SchNet& net, const SchPart& part) {
  // Input nets count because an enable tied to the regulator's own input has a level, even where
  // that net isn't recognised as a rail.
  if (net.supply || net.ground || input_nets(part).contains(net.name)) return true;
  return std::ranges::any_of(net.nodes, [&](const SchNode& node) {
    if (node.is(PartRole::resistor) || node.is(PartRole::connector)) return true;
    // The part's own pins are left out, so two inputs of one chip tied together don't vouch for
    // each other. Inputs and passive pins of other parts don't set a level either.
    return node.pin && node.designator != part.designator &&
           is_one_of(node.pin->type, {"output", "io", "open_collector", "open_emitter", "supply", "hiz"});
  });
}

// Tells two cases apart: a pin with nothing joined to it is an error with a `floating` member, and
// a pin that is wired, but only to things that can't drive it, is a warning without that member.
void check_reset_input(const SchPart& part, const SchPin& pin, SchFindings& findings) {
  const std::string label = pin.label();
  const SchNet* net = pin.net;
  if (!is_wired(net)) {
    std::vector<std::string> nets;
    // A pin may be on a net of its own or on none, and the list stays empty in the second case.
    if (net) nets.push_back(net->name);
    add_design_finding(
        findings, Severity::error, "reset_enable", {part.designator}, nets,
        fill("{} {} is floating", {label, pin.name}),
        fill("Tie {} to its active state (the supply for an enable that is always on, or a 10k pull-up with 100 nF to "
             "ground for a reset), or drive it from a GPIO.",
             {label}),
        {{"pin", label}, {"floating", true}});
    return;
  }
  // Only closed jumpers are crossed, because what lies behind an open one doesn't reach the pin.
  if (std::ranges::any_of(behind_closed_jumpers(*net), [&](const SchNet* end) { return has_level(*end, part); }))
    return;
  add_design_finding(
      findings, Severity::warning, "reset_enable", {part.designator}, {net->name},
      fill("Nothing sets the level of {} {} (net {})", {label, pin.name, net->name}),
      fill("Add a pull resistor on {} to the inactive level, or drive it from a GPIO or a supervisor.", {net->name}),
      {{"pin", label}});
}

void check_reset_enable(const Schematic& schematic, SchFindings& findings) {
  for (const auto& [designator, part] : schematic.parts()) {
    for (const SchPin* pin : part.pins) {
      if (is_reset_input(part, *pin)) check_reset_input(part, *pin, findings);
    }
  }
}

/// A resistor on a rail or on ground belongs to something else.
bool has_series_resistor(const SchPart& led) {
  const auto has_resistor = [&](const SchNet* net) {
    return !net->ground && !net->supply && std::ranges::any_of(net->nodes, [&](const SchNode& node) {
      return node.is(PartRole::resistor) && node.designator != led.designator;
    });
  };
  return std::ranges::any_of(led.pins, [&](const SchPin* pin) {
    return pin->net && std::ranges::any_of(behind_closed_jumpers(*pin->net), has_resistor);
  });
}

/// An addressable LED drives itself.
bool takes_data(const SchPart& led) {
  return std::ranges::any_of(led.pins, [](const SchPin* pin) {
    return is_one_of(normalize_pin_name(pin->name),
                     {"DIN", "DI", "DO", "DOUT", "DATA", "DATAIN", "DATAOUT", "DATA_IN", "DATA_OUT", "SDI", "SDO"});
  });
}

void check_led_resistor(const Schematic& schematic, SchFindings& findings) {
  for (const auto& [designator, part] : schematic.parts()) {
    // The cheap test of the role comes first, the search through the nets last.
    if (part.role != PartRole::led || takes_data(part) || has_series_resistor(part)) continue;
    std::vector<std::string> nets;
    for (const SchPin* pin : part.pins) {
      if (pin->net) nets.push_back(pin->net->name);
    }
    add_design_finding(findings, Severity::warning, "led_resistor", {designator}, nets,
                       fill("LED {} has no series resistor on either side", {designator}),
                       fill("Put a resistor in series with {}: R = (Vsupply - Vf) / I, for example 330R to 1k "
                            "at 3.3 V; skip it only if a constant-current driver feeds the LED.",
                            {designator}));
  }
}

/// The largest capacitor; nothing when there is none or a value can't be read.
std::optional<double> largest_capacitance(const std::vector<const SchPart*>& capacitors) {
  std::optional<double> largest;
  for (const SchPart* capacitor : capacitors) {
    const std::optional<double> farads = parse_capacitance(capacitor->value);
    // One unreadable value voids the whole answer, since that capacitor might be the largest.
    // Callers that must tell this from an empty list have to test the list themselves.
    if (!farads) return std::nullopt;
    largest = std::max(largest.value_or(0), *farads);
  }
  return largest;
}

// Makes at most one finding per output net: either there is no capacitor at all, or the largest is
// too small. Single capacitors are compared, not their sum, so two of 100 nF (1e-7 each) still
// fall below the limit of 9.9e-7.
void check_regulator_output(const Schematic& schematic, const std::string& regulator, const SchNet& net,
                            SchFindings& findings) {
  const auto report = [&](const std::string& message, const std::string& fix) {
    add_design_finding(findings, Severity::warning, "regulator_caps", {regulator}, {net.name}, message, fix);
  };
  const std::vector<const SchPart*> capacitors = schematic.caps_to_ground(net);
  if (capacitors.empty()) {
    report(fill("Regulator {} has no output capacitor on {}", {regulator, net.name}),
           fill("Most LDOs need a minimum output capacitance to be stable: add the datasheet's (typically 1 uF to 10 "
                "uF ceramic) from {} to ground beside {}.",
                {net.name, regulator}));
    return;
  }
  const std::optional<double> largest = largest_capacitance(capacitors);
  // The list isn't empty here, so a missing result means an unreadable value, and nothing is
  // reported on a guess.
  if (!largest || *largest >= kLeastOutputFarads) return;
  report(fill("Regulator {} output {} has only {} of capacitance", {regulator, net.name, format_capacitance(*largest)}),
         fill("Add a 1 uF to 10 uF ceramic from {} to ground beside {} (check the datasheet's minimum and ESR range).",
              {net.name, regulator}));
}

void check_regulator_caps(const Schematic& schematic, SchFindings& findings) {
  for (const auto& [designator, part] : schematic.parts()) {
    if (part.role != PartRole::regulator) continue;
    // The outputs are gathered first because the loop over the inputs has to leave them out.
    const NetsByName outputs = nets_of_pins(part, "supply", {"VOUT", "VO", "OUT"});
    for (const auto& [name, net] : input_nets(part)) {
      // Pins of type power include ground pins, hence the test for ground. A net that is input and
      // output at once is left to the output check. For an input any capacitor to ground will do,
      // whatever its value.
      if (net->ground || outputs.contains(name) || !schematic.caps_to_ground(*net).empty()) continue;
      add_design_finding(findings, Severity::warning, "regulator_caps", {designator}, {net->name},
                         fill("Regulator {} has no input capacitor on {}", {designator, name}),
                         fill("Add the input capacitor the datasheet asks for (typically 1 uF to 10 uF "
                              "ceramic) from {} to ground beside {}.",
                              {name, designator}));
    }
    for (const auto& [name, net] : outputs) check_regulator_output(schematic, designator, *net, findings);
  }
}

void check_bulk_capacitance(const Schematic& schematic, SchFindings& findings) {
  // Collected in a map so that the findings come in order of rail name.
  NetsByName rails;
  for (const SchNet& net : schematic.nets()) {
    if (net.supply) rails.emplace(net.name, &net);
  }
  for (const auto& [name, rail] : rails) {
    // Counts pins, not parts: a chip with four power pins on the rail adds four, and the message
    // says so.
    const auto ic_pins = std::ranges::count_if(rail->nodes, [](const SchNode& node) {
      return (node.is(PartRole::ic) || node.is(PartRole::regulator)) && node.pin && node.pin->type == "power";
    });
    // A rail that feeds no IC or regulator needs no bulk capacitor by this rule.
    if (ic_pins == 0) continue;
    const std::vector<const SchPart*> capacitors = schematic.caps_to_ground(*rail);
    const std::optional<double> largest = largest_capacitance(capacitors);
    // Passes when a value can't be read or the largest is big enough. With 1 uF and 100 nF the
    // largest is 1e-6, below 4.653e-6, and the rail is reported.
    if (!capacitors.empty() && (!largest || *largest >= kLeastBulkFarads)) continue;
    std::vector<std::string> refs;
    for (const SchPart* capacitor : capacitors) refs.push_back(capacitor->designator);
    const std::string feeds = fill("Rail {} feeds {} IC pin(s) but has no ", {name, std::to_string(ic_pins)});
    // `largest` can be empty here only when there are no capacitors, because the test above has
    // let unreadable values go. That is what makes the choice between the two messages right.
    add_design_finding(findings, Severity::info, "bulk_capacitance", refs, {rail->name},
                       largest ? feeds + fill("bulk capacitor (largest is {})", {format_capacitance(*largest)})
                               : feeds + "capacitance to ground",
                       fill("Add a 10 uF (or larger) capacitor from {} to ground where the rail enters the "
                            "board or leaves its regulator.",
                            {name}));
  }
}

/// The symbols that bear one designator.
struct DesignatorUse {
  std::map<std::string, std::size_t> units;  // how often each unit occurs, where a part's symbols are numbered
  std::size_t symbols = 0, pins = 0;         // the others, and all their pins
  std::set<std::string> pin_numbers;

  /// How many of them stand for parts of their own; 0 when all are one part.
  std::size_t duplicates() const {
    // `pins` adds up the symbols one by one, `pin_numbers` holds each number once, so a larger sum
    // means that two symbols share a number. Two resistors named R1 with pins 1 and 2 give 4
    // against 2, so both count. Gates with pins 1-3 and 4-6 give 6 against 6 and are one part.
    if (pins > pin_numbers.size()) return symbols;  // gates of one part have different pins
    // Numbered units tell by themselves: A and B once each are one part, while A twice and B once
    // gives 2.
    std::size_t repeated = 0;
    for (const auto& [unit, count] : units)
      if (count > 1) repeated = count;
    return repeated;
  }
};

// Reads the raw symbols, because the parts of the Schematic are already merged by designator and
// no longer show a clash.
std::map<std::string, DesignatorUse> designator_uses(const Json::Array& sheet_parts) {
  std::map<std::string, DesignatorUse> uses;
  for (const Json& part : sheet_parts) {
    const std::string designator = first_text_field(part, {"designator"});
    if (designator.empty() || contains(designator, "?")) continue;
    DesignatorUse& use = uses[designator];
    // Symbols with a unit are counted by it alone. Their pins stay out of the sums, so they can't
    // trigger the comparison of pin numbers.
    if (const std::string unit = first_text_field(part, {"unit", "partId", "subpart"}); !unit.empty()) {
      ++use.units[unit];
      continue;
    }
    // A set for each symbol, so a number listed twice within one symbol doesn't look like a clash
    // between two.
    std::set<std::string> numbers;
    for (const Json& pin : part["pins"].items()) {
      if (pin["number"].is_text()) numbers.insert(pin["number"].as_text());
    }
    ++use.symbols;
    // Must come before the merge, which moves the new numbers out of `numbers` and leaves only
    // those already known.
    use.pins += numbers.size();
    use.pin_numbers.merge(numbers);
  }
  return uses;
}

// Works on the sheets' symbols, since is_board_part keeps those without a proper designator out of
// the schematic's parts.
void check_annotation(const Schematic& schematic, SchFindings& findings) {
  // A set, so ten symbols called R? make one finding, and all those with an empty designator make
  // one together.
  std::set<std::string> unannotated;
  for (const Json& part : schematic.sheet_parts()) {
    const std::string designator = first_text_field(part, {"designator"});
    if (designator.empty() || contains(designator, "?")) {
      unannotated.insert(designator.empty() ? "A symbol" : designator);
    }
  }
  for (const std::string& label : unannotated) {
    add_design_finding(findings, Severity::error, "annotation", {label}, {}, label + " is not annotated",
                       "Annotate the schematic, or give the part a designator, before updating the board: an "
                       "unannotated part never becomes a footprint.");
  }
  for (const auto& [designator, use] : designator_uses(schematic.sheet_parts())) {
    const std::size_t count = use.duplicates();
    if (count == 0) continue;
    add_design_finding(findings, Severity::error, "annotation", {designator}, {},
                       fill("Reference {} is used by {} different symbols", {designator, std::to_string(count)}),
                       "Renumber one of them or re-annotate: two parts with one designator become one "
                       "footprint and their nets merge.");
  }
}

void check_no_connect_connected(const Schematic& schematic, SchFindings& findings) {
  for (const auto& [key, pin] : schematic.pins()) {
    // A net with just this pin is fine: the flag contradicts the wiring only when something else
    // is on the net.
    if (pin.type != "not_connected" || !is_wired(pin.net)) continue;
    add_design_finding(
        findings, Severity::warning, "no_connect_connected", {pin.designator}, {pin.net->name},
        fill("No-connect flag on {} {} but the pin is wired to {}", {pin.label(), pin.name, pin.net->name}),
        "Either remove the no-connect flag or the wire: the pin is marked unused but carries a net.",
        {{"pin", pin.label()}});
  }
}

}  // namespace

bool is_reset_input(const SchPart& part, const SchPin& pin) {
  if (part.role != PartRole::ic && part.role != PartRole::regulator) return false;
  // Outputs are excluded so that the reset output of a supervisor isn't taken for an input that
  // must be driven.
  if (is_one_of(pin.type, {"output", "supply", "not_connected"})) return false;
  const std::string name = normalize_pin_name(pin.name);
  // Reset names also match by their start, which admits RESET_IN or RST1. Enable names must match
  // in full, because a start such as EN or ON would catch unrelated pins.
  return is_one_of(name, kResetNames) || name.starts_with("RESET") || name.starts_with("NRST") ||
         name.starts_with("RST");
}

// The order of the calls is the order of the findings within each severity, as SchFindings
// appends.
void review_part_heuristics(const Schematic& schematic, SchFindings& findings) {
  check_i2c_pullups(schematic, findings);
  check_reset_enable(schematic, findings);
  check_led_resistor(schematic, findings);
  check_regulator_caps(schematic, findings);
  check_bulk_capacitance(schematic, findings);
  check_annotation(schematic, findings);
  check_no_connect_connected(schematic, findings);
}

}  // namespace eda
