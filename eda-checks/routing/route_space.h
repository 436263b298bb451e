// Where one route may run: asked for each step of the search.
#pragma once

#include <vector>

#include "eda-checks/base/board_area.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/routing/route_pours.h"
#include "eda-checks/routing/route_request.h"

namespace eda {

class RouteSpace {
 public:
  /// Both must outlive this.
  RouteSpace(const BoardModel& board, const RouteRequest& request);

  /// Whether a track a-b stays on the board and clear of other nets' copper.
  bool track_fits(int layer, Point a, Point b) const;
  /// `track_fits`, and it keeps out of the avoided pours.
  bool track_is_legal(int layer, Point a, Point b) const;
  bool via_is_legal(Point p) const;

  const RoutePours& pours() const { return pours_; }
  std::vector<int> pours_crossed(int layer, Point a, Point b) const;
  bool crosses_a_pour(int layer, Point a, Point b) const;

 private:
  NameId layer_id(int layer) const { return layers_[static_cast<std::size_t>(layer)]; }

  const RouteRequest& request_;
  NewCopper track_;
  NameSet route_net_;
  std::vector<NameId> layers_;
  BoardArea area_;
  CopperIndex other_nets_;
  CopperIndex own_net_;  // its pads and vias: a via may not drill into them either
  HoleIndex holes_;
  RoutePours pours_;
};

}  // namespace eda
