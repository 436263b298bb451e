/*
 * Turns pin lists into library components: a rectangular symbol and a gate for each part, the
 * component around the gates, and a first device made with the pin map. Pins come as text or as
 * rows, and both readers give the same map from part number to pins, so the building has a single
 * path. The body size and the number of lettered parts are worked out over all pins before the
 * first symbol is drawn, because the parts share the size and their names depend on the number.
 * Callers give lengths in mil; bodies and pin offsets are held in mm.
 */
#include "lbr/symbol_builder.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <string_view>
#include <vector>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/drawing.h"
#include "lbr/error.h"
#include "lbr/pin_pads.h"
#include "lbr/request.h"

namespace lbr {

namespace {

constexpr double kPinLength = 5.08;  // what EAGLE draws for "middle"
constexpr LbrNameTexts kNameTexts = {0.8, 2.5, 1.778, "95", "96"};
// The gap between the bodies of neighbouring gates, in mm.
constexpr double kGateDistance = 15.24;
constexpr int kPowerPart = 0;
constexpr int kMaxPart = 26;  // gates are named by letters

constexpr std::string_view kSupplyPinNames[] = {"GND",  "VCC",  "VDD",  "VSS", "VEE",  "V+",  "V-",
                                                "AGND", "DGND", "PGND", "VIN", "VBAT", "3V3", "5V"};

struct PinEntry {
  // Error messages name the pin by the first entry, so there has to be one, even if it is empty.
  std::vector<std::string> pads;
  std::string name;
  std::string side;
  // In mm, unlike the offsets that callers give.
  double offset = 0;  // from the top or left end of the side
  bool hidden = false;
  std::string_view direction = {};  // as its name tells, when it is empty
};

/// Part 0 is the power gate and comes first.
using PinsByPart = std::map<int, std::vector<PinEntry>>;

/// Drawn around the symbol's origin.
struct Body {
  double width;
  double height;
};

/// What the parts of one component add up to.
struct ComponentParts {
  std::string name;
  Body body;
  std::size_t letters;  // parts but the power gate: a single one needs no letter
  // Filled part by part and moved into the component at the end. Until then its children also tell
  // which gate names are taken and where the next gate goes.
  LbrElement gates;
  std::vector<LbrPinmapEntry> pinmap;
};

// Takes 64 bits so that the range is checked before the number is narrowed to int.
int checked_part(const PinEntry& pin, std::int64_t part, std::string_view given) {
  if (part < kPowerPart || part > kMaxPart)
    throw LbrError::refused(
        fill("pin {}: part is 1 to 26, or 0 for the power gate, got {}", {pin.pads.front(), given}));
  return static_cast<int>(part);
}

/// A part may be called by the letter of its gate, as the built component is read.
std::optional<int> part_of_gate(std::string_view name) {
  // P is always the power gate here, so part 16 can be asked for by number only. C gives 3.
  if (name == "P") return kPowerPart;
  if (name.size() != 1 || name[0] < 'A' || name[0] > 'Z') return std::nullopt;
  return name[0] - 'A' + 1;
}

int read_part(const PinEntry& pin, const std::vector<std::string>& fields) {
  // The part is the fifth field. A missing or unreadable one means part 1.
  std::string_view text = fields.size() > 4 ? fields[4] : std::string_view();
  if (const auto part = part_of_gate(text)) return *part;
  // A plus sign is allowed, as in "+2". It stays in front of a minus, or "+-2" would turn into
  // "-2".
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  return checked_part(pin, parse_integer(text).value_or(1), text);
}

// Compares the side as it is, so both readers bring it to lower case first.
void check_pin(const PinEntry& pin) {
  constexpr std::string_view kSides[] = {"left", "right", "top", "bottom"};
  if (std::ranges::find(kSides, pin.side) == std::end(kSides))
    throw LbrError::refused(fill("pin {}: side is left, right, top or bottom", {pin.pads.front()}));
  // The pin map ends a pad number at its first colon.
  if (contains(pin.pads.front(), ":"))
    throw LbrError::refused(fill("pin {}: a pin number can't hold a colon", {pin.pads.front()}));
}

// Needs at least four fields, which read_pin_text makes sure of. The pin starts as not hidden; the
// caller settles that from the sixth field.
PinEntry read_pin(const std::vector<std::string>& fields) {
  const auto offset = parse_number(fields[3], true);
  if (!offset) throw LbrError::refused(fill("pin {}: \"{}\" is no offset in mil", {fields[0], fields[3]}));
  return {split(fields[0], " "), fields[1], lower(fields[2]), *offset * kMmPerMil, false};
}

PinsByPart read_pin_text(const std::string& list) {
  PinsByPart parts;
  int count = 0;
  for (const std::string& piece : split(list, ";")) {
    const std::string_view entry = trim(piece);
    // Empty pieces, such as the one after a closing semicolon, are not counted, so the number in
    // the error below is that of the real entry.
    if (entry.empty()) continue;
    ++count;
    std::vector<std::string> fields;
    for (const std::string& field : split(entry, ",")) fields.emplace_back(trim(field));
    if (fields.size() < 4)
      throw LbrError::refused(fill("pin {}: want des,name,side,offset_mil, got {}", {std::to_string(count), entry}));
    PinEntry pin = read_pin(fields);
    check_pin(pin);
    // The sixth field names a hidden net. It replaces the pin's name and sends the pin to the
    // power gate, whatever the fifth field says: "8,V,left,100,2,GND" becomes a hidden GND on part
    // 0.
    pin.hidden = fields.size() > 5 && !fields[5].empty();
    if (pin.hidden) pin.name = fields[5];
    parts[pin.hidden ? kPowerPart : read_part(pin, fields)].push_back(pin);
  }
  return parts;
}

/// As lbr_read_component tells them, or with their pads' `number` as footprints have it.
PinsByPart read_pin_rows(const Json& request) {
  PinsByPart parts;
  for_each_row(request, "pins", [&](const Json& row) {
    check_members(row,
                  {"des", "number", "pad", "name", "side", "offsetMil", "part", "electrical", "hidden", "pin", "gate"});
    const std::optional<double> offset = exact_number(row, "offsetMil");
    if (!offset) throw BadArgument("offsetMil", "is missing: how far down or to the right the pin is on its side");
    // An empty text is accepted for a pin without a pad; only a missing member is refused.
    const std::optional<std::string> pads = arg_str(row, {"des", "number", "pad"});
    if (!pads) throw BadArgument("des", "is missing: the number of the pin's pad, or \"\" for none");
    PinEntry pin{split(*pads, " "), required_text_arg(row, {"name", "pin"}), lower(text_arg(row, "side")),
                 *offset * kMmPerMil, flag_arg(row, "hidden")};
    check_pin(pin);
    // An index outside the table leaves the direction empty, and make_pin then goes by the name.
    const auto direction = static_cast<std::size_t>(count_arg(row, "electrical", kPinDirections.size()));
    if (direction < kPinDirections.size()) pin.direction = kPinDirections[direction];
    // The gate is looked at only when the row has no part. A gate called G$1 is no letter, so its
    // pin goes to part 1. Unlike in the text form, a hidden pin stays on the part that its row
    // gives.
    if (const auto part = part_of_gate(row[row["part"].is_null() ? "gate" : "part"].as_text())) {
      parts[*part].push_back(pin);
      return;
    }
    const std::int64_t part = int_arg(row, "part", 1);
    parts[checked_part(pin, part, std::to_string(part))].push_back(pin);
  });
  return parts;
}

bool is_supply_pin(const std::string& name) {
  const std::string capitals = upper(name);
  // make_pin passes names that may already be numbered, so GND@2 has to count as GND.
  const std::string_view first = std::string_view(capitals).substr(0, capitals.find('@'));
  return std::ranges::find(kSupplyPinNames, first) != std::end(kSupplyPinNames);
}

struct PinPlace {
  LbrPoint at;
  std::string_view rotation;
};

PinPlace place_pin(const PinEntry& pin, const Body& body) {
  const double x = body.width / 2;
  const double y = body.height / 2;
  if (pin.side == "left") return {{-x - kPinLength, y - pin.offset}, "R0"};
  if (pin.side == "right") return {{x + kPinLength, y - pin.offset}, "R180"};
  if (pin.side == "top") return {{pin.offset - x, y + kPinLength}, "R270"};
  return {{pin.offset - x, -y - kPinLength}, "R90"};
}

LbrElement make_pin(const PinEntry& pin, const std::string& name, const Body& body) {
  const PinPlace place = place_pin(pin, body);
  // The name decides only when the caller gave no direction.
  const std::string_view by_name = pin.hidden || is_supply_pin(name) ? "pwr" : "pas";
  const std::string_view direction = pin.direction.empty() ? by_name : pin.direction;
  LbrElement element = lbr_element_with_attrs("pin", {{"name", name},
                                                      {"x", lbr_fmt_num(place.at.x)},
                                                      {"y", lbr_fmt_num(place.at.y)},
                                                      {"length", "middle"},
                                                      {"direction", std::string(direction)}});
  if (place.rotation != "R0") lbr_element_set(element, "rot", place.rotation);
  if (pin.hidden) lbr_element_set(element, "visible", "off");
  return element;
}

// Draws the body centred on the origin, which place_pin relies on. The pins are added by add_part.
LbrElement make_symbol(const std::string& name, const Body& body) {
  LbrBox box;
  box.add_around({0, 0}, body.width / 2, body.height / 2);
  LbrElement symbol = lbr_element_with_attrs("symbol", {{"name", name}});
  lbr_draw_outline(symbol.children, box.low(), box.high(), {0.254, kSymbolLayer});
  lbr_draw_name_texts(symbol.children, box, kNameTexts);
  return symbol;
}

/// Part 16 would share the letter P with the power gate, hence the free name.
std::string gate_name(int part, const ComponentParts& component) {
  if (part == kPowerPart) return "P";
  if (component.letters < 2) return "G$1";
  return lbr_free_name(component.gates.children, "gate", std::string(1, static_cast<char>('A' + part - 1)));
}

// Parts 0, 1 and 2 of component X give X_PWR, X_A and X_B; a lone part 1 gives just X. The power
// gate's suffix can't clash with the _P of part 16.
std::string symbol_suffix(int part, const ComponentParts& component) {
  if (part == kPowerPart) return "_PWR";
  return component.letters < 2 ? "" : std::string("_") + static_cast<char>('A' + part - 1);
}

/// Adds the part's symbol to the library, and its gate and pin numbers to the component.
void add_part(int part, const std::vector<PinEntry>& pins, ComponentParts& component, LbrElements& symbols) {
  const std::string gate = gate_name(part, component);
  // Another symbol may already have the name, so the gate below refers to the one that was free.
  const std::string name = lbr_free_name(symbols, "symbol", component.name + symbol_suffix(part, component));
  LbrElement symbol = make_symbol(name, component.body);
  // Starts anew for each part, so two gates can both have a pin GND without a number.
  LbrPinNames names;
  for (const PinEntry& pin : pins) {
    const std::string pin_name = names.next(pin.name);
    symbol.children.push_back(make_pin(pin, pin_name, component.body));
    // Uses the numbered name, as the pin in the symbol does. A pin with several pads gets an entry
    // for each.
    for (const std::string& pad : pin.pads) component.pinmap.push_back({pad, gate, pin_name});
  }
  symbols.push_back(std::move(symbol));

  // The first gate stands at 0. With a body 20.32 wide the second is at 20.32 + 15.24 = 35.56.
  const double x = static_cast<double>(component.gates.children.size()) * (component.body.width + kGateDistance);
  LbrElement& element = component.gates.children.emplace_back(
      lbr_element_with_attrs("gate", {{"name", gate}, {"symbol", name}, {"x", lbr_fmt_num(x)}, {"y", "0"}}));
  // EAGLE places a gate of this level only when the user asks for it.
  if (part == kPowerPart) lbr_element_set(element, "addlevel", "request");
}

Json create_component(LbrElement& library, const Json& request) {
  const std::string name = text_arg(request, "name");
  if (name.empty()) throw LbrError::refused("name is required");
  LbrElements& components = lbr_container_elem(library, "devicesets").children;
  if (lbr_find_named_ci(components, "deviceset", name))
    throw LbrError::refused(fill("symbol {} already exists", {name}));
  const Json& pins = request["pins"];
  if (!pins.is_text() && !pins.is_array())
    throw LbrError::refused("pins is required: 'des,name,left|right|top|bottom,offset_mil[,part[,hiddenNet]];...'");

  const PinsByPart parts = pins.is_text() ? read_pin_text(pins.as_text()) : read_pin_rows(request);
  if (parts.empty()) throw LbrError::refused("pins is empty");
  // Counts the parts that have pins, not the highest number: parts 0, 1 and 3 give 2.
  const std::size_t letters = parts.size() - parts.count(kPowerPart);
  // In mil, and the least size of a body whose size the request leaves open.
  double width = 800, height = 600;
  std::size_t count = 0;
  for (const PinEntry& pin : std::views::join(std::views::values(parts))) {
    ++count;
    // Leaves at least 100 mil beyond the last pin: an offset of 750 gives 850 / 200 = 4.25,
    // rounded up to 5, so 1000 mil. The inner rounding removes the error from converting to mm and
    // back, which could otherwise push 500 just over a step and add 200 mil.
    double& side = pin.side == "left" || pin.side == "right" ? height : width;
    // Its pins lie on the 100-mil grid, on which nets are drawn, only if half a side is a multiple of that.
    side = std::max(side, std::ceil(std::round(pin.offset / kMmPerMil + 100) / 200) * 200);
  }
  // A size in the request takes the place of the computed one.
  const Body body = {exact_number(request, "bodyWidthMil", width) * kMmPerMil,
                     exact_number(request, "bodyHeightMil", height) * kMmPerMil};
  ComponentParts made{name, body, letters, lbr_element_new("gates"), {}};
  LbrElements& symbols = lbr_container_elem(library, "symbols").children;
  for (const auto& [part, pins] : parts) add_part(part, pins, made, symbols);

  LbrElement& component = components.emplace_back(
      lbr_element_with_attrs("deviceset", {{"name", name}, {"prefix", text_arg(request, "designator", "U")}}));
  if (request["description"].is_text())
    component.children.emplace_back(lbr_element_new("description")).text = request["description"].as_text();
  // EAGLE's file format has the description first, then the gates, then the devices, so the first
  // device is added after this.
  component.children.push_back(std::move(made.gates));
  lbr_refuse_shared_pads(made.pinmap);
  lbr_add_first_device(library, component, made.pinmap);
  return Json::object(
      {{"symbol", name}, {"pins", count}, {"parts", std::max<std::size_t>(letters, 1)}, {"symbols", parts.size()}});
}

}  // namespace

std::string LbrPinNames::next(const std::string& name) {
  // Counts whatever the letter case, but hands out the caller's spelling: GND and gnd become GND
  // and gnd@2. The reference keeps the count, so numbers already tried are not tried again.
  int& count = count_by_name_[upper(name)];
  std::string free;
  do {  // once more when the caller already called a pin GND@2
    ++count;
    free = count == 1 ? name : fill("{}@{}", {name, std::to_string(count)});
  } while (!taken_.insert(upper(free)).second);
  return free;
}

Json lbr_create_symbol(LbrElement& root, const Json& request) {
  LbrElement& library = lbr_library_elem(root);
  Json made = Json::array();
  // The components are built in order, so a later one is also refused for a name that an earlier
  // one has just taken.
  for (const Json& each : lbr_requests(request, "symbols")) made.push_back(create_component(library, each));
  return Json::object({{"symbols", made}});
}

}  // namespace lbr
