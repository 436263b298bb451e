/*
 * Both functions cut each channel to its top five bits, which gives 32,768 colour buckets; one
 * counts samples per bucket, the other only marks the buckets it meets.
 */
#include "bridge/addin/blank_captures.h"

#include <algorithm>
#include <bitset>
#include <vector>

#include "core/base/picture.h"

std::optional<double> dominant_color_fraction(const Picture& picture) {
  constexpr std::size_t kSamples = 20000;
  const std::size_t total = std::size_t{picture.width} * picture.height;
  if (total == 0) return std::nullopt;

  // The division rounds down, so there can be nearly twice as many samples: 39,999 pixels give
  // step 1 and 39,999 samples.
  const std::size_t step = std::max<std::size_t>(total / kSamples, 1);
  std::vector<int> counts(1 << 15);  // five bits of each channel
  int samples = 0;
  for (std::size_t i = 0; i < total; i += step, ++samples) {
    const std::uint8_t* rgb = &picture.rgb[i * 3];
    ++counts[(rgb[0] >> 3) << 10 | (rgb[1] >> 3) << 5 | rgb[2] >> 3];
  }
  return static_cast<double>(std::ranges::max(counts)) / samples;
}

std::size_t count_canvas_colours(const Picture& picture, std::size_t step) {
  std::bitset<1 << 15> seen;
  const std::size_t width = picture.width, height = picture.height;
  // The middle three fifths: a width of 1000 gives x from 200 to 799. `step` must be above 0, or
  // the loops never end.
  for (std::size_t y = height / 5; y < 4 * height / 5; y += step) {
    for (std::size_t x = width / 5; x < 4 * width / 5; x += step) {
      const std::uint8_t* rgb = picture.pixel(x, y);
      seen.set(rgb[0] / 8 * 1024 + rgb[1] / 8 * 32 + rgb[2] / 8);
    }
  }
  return seen.count();
}
