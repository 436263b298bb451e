#include "bridge/schematic/picture_changes.h"

#include <algorithm>
#include <cstdlib>

namespace {

/// Differences up to this in every channel come from smoothed edges.
constexpr int kTolerance = 32;

bool differs(const std::uint8_t* a, const std::uint8_t* b) {
  for (int channel = 0; channel < 3; ++channel)
    if (std::abs(a[channel] - b[channel]) > kTolerance) return true;
  return false;
}

}  // namespace

PictureChanges compare_pictures(const Picture& before, const Picture& after) {
  if (before.width != after.width || before.height != after.height)
    return {.percent = 100, .box = {{0, 0, after.width - 1, after.height - 1}}, .marked = {}};
  PictureChanges changes;
  std::size_t count = 0;
  for (std::size_t y = 0; y < after.height; ++y)
    for (std::size_t x = 0; x < after.width; ++x) {
      if (!differs(before.pixel(x, y), after.pixel(x, y))) continue;
      if (!changes.box) {
        changes.box = {x, y, x, y};
        changes.marked = after;
      }
      auto& [left, top, right, bottom] = *changes.box;
      left = std::min(left, x);
      right = std::max(right, x);
      bottom = y;
      std::uint8_t* pixel = changes.marked->pixel(x, y);
      pixel[0] = 255;
      pixel[1] = pixel[2] = 0;
      ++count;
    }
  changes.percent = static_cast<double>(count) * 100 / (static_cast<double>(after.width) * after.height);
  return changes;
}
