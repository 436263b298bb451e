// Layers of the board as AutoCAD R12 drawings, one text for each layer.
//
// A drawing is made of groups, each a line with a code and a line with a value. The codes used here: 0 begins
// something, 8 names its layer, 10 and 20 are a point, 11 and 21 another one, 40 and 41 radii or widths, 42 a bulge, 50
// and 51 angles, 66 and 70 flags.

#include <algorithm>
#include <limits>
#include <optional>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/slots.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr std::size_t kMostLayers = 256;  // no tool has more
constexpr double kInchesPerMm = 1 / 25.4;
/// Lines that end this close to each other are joined.
constexpr double kJoinedMm = 0.01;

constexpr std::string_view kHint =
    "Written from the board model, not the tool's own exporter: outline, tracks, arcs, pads, vias and pours (texts are "
    "not drawn). Edge.Cuts with contours:true is one closed polyline, what CAM and laser tools want. poursAsDrawn "
    "lists layers whose pours are the outlines as drawn, not the copper poured: pass pours (pour_state) for the real "
    "copper.";

struct Vertex {
  Point at;
  /// The tangent of a quarter of the angle that the line to the next vertex turns by.
  double bulge = 0;
};

double bulge_of(double sweep) { return std::tan(radians(sweep) / 4); }

/// An arc up to its end, which the next vertex stands for. Two vertices at one place would tell no circle.
void append_arc(std::vector<Vertex>& vertices, Point center, Point start, double sweep) {
  if (std::abs(sweep) < 360) {
    vertices.push_back({start, bulge_of(sweep)});
    return;
  }
  const double half = bulge_of(sweep / 2);
  vertices.push_back({start, half});
  vertices.push_back({{2 * center.x - start.x, 2 * center.y - start.y}, half});
}

class DxfLayerWriter {
 public:
  /// The layer's name stands on every entity, so it has to stay on its line.
  DxfLayerWriter(std::string_view layer, double scale) : layer_(layer), scale_(scale) {
    std::replace_if(
        layer_.begin(), layer_.end(), [](char c) { return c == '\n' || c == '\r'; }, '_');
  }

  void line(Point a, Point b) {
    begin("LINE");
    point(10, a);
    point(11, b);
  }

  void arc(Point center, double radius, double from, double to) {
    begin("ARC");
    point(10, center);
    length(40, radius);
    group(50, fixed_text(from, 6));
    group(51, fixed_text(to, 6));
  }

  void circle(Point center, double radius) {
    begin("CIRCLE");
    point(10, center);
    length(40, radius);
  }

  void polyline(const std::vector<Vertex>& vertices, bool closed, double width) {
    begin("POLYLINE");
    group(66, "1");
    group(70, closed ? "1" : "0");
    length(40, width);
    length(41, width);
    for (const Vertex& vertex : vertices) {
      group(0, "VERTEX");
      group(8, layer_);
      point(10, vertex.at);
      if (vertex.bulge != 0) group(42, fixed_text(vertex.bulge, 6));
    }
    group(0, "SEQEND");
  }

  void thin_line(const Ring& points, bool closed) {
    std::vector<Vertex> vertices;
    for (const Point p : points) vertices.push_back({p});
    polyline(vertices, closed, 0);
  }

  /// A closed line without width; nothing for fewer than three points.
  void ring(const Ring& points) {
    if (points.size() > 2) thin_line(points, true);
  }

  std::int64_t entities() const { return entities_; }
  std::string file_text(std::string_view units_code) const {
    return fill(
        "0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\nAC1009\n9\n$INSUNITS\n70\n{}\n0\nENDSEC\n0\nSECTION\n2\nENTITIES\n{}"
        "0\nENDSEC\n0\nEOF\n",
        {units_code, text_});
  }

 private:
  void begin(std::string_view entity) {
    group(0, entity);
    group(8, layer_);
    ++entities_;
  }
  void group(int code, std::string_view value) {
    text_.append(std::to_string(code)).append("\n").append(value).append("\n");
  }
  void length(int code, double mm) { group(code, fixed_text(mm * scale_, 6)); }
  void point(int code, Point p) {
    length(code, p.x);
    length(code + 10, p.y);
  }

  std::string layer_;
  double scale_;
  std::string text_;
  std::int64_t entities_ = 0;
};

bool is_arc(const Json& edge) { return edge["kind"].as_text() == "arc"; }

/// Whether each edge starts where the one before it ended.
bool is_closed(const Json::Array& edges) {
  for (std::size_t i = 0; i < edges.size(); ++i) {
    const Json &end = edges[i]["end"], &next = edges[(i + 1) % edges.size()]["start"];
    if (end.is_array() && distance(json_xy(end), json_xy(next)) > kJoinedMm) return false;
  }
  return !edges.empty();
}

void draw_outline(DxfLayerWriter& out, const BoardModel& board, bool contours) {
  const Json::Array& edges = (*board.json)["outlineEdges"].items();
  if (contours && is_closed(edges)) {
    std::vector<Vertex> vertices;
    for (const Json& edge : edges) {
      const Point start = json_xy(edge["start"]);
      if (is_arc(edge)) {
        const double sweep = outline_arc_sweep(edge);
        append_arc(vertices, json_xy(edge["center"]), start, outline_arc_is_clockwise(edge) ? -sweep : sweep);
      } else {
        vertices.push_back({start});
      }
    }
    out.polyline(vertices, true, 0);
  } else {
    for (const Json& edge : edges) {
      if (is_arc(edge)) {
        out.arc(json_xy(edge["center"]), edge["radius"].as_double(), edge["angle1"].as_double(),
                edge["angle2"].as_double());
      } else {
        out.line(json_xy(edge["start"]), json_xy(edge["end"]));
      }
    }
  }
  const BoardCuts cuts = board_cuts(board);
  for (const Ring& cutout : cuts.cutouts) out.ring(cutout);
  for (const Ring& line : cuts.across) out.thin_line(line, false);
}

/// What a requested name stands for, apart from the outline.
struct DrawnLayer {
  std::string name;
  bool copper = false;
  std::optional<std::int64_t> number;  // `layerId` of what is on it

  /// Whether a track or an arc is on it.
  bool holds(const BoardRecord& shape) const {
    if ((*shape.json)["layer"].is_text() && shape.text("layer") == name) return true;
    const Json& id = (*shape.json)["layerId"];
    return number && id.is_integer() && id.as_int() == *number;
  }
};

/// A sign may stand before the number: "M+3" is M3.
std::optional<std::int64_t> number_after(std::string_view name, std::string_view prefix) {
  if (!name.starts_with(prefix)) return std::nullopt;
  std::string_view digits = name.substr(prefix.size());
  if (digits.starts_with('+') && !digits.starts_with("+-")) digits.remove_prefix(1);
  return parse_integer(digits);
}

/// The editor's number for a layer that has one: M1 to M32, or Mechanical1, are 57 to 88, and L21 is 21.
std::optional<std::int64_t> layer_number(std::string_view name) {
  static constexpr std::pair<std::string_view, std::int64_t> kNamed[] = {
      {"F.SilkS", 33}, {"F.Silkscreen", 33}, {"B.SilkS", 34}, {"B.Silkscreen", 34},
      {"F.Paste", 35}, {"B.Paste", 36},      {"F.Mask", 37},  {"B.Mask", 38}};
  for (const auto& [named, number] : kNamed)
    if (name == named) return number;
  const auto mechanical = number_after(name, name.starts_with("Mechanical") ? "Mechanical" : "M");
  if (mechanical) return *mechanical >= 1 && *mechanical <= 32 ? std::optional(56 + *mechanical) : std::nullopt;
  return number_after(name, "L");
}

/// Of a copper layer that isn't there, a file would show the rings of all through holes.
bool has_copper_layer(const BoardModel& board, const std::string& name) {
  const Json& layers = (*board.json)["copperLayers"];
  return is_copper_layer(name) && (!layers.is_array() || std::ranges::count(layers.items(), Json(name)) > 0);
}

/// Nothing for a name that is no layer and that nothing on the board bears.
std::optional<DrawnLayer> find_layer(const BoardModel& board, const std::string& name) {
  DrawnLayer layer{name, is_copper_layer(name), std::nullopt};
  if (!layer.copper) layer.number = layer_number(name);
  const auto bears_name = [&](const auto& shape) { return layer.holds(shape); };
  const bool known = has_copper_layer(board, name) || layer.number || std::ranges::any_of(board.tracks, bears_name) ||
                     std::ranges::any_of(board.arcs, bears_name);
  return known ? std::optional(layer) : std::nullopt;
}

void draw_lines(DxfLayerWriter& out, const BoardModel& board, const DrawnLayer& layer) {
  for (const Track& track : board.tracks) {
    if (!layer.holds(track)) continue;
    if (distance(track.start, track.end) > 0)
      out.polyline({{track.start}, {track.end}}, false, track.width);
    else  // a dot, such as a fiducial mark; a polyline without length shows nothing
      out.circle(track.start, track.width / 2);
  }
  for (const Arc& arc : board.arcs) {
    if (!layer.holds(arc)) continue;
    const double sweep = arc_sweep(arc);
    std::vector<Vertex> vertices;
    append_arc(vertices, arc.center, circle_point(arc.center, arc.radius, arc.start_angle), sweep);
    vertices.push_back({circle_point(arc.center, arc.radius, arc.start_angle + sweep)});
    out.polyline(vertices, false, arc.width);
  }
}

void draw_pad(DxfLayerWriter& out, const Pad& pad) {
  if (pad.copper_points.size() > 2) return out.ring(pad.copper_points);
  const double w = pad.size_x, h = pad.size_y;
  if (pad.round && std::abs(w - h) < 1e-6) return out.circle(pad.at, w / 2);
  std::vector<Vertex> vertices;
  if (const double r = corner_radius(pad); !pad.round && r > 0) {
    constexpr double kQuarter = 0.41421356237309503;  // the bulge of a quarter of a circle
    const double x = w / 2, y = h / 2;
    vertices = {{{r - x, -y}}, {{x - r, -y}, kQuarter}, {{x, r - y}},  {{x, y - r}, kQuarter},
                {{x - r, y}},  {{r - x, y}, kQuarter},  {{-x, y - r}}, {{-x, r - y}, kQuarter}};
  } else if (!pad.round) {
    for (const Point corner : pad_corners(pad)) vertices.push_back({corner});
  } else {
    const double a = std::abs(w - h) / 2, r = std::min(w, h) / 2;
    if (w > h) {
      vertices = {{{-a, -r}}, {{a, -r}, 1}, {{a, r}}, {{-a, r}, 1}};
    } else {
      vertices = {{{r, -a}}, {{r, a}, 1}, {{-r, a}}, {{-r, -a}, 1}};
    }
  }
  for (Vertex& vertex : vertices) {
    const Point p = turned(vertex.at, pad.rotation);
    vertex.at = {pad.at.x + p.x, pad.at.y + p.y};
  }
  out.polyline(vertices, true, 0);
}

/// How deep a copper layer lies: F.Cu, In1.Cu ... B.Cu.
std::uint32_t depth(std::string_view layer) {
  constexpr std::uint32_t kBottom = std::numeric_limits<std::uint32_t>::max();
  return layer == "F.Cu" ? 0 : layer == "B.Cu" ? kBottom : inner_layer_number(layer).value_or(kBottom);
}

/// A via's `layers` are the first and the last that it joins.
bool via_reaches(const Via& via, std::string_view layer) {
  const Json& layers = (*via.json)["layers"];
  if (layers.empty()) return false;
  const std::uint32_t a = depth(layers.items().front().as_text()), b = depth(layers.items().back().as_text());
  return std::min(a, b) <= depth(layer) && depth(layer) <= std::max(a, b);
}

bool has_fills(const Json::Array& pours, std::string_view layer) {
  return std::ranges::any_of(
      pours, [&](const Json& pour) { return pour["layer"].as_text() == layer && !pour["fills"].empty(); });
}

void draw_fills(DxfLayerWriter& out, const Json::Array& pours, std::string_view layer) {
  for (const Json& pour : pours) {
    if (pour["layer"].as_text() != layer) continue;
    for (const Json& fill : pour["fills"].items()) {
      out.ring(json_point_list(fill["outline"]));
      for (const Json& hole : fill["holes"].items()) out.ring(json_point_list(hole));
    }
  }
}

void draw_copper(DxfLayerWriter& out, const BoardModel& board, const Json::Array& pours, const std::string& layer) {
  for (const Pad& pad : board.pads) {
    if (board.layer(pad) != layer && board.layer(pad) != "*.Cu") continue;
    if (const Pad there = pad_on_layer(pad, layer); has_copper(there)) draw_pad(out, there);
  }
  for (const Via& via : board.vias) {
    const Via there = via_on_layer(via, layer);
    if (via_reaches(via, layer) && has_copper(there)) out.circle(via.at, there.size / 2);
  }
  draw_fills(out, pours, layer);
  const bool poured = has_fills(pours, layer);
  for (const Polygon& polygon : board.polygons)
    if (board.layer(polygon) == layer && !(poured && is_pour(polygon))) out.ring(polygon.points);
}

/// The layer's name as part of a file's name, which must not lead elsewhere.
std::string file_name(std::string_view layer) {
  std::string name(layer);
  for (char& c : name)
    if (static_cast<unsigned char>(c) < ' ' || contains(".<>:\"/\\|?*", {&c, 1})) c = '_';
  return name + ".dxf";
}

/// Layers whose pours were drawn by their edges, since their copper isn't known.
Json pours_as_drawn(const BoardModel& board, const Json::Array& pours, const std::vector<std::string>& layers) {
  Json names = Json::array();
  for (const std::string& layer : layers) {
    const bool drawn = std::ranges::any_of(
        board.polygons, [&](const Polygon& polygon) { return is_pour(polygon) && board.layer(polygon) == layer; });
    if (drawn && !has_fills(pours, layer)) names.push_back(layer);
  }
  return names;
}

}  // namespace

Json engine_export_dxf(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const std::vector<std::string> layers = texts_arg(input.args(), "layers");
  if (layers.empty()) return engine_fail("bad_args", "args.layers is required: [\"Edge.Cuts\", \"F.Cu\", ...]");
  if (layers.size() > kMostLayers) return engine_fail("bad_args", "args.layers names more layers than a board has");

  const Json::Array& pours = engine_pours(input);
  const bool inches = exact_word(input.args(), "units", {"mm", "in"}) == "in",
             contours = input.args()["contours"].is_true();
  Json files = Json::array(), unknown = Json::array();
  for (const std::string& name : layers) {
    DxfLayerWriter out(name, inches ? kInchesPerMm : 1);
    if (name == "Edge.Cuts") {
      draw_outline(out, board, contours);
    } else if (const auto layer = find_layer(board, name)) {
      draw_lines(out, board, *layer);
      if (layer->copper) draw_copper(out, board, pours, name);
    } else {
      unknown.push_back(name);
      continue;
    }
    files.push_back(Json::object({{"layer", name},
                                  {"name", file_name(name)},
                                  {"entities", out.entities()},
                                  {"text", out.file_text(inches ? "1" : "4")}}));
  }
  return Json::object({{"success", unknown.empty() && !files.empty()},
                       {"files", files},
                       {"unknownLayers", unknown},
                       {"units", inches ? "in" : "mm"},
                       {"writtenFrom", "board model"},
                       {"poursAsDrawn", pours_as_drawn(board, pours, layers)},
                       {"_hint", kHint}});
}

}  // namespace eda
