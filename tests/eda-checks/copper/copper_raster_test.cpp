/*
 * Paints strokes, rectangles and rings into a small grid and compares the result as text pictures.
 * Each character asks copper_at for the middle of one cell, so a picture shows which cells were
 * painted, not the exact shape.
 */
#include "eda-checks/copper/copper_raster.h"

#include <gtest/gtest.h>

#include <string>

namespace eda {
namespace {

/// A 10 x 5 grid of 1 mm cells as text, the top row first.
std::string picture(const CopperRaster& raster) {
  std::string text;
  // Rows are read from the highest y down so that the text looks like the board with y pointing
  // up.
  for (int y = 4; y >= 0; --y) {
    for (int x = 0; x < 10; ++x) text += raster.copper_at({x + 0.5, y + 0.5}) ? '#' : '.';
    text += '\n';
  }
  return text;
}

CopperRaster grid() { return CopperRaster({0, 0, 10, 5}, 1); }

}  // namespace

TEST(CopperRaster, PaintsStrokesAndTurnedRectangles) {
  CopperRaster raster = grid();
  // With a radius of 1, the four neighbours whose centres are exactly 1 away are painted, and the
  // diagonal ones at 1.41 aren't.
  raster.paint_stroke({2.5, 2.5}, {2.5, 2.5}, 2);  // a disc
  raster.paint_stroke({5.5, 0.5}, {9.5, 4.5}, 0.5);
  EXPECT_EQ(picture(raster),
            ".........#\n"
            "..#.....#.\n"
            ".###...#..\n"
            "..#...#...\n"
            ".....#....\n");
  raster = grid();
  raster.paint_rect({4.5, 2.5}, 6.2, 0.8, 0);
  raster.paint_rect({9.5, 2.5}, 4.2, 0.8, 90);
  EXPECT_EQ(picture(raster),
            ".........#\n"
            ".........#\n"
            ".#######.#\n"
            ".........#\n"
            ".........#\n");
}

TEST(CopperRaster, LeavesHolesWithinRings) {
  CopperRaster raster = grid();
  // The second ring lies inside the first and becomes a hole. Rows go by their centre line, so y =
  // 3.5 is in the hole. Along x a partly covered cell is painted: column 6 has copper from 6.6 on
  // and stays filled.
  raster.fill_rings({{{0, 0}, {9.9, 0}, {9.9, 5}, {0, 5}}, {{3.6, 0.6}, {6.6, 0.6}, {6.6, 3.6}, {3.6, 3.6}}});
  EXPECT_EQ(picture(raster),
            "##########\n"
            "####..####\n"
            "####..####\n"
            "####..####\n"
            "##########\n");
  // Plain truncation would turn -0.1 into cell 0, which is painted, so points left of the grid
  // need their own test.
  EXPECT_FALSE(raster.copper_at({-0.1, 0.5}));
  EXPECT_FALSE(raster.copper_at({10, 0.5}));
}

}  // namespace eda
