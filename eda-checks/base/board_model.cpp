/*
 * Turns a board's JSON into typed records and derives shapes, labels, layers and groups of pads
 * from them. read_board fills the model in a fixed order: read_all ties each record to its JSON,
 * then a reader fills the typed fields and enters names into tables that all records share. The
 * functions after it only read the model. Some return pointers into its pads, so the model must
 * stay in place and its pads unchanged while such results are in use.
 */
#include "eda-checks/base/board_model.h"

#include <algorithm>
#include <charconv>
#include <numbers>
#include <set>

#include "core/base/text.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/records.h"

namespace eda {
namespace {

// A stack-up with more copper layers than any board has is a mistake in the data.
constexpr std::int64_t kMostCopperLayers = 256;

/// What has rings of its own inside the board is on the outer layers, too.
void add_ring_layers(const Json& record, BoardModel& board) {
  // copper_layer_names may have to rely on the layer table, so a layer that only such rings use
  // must be entered here.
  const auto& rings = record["innerSizes"].members();
  for (const auto& [layer, size] : rings) board.layers.add(layer);
  for (const char* layer : {"F.Cu", "B.Cu"})
    if (!rings.empty()) board.layers.add(layer);
}

void read_pad(const Json& record, BoardModel& board, Pad& pad) {
  add_ring_layers(record, board);
  pad.ref = board.refs.add_value(record["ref"]);
  pad.net = board.nets.add(record_net(record));
  pad.layer = board.layers.add_value(record["layer"]);
  pad.at = record_point(record);
  pad.size_x = pad.number("sizeX");
  pad.size_y = pad.number("sizeY");
  pad.rotation = pad.number("rotation");
  pad.drill = pad.number("drill");
  // At most one of round and octagonal is set; with neither, the pad is treated as a rectangle.
  pad.round = pad.text("shape") == "round" || pad.text("shape") == "circle";
  pad.octagonal = pad.text("shape") == "octagonal";
  const std::string& layer = pad.text("layer");
  pad.on_top = layer == "*.Cu" || layer == "F.Cu";
  pad.on_bottom = layer == "*.Cu" || layer == "B.Cu";
  pad.copper_points = json_point_list(record["copperPoints"]);
}

void read_component(const Json& record, BoardModel& board, Component& component) {
  component.ref = board.refs.add_value(record["ref"]);
  component.at = record_point(record);
  component.rotation = component.number("rotation");
  component.bottom = component.text("side") == "bottom";
  // Only an explicit false clears these flags, so a record that leaves them out counts as fitted,
  // bought, placed and soldered.
  component.fitted = !record["fitted"].is_false();
  component.bought = !record["bought"].is_false();
  component.placed = !record["placed"].is_false();
  component.soldered = !record["soldered"].is_false();
}

NameId part_of(const Json& record, const BoardModel& board) {
  // The designator is looked up, not added, so it has to be in the table by now. One that isn't
  // found becomes 0, the board's own.
  return std::max(board.refs.find(record["ref"].as_text()), 0);
}

void read_track(const Json& record, BoardModel& board, Track& track) {
  track.ref = part_of(record, board);
  track.net = board.nets.add(record_net(record));
  track.layer = board.layers.add_value(record["layer"]);
  track.start = record_point(record["start"]);
  track.end = record_point(record["end"]);
  track.width = track.number("width");
}

void read_arc(const Json& record, BoardModel& board, Arc& arc) {
  arc.ref = part_of(record, board);
  arc.net = board.nets.add(record_net(record));
  arc.layer = board.layers.add_value(record["layer"]);
  arc.center = record_point(record["center"]);
  arc.radius = arc.number("radius");
  arc.start_angle = arc.number("startAngle");
  arc.end_angle = arc.number("endAngle");
  arc.width = arc.number("width");
}

void read_via(const Json& record, BoardModel& board, Via& via) {
  add_ring_layers(record, board);
  via.net = board.nets.add(record_net(record));
  via.at = record_point(record["position"]);
  via.size = via.number("size");
  via.drill = via.number("drill");
}

void read_polygon(const Json& record, BoardModel& board, Polygon& polygon) {
  polygon.ref = part_of(record, board);
  polygon.net = board.nets.add(record_net(record));
  polygon.layer = board.layers.add_value(record["layer"]);
  polygon.points = json_point_list(record["points"]);
}

/// The board's other holes are among its pads already.
void read_part_holes(const Json& records, BoardModel& board) {
  for (const Json& record : records.items()) {
    Pad hole;
    hole.json = &record;
    hole.ref = board.refs.find(record["ref"].as_text());
    const auto is_of_part = [&](const Pad& pad) { return pad.ref == hole.ref; };
    // Skips holes without a known designator and those of parts that have no pads.
    if (hole.ref <= 0 || std::ranges::none_of(board.pads, is_of_part)) continue;
    hole.at = record_point(record);
    // A size equal to the drill makes has_copper false, while both sides still see the hole.
    hole.size_x = hole.size_y = hole.drill = hole.number("drill");
    hole.round = hole.on_top = hole.on_bottom = true;
    if (hole.drill > 0) board.part_holes.push_back(std::move(hole));
  }
}

void read_lines(const Json& records, const BoardModel& board, std::vector<OutlineLine>& lines) {
  for (const Json& record : records.items()) {
    const Ring points = json_point_list(record["points"]);
    const NameId part = part_of(record, board);
    // A line of several points becomes separate pieces that share its width and part.
    for (const auto& [a, b] : line_pieces(points)) lines.push_back({a, b, record["width"].as_double(), part});
  }
}

template <typename Item>
void read_all(const Json& records, BoardModel& board, std::vector<Item>& items,
              void (*read)(const Json&, BoardModel&, Item&)) {
  items.resize(records.items().size());
  for (std::size_t i = 0; i < items.size(); ++i) {
    // The readers fetch their values through this pointer, so it must be set before they run.
    items[i].json = &records[i];
    read(records[i], board, items[i]);
  }
}

}  // namespace

BoardModel read_board(const Json& board) {
  BoardModel model;
  model.json = &board;
  model.outline = board_outline_polygon(board);
  model.outline_box = board_outline_bbox(board);
  for (const Json& cutout : board["outlineCutouts"].items()) model.cutouts.push_back(json_point_list(cutout));
  // No designator is in the table yet, so these lines all get part 0. The milled lines are read
  // after the pads and can name a part.
  read_lines(board["outlineLines"], model, model.outline_lines);
  // Enters the listed layers even if nothing lies on them.
  for (const Json& layer : board["copperLayers"].items()) model.layers.add_value(layer);
  read_all(board["pads"], model, model.pads, read_pad);
  read_part_holes(board["holes"], model);
  read_lines(board["milledLines"], model, model.milled_lines);
  for (const Json& body : board["drawnBodies"].items())
    model.drawn_bodies.push_back({model.refs.find(body["ref"].as_text()), json_point_list(body["points"])});
  read_all(board["components"], model, model.components, read_component);
  // Copper that footprints may hold comes after pads and components, because part_of finds only
  // designators that those have entered.
  read_all(board["tracks"], model, model.tracks, read_track);
  read_all(board["arcs"], model, model.arcs, read_arc);
  read_all(board["vias"], model, model.vias, read_via);
  read_all(board["polygons"], model, model.polygons, read_polygon);
  read_all(board["copperTexts"], model, model.copper_texts, read_polygon);
  return model;
}

// A polygon without a kind counts as a pour, too.
bool is_pour(const Polygon& polygon) { return polygon.text("kind") != "copper"; }

CopperShape pad_copper_shape(const Pad& pad) {
  // Copper points are used as they are, without the pad's place or rotation; fewer than three make
  // no area, and the sizes decide instead.
  if (pad.copper_points.size() > 2) return CopperShape::polygon(pad.copper_points);
  const double c = std::cos(radians(pad.rotation)), s = std::sin(radians(pad.rotation));
  const auto [x, y] = pad.at;
  if (pad.round) {
    const double half_width = std::min(pad.size_x, pad.size_y) / 2;
    // w is half the length of the middle line. A 3 x 1 pad has w = 1 and half width 0.5, so it
    // reaches 1.5 to either side; equal sizes give w = 0, a circle.
    const double w = std::abs(pad.size_x - pad.size_y) / 2;
    if (pad.size_x >= pad.size_y) {
      return CopperShape::stadium({x - w * c, y - w * s}, {x + w * c, y + w * s}, half_width);
    }
    // The longer side is the pad's own y axis here, which the rotation turns to (-s, c).
    return CopperShape::stadium({x + w * s, y - w * c}, {x - w * s, y + w * c}, half_width);
  }
  Ring ring = pad_corners(pad);
  for (Point& corner : ring) corner = {x + corner.x * c - corner.y * s, y + corner.x * s + corner.y * c};
  return CopperShape::polygon(std::move(ring));
}

Ring pad_corners(const Pad& pad) {
  const double hx = pad.size_x / 2, hy = pad.size_y / 2;
  if (!pad.octagonal) return {{-hx, -hy}, {hx, -hy}, {hx, hy}, {-hx, hy}};
  // A 2 x 2 pad is cut by 0.586, which leaves straight sides of 0.828, as long as the slanted
  // ones. In an oblong pad the shorter side sets the cut, and the long sides stay longer.
  const double cut = std::min(pad.size_x, pad.size_y) / (2 + std::numbers::sqrt2);  // all sides are equal then
  return {{cut - hx, -hy}, {hx - cut, -hy}, {hx, cut - hy},  {hx, hy - cut},
          {hx - cut, hy},  {cut - hx, hy},  {-hx, hy - cut}, {-hx, cut - hy}};
}

Box pad_rect_bounds(const Pad& pad) { return turned_rect_bounds(pad.at, pad.size_x, pad.size_y, pad.rotation); }

Box pad_bounds(const Pad& pad) { return joined(pad_rect_bounds(pad), ring_bounds(pad.copper_points)); }

bool is_through_pad(const Pad& pad) { return (pad.on_top && pad.on_bottom) || pad.drill > 0; }

// The roundness is a percentage of half the shorter side: 50 on a 1 x 2 pad gives 0.25.
double corner_radius(const Pad& pad) { return pad.number("roundness") / 100 * std::min(pad.size_x, pad.size_y) / 2; }

Point hole_center(const Pad& pad) {
  const Json& place = (*pad.json)["holeAt"];
  return place.is_array() ? json_xy(place) : pad.at;
}

Pad pad_on_layer(const Pad& pad, std::string_view layer) {
  const Json& size = (*pad.json)["innerSizes"][layer];
  // Without a size of its own on this layer the pad keeps its full shape.
  if (!size.is_number()) return pad;
  Pad ring = pad;
  ring.at = hole_center(pad);
  ring.size_x = ring.size_y = size.as_double();
  ring.rotation = 0;
  ring.round = true;
  ring.octagonal = false;
  // pad_copper_shape prefers drawn copper to the sizes, so points left here would hide the ring.
  ring.copper_points.clear();
  return ring;
}

Via via_on_layer(const Via& via, std::string_view layer) {
  Via ring = via;
  // The via's own size is the fallback for layers without an entry.
  ring.size = (*via.json)["innerSizes"][layer].as_double(via.size);
  return ring;
}

std::string pad_label(const BoardModel& board, const Pad& pad) { return board.ref(pad) + "." + pad.name(); }

const Pad* find_named_pad(const BoardModel& board, std::string_view label) {
  for (const Pad& pad : board.pads) {
    // Cheap tests first: planners look up every pad of a part in turn.
    const std::string& ref = board.ref(pad);
    // The length test comes first because it keeps label[ref.size()] in range. The dot keeps "U1"
    // from matching "U10.3".
    if (label.size() <= ref.size() || label[ref.size()] != '.' || !label.starts_with(ref)) continue;
    if (label.substr(ref.size() + 1) == pad.name()) return &pad;
  }
  // Runs only after all pads failed the exact test, so that an exact label wins over an earlier
  // pad that differs in case.
  const auto found =
      std::ranges::find_if(board.pads, [&](const Pad& pad) { return ascii_iequals(label, pad_label(board, pad)); });
  return found == board.pads.end() ? nullptr : &*found;
}

bool is_copper_layer(std::string_view layer) {
  return layer == "F.Cu" || layer == "B.Cu" || (layer.starts_with("In") && layer.ends_with(".Cu"));
}

std::optional<std::uint32_t> inner_layer_number(std::string_view layer) {
  // Six characters are the least that leave a digit: "In1.Cu" has one, "In.Cu" none.
  if (!layer.starts_with("In") || !layer.ends_with(".Cu") || layer.size() < 6) return std::nullopt;
  std::string_view digits = layer.substr(2, layer.size() - 5);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  // The number must fill the whole middle: "In1x.Cu" stops early and, like a number too large for
  // 32 bits, gives nothing.
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  return number;
}

std::vector<std::string> copper_layer_names(const BoardModel& board, const Json& stack) {
  // The set drops duplicates and sorts by number, so that In2.Cu comes before In10.Cu.
  std::set<std::uint32_t> inner;
  const std::int64_t count = stack["copperLayers"].as_int();
  if (count >= 2 && count <= kMostCopperLayers) {
    // The count includes both outer layers: 4 gives In1 and In2, and 2 gives no inner layer.
    for (std::uint32_t k = 1; k + 1 < count; ++k) inner.insert(k);
  } else {
    for (int id = 1; id < board.layers.size(); ++id) {
      if (const auto number = inner_layer_number(board.layers.text(id))) inner.insert(*number);
    }
  }
  std::vector<std::string> names{"F.Cu"};
  for (const std::uint32_t k : inner) names.push_back("In" + std::to_string(k) + ".Cu");
  names.push_back("B.Cu");
  return names;
}

double arc_sweep(const Arc& arc) {
  const double turn = arc.end_angle - arc.start_angle;
  // An arc from 350 to 10 has a turn of -340 and so a sweep of 20.
  const double sweep = turn > 0 ? turn : turn + 360;
  // NaN becomes 0 because arc_points converts the sweep to an int, which is undefined for NaN.
  return std::isnan(sweep) ? 0 : std::clamp(sweep, 0.0, 360.0);
}

std::vector<Point> arc_points(const Arc& arc, double most_degrees) {
  const double sweep = arc_sweep(arc);
  // A sweep of 95 in steps of at most 10 gives 10 chords of 9.5 degrees and 11 points. An empty
  // sweep still gives one chord, with both ends at the same point. most_degrees must be above 0.
  const int chords = std::max(1, static_cast<int>(std::ceil(sweep / most_degrees)));
  std::vector<Point> points;
  for (int k = 0; k <= chords; ++k) {
    points.push_back(circle_point(arc.center, arc.radius, arc.start_angle + sweep * k / chords));
  }
  return points;
}

std::vector<Ring> pour_cutouts(const BoardModel& board, std::string_view layer) {
  std::vector<Ring> cutouts;
  for (const Json& cutout : (*board.json)["pourCutouts"].items()) {
    // Layer names are compared exactly, so a cutout on "*.Cu" isn't found for "F.Cu".
    if (cutout["layer"].as_text() == layer) cutouts.push_back(json_point_list(cutout["points"]));
  }
  return cutouts;
}

ByName<std::vector<const Pad*>> pads_by_ref(const BoardModel& board) {
  ByName<std::vector<const Pad*>> pads(board.refs);
  for (const Pad& pad : board.pads) pads[pad.ref].push_back(&pad);
  return pads;
}

std::vector<const Pad*> soldered_pads(std::vector<const Pad*> of_part) {
  constexpr double kThinnestPin = 0.5;  // mm; of its hole
  // The lands are copied out first, since of_part itself is thinned below.
  std::vector<const Pad*> lands = of_part;
  std::erase_if(lands, [](const Pad* pad) { return pad->drill > 0; });
  std::erase_if(of_part, [&](const Pad* pad) {
    const auto holds = [&](const Pad* land) {
      return probe_segment_distance(pad_copper_shape(*land), pad->at, pad->at) <= 0;
    };
    // A 0.3 hole whose centre lies on a land is dropped; the same hole beside the lands stays, and
    // so does a 1.0 hole within one.
    return pad->drill > 0 && pad->drill < kThinnestPin && std::ranges::any_of(lands, holds);
  });
  return of_part;
}

bool has_pins(const std::vector<const Pad*>& of_part) {
  // Without this filter, a part with small holes in a large land would seem to have pins.
  return std::ranges::any_of(soldered_pads(of_part), [](const Pad* pad) { return pad->drill > 0; });
}

ByName<std::vector<const Pad*>> pads_by_net(const BoardModel& board) {
  ByName<std::vector<const Pad*>> pads(board.nets);
  // Pads without a net share number 0; grouped, they would look connected to each other.
  for (const Pad& pad : board.pads)
    if (pad.net > 0) pads[pad.net].push_back(&pad);
  return pads;
}

}  // namespace eda
