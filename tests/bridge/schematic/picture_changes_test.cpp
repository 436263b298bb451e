#include "bridge/schematic/picture_changes.h"

#include <gtest/gtest.h>

namespace {

Picture grey(std::uint32_t width, std::uint32_t height) {
  return {width, height, std::vector<std::uint8_t>(std::size_t{width} * height * 3, 100)};
}

}  // namespace

TEST(compare_pictures, CountsWhatTheEyeWouldSee) {
  const Picture before = grey(10, 10);
  Picture after = before;
  after.pixel(2, 3)[1] = 132;
  EXPECT_EQ(compare_pictures(before, after).percent, 0);
  EXPECT_FALSE(compare_pictures(before, after).marked);
  after.pixel(2, 3)[1] = 133;
  after.pixel(7, 5)[2] = 0;
  after.pixel(1, 4)[0] = 0;
  const PictureChanges changes = compare_pictures(before, after);
  EXPECT_EQ(changes.percent, 3);
  EXPECT_EQ(changes.box, (std::array<std::size_t, 4>{1, 3, 7, 5}));
  EXPECT_EQ(changes.marked->pixel(2, 3)[0], 255);
  EXPECT_EQ(changes.marked->pixel(2, 3)[1], 0);
}

TEST(compare_pictures, AnotherSizeIsAnotherPicture) {
  const PictureChanges changes = compare_pictures(grey(4, 4), grey(5, 3));
  EXPECT_EQ(changes.percent, 100);
  EXPECT_EQ(changes.box, (std::array<std::size_t, 4>{0, 0, 4, 2}));
  EXPECT_FALSE(changes.marked);
}
