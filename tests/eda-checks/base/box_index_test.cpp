#include "eda-checks/base/box_index.h"

#include <gtest/gtest.h>

#include <random>

namespace eda {

std::vector<std::size_t> plain_search(const std::vector<Box>& boxes, const Box& area) {
  std::vector<std::size_t> found;
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    const Box& b = boxes[i];
    if (b.x1 >= area.x0 && area.x1 >= b.x0 && b.y1 >= area.y0 && area.y1 >= b.y0) found.push_back(i);
  }
  return found;
}

TEST(BoxIndex, FindsWhatAPlainLoopFinds) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(0, 100), size(0, 3);
  std::vector<Box> boxes{{0, 0, 100, 100}, {0, 50, 100, 50.1}, {-kFarAway, 0, kFarAway, 1}};
  for (int i = 0; i < 2000; ++i) {
    const double x = place(random), y = place(random);
    boxes.push_back({x, y, x + size(random), y + size(random)});
  }
  const BoxIndex index(boxes);
  for (int i = 0; i < 500; ++i) {
    const double x = place(random) * 1.4 - 20, y = place(random) * 1.4 - 20;  // also beside the board
    const Box area{x, y, x + 2 * size(random), y + 2 * size(random)};
    const std::vector<std::size_t> found = plain_search(boxes, area);
    ASSERT_EQ(index.near(area), found);
    ASSERT_EQ(index.overlaps(area), !found.empty());
  }
}

TEST(BoxIndex, TakesAnyBoxes) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
  EXPECT_TRUE(BoxIndex({}).near({0, 0, 1, 1}).empty());
  const BoxIndex index({{1, 1, 1, 1}, {nan, 0, 1, 1}, {-inf, -inf, inf, inf}});
  EXPECT_EQ(index.near({0, 0, 2, 2}), (std::vector<std::size_t>{0, 2}));
  EXPECT_FALSE(BoxIndex({{0, 0, 1, 1}}).overlaps({1, 0, 2, 1})) << "they only touch";
  EXPECT_EQ(index.near({-inf, -inf, inf, inf}), (std::vector<std::size_t>{0, 2}));
}

}  // namespace eda
