// plan_route: a path for one connection, clear of all other copper.

#include <algorithm>
#include <array>

#include "eda-checks/checks.h"
#include "eda-checks/routing/route_request.h"
#include "eda-checks/routing/route_search.h"
#include "eda-checks/routing/route_smoothing.h"

namespace eda {
namespace {

constexpr const char* kFoundHint =
    "A plan only: pass routeNet to route_net unchanged (with expectedRevision: revision). A layer change is two "
    "waypoints at the same point, where route_net places a via. Pours (and a hatched pour's net-less pieces) are not "
    "obstacles: repour after placing the route. The path is orthogonal on the grid: a finer gridMm finds tighter paths "
    "and searches longer.";
constexpr const char* kThroughPoursHint =
    "A plan only: pass routeNet to route_net unchanged (with expectedRevision: revision). The route runs through the "
    "pours in crossesPours: after the repour, check that none of those nets split in two (routing_state's splitNets), "
    "or plan again keeping out of them: avoidPours: true (or a list of the nets whose pours to keep out of), or "
    "pourCost: 2 to prefer going round them where a way exists. A layer change is two waypoints at the same point, "
    "where route_net places a via.";
constexpr const char* kPourAtPad =
    "no legal path: an avoided pour touches an end pad without holding it (avoidedPoursHere), so the route cannot "
    "leave the pad without entering it. Try pourCost instead of avoidPours, or drop that net from avoidPours";
constexpr const char* kOnlyThroughPours =
    "no path keeps out of the avoided pours: every way between the pads crosses one (a path through them exists: "
    "withoutAvoid). Use pourCost to go round them where it can, or drop a net from avoidPours";
constexpr const char* kNoWay =
    "no legal path on this grid: other copper, the outline or the clearance blocks every way. A fine-pitch pad (0.5 mm "
    "pitch) usually needs gridMm 0.1 to escape; more layers give more room";
constexpr const char* kSearchLimit =
    "no path within the search limit (maxNodes): try a coarser gridMm or a higher maxNodes";

constexpr double kMostCells = 2'000'000;

// Counts grid cells over all layers, in floating point so that a tiny grid cannot overflow an
// integer product. A 100 by 80 mm board at 0.1 mm has 1003 by 803 cells: two layers make about
// 1.61 million and fit, three make 2.42 million and do not.
bool fits_the_search(const RouteRequest& request, const Box& board) {
  const double columns = board.width() / request.grid + 3, rows = board.height() / request.grid + 3;
  return static_cast<double>(request.layers.size()) * rows * columns <= kMostCells;
}

/// The route's layers on which the pad has copper.
std::vector<int> layers_of_pad(const BoardModel& board, const Pad& pad, const std::vector<std::string>& layers) {
  // These are positions in the request's layer list, not board layer numbers; GridNode::layer
  // counts the same way. A through pad matches each layer, another pad only its own, and an empty
  // result means that the route cannot start or end there.
  std::vector<int> indices;
  for (std::size_t i = 0; i < layers.size(); ++i) {
    if (is_through_pad(pad) || board.layer(pad) == layers[i]) indices.push_back(static_cast<int>(i));
  }
  return indices;
}

bool share_a_layer(const std::vector<int>& a, const std::vector<int>& b) {
  return std::ranges::any_of(a, [&](int layer) { return std::ranges::find(b, layer) != b.end(); });
}

/// Plans one request and words the answer.
class RoutePlan {
 public:
  // Keeps references to board and request, so both must outlive the plan. The avoid argument is
  // copied and only echoed in the answer.
  RoutePlan(const BoardModel& board, const RouteRequest& request, const Json& avoid_argument)
      : board_(board),
        request_(request),
        avoid_argument_(avoid_argument),
        space_(board, request),
        grid_(ring_bounds(board.outline), request.grid, request.ends[0]->at, request.ends[1]->at) {}

  // An empty path from the search means that there is no route. expanded_ has to be stored before
  // either answer is built, since planner() and not_found() read it. Smoothing works on the path
  // as found, before without_straight_nodes makes the waypoints from it.
  Json answer(const std::array<std::vector<int>, 2>& end_layers) {
    const FoundRoute found = search_route(space_, grid_, request_, end_layers);
    expanded_ = found.expanded_nodes;
    if (found.path.empty()) return not_found(end_layers);
    const std::vector<GridNode> path = request_.smooth ? smooth_route(space_, grid_, found.path) : found.path;
    return found_answer(without_straight_nodes(grid_, path));
  }

 private:
  const std::string& layer(const GridNode& node) const { return request_.layers[static_cast<std::size_t>(node.layer)]; }
  Json pad_stop(const Pad* pad) const { return Json::object({{"pad", pad_label(board_, *pad)}}); }

  Json found_answer(const std::vector<GridNode>& path) const {
    // Only steps within a layer add length; a change of layer adds a via at that point instead.
    // From (0,0) to (3,0) on one layer, then from (3,0) to (3,4) on another, gives 7 mm and one
    // via.
    double length = 0;
    Json via_at = Json::array();
    for (std::size_t i = 1; i < path.size(); ++i) {
      const Point a = grid_.grid_point(path[i - 1]), b = grid_.grid_point(path[i]);
      if (path[i].layer == path[i - 1].layer) {
        length += distance(a, b);
      } else {
        via_at.push_back(Json::array({b.x, b.y}));
      }
    }
    const Json crossed = crossed_pours(path);
    return Json::object({{"success", true},
                         {"found", true},
                         {"lengthMm", round_mm(length)},
                         {"vias", via_at.size()},
                         {"viaAt", via_at},
                         {"routeNet", route_net(path)},
                         {"planner", planner(true)},
                         {"crossesPours", crossed},
                         {"avoidPours", avoid_argument_},
                         {"pourCost", request_.pour_cost},
                         {"revision", board_.revision()},
                         {"_hint", crossed.empty() ? kFoundHint : kThroughPoursHint}});
  }

  // The first and last nodes are given as pads, not as coordinates, so the loop leaves them out. A
  // layer change yields two stops with the same x and y but different layers. Written as i + 1 <
  // size, the bound cannot underflow on a short path.
  Json route_net(const std::vector<GridNode>& path) const {
    Json stops = Json::array({pad_stop(request_.ends[0])});
    for (std::size_t i = 1; i + 1 < path.size(); ++i) {
      const Point p = grid_.grid_point(path[i]);
      stops.push_back(Json::object({{"x", p.x}, {"y", p.y}, {"layer", layer(path[i])}}));
    }
    stops.push_back(pad_stop(request_.ends[1]));
    return Json::object({{"net", request_.net},
                         {"layer", layer(path.front())},
                         {"width", request_.width},
                         {"viaSize", request_.planned_via.size},
                         {"viaDrill", request_.planned_via.drill},
                         {"paths", Json::array({stops})}});
  }

  // Works on the final path, after any smoothing. Layer changes are skipped, having no length on a
  // layer. A pour crossed by several segments, or two pours of one net on one layer, give a single
  // entry.
  Json crossed_pours(const std::vector<GridNode>& path) const {
    Json crossed = Json::array();
    for (std::size_t i = 1; i < path.size(); ++i) {
      if (path[i].layer != path[i - 1].layer) continue;
      const Point a = grid_.grid_point(path[i - 1]), b = grid_.grid_point(path[i]);
      for (const int number : space_.pours_crossed(path[i].layer, a, b)) {
        const RoutePour& pour = space_.pours()[number];
        const Json entry = Json::object({{"net", board_.net(pour)}, {"layer", board_.layer(pour)}});
        const Json::Array& known = crossed.items();
        if (std::ranges::find(known, entry) == known.end()) crossed.push_back(entry);
      }
    }
    return crossed;
  }

  Json planner(bool found) const {
    // Smoothing runs only on a path that was found, so a failed plan names the bare search and has
    // no smooth member.
    const bool smoothed = found && request_.smooth;
    Json planner =
        Json::object({{"algorithm", smoothed ? "bounded orthogonal A*, smoothed to straight and 45-degree segments"
                                             : "bounded orthogonal A*"},
                      {"widthFrom", request_.width_from},
                      {"viaFrom", request_.planned_via.from},
                      {"gridMm", request_.grid},
                      {"layers", request_.layers},
                      {"viasCheckedOn", request_.all_layers},
                      {"clearanceMm", request_.track_clearance()},
                      {"edgeClearanceMm", request_.edge_clearance},
                      {"avoidPours", avoid_argument_},
                      {"avoidExempt", avoid_exempt_entries()},
                      {"pourCost", request_.pour_cost}});
    if (found) planner.set("smooth", smoothed);
    planner.set("expandedNodes", expanded_);
    return planner;
  }

  Json avoid_exempt_entries() const {
    Json entries = Json::array();
    for (const RoutePour& pour : space_.pours()) {
      // Keeps the pours that the caller wanted avoided but that were let off, so that the answer
      // shows where avoidPours was not applied.
      if (!pour.avoided || !pour.exempt) continue;
      entries.push_back(Json::object(
          {{"net", board_.net(pour)}, {"layer", board_.layer(pour)}, {"why", "it holds an end pad of the route"}}));
    }
    return entries;
  }

  Json not_found(const std::array<std::vector<int>, 2>& end_layers) const {
    const Json ends = Json::array({end_pad_pour_report(*request_.ends[0]), end_pad_pour_report(*request_.ends[1])});
    // Fewer expanded nodes than the limit means that the search ran out of ways by itself. At the
    // limit nothing is proven, so no second search is made; without avoided pours it would only
    // repeat the first.
    const bool searched_all = expanded_ < request_.max_nodes;
    const Json without_avoid = searched_all && !request_.avoid.none() ? route_through_pours(end_layers) : Json();
    // success stays true: having no path is a finding, not a failed call.
    return Json::object({{"success", true},
                         {"found", false},
                         {"reason", reason(!without_avoid.is_null(), searched_all)},
                         {"expandedNodes", expanded_},
                         {"revision", board_.revision()},
                         {"ends", ends},
                         {"withoutAvoid", without_avoid},
                         {"planner", planner(false)}});
  }

  /// Those at an end pad may be why there is no way out.
  std::vector<const RoutePour*> avoided_pours_at(const Pad& pad) const {
    std::vector<const RoutePour*> pours;
    for (const RoutePour& pour : space_.pours()) {
      if (!pour.avoided || !(is_through_pad(pad) || pad.layer == pour.layer)) continue;
      // A probe of zero length measures from the pad's centre, whatever the pad's size. The reach
      // is half the track, one grid step and the clearance: a width of 0.2, a grid of 0.1 and a
      // clearance of 0.15 give 0.35 mm.
      const double gap = probe_segment_distance(pour.shape, pad.at, pad.at);
      if (gap <= request_.width / 2 + request_.grid + request_.track_clearance()) pours.push_back(&pour);
    }
    return pours;
  }

  Json end_pad_pour_report(const Pad& pad) const {
    Json pours = Json::array();
    for (const RoutePour* pour : avoided_pours_at(pad)) {
      pours.push_back(
          Json::object({{"net", board_.net(*pour)}, {"layer", board_.layer(*pour)}, {"exempt", pour->exempt}}));
    }
    return Json::object({{"pad", pad_label(board_, pad)}, {"avoidedPoursHere", pours}});
  }

  /// What the route would be if it kept out of no pour; null when there is none either.
  Json route_through_pours(const std::array<std::vector<int>, 2>& end_layers) const {
    // A changed copy, so that this plan's own request stays as it is. The layers are the same, so
    // end_layers still fits. With nothing to avoid, the inner plan's not_found() starts no further
    // search, which ends the recursion after one level.
    RouteRequest request = request_;
    request.avoid = AvoidPours();
    // The null argument would only be echoed in members that are not passed on below.
    const Json other = RoutePlan(board_, request, Json()).answer(end_layers);
    if (!other["found"].is_true()) return Json();
    return Json::object({{"found", true},
                         {"lengthMm", other["lengthMm"]},
                         {"vias", other["vias"]},
                         {"crossesPours", other["crossesPours"]}});
  }

  // Goes from the most specific cause to the least: a blocking pour at an end pad wins even if a
  // way through the pours exists or the search hit its limit. way_through_pours can be true only
  // after a full search, as not_found() tries it only then.
  const char* reason(bool way_through_pours, bool searched_all) const {
    for (const Pad* end : request_.ends) {
      const auto blocks = [](const RoutePour* pour) { return pour->blocks(); };
      if (std::ranges::any_of(avoided_pours_at(*end), blocks)) return kPourAtPad;
    }
    if (way_through_pours) return kOnlyThroughPours;
    return searched_all ? kNoWay : kSearchLimit;
  }

  const BoardModel& board_;
  const RouteRequest& request_;
  const Json avoid_argument_;
  const RouteSpace space_;
  const RouteGrid grid_;
  std::size_t expanded_ = 0;
};

// For requests settled before any search, hence without planner, revision or node count.
Json no_route(const char* reason) { return Json::object({{"success", true}, {"found", false}, {"reason", reason}}); }

}  // namespace

// The checks run before the plan is built, as its constructor sets up the search space and the
// grid. Unusable input ends in engine_fail, while a readable request that cannot succeed gets
// found: false with the reason.
Json engine_plan_route(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const RouteRequest request = read_route_request(input, board);
  // Comes before fits_the_search, which takes the outline's bounds; fewer than three points
  // enclose no area.
  if (board.outline.size() < 3) return engine_fail("no_outline", "the board has no outline");
  if (!fits_the_search(request, ring_bounds(board.outline))) {
    return engine_fail("search_budget", "the grid has too many cells: use a coarser gridMm");
  }
  const std::array<std::vector<int>, 2> end_layers{layers_of_pad(board, *request.ends[0], request.layers),
                                                   layers_of_pad(board, *request.ends[1], request.layers)};
  if (end_layers[0].empty() || end_layers[1].empty()) {
    return no_route("a pad is on no layer the route may use: add its layer to layers");
  }
  // Both lists hold something by now, so this speaks only of pads on different layers.
  if (!request.allow_vias && !share_a_layer(end_layers[0], end_layers[1])) {
    return no_route("the pads share no layer and allowVias is false");
  }
  return RoutePlan(board, request, input.args()["avoidPours"]).answer(end_layers);
}

}  // namespace eda
