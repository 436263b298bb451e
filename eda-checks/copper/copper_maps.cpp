/*
 * Paints a board's copper into one raster per stack layer, all on the same grid.
 * load_copper_inputs gathers board, pours and stack and refuses input without an outline or
 * layers. build_copper_maps then settles the cell size, fills the outline mask, and gives a plane
 * a copy of that mask and another layer its painted shapes and pour regions. Painting only adds
 * copper, so its order is free, but the clip to the mask must come last. The inputs refer to the
 * board and pours, which must outlive them.
 */
#include "eda-checks/copper/copper_maps.h"

#include "core/base/arguments.h"
#include "eda-checks/base/records.h"

namespace eda {
namespace {

// Made for one layer at a time. It keeps references to the board, the layer name and the raster,
// so all three must outlive it.
class LayerPainter {
 public:
  /// `wanted` are the nets whose copper counts; null for all.
  LayerPainter(const BoardModel& board, const std::string& layer, const NameSet* wanted, CopperRaster& raster)
      : board_(board), name_(layer), layer_(board.layers.find(layer)), wanted_(wanted), raster_(raster) {}

  void paint_tracks() {
    for (const Track& track : board_.tracks) {
      if (counts(track)) raster_.paint_stroke(track.start, track.end, track.width);
    }
  }

  void paint_arcs() {
    for (const Arc& arc : board_.arcs) {
      if (counts(arc)) paint_arc(arc);
    }
  }

  void paint_pads() {
    for (const Pad& pad : board_.pads) {
      if (!counts(pad)) continue;
      if (const Pad there = pad_on_layer(pad, name_); has_copper(there)) paint_pad(there);
    }
  }

  void paint_vias() {
    for (const Via& via : board_.vias) {
      // No layer test here: a via is painted on each layer that isn't a plane, in the size it has
      // there. Equal ends make the stroke a disc.
      if (is_wanted(via.net)) raster_.paint_stroke(via.at, via.at, via_on_layer(via, name_).size);
    }
  }

  void paint_drawn_areas() {
    for (const Polygon& polygon : board_.polygons) {
      // A pour's drawn outline isn't its copper, so pours are left to paint_pours.
      if (!is_pour(polygon) && counts(polygon)) raster_.fill_rings({polygon.points});
    }
  }

 private:
  bool is_wanted(NameId net) const { return !wanted_ || net <= 0 || wanted_->contains(net); }

  template <typename Copper>
  bool counts(const Copper& copper) const {
    return (copper.layer == layer_ || copper.layer == every_layer_) && is_wanted(copper.net);
  }

  void paint_arc(const Arc& arc) {
    const std::vector<Point> points = arc_points(arc);
    // The pieces are straight, but each stroke has round ends, so the joints leave no notch.
    for (const auto& [a, b] : line_pieces(points)) raster_.paint_stroke(a, b, arc.width);
  }

  void paint_pad(const Pad& pad) {
    // Fewer than three points enclose nothing, so such a pad is painted from its size instead.
    if (pad.copper_points.size() > 2) {
      raster_.fill_rings({pad.copper_points});
    } else if (pad.round) {
      const CopperShape shape = pad_copper_shape(pad);
      raster_.paint_stroke(shape.a, shape.b, shape.half_width * 2);
    } else {
      raster_.paint_rect(pad.at, pad.size_x, pad.size_y, pad.rotation);
    }
  }

  const BoardModel& board_;
  const std::string& name_;
  // The default initializer of every_layer_ reads board_, so board_ must stay declared before it.
  const NameId layer_, every_layer_ = board_.layers.find("*.Cu");
  const NameSet* wanted_;
  CopperRaster& raster_;
};

}  // namespace

void paint_pours(const Json::Array& pours, const std::string& layer, CopperRaster& raster) {
  for (const Json& pour : pours) {
    if (!pour["layer"].is_text() || pour["layer"].as_text() != layer) continue;
    for (const Json& region : pour["fills"].items()) {
      // Outline and holes go into one fill so that the even-odd rule leaves the holes bare. Each
      // region gets its own fill, or overlapping regions would cancel out.
      std::vector<Ring> rings{json_point_list(region["outline"])};
      for (const Json& hole : region["holes"].items()) rings.push_back(json_point_list(hole));
      raster.fill_rings(rings);
    }
  }
}

CopperInputs load_copper_inputs(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  if ((*board.json)["outline"].items().size() < 3) refuse("no_outline", "the board has no outline");
  std::vector<StackLayer> layers = read_stack_layers(engine_stack(input));
  if (layers.empty()) refuse("no_stack", "the input has no stack: pass the layer_stack companion as stack");
  return {board, engine_pours(input), std::move(layers)};
}

double read_resolution_mm(const Json& args) {
  return min_number(max_number(number_arg(args, "resolutionMm", 0.1), 0.02), 1);
}

CopperMaps build_copper_maps(const CopperInputs& inputs, double step, const NameSet* nets) {
  const BoardModel& board = inputs.board;
  const Box area = ring_bounds(board.outline);
  // One raster more than there are layers, for the outline mask.
  step = affordable_step(area, inputs.layers.size() + 1, step);

  CopperMaps maps{CopperRaster(area, step), {}};
  maps.by_layer.reserve(inputs.layers.size());
  std::vector<Ring> edges = board.cutouts;
  edges.push_back(board.outline);
  // Filled together with the outline, a cutout within it becomes a hole in the mask, and clipping
  // then removes copper there.
  maps.outline_mask.fill_rings(edges);
  for (const StackLayer& layer : inputs.layers) {
    if (layer.is_plane) {
      // A plane ignores `nets`: it counts as full copper whatever its own net is.
      maps.by_layer.push_back(maps.outline_mask);
      continue;
    }
    CopperRaster& raster = maps.by_layer.emplace_back(area, step);
    LayerPainter painter(board, layer.board_layer, nets, raster);
    painter.paint_tracks();
    painter.paint_arcs();
    painter.paint_pads();
    painter.paint_vias();
    painter.paint_drawn_areas();
    paint_pours(inputs.pours, layer.board_layer, raster);
    raster.clip(maps.outline_mask);
  }
  return maps;
}

Json pours_without_regions(const CopperInputs& inputs) {
  Json missing = Json::array();
  for (const Polygon& polygon : inputs.board.polygons) {
    if (!is_pour(polygon) || is_poured(polygon, inputs.pours)) continue;
    missing.push_back(Json::object({{"net", (*polygon.json)["net"]}, {"layer", (*polygon.json)["layer"]}}));
  }
  return missing;
}

}  // namespace eda
