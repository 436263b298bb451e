// The part of the lint that looks at drawings and names.
#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "lbr/lint.h"
#include "lbr/pad_outlines.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

// The comparison with this limit is strict, so pads exactly 0.2 mm apart pass.
constexpr double kMinPadGapMm = 0.2;
/// Connectors and the like may well be drawn as pins alone; small parts may not.
constexpr int kMaxPinsWithoutBody = 4;

struct PinPoint {
  double x, y;
  std::string name;
};

// `subject` becomes a key of the object: with "package" the result is {"code": ..., "package":
// name, "detail": ...}. No level is set here; the one finding that carries a level builds its own
// object in `check_pads`.
LbrFinding finding(std::string_view code, std::string_view subject, const Json& name, std::string_view detail) {
  return Json::object({{"code", code}, {std::string(subject), name}, {"detail", detail}});
}

/// 2.0 and 2.54; never an exponent.
std::string lbr_float_text(double value) {
  // From 1e16 on, and for infinity, the value counts as not whole, so no ".0" is appended to it. A
  // NaN fails the first comparison and gets none either.
  const bool is_whole = std::trunc(value) == value && std::abs(value) < 1e16;
  return plain_number_text(value) + (is_whole ? ".0" : "");
}

void check_stacked_pins(const LbrElement& symbol, std::vector<LbrFinding>& findings) {
  for (const std::string& detail : lbr_stacked_pins(symbol))
    findings.push_back(finding("symbol_pins_stacked", "symbol", lbr_attr_json(symbol.attributes, "name"), detail));
}

// One wire, rectangle, circle or polygon directly under the symbol counts as a body; text does
// not.
void check_body(const LbrElement& symbol, std::vector<LbrFinding>& findings) {
  const auto is_body = [](const LbrElement& child) {
    return child.tag == "wire" || child.tag == "rectangle" || child.tag == "circle" || child.tag == "polygon";
  };
  if (std::ranges::any_of(symbol.children, is_body)) return;
  // Strictly more than the limit is let through: without a body, four pins are reported and five
  // are not.
  if (std::ranges::count(symbol.children, "pin", &LbrElement::tag) > kMaxPinsWithoutBody) return;
  findings.push_back(finding("symbol_no_body", "symbol", lbr_attr_json(symbol.attributes, "name"),
                             "symbol has pins but no body graphics (the converter dropped them)"));
}

/// B4 for B4@1 and b4@2.
std::string net_of(const LbrElement& pad) { return ascii_upper(trim(lbr_pad_base(lbr_name(pad)))); }

// Compares each pair of pads once and sorts the close ones into three cases: a join on one net, an
// overlap, or too small a gap. Joins are only counted here and reported together at the end, so
// that a heatsink pad with many vias gives one finding, not dozens.
void check_pads(const LbrElement& package, std::vector<LbrFinding>& findings) {
  std::vector<LbrPadOutline> pads;
  for (const char* tag : {"smd", "pad"})
    for (const LbrElement& pad : lbr_children(package, tag)) pads.emplace_back(pad);

  const Json package_name = lbr_attr_json(package.attributes, "name");
  std::map<std::string, int> joins;  // of pads on one net, by base name
  for (auto a = pads.begin(); a != pads.end(); ++a) {
    for (auto b = a + 1; b != pads.end(); ++b) {
      const double gap = lbr_gap(*a, *b);
      if (!(gap < kMinPadGapMm)) continue;  // nor when a coordinate is "nan"
      const std::string &name = lbr_name(*a->pad), &other_name = lbr_name(*b->pad);
      // The net is compared before the side, so close pads of one net are joins wherever they lie.
      // A pad without a name is on no net: two unnamed pads that overlap are reported, not counted
      // as a join.
      if (!name.empty() && net_of(*a->pad) == net_of(*b->pad)) {
        // This counts pairs, not pads. B4 with B4@1 and B4@2 inside it gives 2 when the two vias
        // are 0.2 mm or more apart, and 3 when they are closer.
        ++joins[net_of(*a->pad)];
      } else if (!lbr_share_a_side(*a->pad, *b->pad)) {
        // Copper on opposite sides of the board can't touch, however much the outlines cross.
        continue;
      } else if (gap < 0) {
        // A negative gap means crossing outlines. Pads that just touch have gap 0 and are reported
        // as a clearance of 0.00 mm.
        findings.push_back(finding("pad_overlap", "package", package_name,
                                   fill("pads {} and {} overlap (copper intersects): a short on the board",
                                        {py_str_literal(name), py_str_literal(other_name)})));
      } else {
        findings.push_back(finding("pad_clearance", "package", package_name,
                                   fill("pads {} and {} are only {} mm apart",
                                        {py_str_literal(name), py_str_literal(other_name), fixed_text(gap, 2)})));
      }
    }
  }
  // The map is ordered, so these findings come sorted by net name, after those on pairs.
  for (const auto& [name, count] : joins) {
    findings.push_back(Json::object(
        {{"code", "heatsink_vias"},
         {"level", "info"},
         {"package", package_name},
         {"detail", fill("{} same-net pad join(s) under {}: heatsink vias (B4@n) on the exposed pad's own net, the "
                         "intended thermal connection",
                         {std::to_string(count), py_str_literal(name)})}}));
  }
}

// Looks for names and descriptions that tell only the class of a part. Both checks run
// independently, so one deviceset can give two findings. The patterns must match the whole text in
// either case: "led" and "Conn_01x04" are reported, "R0805" is not.
void check_names(const LbrElement& deviceset, std::vector<LbrFinding>& findings) {
  // RE2's \d and \w know ASCII only.
  static const RE2 kClassName(
      R"((?i)^(L|R|C|D|LED|Q|Y|X|F|FB|J|Conn_\p{Nd}+x\p{Nd}+.*|Crystal(_[\pL\pM\p{Nd}\p{Pc}]+)?|Resistor|Capacitor|Inductor)$)");
  static const RE2 kClassDescription(
      "(?i)^(inductor|resistor|capacitor|unpolarized capacitor|polarized capacitor|light emitting diode|led|diode|"
      "generic connector.*|four pin crystal.*|crystal)$");

  const std::string& name = lbr_name(deviceset);
  if (RE2::FullMatch(name, kClassName)) {
    findings.push_back(
        finding("generic_deviceset_name", "deviceset", name,
                fill("deviceset is named {}, a class name, not a part; the MPN belongs here", {py_str_literal(name)})));
  }
  const LbrElement* description = lbr_find_child(deviceset.children, "description");
  if (!description) return;
  // Trimmed, because the pattern has no room for the line breaks and indentation that may surround
  // text in XML.
  const std::string text(trim(description->text));
  if (RE2::FullMatch(text, kClassDescription)) {
    findings.push_back(
        finding("generic_description", "deviceset", name,
                fill("description {} says the class, not the part (value, package, maker)", {py_str_literal(text)})));
  }
}

}  // namespace

// Walks the pins in document order and keeps the latest name at each point. Pins A, B and C at one
// point give "A and B", then "B and C": n pins make n - 1 messages, not one for each pair.
std::vector<std::string> lbr_stacked_pins(const LbrElement& symbol) {
  std::vector<std::string> stacked;
  std::map<std::pair<double, double>, std::string> names;  // the latest pin of each point
  for (const LbrElement& pin : lbr_children(symbol, "pin")) {
    // The rounded coordinates are the map's key and are compared exactly. Without rounding, 2.54
    // and 2.5400001 would be two points.
    const double x = round_to(lbr_attr_f64(pin.attributes, "x"), 3);
    const double y = round_to(lbr_attr_f64(pin.attributes, "y"), 3);
    // NaN has no order, so as a key it would break the map's lookups.
    if (std::isnan(x) || std::isnan(y)) continue;
    const std::string& name = lbr_name(pin);
    // `try_emplace` leaves an existing entry alone, so `place->second` is still the earlier pin
    // when the message is made.
    const auto [place, is_free] = names.try_emplace({x, y}, name);
    if (is_free) continue;
    stacked.push_back(
        fill("pins {} and {} sit at the same point ({}, {}); one hides the other",
             {py_str_literal(place->second), py_str_literal(name), lbr_float_text(x), lbr_float_text(y)}));
    place->second = name;
  }
  return stacked;
}

// Reports symbols first, then packages, then devicesets, each in document order. A document
// without a library gives no findings. The tag is checked in each loop because a container may
// hold other elements as well.
std::vector<LbrFinding> lbr_geometry_findings(const LbrElement& root) {
  std::vector<LbrFinding> findings;
  const LbrElement* library = lbr_find_deep(root, "library");
  if (!library) return findings;
  for (const LbrElement& symbol : lbr_contents(*library, "symbols")) {
    if (symbol.tag != "symbol") continue;
    check_stacked_pins(symbol, findings);
    check_body(symbol, findings);
  }
  for (const LbrElement& package : lbr_contents(*library, "packages"))
    if (package.tag == "package") check_pads(package, findings);
  for (const LbrElement& deviceset : lbr_contents(*library, "devicesets"))
    if (deviceset.tag == "deviceset") check_names(deviceset, findings);
  return findings;
}

}  // namespace lbr
