#include "core/base/picture.h"

#include <gtest/gtest.h>

#include <stdexcept>

TEST(picture, SurvivesAsPng) {
  const Picture picture{2, 1, {255, 0, 0, 1, 2, 3}};
  const Picture read = read_png(write_png(picture));
  EXPECT_EQ(read.width, 2u);
  EXPECT_EQ(read.height, 1u);
  EXPECT_EQ(read.rgb, picture.rgb);
}

TEST(picture, WhatIsNoPngIsSaid) {
  EXPECT_THROW(read_png("GIF89a"), std::runtime_error);
  const std::string png = write_png(Picture{64, 64, std::vector<std::uint8_t>(64 * 64 * 3, 200)});
  EXPECT_THROW(read_png(png.substr(0, png.size() / 2)), std::runtime_error);
}
