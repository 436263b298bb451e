/*
 * Turns lines of fields separated by "|" into the two spec structures. Footprint records become
 * the JSON layout for the footprint builder, with their numbers kept in the given unit; symbol
 * records become drawn elements and pins, converted from mil to millimetres. Both parsers go
 * through the records once, choose by the kind in field 0, and refuse an unknown kind with its
 * line number. That a name and at least one pad or pin were given is checked only after the last
 * record, so META need not come first.
 */
#include "lbr/part_specs.h"

#include <algorithm>
#include <initializer_list>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/error.h"

namespace lbr {

namespace {

constexpr LbrPen kSymbolPen = {0.254, kSymbolLayer};

/// One line of a spec. Field 0 is the record's kind.
class Record {
 public:
  Record(std::string_view spec, std::size_t line_number, std::string line)
      : spec_(spec), line_number_(line_number), line_(std::move(line)) {
    // Splits the member, since the parameter has been moved from by now. The whole line is kept
    // for the message of require(), and kind() relies on split giving at least one field even for
    // an empty line.
    for (const std::string& field : split(line_, "|")) fields_.emplace_back(trim(field));
  }

  const std::string& kind() const { return fields_[0]; }
  std::size_t size() const { return fields_.size(); }
  std::string text(std::size_t field) const { return field < size() ? fields_[field] : ""; }
  /// 0 for what is missing.
  double number(std::size_t field) const {
    // A missing or empty field is 0, but text that can't be read as a number is refused, so that a
    // typing error doesn't quietly move copper to 0.
    const std::string given = text(field);
    if (given.empty()) return 0;
    if (const auto number = parse_number(given, true)) return *number;
    throw fault(fill("\"{}\" is no number", {given}));
  }
  /// 0 for what can't be read, too: for what places and sizes no copper.
  double number_or_0(std::size_t field) const { return parse_number(text(field), true).value_or(0); }
  LbrPoint point(std::size_t field) const { return {number(field), number(field + 1)}; }

  // Only makes the error; the caller has to throw it.
  LbrError fault(std::string_view problem) const {
    return LbrError::refused(fill("{} spec line {}: {}", {spec_, std::to_string(line_number_), problem}));
  }
  LbrError unknown_kind() const { return fault("unknown kind " + kind()); }
  // `count` includes the kind in field 0.
  void require(std::size_t count, std::string_view format) const {
    if (size() < count) throw fault(fill("{}, got {}", {format, line_}));
  }

 private:
  std::string_view spec_;  // "footprint" or "symbol"
  std::size_t line_number_;
  std::string line_;
  std::vector<std::string> fields_;
};

/// The records with a kind; blank lines only count.
std::vector<Record> read_records(std::string_view spec, std::string_view text) {
  std::vector<Record> records;
  std::size_t line_number = 0;
  for (std::string& line : split_lines(text)) {
    Record record(spec, ++line_number, std::move(line));
    // A line that starts with "|" has an empty kind as well and is passed over like a blank one.
    if (!record.kind().empty()) records.push_back(std::move(record));
  }
  return records;
}

/// {layer, and the numbers of the fields after it under `keys`}.
Json drawn_item(const Record& record, std::initializer_list<std::string_view> keys) {
  Json item = Json::object({{"layer", record.text(1)}});
  // The keys follow the order of the fields: for a LINE, "x1" is read from field 2 and "width"
  // from field 6.
  std::size_t field = 2;
  for (const std::string_view key : keys) item.set(key, record.number(field++));
  return item;
}

/// "bottom", as the specs have it, "B.Cu" and their like. No name of the top begins so.
bool is_bottom(const std::string& layer) { return lower(layer).starts_with('b'); }

/// Tells of shapes that are drawn as a rectangle in `warnings`.
Json pad_item(const Record& record, std::vector<std::string>& warnings) {
  // Nine fields reach up to the layer. The corner percentage, field 9, may be absent and is then
  // 0; given as 25, it becomes a cornerRatio of 0.25.
  record.require(9, "PAD|des|x|y|w|h|shape|hole|layer|crpct");
  constexpr std::string_view kShapes[] = {"", "rect", "roundrect", "round", "oval"};
  std::string shape = lower(record.text(6));
  if (std::ranges::find(kShapes, shape) == std::end(kShapes)) {
    warnings.push_back(fill("pad {} is a rectangle: {} is no shape that footprints know", {record.text(1), shape}));
    shape = "rect";
  }
  Json pad = Json::object({{"name", record.text(1)},
                           {"x", record.number(2)},
                           {"y", record.number(3)},
                           {"w", record.number(4)},
                           {"h", record.number(5)},
                           {"shape", shape},
                           {"hole", record.number(7)},
                           {"cornerRatio", record.number_or_0(9) / 100}});
  if (is_bottom(record.text(8))) pad.set("bottom", true);
  // Stated as a negation so that a value that is not a number fails too, as every comparison with
  // it is false. A hole of 0 is allowed.
  if (!(record.number(4) > 0 && record.number(5) > 0 && record.number(7) >= 0))
    throw record.fault("a pad's width and height must be above 0, its hole 0 or more");
  return pad;
}

// A side as a spec may write it, by name or by degrees, with the pin's rotation in the library.
// `outward` is the unit step from the body to the end where nets connect.
struct Orientation {
  std::string_view name;
  std::string_view degrees;
  std::string_view rotation;
  LbrPoint outward;
};

// `rotation` looks from the connecting end back to the body, so it is `degrees` turned by half a
// circle: up is 90, and its pin gets R270.
constexpr Orientation kOrientations[] = {
    {"left", "180", "R0", {-1, 0}},
    {"right", "0", "R180", {1, 0}},
    {"up", "90", "R270", {0, 1}},
    {"down", "270", "R90", {0, -1}},
};

const Orientation& find_orientation(const Record& record) {
  const std::string asked = lower(record.text(6));
  for (const Orientation& each : kOrientations)
    if (asked == each.name || asked == each.degrees) return each;
  throw record.fault(fill("orient {} is left, right, up or down", {asked}));
}

struct PinLength {
  std::string_view name;
  double mil;
};

// Picks the nearest of the four lengths; a value halfway goes to the longer one, so 150 gives 200.
// All from 250 up is 300, and a missing or unreadable length is 0.
PinLength find_length(double mil) {
  if (mil < 50) return {"point", 0};
  if (mil < 150) return {"short", 100};
  if (mil < 250) return {"middle", 200};
  return {"long", 300};
}

std::string_view find_direction(const std::string& electrical_type) {
  static constexpr std::pair<std::string_view, std::string_view> kDirections[] = {
      {"input", "in"},          {"output", "out"},      {"bidirectional", "io"},
      {"tri_state", "hiz"},     {"power_in", "pwr"},    {"power_out", "sup"},
      {"open_collector", "oc"}, {"open_emitter", "oc"}, {"no_connect", "nc"},
  };
  const std::string asked = lower(electrical_type);
  for (const auto& [type, direction] : kDirections)
    if (type == asked) return direction;
  // Also the answer for a missing type, since field 9 is optional.
  return "pas";
}

LbrSpecPin read_pin(const Record& record) {
  record.require(8, "PIN|mode|number|name|x|y|orient|len");
  const Orientation& orientation = find_orientation(record);
  const PinLength length = find_length(record.number_or_0(7));
  // The spec says where the pin meets the body; nets connect at its other end.
  const LbrPoint body_end = record.point(4);
  // Uses the length that was picked, not the one given, so that the drawn pin still ends at the
  // body. A left pin that meets the body at x = -200 with length 120 is drawn 100 long and
  // connects at -300 mil, which is -7.62 mm.
  const LbrPoint at = {(body_end.x + length.mil * orientation.outward.x) * kMmPerMil,
                       (body_end.y + length.mil * orientation.outward.y) * kMmPerMil};
  // Any text in field 8 hides the pin, whatever it says.
  return {record.text(2),         record.text(3), at, orientation.rotation, length.name, find_direction(record.text(9)),
          !record.text(8).empty()};
}

LbrPoint to_mm(LbrPoint mil) { return {mil.x * kMmPerMil, mil.y * kMmPerMil}; }

/// Adds a RECT, LINE, ARC or PIN record to the symbol.
void draw(const Record& record, LbrSymbolSpec& symbol) {
  const std::string& kind = record.kind();
  if (kind == "PIN") {
    symbol.pins.push_back(read_pin(record));
  } else if (kind == "ARC") {
    // The arc stays in mil here, as lbr_arc is given the factor; the points of lines and
    // rectangles are converted before the call.
    const LbrArc arc = {record.point(2), record.number(4), record.number(5), record.number(6)};
    symbol.drawing.push_back(lbr_arc(arc, kSymbolPen, kMmPerMil));
  } else if (kind == "LINE") {
    symbol.drawing.push_back(lbr_wire(to_mm(record.point(2)), to_mm(record.point(4)), kSymbolPen));
  } else {
    // This can only be a RECT, because parse_symbol_spec lets no other kind through.
    lbr_draw_outline(symbol.drawing, to_mm(record.point(2)), to_mm(record.point(4)), kSymbolPen);
  }
}

void read_meta(const Record& record, LbrSymbolSpec& symbol) {
  symbol.name = record.text(1);
  symbol.description = record.text(2);
  // An empty prefix field leaves the default of LbrSymbolSpec.
  if (!record.text(3).empty()) symbol.prefix = record.text(3);
}

}  // namespace

LbrFootprintSpec parse_footprint_spec(std::string_view text) {
  LbrFootprintSpec spec;
  Json pads = Json::array(), lines = Json::array(), arcs = Json::array(), discs = Json::array();
  for (const Record& record : read_records("footprint", text)) {
    const std::string& kind = record.kind();
    if (kind == "META") {
      spec.name = record.text(1);
      spec.description = record.text(2);
    } else if (kind == "PAD") {
      pads.push_back(pad_item(record, spec.warnings));
    } else if (kind == "LINE") {
      lines.push_back(drawn_item(record, {"x1", "y1", "x2", "y2", "width"}));
    } else if (kind == "ARC") {
      arcs.push_back(drawn_item(record, {"cx", "cy", "r", "width", "a0", "a1"}));
    } else if (kind == "DISC") {
      discs.push_back(drawn_item(record, {"x", "y", "r"}));
    } else {
      throw record.unknown_kind();
    }
  }
  if (spec.name.empty()) throw LbrError::refused("footprint spec: no META|name line");
  if (pads.empty()) throw LbrError::refused(fill("footprint spec {}: no PAD lines", {spec.name}));
  spec.layout =
      Json::object({{"pads", pads}, {"lines", lines}, {"arcs", arcs}, {"discs", discs}, {"repeatedPads", true}});
  return spec;
}

LbrSymbolSpec parse_symbol_spec(std::string_view text, std::string_view mode) {
  constexpr std::string_view kDrawn[] = {"RECT", "LINE", "ARC", "PIN"};
  LbrSymbolSpec symbol;
  for (const Record& record : read_records("symbol", text)) {
    if (record.kind() == "META") {
      read_meta(record, symbol);
    } else if (record.kind() == "MODE") {
      ++symbol.modes;
    } else if (std::ranges::find(kDrawn, record.kind()) == std::end(kDrawn)) {
      // Unknown kinds are refused in whatever mode they stand, but the fields of known ones are
      // read only in the mode asked for: a bad number in another mode goes unnoticed.
      throw record.unknown_kind();
    } else if (record.size() > 1 && record.text(1) == mode) {
      draw(record, symbol);
    }
  }
  if (symbol.name.empty()) throw LbrError::refused("symbol spec: no META|libref line");
  // A mode that the spec doesn't have ends here too, as none of its records were drawn.
  if (symbol.pins.empty())
    throw LbrError::refused(fill("symbol spec {}: no PIN lines in mode {}", {symbol.name, mode}));
  return symbol;
}

}  // namespace lbr
