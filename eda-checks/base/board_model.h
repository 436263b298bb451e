// The board as the checks see it: the JSON model read once into typed records,
// with designators, nets and layers as numbers of a name table.
//
// Records keep a reference to their JSON record for members that only one check
// reads, so the JSON model must outlive the board model.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"
#include "eda-checks/base/name_table.h"

namespace eda {

struct BoardRecord {
  const Json* json = nullptr;  // never null in a board that was read

  const std::string& text(std::string_view key) const { return (*json)[key].as_text(); }
  double number(std::string_view key) const { return (*json)[key].as_double(); }
};

struct Pad : BoardRecord {
  NameId ref = 0, net = 0, layer = 0;
  Point at;
  double size_x = 0, size_y = 0, rotation = 0, drill = 0;
  bool round = false, octagonal = false;
  bool on_top = false, on_bottom = false;  // both for "*.Cu", neither for an inner layer
  Ring copper_points;                      // the drawn copper of a pad with its own shape

  const std::string& name() const { return text("name"); }
};

struct Component : BoardRecord {
  NameId ref = 0;
  Point at;
  double rotation = 0;
  bool bottom = false;
  bool fitted = true;                 // neither left out nor soldered by hand
  bool bought = true, placed = true;  // as the bill of materials says
  bool soldered = true;               // false for what is copper of the board itself, such as fiducials and test pads

  /// Of the part that is fitted: an assembly variant may have another one than the board.
  const std::string& fitted_value() const { return text(json->contains("fittedValue") ? "fittedValue" : "value"); }
};

/// The part itself, as its footprint draws it.
struct DrawnBody {
  NameId ref = 0;
  Ring ring;
};

/// `ref` of copper that is drawn: the part whose footprint holds it, 0 for the board's own.
struct Track : BoardRecord {
  NameId net = 0, layer = 0, ref = 0;
  Point start, end;
  double width = 0;
};

struct Arc : BoardRecord {
  NameId net = 0, layer = 0, ref = 0;
  Point center;
  double radius = 0, start_angle = 0, end_angle = 0, width = 0;
};

struct Via : BoardRecord {
  NameId net = 0;
  Point at;
  double size = 0, drill = 0;
};

/// A drawn polygon; `points` is its edge as drawn, not the poured copper.
struct Polygon : BoardRecord {
  NameId net = 0, layer = 0, ref = 0;
  Ring points;
};
/// A pour gives way to other copper when it is poured again; the rest stays as drawn.
bool is_pour(const Polygon& polygon);

/// A straight piece of what is drawn on the edge's layer, or on the milling layer.
struct OutlineLine {
  Point start, end;
  double width = 0;
  NameId part = 0;  // that brings it, on the milling layer; 0 for the board's own
};

struct BoardModel : BoardRecord {
  // A net is 0 when the record has none or no text; a designator or a layer
  // below 0 is no text (see names.h).
  NameTable refs, nets, layers;

  Ring outline;                            // fewer than 3 points: none
  std::optional<Box> outline_box;          // with the outline's arcs
  std::vector<Ring> cutouts;               // milled out of the board
  std::vector<OutlineLine> outline_lines;  // of the outline, of cutouts, and slots that are drawn as one line
  std::vector<OutlineLine> milled_lines;   // slots and windows; in panels also what parts the copies
  std::vector<Pad> pads;
  std::vector<Pad> part_holes;  // for the pegs of soldered parts: pads without copper or name
  std::vector<Component> components;
  std::vector<DrawnBody> drawn_bodies;
  std::vector<Track> tracks;
  std::vector<Arc> arcs;
  std::vector<Via> vias;
  std::vector<Polygon> polygons;
  std::vector<Polygon> copper_texts;  // the room that they take at most

  const std::string& ref(const Pad& pad) const { return refs.text(pad.ref); }
  const std::string& ref(const Component& component) const { return refs.text(component.ref); }
  template <typename Copper>
  const std::string& net(const Copper& copper) const {
    return nets.text(copper.net);
  }
  template <typename Copper>
  const std::string& layer(const Copper& copper) const {
    return layers.text(copper.layer);
  }
  /// Copied into every plan, so that it is applied to this state of the board only.
  const Json& revision() const { return (*json)["revision"]; }
};

/// `board` must outlive the result.
BoardModel read_board(const Json& board);

CopperShape pad_copper_shape(const Pad& pad);
/// Of a pad that isn't round: four or eight, counter-clockwise, before it is turned and moved to its place.
Ring pad_corners(const Pad& pad);
/// False for a bare hole, such as that of a screw, and for a ring that was removed.
inline bool has_copper(const Pad& pad) {
  return !(pad.drill > 0) || max_number(pad.size_x, pad.size_y) > pad.drill + 1e-6;
}
inline bool has_copper(const Via& via) { return !(via.drill > 0) || via.size > via.drill + 1e-6; }
/// The bounds of the pad's turned sizeX x sizeY rectangle, whatever its shape.
Box pad_rect_bounds(const Pad& pad);
/// The same with the copper that is drawn for the pad.
Box pad_bounds(const Pad& pad);
/// Drilled, or on "*.Cu": copper on every copper layer.
bool is_through_pad(const Pad& pad);
/// Where the pad is drilled: not in its middle when the copper is longer to one side.
Point hole_center(const Pad& pad);
/// Of a rectangle's corners; 0 where they are square.
double corner_radius(const Pad& pad);
/// The copper on that layer: on inner ones it may be a plain ring of a size of its own (`innerSizes`).
Pad pad_on_layer(const Pad& pad, std::string_view layer);
Via via_on_layer(const Via& via, std::string_view layer);
inline bool pad_on_side(const Pad& pad, bool bottom) { return bottom ? pad.on_bottom : pad.on_top; }
/// "U1.12"
std::string pad_label(const BoardModel& board, const Pad& pad);
/// The first pad with this label, letter by letter, else in any ASCII case; or null.
const Pad* find_named_pad(const BoardModel& board, std::string_view label);

/// F.Cu, B.Cu and In<k>.Cu. Not "*.Cu", which stands for all of them.
bool is_copper_layer(std::string_view layer);
/// The k of In<k>.Cu; nothing for other layers.
std::optional<std::uint32_t> inner_layer_number(std::string_view layer);
/// "F.Cu", "In1.Cu" ... "B.Cu": as many as the stack-up says, else the layers in use.
std::vector<std::string> copper_layer_names(const BoardModel& board, const Json& stack);

/// The degrees from an arc's start to its end: a full circle when both are equal.
double arc_sweep(const Arc& arc);
/// The ends of the chords that stand for the arc, none longer than `most_degrees`.
std::vector<Point> arc_points(const Arc& arc, double most_degrees = 10);

/// The gaps that are drawn into all pours of a layer.
std::vector<Ring> pour_cutouts(const BoardModel& board, std::string_view layer);

/// The pads of each part in board order. Those without a designator belong together.
ByName<std::vector<const Pad*>> pads_by_ref(const BoardModel& board);
/// Those of a part's pads that it is soldered at. The small holes in a large one only take its heat through the board.
std::vector<const Pad*> soldered_pads(std::vector<const Pad*> of_part);
/// Whether one of them has a hole: the part has a pin there, not only lands.
bool has_pins(const std::vector<const Pad*>& of_part);
/// Those of each net. Net 0 has none.
ByName<std::vector<const Pad*>> pads_by_net(const BoardModel& board);

}  // namespace eda
