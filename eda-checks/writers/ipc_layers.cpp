// The copper layers and the drills of an IPC-2581 step.

#include <algorithm>
#include <map>

#include "eda-checks/base/records.h"
#include "eda-checks/writers/ipc_document.h"
#include "eda-checks/writers/part_frame.h"

namespace eda {
namespace {

// Together with the net name this is the key that groups features, so one net has at most four
// sets on a layer. Lines and arcs share trace, and poured islands and drawn copper share pour.
// Only pad and via lead to a padUsage attribute.
enum class FeatureKind { pad, via, trace, pour };

/// What is on a layer, gathered by net and kind in the order of first use.
class FeatureSets {
 public:
  // emplace offers the current size as the place of a new key, which is just where push_back then
  // puts the set; for a known key it changes nothing and the old place is used. The reference
  // points into sets_, and a later call may move the sets as the vector grows, so finish one
  // feature before asking for the next set.
  XmlLines& of(std::string_view net, FeatureKind kind) {
    const auto [place, is_new] = places_.emplace(std::pair(std::string(net), kind), sets_.size());
    if (is_new) sets_.push_back({std::string(net), kind, {}});
    return sets_[place->second].features;
  }

  void write(IpcDocument& document, std::string_view layer, XmlLines& out) const {
    out.line(8, "<LayerFeature layerRef=\"{}\">", {layer});
    for (const FeatureSet& set : sets_) {
      const char* usage = set.kind == FeatureKind::pad   ? " padUsage=\"TERMINATION\""
                          : set.kind == FeatureKind::via ? " padUsage=\"VIA\""
                                                         : "";
      // Features without a net name stay in a set of their own that has no net attribute. The
      // document can't be const here, because asking for a net's name may register it.
      const std::string net = set.net.empty() ? "" : " net=\"" + document.nets.of(set.net) + "\"";
      out.line(10, "<Set{}{}>", {net, usage});
      out.append(set.features);
      out.line(10, "</Set>");
    }
    if (sets_.empty()) out.line(10, "<Set/>");  // a layer may not be without any
    out.line(8, "</LayerFeature>");
  }

 private:
  struct FeatureSet {
    std::string net;
    FeatureKind kind;
    XmlLines features;
  };
  // This keeps the order of first use, which the map beside it would lose. The map stores indices
  // because they stay right when the vector grows, while pointers would not.
  std::vector<FeatureSet> sets_;
  std::map<std::pair<std::string, FeatureKind>, std::size_t> places_;
};

// Writes one copper layer. The add methods gather features in sets_ in whatever order they are
// called, and write() puts them out, so it has to come last. name_ refers to a string in
// document.layers, which must not change while the writer lives.
class LayerWriter {
 public:
  LayerWriter(IpcDocument& document, std::size_t layer)
      : document_(document), board_(document.board), name_(document.layers[layer]), layer_(layer) {}

  void add_pads() {
    for (const Pad& pad : board_.pads) {
      // A through pad is looked at on every layer, any other pad only on its own.
      if (!is_through_pad(pad) && board_.layer(pad) != name_) continue;
      // The pad is first turned into its form on this layer, and that form decides whether there
      // is copper to write. add_pad relies on getting this form and not the board's pad.
      if (const Pad there = pad_on_layer(pad, name_); has_copper(there)) add_pad(there);
    }
  }

  void add_vias() {
    for (const Via& via : board_.vias) {
      const auto [first, last] = document_.span(via);
      // Both ends of the span belong to it: a via with span 0 to 1 on a four-layer board gets pads
      // on layers 0 and 1 and none on 2 and 3.
      if (layer_ < first || layer_ > last || !has_copper(via_on_layer(via, name_))) continue;
      XmlLines& out = sets_.of(board_.net(via), FeatureKind::via);
      out.line(12, "<Pad padstackDefRef=\"{}\">", {document_.padstack(via)});
      out.location(14, via.at);
      out.line(14, "<StandardPrimitiveRef id=\"{}\"/>", {document_.shape(via_on_layer(via, name_))});
      out.line(12, "</Pad>");
      // This counts via pads, not vias: one via with copper on four layers adds four.
      ++document_.counts.vias;
    }
  }

  void add_tracks() {
    for (const Track& track : board_.tracks) {
      if (board_.layer(track) != name_) continue;
      XmlLines& out = begin_features(board_.net(track), FeatureKind::trace);
      out.line(14, "<Line startX=\"{}\" startY=\"{}\" endX=\"{}\" endY=\"{}\">",
               {ipc_number_text(track.start.x), ipc_number_text(track.start.y), ipc_number_text(track.end.x),
                ipc_number_text(track.end.y)});
      end_line(out, "Line", track.width);
      ++document_.counts.traces;
    }
  }

  void add_arcs() {
    for (const Arc& arc : board_.arcs) {
      if (board_.layer(arc) != name_) continue;
      // The arc is stored by its angles, so both end points are worked out here. The fixed
      // clockwise="false" means that the sweep from start_angle to end_angle is read as
      // counter-clockwise.
      const Point start = circle_point(arc.center, arc.radius, arc.start_angle);
      const Point end = circle_point(arc.center, arc.radius, arc.end_angle);
      XmlLines& out = begin_features(board_.net(arc), FeatureKind::trace);
      out.line(14,
               "<Arc startX=\"{}\" startY=\"{}\" endX=\"{}\" endY=\"{}\" centerX=\"{}\" centerY=\"{}\" "
               "clockwise=\"false\">",
               {ipc_number_text(start.x), ipc_number_text(start.y), ipc_number_text(end.x), ipc_number_text(end.y),
                ipc_number_text(arc.center.x), ipc_number_text(arc.center.y)});
      end_line(out, "Arc", arc.width);
      ++document_.counts.arcs;
    }
  }

  // Poured copper comes from these records and not from the board's polygons. add_drawn_copper
  // leaves out polygons that are pours, so the same copper isn't written twice.
  void add_pours(const Json::Array& pours) {
    for (const Json& pour : pours) {
      if (pour["layer"].as_text() != name_) continue;
      for (const Json& island : pour["fills"].items()) add_island(record_net(pour), island);
    }
  }

  /// Copper that is neither poured nor a plain shape: areas of footprints, and pads with a drawn shape.
  void add_drawn_copper() {
    for (const Polygon& polygon : board_.polygons)
      if (!is_pour(polygon) && board_.layer(polygon) == name_) add_area(board_.net(polygon), polygon.points);
    // Pads are chosen by layer as in add_pads. A pad without drawn points adds nothing, since
    // add_area turns down an outline of fewer than three points. Areas added here don't count as
    // pour islands.
    for (const Pad& pad : board_.pads)
      if (is_through_pad(pad) || board_.layer(pad) == name_)
        add_area(board_.net(pad), pad_on_layer(pad, name_).copper_points);
  }

  void write(XmlLines& out) const { sets_.write(document_, document_.layer_name(layer_), out); }

 private:
  void add_pad(const Pad& pad) {
    XmlLines& out = sets_.of(board_.net(pad), FeatureKind::pad);
    out.line(12, "<Pad>");
    const double rotation = within_turn(pad.rotation);
    if (ipc_is_turned(rotation)) out.line(14, "<Xform rotation=\"{}\"/>", {ipc_number_text(rotation)});
    out.location(14, pad.at);
    out.line(14, "<StandardPrimitiveRef id=\"{}\"/>", {document_.shape(pad)});
    // A pad that belongs to no component has nothing to refer to, so it is written without a
    // PinRef.
    if (pad.ref > 0)
      out.line(14, "<PinRef componentRef=\"{}\" pin=\"{}\"/>",
               {document_.refs.of(board_.ref(pad)), ipc_xml_text(pad.name())});
    out.line(12, "</Pad>");
    ++document_.counts.pads;
  }

  void add_island(const std::string& net, const Json& island) {
    std::vector<Ring> holes;
    for (const Json& hole : island["holes"].items()) holes.push_back(json_point_list(hole));
    // Only islands that were really written are counted; one with a degenerate outline is passed
    // over.
    if (add_area(net, json_point_list(island["outline"]), holes)) ++document_.counts.pour_islands;
  }

  // Returns whether anything was written. The outline is checked before begin_features, so a bad
  // one leaves no empty set or open element behind. Holes with fewer than three points are
  // dropped, but the area itself stays.
  bool add_area(std::string_view net, const Ring& outline, const std::vector<Ring>& holes = {}) {
    if (outline.size() < 3) return false;
    XmlLines& out = begin_features(net, FeatureKind::pour);
    out.line(14, "<Contour>");
    out.polygon(16, "Polygon", outline);
    for (const Ring& hole : holes)
      if (hole.size() > 2) out.polygon(16, "Cutout", hole);
    out.line(14, "</Contour>");
    out.line(12, "</Features>");
    return true;
  }

  // Opens an element that the caller has to close: end_line does it for lines and arcs, add_area
  // for contours.
  XmlLines& begin_features(std::string_view net, FeatureKind kind) {
    XmlLines& out = sets_.of(net, kind);
    out.line(12, "<Features>");
    return out;
  }

  static void end_line(XmlLines& out, std::string_view tag, double width) {
    out.line(16, "<LineDesc lineEnd=\"ROUND\" lineWidth=\"{}\"/>", {ipc_number_text(width)});
    out.line(14, "</{}>", {tag});
    out.line(12, "</Features>");
  }

  IpcDocument& document_;
  const BoardModel& board_;
  const std::string& name_;
  std::size_t layer_;
  FeatureSets sets_;
};

struct Hole {
  Point at;
  double drill;
  const char* plating;
  Ring slot = {};  // what is milled round the hole, if anything
};

/// By span, and by net in byte order.
std::map<IpcSpan, std::map<std::string_view, std::vector<Hole>>> drilled_holes(const IpcDocument& document) {
  const BoardModel& board = document.board;
  std::map<IpcSpan, std::map<std::string_view, std::vector<Hole>>> holes;
  // Indexing creates the entry even when nothing is drilled, so the drill layer through the whole
  // board is present in each document. The reference stays good while other spans are added,
  // because a std::map doesn't move its elements.
  auto& through = holes[document.whole_board()];
  for (const Pad& pad : board.pads) {
    if (!(pad.drill > 0)) continue;
    // A pad is plated only if copper is left round the hole on its narrower side. A 1.0 by 2.0 pad
    // with a 0.6 drill is PLATED; with a 1.0 drill it is NONPLATED, as the small tolerance keeps
    // equal sizes from passing by rounding.
    const bool has_ring = pad.drill + 1e-6 < std::min(pad.size_x, pad.size_y);
    through[board.net(pad)].push_back(
        {hole_center(pad), pad.drill, has_ring ? "PLATED" : "NONPLATED", json_point_list((*pad.json)["slot"])});
  }
  // Part holes have no net and share the empty key with pads that have none.
  for (const Pad& hole : board.part_holes) through[""].push_back({hole.at, hole.drill, "NONPLATED"});
  // A via through the whole board lands in the same entry as the pads above; any other span gets
  // an entry and a drill layer of its own.
  for (const Via& via : board.vias) holes[document.span(via)][board.net(via)].push_back({via.at, via.drill, "VIA"});
  return holes;
}

// The number is that of the hole just written, so slot S7 goes with hole H7. The location is zero
// because the slot's points are written as they stand, with no offset from the hole. The slot must
// have points, which the caller checks.
void write_slot(const Hole& hole, std::int64_t number, XmlLines& out) {
  out.line(12, "<SlotCavity name=\"S{}\" platingStatus=\"{}\" plusTol=\"0\" minusTol=\"0\">",
           {std::to_string(number), hole.plating});
  out.location(14, {});
  out.line(14, "<Outline>");
  out.polygon(16, "Polygon", hole.slot);
  out.line(16, "<LineDesc lineEnd=\"ROUND\" lineWidth=\"0\"/>");
  out.line(14, "</Outline>");
  out.line(12, "</SlotCavity>");
}

void write_drills(IpcDocument& document, IpcSpan span, const std::map<std::string_view, std::vector<Hole>>& holes,
                  XmlLines& out) {
  out.line(8, "<LayerFeature layerRef=\"{}\">", {document.drill_name(span)});
  for (const auto& [net, holes_of_net] : holes) {
    out.line(10, "<Set{}>", {net.empty() ? "" : " net=\"" + document.nets.of(net) + "\""});
    for (const Hole& hole : holes_of_net) {
      // The counter runs on through nets and spans, so hole names don't repeat within the
      // document. It is raised here and read again below for the slot's name.
      out.line(12,
               "<Hole name=\"H{}\" diameter=\"{}\" platingStatus=\"{}\" plusTol=\"0\" minusTol=\"0\" x=\"{}\" "
               "y=\"{}\"/>",
               {std::to_string(++document.counts.holes), ipc_number_text(hole.drill), hole.plating,
                ipc_number_text(hole.at.x), ipc_number_text(hole.at.y)});
      if (hole.slot.size() > 2) write_slot(hole, document.counts.holes, out);
    }
    out.line(10, "</Set>");
  }
  // The span through the whole board may come without holes, and its layer still needs a set.
  if (holes.empty()) out.line(10, "<Set/>");
  out.line(8, "</LayerFeature>");
}

}  // namespace

// Writing also registers names and shapes and raises the counts in the document, so these are
// complete only after this has run.
XmlLines ipc_layer_features(IpcDocument& document, const Json::Array& pours) {
  XmlLines out;
  for (std::size_t layer = 0; layer < document.layers.size(); ++layer) {
    LayerWriter writer(document, layer);
    writer.add_pads();
    writer.add_vias();
    writer.add_tracks();
    writer.add_arcs();
    writer.add_pours(pours);
    writer.add_drawn_copper();
    writer.write(out);
  }
  // The map is sorted by span, so the drills through the whole board come first, then the others
  // by first layer and, within that, the deeper span before the shallower.
  for (const auto& [span, holes] : drilled_holes(document)) write_drills(document, span, holes, out);
  return out;
}

}  // namespace eda
