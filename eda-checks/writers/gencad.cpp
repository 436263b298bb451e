// The board as one GenCAD 1.4 text in inches, for assembly, test and fixture tools.
//
// Pads, shapes and tracks are numbered in the order of their first use, and
// later sections refer to them by these numbers.

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/slots.h"
#include "eda-checks/checks.h"
#include "eda-checks/engine.h"
#include "eda-checks/writers/part_frame.h"

namespace eda {
namespace {

constexpr std::string_view kHint =
    "GenCAD 1.4 written from the board model, not the tool's own exporter. copperWithoutNet counts tracks on no net, "
    "which no route can carry.";

std::string gencad_inches(double mm) { return fixed_text(mm / 25.4, 6); }
std::string gencad_point(Point p) { return gencad_inches(p.x) + " " + gencad_inches(p.y); }

/// A text can't hold its own quotation mark, nor the end of its line.
std::string gencad_quote(std::string_view text) {
  std::string quoted = "\"";
  // Each character gives one character, so the length stays: 1/4" turns into 1/4'.
  for (const char c : text) quoted += c == '"' ? '\'' : c == '\n' || c == '\r' ? ' ' : c;
  return quoted + "\"";
}

std::string gencad_layer(std::string_view layer) {
  if (layer == "B.Cu") return "BOTTOM";
  if (layer.size() >= 5 && layer.starts_with("In") && layer.ends_with(".Cu"))
    return "INNER" + std::string(layer.substr(2, layer.size() - 5));
  return "TOP";
}

/// MIRRORX mirrors at the x axis, top to bottom: that is half a turn from the mirror image left to right.
double gencad_rotation(const PartFrame& frame) {
  // The half turn belongs to the MIRRORX that write_components puts on bottom parts. Such a part
  // at 90 degrees is written with 270.
  return frame.bottom ? within_turn(frame.rotation + 180) : frame.rotation;
}

/// To the nearest 0.001 mm.
long long micrometres(double mm) { return std::isfinite(mm) && std::abs(mm) < 1e12 ? std::llround(mm * 1000) : 0; }

// The form of a pad as its part sees it, without its place. Pads of different parts, and vias,
// share one entry when pad_key finds them equal.
struct PadDef {
  std::string shape;
  double width, height, drill;
  bool far_side = false;  // on the other side of the board than its part, as half of an edge connector
  Ring corners = {};      // of copper that is neither round nor a rectangle

  std::string drill_text() const { return drill > 0 ? gencad_inches(drill) : "0"; }
  bool is_circle() const { return shape == "round" && std::abs(width - height) < 1e-6; }
  // Corners win over the shape's name. A round pad of 2 by 1 mm is no circle and so becomes a
  // FINGER. write_pads chooses its geometry in the same order, so a change here needs one there.
  const char* kind() const {
    if (!corners.empty()) return "POLYGON";
    if (shape != "round") return "RECTANGULAR";
    return is_circle() ? "ROUND" : "FINGER";
  }
};

/// Equal for pads that are the same to 0.001 mm.
auto pad_key(const PadDef& pad) {
  // Whole micrometres make the key exact, as a map needs for its order; a comparison with a
  // tolerance would not be consistent among three pads. Widths of 0.6001 and 0.6004 mm both give
  // 600. Corners are compared in sequence, so the same outline begun at another corner is another
  // pad.
  std::vector<std::pair<long long, long long>> corners;
  for (const Point p : pad.corners) corners.emplace_back(micrometres(p.x), micrometres(p.y));
  return std::tuple(pad.shape, micrometres(pad.width), micrometres(pad.height), micrometres(pad.drill), pad.far_side,
                    corners);
}

struct ShapePin {
  std::string name;
  // Index into the writer's pads_, which is also the number in the names P and PS.
  std::size_t padstack;
  // In the frame of the part, so that parts placed anywhere on the board can share a shape.
  Point at;
  double rotation;
};

struct ShapeDef {
  std::string name;
  std::vector<ShapePin> pins;
  bool through_hole;
};

/// To half a degree.
bool is_turned_by(double rotation, double degrees) { return std::abs(rotation - degrees) < 0.5; }

// The pins have to come in the same order and number. Padstacks can be compared by index because
// padstack_index gives equal pads the same one; places may differ by less than 0.005 mm and
// rotations by less than 0.05 degrees.
bool same_pins(const std::vector<ShapePin>& a, const std::vector<ShapePin>& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const ShapePin& p, const ShapePin& q) {
    return p.name == q.name && p.padstack == q.padstack && std::abs(p.at.x - q.at.x) < 0.005 &&
           std::abs(p.at.y - q.at.y) < 0.005 && std::abs(p.rotation - q.rotation) < 0.05;
  });
}

// Works in two steps: the constructor gathers and numbers pads, shapes and widths, then write()
// prints the sections from these tables. Tracks and arcs are kept as pointers into the board, so
// the board has to outlive the writer.
class GencadWriter {
 public:
  GencadWriter(const BoardModel& board, bool unique_pins) : board_(board), unique_pins_(unique_pins) {
    for (const Track& track : board.tracks)
      if (is_copper_layer(board.layer(track))) tracks_.push_back(&track);
    for (const Arc& arc : board.arcs)
      if (is_copper_layer(board.layer(arc))) arcs_.push_back(&arc);
    // Parts come before vias, so the pads of parts get the lowest numbers. A via whose size and
    // drill match an undivided round pad of a part then reuses that pad's number.
    collect_shapes();
    for (const Via& via : board.vias)
      via_padstacks_.push_back(padstack_index({"round", via.size, via.size, via.drill}));
    // Needs tracks_ and arcs_ filled, since the widths are taken from them.
    collect_widths();
  }

  // To be called once, because the finished text is moved out at the end. The tables stay as they
  // are, so counts() may still be asked afterwards.
  std::string write(std::string_view title) {
    line("$HEADER\nGENCAD 1.4\nUSER " + gencad_quote(fill("Zurn EDA engine {}", {kEngineVersion})));
    line("DRAWING " + gencad_quote(title) + "\nREVISION " + gencad_quote("1"));
    line("UNITS INCH\nORIGIN 0 0\nINTERTRACK 0\n$ENDHEADER");
    write_outline();
    write_pads();
    write_padstacks();
    write_shapes();
    write_components();
    write_signals();
    write_tracks();
    write_routes();
    return std::move(text_);
  }

  // Signals are nets with a pad and routes are nets with copper or a via, so the two numbers can
  // differ. Pieces with a net of 0 or less are what route_nets leaves out.
  Json counts() const {
    const auto without_net = [](const auto& copper) {
      return std::ranges::count_if(copper, [](const auto* piece) { return piece->net <= 0; });
    };
    return Json::object({{"components", board_.components.size()},
                         {"shapes", shapes_.size()},
                         {"pads", pads_.size()},
                         {"signals", signal_nets().size()},
                         {"routes", route_nets().size()},
                         {"vias", board_.vias.size()},
                         {"copperWithoutNet", without_net(tracks_) + without_net(arcs_)}});
  }

 private:
  void line(std::string_view text) { text_.append(text).append("\n"); }

  std::size_t padstack_index(PadDef pad) {
    // The next free index is offered along with the key; when the key is known, the map keeps the
    // old index and nothing is added. Index and position in pads_ agree as long as pads are added
    // nowhere else.
    const auto [place, is_new] = pad_numbers_.emplace(pad_key(pad), pads_.size());
    if (is_new) {
      for (double* size : {&pad.width, &pad.height, &pad.drill}) *size = round_mm(*size);
      pads_.push_back(std::move(pad));
    }
    return place->second;
  }

  /// Quarter turns are taken into the pad itself, so that equal pads share a padstack.
  ShapePin read_pin(const PartFrame& frame, const Pad& pad) {
    PadDef def{text_member(*pad.json, "shape", "rect"), pad.size_x, pad.size_y, pad.drill};
    // Asks for the side opposite to the part's. A through pad is excluded first, as it isn't bound
    // to one side.
    def.far_side = !is_through_pad(pad) && pad_on_side(pad, !frame.bottom);
    double rotation = frame.footprint_rotation(pad.rotation);
    // A pad of 1 by 0.5 mm turned by 90 degrees becomes one of 0.5 by 1 mm with rotation 0. A half
    // turn leaves a rectangle or an oblong as it was, so there the rotation is simply dropped.
    if (is_turned_by(rotation, 90) || is_turned_by(rotation, 270)) {
      std::swap(def.width, def.height);
      rotation = 0;
    }
    if (is_turned_by(rotation, 0) || is_turned_by(rotation, 180)) rotation = 0;

    const Point center = frame.footprint_point(pad.at);
    if (pad.copper_points.size() > 2) {
      // These points already lie where the copper is on the board, so the pad's own turn is in
      // them. They are taken into the part's frame and then relative to the pad's centre, which
      // the PIN line adds again. The rotation has to become 0, or the copper would be turned
      // twice.
      for (const Point p : pad.copper_points) {
        const Point corner = frame.footprint_point(p);
        def.corners.push_back({corner.x - center.x, corner.y - center.y});
      }
      rotation = 0;
    } else if (pad.octagonal) {
      // The corners are worked out from the sizes after a possible swap, so they agree with the
      // rotation that is left. That rotation isn't in the corners; it goes out with the pin.
      Pad unturned = pad;
      unturned.size_x = def.width;
      unturned.size_y = def.height;
      def.corners = pad_corners(unturned);
    }
    return {pad.name(), padstack_index(std::move(def)), center, rotation};
  }

  /// Pins of one name get numbers: 1, 1_2, 1_3.
  static void make_names_unique(std::vector<ShapePin>& pins) {
    std::set<std::string> taken;
    std::map<std::string, int> numbers;
    // The counter belongs to the original name and goes on from pin to pin. The loop also steps
    // over names that pins had from the start: 1, 1_2, 1 becomes 1, 1_2, 1_3, while 1, 1, 1_2
    // becomes 1, 1_2, 1_2_2.
    for (ShapePin& pin : pins) {
      const std::string name = pin.name;
      int& number = numbers.try_emplace(name, 1).first->second;
      while (!taken.insert(pin.name).second) pin.name = name + "_" + std::to_string(++number);
    }
  }

  /// The number of the shape: one that exists, or a new one under the first free name.
  std::size_t shape_index(const std::string& name, std::vector<ShapePin> pins, bool through_hole) {
    const std::string variant = name + "_";
    // Parts with one pattern name may still differ in their pins, so its numbered variants are
    // searched too. The prefix also meets footprints whose own name begins so, but the pins have
    // to agree before such a shape is reused.
    for (std::size_t i = 0; i < shapes_.size(); ++i) {
      const bool named_so = shapes_[i].name == name || shapes_[i].name.starts_with(variant);
      if (named_so && same_pins(shapes_[i].pins, pins)) return i;
    }
    // When R0603 is taken, R0603_2 is tried next, then R0603_3. The insertion that succeeds also
    // reserves the name.
    std::string free_name = name;
    for (int number = 2; !shape_names_.insert(free_name).second; ++number) free_name = variant + std::to_string(number);
    shapes_.push_back({free_name, std::move(pins), through_hole});
    return shapes_.size() - 1;
  }

  // Gives each component an entry under its designator, even one without pads, because
  // write_components looks it up with at(). A part R1 without a pattern name gets the shape name
  // SHAPE_R1.
  void collect_shapes() {
    const auto pads = pads_by_ref(board_);
    for (const Component& component : board_.components) {
      const PartFrame frame(component);
      const std::string &ref = board_.ref(component), &pattern = component.text("pattern");
      std::vector<ShapePin> pins;
      for (const Pad* pad : pads[component.ref]) pins.push_back(read_pin(frame, *pad));
      if (unique_pins_) make_names_unique(pins);
      const std::size_t shape =
          shape_index(pattern.empty() ? "SHAPE_" + ref : pattern, std::move(pins), has_pins(pads[component.ref]));
      shape_of_ref_.emplace(ref, shape);  // the first part of a designator decides
    }
  }

  // The set removes duplicates and sorts. The position in the result is the number of the TRACK,
  // and the order is what the binary search in write_width_and_layer relies on.
  void collect_widths() {
    std::set<long long> widths;
    for (const Track* track : tracks_) widths.insert(micrometres(track->width));
    for (const Arc* arc : arcs_) widths.insert(micrometres(arc->width));
    widths_.assign(widths.begin(), widths.end());
  }

  void write_outline() {
    line("$BOARD");
    for (const Json& edge : (*board_.json)["outlineEdges"].items()) {
      std::string start = gencad_point(json_xy(edge["start"])), end = gencad_point(json_xy(edge["end"]));
      if (edge["kind"].as_text() == "arc") {
        if (outline_arc_is_clockwise(edge)) std::swap(start, end);  // an ARC runs counter-clockwise
        line(fill("ARC {} {} {}", {start, end, gencad_point(json_xy(edge["center"]))}));
      } else {
        line(fill("LINE {} {}", {start, end}));
      }
    }
    // Takes the closed cutouts alone; the open lines of board_cuts, its `across`, have no place in
    // a CUTOUT.
    const std::vector<Ring> cutouts = board_cuts(board_).cutouts;
    for (std::size_t i = 0; i < cutouts.size(); ++i) write_cutout(cutouts[i], i);
    line("$ENDBOARD");
  }

  void write_cutout(const Ring& ring, std::size_t number) {
    line("CUTOUT " + gencad_quote("CUTOUT" + std::to_string(number)));
    write_ring(ring);
  }

  // Serves cutouts, in board coordinates, and pad corners, which are relative to the pad's centre.
  void write_ring(const Ring& ring) {
    for (const auto& [a, b] : ring_sides(ring)) line(fill("LINE {} {}", {gencad_point(a), gencad_point(b)}));
  }

  void write_pads() {
    line("$PADS");
    for (std::size_t i = 0; i < pads_.size(); ++i) {
      const PadDef& pad = pads_[i];
      line(fill("PAD P{} {} {}", {std::to_string(i), pad.kind(), pad.drill_text()}));
      if (!pad.corners.empty()) {
        write_ring(pad.corners);
      } else if (pad.is_circle()) {
        line("CIRCLE 0 0 " + gencad_inches(pad.width / 2));
      } else {
        // The first pair is the lower left corner, the second is the size and no opposite corner.
        // A pad of 2 by 1 mm gives -0.039370 -0.019685 0.078740 0.039370. A FINGER is written by
        // this rectangle around it, too.
        line(fill("RECTANGLE {} {}",
                  {gencad_point({-pad.width / 2, -pad.height / 2}), gencad_point({pad.width, pad.height})}));
      }
    }
    line("$ENDPADS");
  }

  /// The copper layers in use, top first.
  std::vector<std::string> copper_layers() const {
    constexpr std::uint32_t kWithoutNumber = 500, kBottom = 999;
    // The pairs sort by depth, then by name: top 0, inner layers by their number, those without
    // one at 500, bottom 999. Top and bottom are there from the start, so a board without tracks
    // still has both.
    std::set<std::pair<std::uint32_t, std::string>> by_depth{{0, "F.Cu"}, {kBottom, "B.Cu"}};
    const auto add = [&](const std::string& layer) {
      const bool is_inner = is_copper_layer(layer) && layer != "F.Cu" && layer != "B.Cu";
      if (is_inner) by_depth.emplace(inner_layer_number(layer).value_or(kWithoutNumber), layer);
    };
    for (const Track& track : board_.tracks) add(board_.layer(track));
    for (const Pad& pad : board_.pads) add(board_.layer(pad));
    std::vector<std::string> names;
    for (const auto& [depth, name] : by_depth) names.push_back(name);
    return names;
  }

  void write_padstacks() {
    const std::vector<std::string> layers = copper_layers();
    line("$PADSTACKS");
    // Each padstack holds the one pad of its own number. With a drill it is put on all layers in
    // use; without one it lies on a single side, where TOP means the side of the part and BOTTOM
    // the other, wherever the part itself is placed.
    for (std::size_t i = 0; i < pads_.size(); ++i) {
      const std::string number = std::to_string(i);
      line(fill("PADSTACK PS{} {}", {number, pads_[i].drill_text()}));
      if (pads_[i].drill > 0) {
        for (const std::string& layer : layers) line(fill("PAD P{} {} 0 0", {number, gencad_layer(layer)}));
      } else {
        line(fill("PAD P{} {} 0 0", {number, pads_[i].far_side ? "BOTTOM" : "TOP"}));
      }
    }
    line("$ENDPADSTACKS");
  }

  void write_shapes() {
    line("$SHAPES");
    for (const ShapeDef& shape : shapes_) {
      line("SHAPE " + gencad_quote(shape.name));
      line(shape.through_hole ? "INSERT TH" : "INSERT SMD");
      // TOP is again the part's own side; for a part on the bottom, the LAYER and FLIP of its
      // component do the change.
      for (const ShapePin& pin : shape.pins)
        line(fill("PIN {} PS{} {} TOP {} 0", {gencad_quote(pin.name), std::to_string(pin.padstack),
                                              gencad_point(pin.at), plain_number_text(pin.rotation)}));
    }
    line("$ENDSHAPES");
  }

  void write_components() {
    std::vector<std::string> devices;
    std::set<std::string> known;
    line("$COMPONENTS");
    for (const Component& component : board_.components) {
      const std::string& ref = board_.ref(component);
      const std::string& shape = shapes_[shape_of_ref_.at(ref)].name;
      const std::string device = "DEV_" + shape;
      // The set finds repeats while the list keeps the order of first use. Parts with the same
      // shape share one device.
      if (known.insert(device).second) devices.push_back(device);
      line(fill("COMPONENT {}\nDEVICE {}\nPLACE {}",
                {gencad_quote(ref), gencad_quote(device), gencad_point(component.at)}));
      // For a bottom part, MIRRORX FLIP and the rotation from gencad_rotation go together;
      // changing one alone would turn the part wrongly.
      line(fill("LAYER {}\nROTATION {}\nSHAPE {} {}",
                {component.bottom ? "BOTTOM" : "TOP", plain_number_text(gencad_rotation(PartFrame(component))),
                 gencad_quote(shape), component.bottom ? "MIRRORX FLIP" : "0 0"}));
    }
    line("$ENDCOMPONENTS\n$DEVICES");
    for (const std::string& device : devices) {
      std::string_view package = device;
      while (package.starts_with("DEV_")) package.remove_prefix(4);  // a footprint's own name may begin so, too
      line(fill("DEVICE {}\nPACKAGE {}", {gencad_quote(device), gencad_quote(package)}));
    }
    line("$ENDDEVICES");
  }

  // Sorted by net name, so the output doesn't depend on the order of the pads. The keys are views,
  // so the names behind them have to outlive the map.
  std::map<std::string_view, std::vector<const Pad*>> signal_nets() const {
    std::map<std::string_view, std::vector<const Pad*>> nets;
    for (const Pad& pad : board_.pads)
      if (pad.net > 0) nets[board_.net(pad)].push_back(&pad);
    return nets;
  }

  // A node needs a part and a pin, so pads that belong to no part get no NODE, though their net
  // still counts as a signal.
  void write_signals() {
    line("$SIGNALS");
    for (const auto& [net, pads] : signal_nets()) {
      line("SIGNAL " + gencad_quote(net));
      for (const Pad* pad : pads)
        if (pad->ref > 0) line(fill("NODE {} {}", {gencad_quote(board_.ref(*pad)), gencad_quote(pad->name())}));
    }
    line("$ENDSIGNALS");
  }

  void write_tracks() {
    line("$TRACKS");
    // Goes back from micrometres to millimetres before converting: 250 becomes 0.25 mm, written as
    // 0.009843.
    for (std::size_t i = 0; i < widths_.size(); ++i)
      line(fill("TRACK T{} {}", {std::to_string(i), gencad_inches(static_cast<double>(widths_[i]) / 1000)}));
    line("$ENDTRACKS");
  }

  struct Route {
    std::vector<const Track*> tracks;
    std::vector<const Arc*> arcs;
    // Indices rather than pointers, since via_padstacks_ is read by the same index and the via's
    // name is made from it.
    std::vector<std::size_t> vias;
  };

  // Copper and vias on no net are left out here. A net that has vias but no tracks still gets a
  // route.
  std::map<std::string_view, Route> route_nets() const {
    std::map<std::string_view, Route> routes;
    for (const Track* track : tracks_)
      if (track->net > 0) routes[board_.net(*track)].tracks.push_back(track);
    for (const Arc* arc : arcs_)
      if (arc->net > 0) routes[board_.net(*arc)].arcs.push_back(arc);
    for (std::size_t i = 0; i < board_.vias.size(); ++i)
      if (board_.vias[i].net > 0) routes[board_.net(board_.vias[i])].vias.push_back(i);
    return routes;
  }

  template <typename Copper>
  void write_width_and_layer(const Copper& copper) {
    // The search finds an exact match, because collect_widths put in this very width with the same
    // rounding.
    const auto width = std::lower_bound(widths_.begin(), widths_.end(), micrometres(copper.width));
    line(fill("TRACK T{}\nLAYER {}", {std::to_string(width - widths_.begin()), gencad_layer(board_.layer(copper))}));
  }

  void write_routes() {
    line("$ROUTES");
    for (const auto& [net, route] : route_nets()) {
      line("ROUTE " + gencad_quote(net));
      for (const Track* track : route.tracks) {
        write_width_and_layer(*track);
        line(fill("LINE {} {}", {gencad_point(track->start), gencad_point(track->end)}));
      }
      for (const Arc* arc : route.arcs) {
        write_width_and_layer(*arc);
        line(fill("ARC {} {} {}",
                  {gencad_point(circle_point(arc->center, arc->radius, arc->start_angle)),
                   gencad_point(circle_point(arc->center, arc->radius, arc->end_angle)), gencad_point(arc->center)}));
      }
      // The number is the via's place on the board, so names stay unique across routes, with gaps
      // where a via has no net.
      for (const std::size_t via : route.vias)
        line(fill("VIA PS{} {} ALL {} VIA{}", {std::to_string(via_padstacks_[via]), gencad_point(board_.vias[via].at),
                                               gencad_inches(board_.vias[via].drill), std::to_string(via)}));
    }
    line("$ENDROUTES");
  }

  const BoardModel& board_;
  bool unique_pins_;
  std::string text_;
  std::vector<const Track*> tracks_;  // on copper layers
  std::vector<const Arc*> arcs_;
  // Append only while collecting, since pins, vias and the names P and PS refer to places in it.
  std::vector<PadDef> pads_;
  std::map<decltype(pad_key({})), std::size_t> pad_numbers_;
  std::vector<ShapeDef> shapes_;
  std::set<std::string> shape_names_;
  // From the designator to an index into shapes_.
  std::map<std::string, std::size_t> shape_of_ref_;
  // Runs parallel to the board's vias, those on no net included.
  std::vector<std::size_t> via_padstacks_;
  std::vector<long long> widths_;  // in micrometres, ascending
};

}  // namespace

Json engine_export_gencad(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  // Pins that share a name keep it unless uniquePins is true.
  GencadWriter writer(board, input.args()["uniquePins"].is_true());
  const std::string text = writer.write(text_arg(input.args(), "title", "board"));
  return Json::object({{"success", true},
                       {"text", text},
                       {"counts", writer.counts()},
                       {"units", "in"},
                       {"writtenFrom", "board model"},
                       {"_hint", kHint}});
}

}  // namespace eda
