// The contents of an IPC-2581 step: via padstacks, the board's edge, packages,
// parts and nets.

#include <algorithm>
#include <map>

#include "core/base/text.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/records.h"
#include "eda-checks/base/slots.h"
#include "eda-checks/writers/ipc_document.h"
#include "eda-checks/writers/part_frame.h"

namespace eda {
namespace {

// These are the names that ipc_layer_name gives the outer layers of a board with two or more, so a
// component's layerRef matches a copper layer there.
const char* side_name(const Component& component) { return component.bottom ? "BOTTOM" : "TOP"; }

// Vias that share a padstack name share one definition, which is taken from the first of them in
// board order. add_vias in the layer writer asks for the same names, so its references find these
// definitions.
void write_padstacks(IpcDocument& document, XmlLines& out) {
  std::set<std::string> written;
  for (const Via& via : document.board.vias) {
    const std::string& name = document.padstack(via);
    if (!written.insert(name).second) continue;
    out.line(8, "<PadStackDef name=\"{}\">", {name});
    out.line(10,
             "<PadstackHoleDef name=\"H{}\" diameter=\"{}\" platingStatus=\"VIA\" plusTol=\"0\" minusTol=\"0\" "
             "x=\"0\" y=\"0\"/>",
             {name, ipc_number_text(via.drill)});
    const auto [first, last] = document.span(via);
    // The last layer is included: a span of 0 to 3 gives four pad definitions. Hole and pads sit
    // at zero because a padstack is placed by the via that uses it.
    for (std::size_t layer = first; layer <= last; ++layer) {
      out.line(10, "<PadstackPadDef layerRef=\"{}\" padUse=\"REGULAR\">", {document.layer_name(layer)});
      out.location(12, {});
      out.line(12, "<StandardPrimitiveRef id=\"{}\"/>", {document.shape(via_on_layer(via, document.layers[layer]))});
      out.line(10, "</PadstackPadDef>");
    }
    out.line(8, "</PadStackDef>");
  }
}

// Writes only where the edge ends, since it starts where the one before it ended. Any kind other
// than an arc becomes a straight segment.
void write_edge(XmlLines& out, const Json& edge, Point end) {
  const std::string x = ipc_number_text(end.x), y = ipc_number_text(end.y);
  if (edge["kind"].as_text() != "arc") {
    out.line(12, "<PolyStepSegment x=\"{}\" y=\"{}\"/>", {x, y});
    return;
  }
  const Point center = json_xy(edge["center"]);
  out.line(
      12, "<PolyStepCurve x=\"{}\" y=\"{}\" centerX=\"{}\" centerY=\"{}\" clockwise=\"{}\"/>",
      {x, y, ipc_number_text(center.x), ipc_number_text(center.y), outline_arc_is_clockwise(edge) ? "true" : "false"});
}

/// The board's edge and what is milled out of it.
void write_profile(const BoardModel& board, XmlLines& out) {
  // Exact edges are preferred because they keep arcs as arcs. Without them the outline's points
  // are used, and with neither an empty polygon is written, so that the profile still has one.
  const Json::Array& edges = (*board.json)["outlineEdges"].items();
  const Ring outline = json_point_list((*board.json)["outline"]);
  out.line(8, "<Profile>");
  if (edges.empty() && !outline.empty()) {
    out.polygon(10, "Polygon", outline);
  } else if (edges.empty()) {
    out.line(10, "<Polygon>");
    out.line(10, "</Polygon>");
  } else {
    const Point start = json_xy(edges.front()["start"]);
    out.line(10, "<Polygon>");
    out.line(12, "<PolyBegin x=\"{}\" y=\"{}\"/>", {ipc_number_text(start.x), ipc_number_text(start.y)});
    for (std::size_t i = 0; i < edges.size(); ++i) {
      const Json& end = edges[i]["end"];
      // An edge without an end of its own runs to the start of the next. The remainder closes the
      // ring: with four edges, edge 3 takes the start of edge 0.
      write_edge(out, edges[i], json_xy(end.is_array() ? end : edges[(i + 1) % edges.size()]["start"]));
    }
    out.line(10, "</Polygon>");
  }
  for (const Ring& cutout : board_cuts(board).cutouts)
    if (cutout.size() > 2) out.polygon(10, "Cutout", cutout);
  out.line(8, "</Profile>");
}

// Position and rotation are given in the footprint's frame, not the board's, because the package
// is described once and each component places it with its own Xform and location.
void write_pin(IpcDocument& document, XmlLines& out, const PartFrame& frame, const Pad& pad) {
  const double rotation = frame.footprint_rotation(pad.rotation);
  out.line(10, "<Pin number=\"{}\" type=\"{}\">", {ipc_xml_text(pad.name()), pad.drill > 0 ? "THRU" : "SURFACE"});
  if (ipc_is_turned(rotation)) out.line(12, "<Xform rotation=\"{}\"/>", {ipc_number_text(rotation)});
  out.location(12, frame.footprint_point(pad.at));
  out.line(12, "<StandardPrimitiveRef id=\"{}\"/>", {document.shape(pad)});
  out.line(10, "</Pin>");
}

void write_package(IpcDocument& document, XmlLines& out, const IpcPart& part) {
  const PartFrame frame(*part.component);
  // The box grows from kNoBox by joining. A listed part has at least one pad, so it doesn't stay
  // empty.
  Box outline = kNoBox;
  for (const Pad* pad : part.pads) {
    const Point at = frame.footprint_point(pad->at);
    // The largest measure is taken in both directions, whatever the pad's rotation. A 1.0 by 2.0
    // pad at the origin gives a box from -1 to 1 both ways. The drill counts too, for pads smaller
    // than their hole.
    const double half = std::max({pad->size_x, pad->size_y, pad->drill}) / 2;
    outline = joined(outline, Box{at.x - half, at.y - half, at.x + half, at.y + half});
  }
  out.line(8, "<Package name=\"{}\" type=\"OTHER\" pinOneOrientation=\"OTHER\">", {part.package});
  out.line(10, "<Outline>");
  out.polygon(12, "Polygon", box_ring(outline));
  out.line(12, "<LineDesc lineEnd=\"ROUND\" lineWidth=\"0.1\"/>");
  out.line(10, "</Outline>");
  for (const Pad* pad : part.pads) write_pin(document, out, frame, *pad);
  out.line(8, "</Package>");
  ++document.counts.packages;
}

// The first part that names a package supplies its outline and pins. Later parts with that name
// only refer to it, so parts may share a name only if their footprints agree.
void write_packages(IpcDocument& document, XmlLines& out) {
  std::set<std::string> written;
  for (const IpcPart& part : document.parts)
    if (written.insert(part.package).second) write_package(document, out, part);
}

void write_component(IpcDocument& document, XmlLines& out, const IpcPart& part) {
  const Component& component = *part.component;
  // An Xform turns first and mirrors then, as the board model does.
  const double rotation = within_turn(component.rotation);
  out.line(8, "<Component refDes=\"{}\" packageRef=\"{}\" part=\"{}\" layerRef=\"{}\" mountType=\"{}\">",
           {document.refs.of(document.board.ref(component)), part.package, document.part_name(component),
            side_name(component), part.through ? "THMT" : "SMT"});
  const bool is_turned = ipc_is_turned(rotation);
  // A part on the bottom needs the Xform even when it isn't turned, because the mirroring is
  // stated there: at rotation 0 it holds only mirror="true".
  if (is_turned || component.bottom) {
    const std::string turn = is_turned ? fill(" rotation=\"{}\"", {ipc_number_text(rotation)}) : "";
    out.line(10, "<Xform{}{}/>", {turn, component.bottom ? " mirror=\"true\"" : ""});
  }
  out.location(10, component.at);
  out.line(8, "</Component>");
}

void write_nets(IpcDocument& document, XmlLines& out) {
  const BoardModel& board = document.board;
  // Only pads with both a net and a component count, so a net that has just tracks or vias is
  // neither listed nor counted. The keys are views, so the names they point to must outlast this
  // map. It also sorts the nets by name in byte order.
  std::map<std::string_view, std::vector<const Pad*>> nets;
  for (const Pad& pad : board.pads)
    if (pad.net > 0 && pad.ref > 0) nets[board.net(pad)].push_back(&pad);
  for (const auto& [net, pads] : nets) {
    out.line(8, "<LogicalNet name=\"{}\">", {document.nets.of(net)});
    for (const Pad* pad : pads)
      out.line(10, "<PinRef componentRef=\"{}\" pin=\"{}\"/>",
               {document.refs.of(board.ref(*pad)), ipc_xml_text(pad->name())});
    out.line(8, "</LogicalNet>");
  }
  document.counts.nets = static_cast<std::int64_t>(nets.size());
}

}  // namespace

// Packages come before the components that refer to them. Like the layer writer, this fills the
// document's names, shapes and counts as it goes, so the shape entries can't be taken as complete
// before both have run.
XmlLines ipc_step_contents(IpcDocument& document) {
  XmlLines out;
  write_padstacks(document, out);
  out.line(8, "<Datum x=\"0\" y=\"0\"/>");
  write_profile(document.board, out);
  write_packages(document, out);
  for (const IpcPart& part : document.parts) write_component(document, out, part);
  write_nets(document, out);
  return out;
}

}  // namespace eda
