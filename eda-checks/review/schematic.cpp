/*
 * Builds a linked model of a schematic from the sheets' parts and the netlist, and answers
 * questions about it. The constructor runs four steps that depend on each other: pins get their
 * nets, parts gather their pins and a role, nets get their nodes and are marked as supplies, and
 * two-pin parts are indexed by net. The links are plain pointers between the model's own
 * containers. Once it is built, line_of and behind_closed_jumpers walk these links from net to
 * net, and two_pin_parts_on_net and caps_to_ground look up the index.
 */
#include "eda-checks/review/schematic.h"

#include <re2/re2.h>

#include <algorithm>
#include <set>

#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/base/part_values.h"

namespace eda {
namespace {

struct PinTypeName {
  std::string_view name, type;
};
// Keys are written as normalize_pin_type leaves the text: lower case, with underscores for dashes
// and blanks. So "Power In" is looked up as power_in and becomes power.
constexpr PinTypeName kPinTypeNames[] = {
    {"3state", "hiz"},
    {"bidi", "io"},
    {"bidirectional", "io"},
    {"free", "unknown"},
    {"i/o", "io"},
    {"in", "input"},
    {"nc", "not_connected"},
    {"no_connect", "not_connected"},
    {"oc", "open_collector"},
    {"opencollector", "open_collector"},
    {"out", "output"},
    {"pas", "passive"},
    {"power_in", "power"},
    {"power_out", "supply"},
    {"pwr", "power"},
    {"sup", "supply"},
    {"tri", "hiz"},
    {"tri_state", "hiz"},
    {"tristate", "hiz"},
    {"unconnected", "not_connected"},
    {"unspecified", "unknown"},
};
/// By the codes of the sheet reads.
constexpr std::string_view kPinTypeCodes[] = {"input",   "io",  "output",       "open_collector",
                                              "passive", "hiz", "open_emitter", "power"};

/// One of input, output, io, power, supply, passive, open_collector, open_emitter,
/// hiz, not_connected and unknown, or another text in lower case.
std::string normalize_pin_type(const Json& electrical) {
  if (electrical.is_text()) {
    const std::string text = replace_all(replace_all(ascii_lower(electrical.as_text()), "-", "_"), " ", "_");
    for (const PinTypeName& known : kPinTypeNames) {
      if (known.name == text) return std::string(known.type);
    }
    return text;
  }
  // A number is an index into kPinTypeCodes, such as 4 for passive. Anything out of range, or not
  // a number, gives unknown.
  const std::int64_t code = electrical.as_int(-1);
  const bool known = code >= 0 && code < static_cast<std::int64_t>(std::size(kPinTypeCodes));
  return std::string(known ? kPinTypeCodes[code] : "unknown");
}

// Up to this value a resistor is taken as part of the line, above it as a part between two lines.
constexpr double kMostSeriesOhms = 100;

// The limit of three pins keeps out larger parts that merely have the word in their name.
bool is_jumper(const SchPart& part) {
  const bool is_called_so = contains(ascii_lower(part.value + part.lib_ref), "jumper");
  return (is_called_so || designator_prefix(part.designator) == "SJ") && part.pins.size() <= 3;
}

/// By its name, such as JUMPER-SMT_2_NC_TRACE or SOLDERJUMPER_CLOSED.
bool is_closed_jumper(const SchPart& part) {
  // NC counts only as a word of its own or right after "jumper", so SYNC doesn't match. The blank
  // put between library name and value keeps the two from running into one word.
  static const RE2 closed(R"((?i)closed|(?:[^a-z]|jumper)NC(?:[^a-z]|$))");
  return is_jumper(part) && RE2::PartialMatch(part.lib_ref + " " + part.value, closed);
}

/// Whether the nets of its pins are one line.
bool is_link(const SchPart& part) {
  if (is_jumper(part)) return true;
  if (part.pins.size() != 2) return false;
  // An unreadable value stands in as 101 ohms and so is no link. 33R joins its nets, 4.7k does
  // not.
  if (part.role == PartRole::resistor) return value_amount(part.value).value_or(kMostSeriesOhms + 1) <= kMostSeriesOhms;
  return is_one_of(designator_prefix(part.designator), {"L", "FB", "FL"});
}

/// The net and those that such parts join to it. It ends at supplies and ground.
template <typename Joins>
std::set<const SchNet*> nets_joined_to(const SchNet& net, Joins joins) {
  std::set<const SchNet*> joined{&net};
  std::vector<const SchNet*> ends{&net};
  while (!ends.empty()) {
    const SchNet& end = *ends.back();
    ends.pop_back();
    // Supplies and ground are put in the result but not crossed. Otherwise a line would spread
    // over a rail into everything else that is linked to it.
    if (end.supply || end.ground) continue;
    for (const SchNode& node : end.nodes) {
      if (!node.part || !joins(*node.part)) continue;
      for (const SchPin* pin : node.part->pins)
        if (pin->net && joined.insert(pin->net).second) ends.push_back(pin->net);
    }
  }
  return joined;
}

bool has_pin_named(const SchPart& part, std::initializer_list<std::string_view> names, std::string_view type = {}) {
  return std::ranges::any_of(part.pins, [&](const SchPin* pin) {
    return (type.empty() || pin->type == type) && is_one_of(normalize_pin_name(pin->name), names);
  });
}

// The first rule that fits wins, so the order matters: the tests for LEDs come before those by
// letter, and a value such as AMS1117 makes a regulator before the prefix U is looked at. Needs
// the part's pins, library name and value to be filled in.
PartRole classify_part(const SchPart& part) {
  const std::string prefix = designator_prefix(part.designator), library = ascii_lower(part.lib_ref),
                    value = ascii_lower(part.value);
  // Drops the library's own name: device:c_small gives c_small, a capacitor.
  const std::string_view name = std::string_view(library).substr(library.rfind(':') + 1);  // npos + 1 is 0
  if (contains(library, "led") && prefix == "D") return PartRole::led;
  if (name.starts_with("led") || prefix == "LED") return PartRole::led;
  if (prefix == "C" || is_one_of(name, {"c", "cp"}) || name.starts_with("c_") || name.starts_with("cp_")) {
    return PartRole::capacitor;
  }
  if (prefix == "R" || name == "r" || name.starts_with("r_")) return PartRole::resistor;
  if (is_one_of(prefix, {"J", "P", "CN"}) || library.starts_with("connector")) return PartRole::connector;
  if (contains(library, "regulator") || contains(value, "ldo") || contains(value, "1117")) return PartRole::regulator;
  if (!is_one_of(prefix, {"U", "IC"})) return PartRole::other;
  // An input name alone is common among ICs, so the output pin must also have the type supply.
  const bool regulates =
      has_pin_named(part, {"VIN", "VI", "IN"}) && has_pin_named(part, {"VOUT", "VO", "OUT"}, "supply");
  return regulates ? PartRole::regulator : PartRole::ic;
}

}  // namespace

Schematic::Schematic(const Json::Array& sheet_parts, const Json& nets) : sheet_parts_(sheet_parts) {
  nets_.reserve(nets.members().size());  // pins point to nets
  // Whether a net is a supply is left false here, as it also depends on the types of its pins,
  // which read_nodes looks up.
  for (const auto& [name, entries] : nets.members()) nets_.push_back({name, &entries, {}, is_ground_net(name), false});
  read_pins();
  read_parts();
  read_nodes();
  index_two_pin_parts();
}

void Schematic::read_pins() {
  for (const Json& part : sheet_parts_) {
    if (!is_board_part(part)) continue;
    const std::string& designator = part["designator"].as_text();
    for (const Json& pin : part["pins"].items()) {
      const std::string& number = pin["number"].as_text();
      // Keys look like U1.3, in upper case to match the netlist regardless of case. If the same
      // pin occurs again, the first one stays.
      pins_.try_emplace(ascii_upper(designator + "." + number),
                        SchPin{designator, number, pin["name"].as_text(), pin["gate"].as_text(),
                               normalize_pin_type(pin["electrical"])});
    }
  }
  // A second pass, since an entry can be matched only once all pins are known. Entries that name
  // no known pin are passed over.
  for (const SchNet& net : nets_) {
    for (const Json& entry : net.entries->items()) {
      if (!entry.is_text()) continue;
      const auto pin = pins_.find(ascii_upper(entry.as_text()));
      if (pin != pins_.end()) pin->second.net = &net;
    }
  }
}

void Schematic::read_parts() {
  // Parts arise from their pins, so gates on several sheets become one part, and a symbol without
  // pins gets none.
  for (const auto& [key, pin] : pins_) {
    SchPart& part = parts_[pin.designator];
    part.designator = pin.designator;
    part.pins.push_back(&pin);
  }
  for (const Json& sheet_part : sheet_parts_) {
    const auto known = parts_.find(sheet_part["designator"].as_text());
    if (known == parts_.end()) continue;
    SchPart& part = known->second;
    // The first symbol with a text wins, and later gates fill only what is still empty.
    if (part.lib_ref.empty()) {
      part.lib_ref = first_text_field(sheet_part, {"libRef", "libId", "lib", "symbol", "library"});
    }
    if (part.value.empty()) part.value = first_text_field(sheet_part, {"value", "comment"});
  }
  // Comes last, because the role depends on the pins, library name and value gathered above.
  for (auto& [designator, part] : parts_) part.role = classify_part(part);
}

void Schematic::read_nodes() {
  for (SchNet& net : nets_) {
    for (const Json& entry : net.entries->items()) {
      const std::string& text = entry.as_text();
      // Splits at the last dot, so a designator may contain dots itself. Entries without a dot are
      // skipped.
      const std::size_t dot = text.rfind('.');
      if (dot == std::string::npos) continue;
      SchNode node{text.substr(0, dot)};
      // An entry that matches no pin or part still becomes a node, with null pointers, so that it
      // counts towards the size of the net. Users must test `pin` and `part`.
      if (const auto pin = pins_.find(ascii_upper(text)); pin != pins_.end()) node.pin = &pin->second;
      if (const auto part = parts_.find(node.designator); part != parts_.end()) node.part = &part->second;
      net.nodes.push_back(std::move(node));
    }
    const bool supplied =
        std::ranges::any_of(net.nodes, [](const SchNode& node) { return node.pin && node.pin->type == "supply"; });
    // Ground wins over supply, so a net is not both. A supply pin makes a rail of a net whatever
    // its name.
    net.supply = !net.ground && (supplied || is_power_net(net.name));
  }
}

void Schematic::index_two_pin_parts() {
  // Each part is entered under both of its nets with the opposite one as other_net. Parts with an
  // open pin are left out, so other_net isn't null.
  for (const auto& [designator, part] : parts_) {
    if (part.pins.size() != 2) continue;
    const SchNet *first = part.pins[0]->net, *second = part.pins[1]->net;
    if (!first || !second) continue;
    two_pin_parts_[first].push_back({&part, second});
    // A part with both pins on one net is entered once, not twice.
    if (second != first) two_pin_parts_[second].push_back({&part, first});
  }
}

std::vector<TwoPinPart> Schematic::two_pin_parts_on_net(const SchNet& net, PartRole role) const {
  std::vector<TwoPinPart> found;
  const auto parts = two_pin_parts_.find(&net);
  if (parts == two_pin_parts_.end()) return found;
  std::copy_if(parts->second.begin(), parts->second.end(), std::back_inserter(found),
               [&](const TwoPinPart& two_pin) { return two_pin.part->role == role; });
  return found;
}

std::vector<const SchPart*> Schematic::caps_to_ground(const SchNet& net) const {
  std::vector<const SchPart*> capacitors;
  // Only capacitors with two pins are found, as the index holds no others.
  for (const TwoPinPart& capacitor : two_pin_parts_on_net(net, PartRole::capacitor)) {
    if (capacitor.other_net->ground) capacitors.push_back(capacitor.part);
  }
  return capacitors;
}

std::set<const SchNet*> line_of(const SchNet& net) { return nets_joined_to(net, is_link); }

std::set<const SchNet*> behind_closed_jumpers(const SchNet& net) { return nets_joined_to(net, is_closed_jumper); }

const Json::Array& required_sheet_parts(const CheckInput& input) {
  if (const Json::Array* parts = engine_sheet_parts(input)) return *parts;
  refuse("bad_args", "pass the sheets' parts (read_sheet_file with pins, every sheet) as sheetParts");
}

bool is_board_part(const Json& sheet_part) {
  const std::string& designator = sheet_part["designator"].as_text();
  if (designator.empty() || contains(designator, "?")) return false;
  const Json::Array& pins = sheet_part["pins"].items();
  // A symbol without any pins counts as a part, but one whose pins all lack a number does not: no
  // pad could be matched to it. A number of blanks is as good as none.
  return pins.empty() ||
         std::ranges::any_of(pins, [](const Json& pin) { return !trim(pin["number"].as_text()).empty(); });
}

// Strips the marks for active-low pins, so ~{RESET}, /RESET and RESET# all become RESET.
// Underscores and dashes stay.
std::string normalize_pin_name(std::string_view name) {
  std::string plain = replace_all(name, "~{", "");
  std::erase_if(plain, [](char c) { return contains("}~/#! ", std::string_view(&c, 1)); });
  return ascii_upper(plain);
}

bool is_meant_to_be_open(const SchPin& pin) {
  // Matches the raw name in full, as normalizing would take the slash out of N/C. NC, NC3 and NC_5
  // match, SYNC does not.
  static const RE2 names(R"((?i)(?:NC|N/C|DNC)\d*|NC_.*|NO CONNECT)");
  return pin.type == "not_connected" || RE2::FullMatch(pin.name, names);
}

// The order of `names` is the order of preference: an empty text falls through to the next name,
// and an empty result means that none had one.
std::string first_text_field(const Json& record, std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names) {
    if (const std::string& text = record[name].as_text(); !text.empty()) return text;
  }
  return {};
}

}  // namespace eda
