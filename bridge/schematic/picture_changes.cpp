/*
 * Compares two renders pixel by pixel, and can first paint over areas whose differences shouldn't
 * count. compare_pictures gathers the share, the box and a marked copy in one pass. take_over
 * changes its first picture in place, so it has to run before the comparison to have an effect.
 */
#include "bridge/schematic/picture_changes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

namespace {

/// Differences up to this in every channel come from smoothed edges.
constexpr int kTolerance = 32;

// A channel that goes from 200 to 232 is still the same, one that goes to 233 is not. One such
// channel is enough.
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
      // The copy is made at the first changed pixel, so equal pictures leave both `box` and
      // `marked` empty.
      if (!changes.box) {
        changes.box = {x, y, x, y};
        changes.marked = after;
      }
      auto& [left, top, right, bottom] = *changes.box;
      left = std::min(left, x);
      right = std::max(right, x);
      // Rows are visited from the top down, so the current one is the lowest so far.
      bottom = y;
      std::uint8_t* pixel = changes.marked->pixel(x, y);
      pixel[0] = 255;
      pixel[1] = pixel[2] = 0;
      ++count;
    }
  if (count > 0) changes.percent = static_cast<double>(count) * 100 / static_cast<double>(after.width * after.height);
  return changes;
}

void take_over(Picture& picture, const Picture& other, const std::array<double, 4>& box) {
  if (picture.width != other.width || picture.height != other.height) return;
  const auto within = [](double value, std::uint32_t size) {
    return static_cast<std::size_t>(std::clamp(value, 0.0, static_cast<double>(size)));
  };
  // Rounding goes outwards: a box from 10.2 to 12.7 covers columns 10, 11 and 12. What lies
  // outside the picture is clamped to its edge.
  const std::size_t left = within(std::floor(box[0]), picture.width), right = within(std::ceil(box[2]), picture.width);
  const std::size_t top = within(std::floor(box[1]), picture.height),
                    bottom = within(std::ceil(box[3]), picture.height);
  // The width below is unsigned and would wrap round to a huge count. An empty range of rows needs
  // no such test, as the loop doesn't start.
  if (left >= right) return;
  for (std::size_t y = top; y < bottom; ++y)
    std::copy_n(other.pixel(left, y), (right - left) * 3, picture.pixel(left, y));
}
