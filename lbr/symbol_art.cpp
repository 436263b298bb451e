/*
 * Fits outline artwork from KiCad symbol text into the symbols of a component, and adds or removes
 * the texts that show a parameter on the sheet. The KiCad text is searched by pattern: a rectangle
 * gives the source box and the polylines give the strokes. The body of a target symbol is measured
 * first, because both the removal of older art and the scaling depend on that box; then the
 * strokes are mapped box to box and added as wires. Both entry points start from the symbols that
 * the component's gates name, and edit what lbr_own_symbol returns for them.
 */
#include "lbr/symbol_art.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

// Serves twice: as the least divisor for a source box without width or height, and as the length
// below which a mapped segment is dropped.
constexpr double kSmallestSide = 1e-9;
// How far a wire may be off the body's edge and still count as part of it.
constexpr double kOnEdge = 1e-6;

/// From the opening parenthesis at `begin` to the one that closes it, or to the end.
std::string_view parenthesised(std::string_view text, std::size_t begin) {
  // For "(a (b) c) d" read from 0, the depth goes 1, 2, 1, 0 and the answer is "(a (b) c)".
  int depth = 0;
  for (std::size_t i = begin; i < text.size(); ++i) {
    if (text[i] == '(') ++depth;
    if (text[i] == ')' && --depth == 0) return text.substr(begin, i + 1 - begin);
  }
  return text.substr(begin);
}

// The patterns also match texts such as "-" or "1.2.3", so a match alone does not prove that there
// is a number.
std::optional<LbrPoint> read_point(std::string_view x, std::string_view y) {
  const std::optional<double> x_number = parse_number(x), y_number = parse_number(y);
  return x_number && y_number ? std::optional(LbrPoint{*x_number, *y_number}) : std::nullopt;
}

LbrBox read_body(std::string_view symbol) {
  // Static, so that the pattern is compiled once. The first rectangle in the block counts, also
  // when it stands in a nested unit of the symbol.
  static const re2::RE2 kRectangle(
      R"(\(rectangle\s*\(start\s+([-\d.]+)\s+([-\d.]+)\)\s*\(end\s+([-\d.]+)\s+([-\d.]+)\))");
  std::string x1, y1, x2, y2;
  LbrBox body;
  if (!re2::RE2::PartialMatch(re2::StringPiece(symbol.data(), symbol.size()), kRectangle, &x1, &y1, &x2, &y2))
    return body;
  const std::optional<LbrPoint> start = read_point(x1, y1), end = read_point(x2, y2);
  if (!start || !end) return body;
  body.add(*start);
  body.add(*end);
  return body;
}

std::vector<LbrPoint> read_points(std::string_view polyline) {
  static const re2::RE2 kPoint(R"(\(xy\s+([-\d.]+)\s+([-\d.]+)\))");
  std::vector<LbrPoint> points;
  re2::StringPiece rest(polyline.data(), polyline.size());
  std::string x, y;
  // Each match moves `rest` past itself, which ends the loop and keeps the points in the order of
  // the text.
  while (re2::RE2::FindAndConsume(&rest, kPoint, &x, &y))
    if (const auto point = read_point(x, y)) points.push_back(*point);
  return points;
}

bool is_on_symbol_layer(const LbrElement& element) {
  const std::string* layer = lbr_attr(element.attributes, "layer");
  return layer && *layer == kSymbolLayer;
}

LbrPoint read_corner(const LbrElement& element, std::string_view x_key, std::string_view y_key) {
  return {lbr_attr_f64(element.attributes, x_key), lbr_attr_f64(element.attributes, y_key)};
}

// Pins and texts do not count towards the body. The box stays empty when nothing suitable is on
// the symbol layer, and lbr_add_symbol_art refuses such a symbol.
LbrBox measure_body(const LbrElement& symbol) {
  LbrBox body;
  for (const LbrElement& child : symbol.children) {
    if ((child.tag != "wire" && child.tag != "rectangle") || !is_on_symbol_layer(child)) continue;
    body.add(read_corner(child, "x1", "y1"));
    body.add(read_corner(child, "x2", "y2"));
  }
  return body;
}

// The wire has to be upright at the body's left or right x, or level at its bottom or top y. In a
// body from -5 to 5, a wire from (-5,-3) to (-5,3) is an edge, while one from (-5,0) to (0,0) is
// art.
bool lies_on_edge(const LbrElement& wire, const LbrBox& body) {
  const LbrPoint from = read_corner(wire, "x1", "y1"), to = read_corner(wire, "x2", "y2");
  const auto meets = [](double a, double b) { return std::abs(a - b) < kOnEdge; };
  return (meets(from.x, to.x) && (meets(from.x, body.low().x) || meets(from.x, body.high().x))) ||
         (meets(from.y, to.y) && (meets(from.y, body.low().y) || meets(from.y, body.high().y)));
}

// Rectangles on the symbol layer stay, so a body drawn as one rectangle survives as well as one
// drawn with four wires.
std::size_t remove_art(LbrElement& symbol, const LbrBox& body) {
  return symbol.children.remove_if([&](const LbrElement& child) {
    return is_on_symbol_layer(child) && (lbr_is_polygon(child) || (child.tag == "wire" && !lies_on_edge(child, body)));
  });
}

/// Lays one box onto another. The y axis points up in both.
struct Mapping {
  // The axes have separate scales, so the art is stretched when the two boxes differ in shape.
  LbrPoint from, to, scale;

  Mapping(const LbrBox& source, const LbrBox& target) : from(source.low()), to(target.low()) {
    const LbrPoint source_high = source.high(), target_high = target.high();
    scale = {(target_high.x - to.x) / std::fmax(source_high.x - from.x, kSmallestSide),
             (target_high.y - to.y) / std::fmax(source_high.y - from.y, kSmallestSide)};
  }
};

// With a source from -10 to 10 and a target from -5 to 5 the scale is 0.5, and 10 becomes (10 +
// 10) * 0.5 - 5 = 5.
LbrPoint lbr_map_point(LbrPoint point, const Mapping& mapping) {
  return {(point.x - mapping.from.x) * mapping.scale.x + mapping.to.x,
          (point.y - mapping.from.y) * mapping.scale.y + mapping.to.y};
}

std::size_t draw_art(LbrElement& symbol, const LbrSymbolArt& art, const Mapping& mapping) {
  std::size_t lines = 0;
  for (const std::vector<LbrPoint>& polyline : art.polylines) {
    for (std::size_t i = 1; i < polyline.size(); ++i) {
      const LbrPoint from = lbr_map_point(polyline[i - 1], mapping), to = lbr_map_point(polyline[i], mapping);
      // A segment that shrinks to a point is neither drawn nor counted.
      if (std::abs(from.x - to.x) + std::abs(from.y - to.y) < kSmallestSide) continue;
      symbol.children.push_back(lbr_wire(from, to, {0.1524, kSymbolLayer}));
      ++lines;
    }
  }
  return lines;
}

/// Below the drawing's lowest point, and below the texts that stand there already.
LbrPoint place_below(const LbrElement& symbol) {
  LbrBox drawing;
  int shown = 0;
  for (const LbrElement& child : symbol.children) {
    // Wires have two pairs of coordinates, texts and pins have one. A pair that is missing or
    // unreadable adds nothing to the box.
    for (const auto& [x_key, y_key] : {std::pair("x1", "y1"), std::pair("x2", "y2"), std::pair("x", "y")}) {
      const auto x = parse_float(lbr_attr_text(child.attributes, x_key));
      const auto y = parse_float(lbr_attr_text(child.attributes, y_key));
      if (x && y) drawing.add({*x, *y});
    }
    // Counts the placeholder texts wherever they stand in the symbol.
    if (child.tag == "text" && child.text.starts_with('>')) ++shown;
  }
  const LbrPoint base = drawing.empty() ? LbrPoint{} : drawing.low();
  // With the lowest point at -7.62 and two placeholders, the next text goes to -7.62 - 5.08 =
  // -12.7.
  return {base.x, base.y - 2.54 * shown};
}

}  // namespace

LbrSymbolArt lbr_kicad_symbol_art(std::string_view kicad_text, std::string_view symbol) {
  LbrSymbolArt art;
  // The closing quote is part of the search, so that LM358 does not find LM358A.
  const std::size_t begin = kicad_text.find(fill("(symbol \"{}\"", {symbol}));
  if (begin == std::string_view::npos) return art;
  const std::string_view block = parenthesised(kicad_text, begin);
  art.body = read_body(block);
  for (std::size_t at = block.find("(polyline"); at != std::string_view::npos;) {
    const std::string_view polyline = parenthesised(block, at);
    std::vector<LbrPoint> points = read_points(polyline);
    if (points.size() >= 2) art.polylines.push_back(std::move(points));
    // Goes on behind the polyline just read. One that is never closed reaches to the end of the
    // block, and the search then ends.
    at = block.find("(polyline", at + polyline.size());
  }
  return art;
}

Json lbr_add_symbol_art(LbrElement& root, std::string_view component, std::string_view kicad_text, bool clear) {
  const LbrGateSymbols gates = lbr_deviceset_gate_symbols(root, component);
  LbrSymbolArt art = lbr_kicad_symbol_art(kicad_text, gates.component);
  // The second try uses the name as the caller wrote it. An empty body stands for a symbol that
  // was not found as well as for one without a readable rectangle.
  if (art.body.empty()) art = lbr_kicad_symbol_art(kicad_text, component);
  if (art.body.empty())
    throw LbrError::refused(fill("no (rectangle ...) body for symbol {} in the .kicad_sym", {gates.component}));
  if (art.polylines.empty())
    throw LbrError::refused(
        fill("no polylines in symbol {}: bake the outline first (zurn-symbol create --outline-svg "
             "<mpn>-3d-outline-heavy.svg --outline-name none)",
             {gates.component}));

  LbrElement& symbols = lbr_container_elem(lbr_library_elem(root), "symbols");
  std::size_t lines = 0, removed = 0, points = 0;
  Json body_mil;
  std::map<std::string, LbrElement*> drawn;  // by the names that the gates had
  for (const std::string& name : gates.symbols) {
    const bool is_first = !drawn.contains(name);
    // A gate may name a symbol that the library lacks; it is passed over and does not enter
    // `drawn`.
    if (is_first && !lbr_find_named(symbols.children, "symbol", name)) continue;
    if (is_first) drawn[name] = &lbr_own_symbol(root, gates.component, name);
    // The art stands once in a symbol that several gates draw, but callers count a pass for each gate. The later ones
    // go through a copy that is dropped.
    LbrElement again = *drawn[name];
    LbrElement& symbol = is_first ? *drawn[name] : again;
    // Must come before remove_art, which needs the box to tell the edges from the art.
    const LbrBox body = measure_body(symbol);
    if (body.empty())
      throw LbrError::refused(fill("symbol {} has no body (no lines on the symbol layer) to fit the art to", {name}));
    if (clear) removed += remove_art(symbol, body);
    // Without `clear` a shared symbol is counted once. With it, two gates that share a symbol and
    // art of 10 segments give 20 lines, though the symbol holds 10.
    if (clear || is_first) lines += draw_art(symbol, art, Mapping(art.body, body));
    // The last gate whose symbol was found decides what the answer tells.
    body_mil = lbr_box_in_mil(body);
  }
  for (const std::vector<LbrPoint>& polyline : art.polylines) points += polyline.size();
  return Json::object({{"component", gates.component},
                       {"polylines", art.polylines.size()},
                       {"points", points},
                       {"lines", lines},
                       {"removed", removed},
                       {"bodyRectMil", body_mil}});
}

Json lbr_set_visibility(LbrElement& root, std::string_view component, std::string_view parameter, bool visible) {
  const LbrGateSymbols gates = lbr_deviceset_gate_symbols(root, component);
  // Leading '>' signs are dropped, so ">mpn" and "MPN" both give "MPN". The min keeps substr in
  // range when there is nothing else in the text.
  const std::string name = upper(parameter.substr(std::min(parameter.find_first_not_of('>'), parameter.size())));
  const auto shows_it = [&](const LbrElement& child) {
    return child.tag == "text" && ascii_iequals(child.text, ">" + name);
  };
  LbrElement& symbols = lbr_container_elem(lbr_library_elem(root), "symbols");
  Json changed = Json::array();
  std::set<std::string> seen;
  for (const std::string& symbol_name : gates.symbols) {
    // A symbol that several gates draw is handled once.
    if (!seen.insert(symbol_name).second) continue;
    LbrElement* symbol = lbr_find_named(symbols.children, "symbol", symbol_name);
    // A symbol that is already in the wanted state is skipped before lbr_own_symbol is asked for
    // it, and is not listed as changed.
    if (!symbol || std::ranges::any_of(symbol->children, shows_it) == visible) continue;
    symbol = &lbr_own_symbol(root, gates.component, symbol_name);
    if (visible)
      symbol->children.push_back(lbr_text(place_below(*symbol), 1.778, "97", ">" + name));
    else
      symbol->children.remove_if(shows_it);
    // The name comes from the symbol that was edited, not from the gate's list.
    changed.push_back(lbr_name(*symbol));
  }
  return Json::object(
      {{"component", gates.component}, {"parameter", name}, {"visible", visible}, {"symbolsChanged", changed}});
}

}  // namespace lbr
