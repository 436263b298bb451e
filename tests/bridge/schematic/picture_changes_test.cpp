/*
 * Compares small grey pictures in which single pixels were changed, to pin down the tolerance, the
 * percentage and the box around the changes. It also checks that an area can be excluded by
 * copying it from the earlier picture before comparing.
 */
#include "bridge/schematic/picture_changes.h"

#include <gtest/gtest.h>

#include <tuple>

namespace {

Picture grey(std::uint32_t width, std::uint32_t height) {
  return {width, height, std::vector<std::uint8_t>(std::size_t{width} * height * 3, 100)};
}

}  // namespace

TEST(compare_pictures, CountsWhatTheEyeWouldSee) {
  Picture before = grey(10, 10);
  for (std::size_t x = 0; x < 6; ++x) before.pixel(x, 8)[0] = 0;
  Picture after = before;
  // The background is 100, so this differs by 32 and is still ignored; 133 differs by 33 and
  // counts.
  after.pixel(2, 3)[1] = 132;
  EXPECT_EQ(compare_pictures(before, after).percent, 0);
  EXPECT_FALSE(compare_pictures(before, after).marked);
  after.pixel(2, 3)[1] = 133;
  after.pixel(7, 5)[2] = 0;
  after.pixel(1, 8)[0] = 100;  // of the line
  const PictureChanges changes = compare_pictures(before, after);
  EXPECT_EQ(changes.percent, 3) << "of 100 pixels";
  // The changed pixels are (2, 3), (7, 5) and (1, 8). The box holds the lowest x and y, then the
  // highest, both inclusive.
  EXPECT_EQ(changes.box, (std::array<std::size_t, 4>{1, 3, 7, 8}));
  EXPECT_EQ(changes.marked->pixel(2, 3)[0], 255);
  EXPECT_EQ(changes.marked->pixel(2, 3)[1], 0);
}

TEST(compare_pictures, AnotherSizeIsAnotherPicture) {
  const PictureChanges changes = compare_pictures(grey(4, 4), grey(5, 3));
  EXPECT_EQ(changes.percent, 100);
  EXPECT_EQ(changes.box, (std::array<std::size_t, 4>{0, 0, 4, 2}));
  EXPECT_FALSE(changes.marked);
}

TEST(take_over, LeavesABoxOutOfTheComparison) {
  const Picture before = grey(10, 10);
  for (const auto& [x, y, percent] : {std::tuple{2, 3, 0.0}, {4, 4, 0.0}, {5, 4, 1.0}, {2, 5, 1.0}}) {
    Picture after = before;
    after.pixel(x, y)[0] = 0;
    // Pixels up to 4 lie inside the box and 5 lies outside; the negative edge is cut off at the
    // picture.
    take_over(after, before, {-3, 2.4, 4.6, 4.6});
    EXPECT_EQ(compare_pictures(before, after).percent, percent) << x << " " << y;
  }
}
