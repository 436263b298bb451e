/*
 * Measures how uniform a picture is, by rounding its colours coarsely and counting them. One
 * function gives the share of the commonest colour over the whole picture, the other the number of
 * different colours in its middle; what counts as blank is left to the caller.
 */
#include "bridge/common/blank_captures.h"

#include <algorithm>
#include <bitset>
#include <vector>

#include "core/base/picture.h"

namespace {

constexpr std::size_t kSampledPixels = 20000;
constexpr std::size_t kColours = 1 << 15;

/// A number below kColours, made of the five highest bits of each channel.
std::size_t coarse_colour(const std::uint8_t* rgb) { return (rgb[0] >> 3) << 10 | (rgb[1] >> 3) << 5 | (rgb[2] >> 3); }

}  // namespace

std::optional<double> dominant_colour_fraction(const Picture& picture) {
  const std::size_t total = std::size_t{picture.width} * picture.height;
  if (total == 0) return std::nullopt;
  // 1920 x 1080 pixels give a step of 103 and some 20,000 samples. Below 20,000 pixels the
  // division gives 0, which would never advance, hence the 1.
  const std::size_t step = std::max<std::size_t>(total / kSampledPixels, 1);
  std::vector<int> counts(kColours);
  int samples = 0;
  for (std::size_t pixel = 0; pixel < total; pixel += step) {
    ++counts[coarse_colour(&picture.rgb[pixel * 3])];
    ++samples;
  }
  return static_cast<double>(std::ranges::max(counts)) / samples;
}

std::size_t count_canvas_colours(const Picture& picture, std::size_t step) {
  std::bitset<kColours> seen;
  const std::size_t width = picture.width, height = picture.height;
  // The middle three fifths each way: x from 384 to 1535 and y from 216 to 863 at 1920 x 1080.
  // `step` must be at least 1, or the loops don't end.
  for (std::size_t y = height / 5; y < 4 * height / 5; y += step)
    for (std::size_t x = width / 5; x < 4 * width / 5; x += step) seen.set(coarse_colour(picture.pixel(x, y)));
  return seen.count();
}
