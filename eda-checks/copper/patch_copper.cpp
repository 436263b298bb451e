/*
 * Decides whether a planned pour would be joined to its net by flooding the patch on a grid. The
 * constructor prepares the net's own copper and everyone else's, once for all patches of that net
 * and layer. joint() then runs the flood up to twice, from different starting points. Both runs
 * move only through points where has_room() finds no foreign copper too near, and succeed on
 * touching a gap.
 */
#include "eda-checks/copper/patch_copper.h"

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/records.h"
#include "eda-checks/copper/copper_maps.h"

namespace eda {
namespace {

constexpr double kPenMm = 0.2;  // the line that pours are drawn with: no copper is narrower
constexpr double kUsualClearanceMm = 0.2;
constexpr NameId kNoNet = 0;  // all copper is in its way

CopperRaster poured(const CheckInput& input, const BoardModel& board, const std::string& net, bool own,
                    const std::string& layer) {
  Json::Array pours = engine_pours(input);
  // With own set, the pours of the net stay, compared without regard to ASCII case; otherwise all
  // the others stay.
  std::erase_if(pours, [&](const Json& pour) { return ascii_iequals(record_net(pour), net) != own; });
  const Box area = ring_bounds(board.outline);
  CopperRaster raster(area, affordable_step(area, 2, kPenMm));
  paint_pours(pours, layer, raster);
  return raster;
}

}  // namespace

Clearances pour_clearances(const CheckInput& input, const BoardModel& board) {
  Clearances clearances(input, board, kUsualClearanceMm);
  for (const Polygon& polygon : board.polygons) clearances.raise_to(polygon.number("isolate"));
  return clearances;
}

// own_ gets a clearance of 0 because it is asked about contact, while others_ keeps the full pour
// clearance.
PatchCopper::PatchCopper(const CheckInput& input, const BoardModel& board, const std::string& net,
                         const std::string& layer)
    : layer_(board.layers.find(layer)),
      own_(board, copper_on(board, NameSet(board.nets, {net})), Clearances(0)),
      others_(board, copper_beside(board, NameSet(board.nets, {net})), pour_clearances(input, board)),
      own_pours_(poured(input, board, net, true, layer)),
      poured_by_others_(poured(input, board, net, false, layer)) {}

bool PatchCopper::has_room(Point p) const {
  return !poured_by_others_.copper_at(p) && others_.has_room({CopperKind::wire, kNoNet, kPenMm}, layer_, p, p);
}

// Fixed copper is tried first, so by_pour means that no pad, via or track in the patch leads to a
// gap.
PatchCopper::Joint PatchCopper::joint(const Box& patch, const std::vector<Box>& gaps) const {
  const auto is_fixed = [&](Point p) { return !own_.has_room({CopperKind::wire, kNoNet, kPenMm}, layer_, p, p); };
  if (spreads(patch, gaps, is_fixed)) return Joint::fixed;
  return spreads(patch, gaps, [&](Point p) { return own_pours_.copper_at(p); }) ? Joint::by_pour : Joint::none;
}

template <typename IsOnNet>
bool PatchCopper::spreads(const Box& patch, const std::vector<Box>& gaps, IsOnNet is_on_net) const {
  const double step = own_pours_.step();
  // The last point stays inside the patch: 1.1 mm at a step of 0.2 gives 5 + 1 columns, at 0 to
  // 1.0 mm.
  const int columns = static_cast<int>(patch.width() / step) + 1, rows = static_cast<int>(patch.height() / step) + 1;
  std::vector<char> seen(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
  std::vector<std::pair<int, int>> reached;
  const auto place = [&](int column, int row) { return Point{patch.x0 + column * step, patch.y0 + row * step}; };
  const auto reach = [&](int column, int row) {
    if (column < 0 || row < 0 || column >= columns || row >= rows) return;
    char& is_seen =
        seen[static_cast<std::size_t>(row) * static_cast<std::size_t>(columns) + static_cast<std::size_t>(column)];
    // Blocked points are marked as seen too, so each point is tested and queued at most once and
    // the loop below ends.
    if (!is_seen && has_room(place(column, row))) reached.emplace_back(column, row);
    is_seen = 1;
  };
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      if (is_on_net(place(column, row))) reach(column, row);
    }
  }
  while (!reached.empty()) {
    const auto [column, row] = reached.back();
    reached.pop_back();
    const Point p = place(column, row);
    // Reaching one step to each side catches gaps that lie between grid points.
    const Box cell = segment_box(p, p).grown(step);
    if (std::ranges::any_of(gaps, [&](const Box& gap) { return rect_gap(gap, cell) <= 0; })) return true;
    for (const auto& [dx, dy] : {std::pair(1, 0), std::pair(-1, 0), std::pair(0, 1), std::pair(0, -1)})
      reach(column + dx, row + dy);
  }
  return false;
}

}  // namespace eda
