/*
 * Gathers points into boxes while they arrive, then joins boxes that have grown near each other.
 * add tries the box that grew last before it searches the others, and opens a new one when none is
 * close. merged works on copies, so points may still be added afterwards.
 */
#include "eda-checks/copper/gap_runs.h"

#include <algorithm>

namespace eda {

bool GapRuns::are_close(const Box& a, const Box& b) const {
  return b.y0 <= a.y1 + slack_ && b.x0 <= a.x1 + slack_ && a.x0 <= b.x1 + slack_ && a.y0 <= b.y1 + slack_;
}

void GapRuns::add(Point p) {
  const Box point{p.x, p.y, p.x, p.y};
  if (runs_.empty() || !are_close(runs_[last_], point)) {
    const auto close = std::ranges::find_if(runs_, [&](const Box& run) { return are_close(run, point); });
    last_ = static_cast<std::size_t>(close - runs_.begin());
    if (close == runs_.end()) runs_.push_back(point);
  }
  runs_[last_] = joined(runs_[last_], p);
}

std::vector<Box> GapRuns::merged() const {
  std::vector<Box> merged;
  for (Box run : runs_) {
    std::size_t place = merged.size();
    for (std::size_t i = 0; i < merged.size();) {
      if (!are_close(merged[i], run)) {
        ++i;
        continue;
      }
      run = joined(run, merged[i]);
      merged.erase(merged.begin() + static_cast<std::ptrdiff_t>(i));
      // The joined box takes the earliest place among its parts, which keeps the order of first
      // points.
      place = std::min(place, i);
      i = 0;  // the larger run may reach those that it passed by
    }
    merged.insert(merged.begin() + static_cast<std::ptrdiff_t>(std::min(place, merged.size())), run);
  }
  return merged;
}

}  // namespace eda
