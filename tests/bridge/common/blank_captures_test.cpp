#include "bridge/common/blank_captures.h"

#include <gtest/gtest.h>

#include "core/base/picture.h"

TEST(dominant_colour_fraction, CountsShadesThatHardlyDifferAsOne) {
  Picture picture{100, 100, std::vector<std::uint8_t>(30000, 8)};
  for (std::size_t i = 0; i < 300; ++i) picture.rgb[i * 3] = 15;   // the same but for the low three bits
  for (std::size_t i = 0; i < 400; ++i) picture.rgb[i * 3] = 200;  // another colour
  EXPECT_DOUBLE_EQ(*dominant_colour_fraction(picture), 0.96);
  EXPECT_FALSE(dominant_colour_fraction({}));
}
