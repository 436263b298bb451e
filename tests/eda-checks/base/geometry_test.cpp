/*
 * Checks plane geometry against distances worked out by hand: segment to segment, copper to copper
 * and rectangle to rectangle, plus the side to leave a box by and rounding to a micrometre.
 * Segment distances and copper gaps run from tables and are measured again with the arguments
 * swapped, so a result that depends on their order fails.
 */
#include "eda-checks/base/geometry.h"

#include <gtest/gtest.h>

#include <cstring>

namespace eda {
namespace {

struct SegmentCase {
  const char* name;
  Point a, b, c, d;
  double mm;
};

// Segments of zero length are legal and act as points: 3 apart in x and 4 in y gives 5. Segments
// side by side share a stretch of x, so their distance is the plain 1.5 in y.
const SegmentCase kSegments[] = {
    {"crossing", {0, 0}, {2, 2}, {0, 2}, {2, 0}, 0},
    {"an end on the other", {0, 0}, {2, 0}, {1, 0}, {1, 5}, 0},
    {"in line, overlapping", {0, 0}, {2, 0}, {1, 0}, {3, 0}, 0},
    {"in line, apart", {0, 0}, {2, 0}, {5, 0}, {3, 0}, 1},
    {"side by side", {0, 0}, {2, 0}, {1, 1.5}, {4, 1.5}, 1.5},
    {"two points", {0, 0}, {0, 0}, {3, 4}, {3, 4}, 5},
};

TEST(segment_distance, IsTheShortestWay) {
  for (const SegmentCase& c : kSegments) {
    EXPECT_DOUBLE_EQ(segment_distance(c.a, c.b, c.c, c.d), c.mm) << c.name;
    EXPECT_DOUBLE_EQ(segment_distance(c.c, c.d, c.a, c.b), c.mm) << c.name << ", swapped";
  }
}

const Ring kSquare{{0, 0}, {10, 0}, {10, 10}, {0, 10}};

struct GapCase {
  const char* name;
  CopperShape a, b;
  double mm;
};

TEST(shape_gap, MeasuresCopperToCopper) {
  // The last number of a disc or stadium is its radius, which comes off the centre distance: 3 -
  // 0.5 - 0.5 = 2 for the discs, and 12 - 10 - 0.25 = 1.75 for the track above the pad.
  const GapCase cases[] = {
      {"discs", CopperShape::disc({0, 0}, 0.5), CopperShape::disc({3, 0}, 0.5), 2},
      {"overlapping discs", CopperShape::disc({0, 0}, 0.5), CopperShape::disc({0.5, 0}, 0.5), 0},
      {"a track beside a pad", CopperShape::stadium({-5, 12}, {20, 12}, 0.25), CopperShape::polygon(kSquare), 1.75},
      {"a track through a pad", CopperShape::stadium({-5, 5}, {20, 5}, 0.25), CopperShape::polygon(kSquare), 0},
      {"a via inside a pad", CopperShape::disc({5, 5}, 0.25), CopperShape::polygon(kSquare), 0},
      {"polygons corner to corner", CopperShape::polygon(kSquare), CopperShape::polygon({{13, 14}, {20, 14}, {20, 20}}),
       5},
      {"one polygon inside the other", CopperShape::polygon(kSquare), CopperShape::polygon({{4, 4}, {5, 4}, {5, 5}}),
       0},
      {"nothing to measure", CopperShape::disc({0, 0}, 1), CopperShape::polygon({}), kFarAway},
  };
  for (const GapCase& c : cases) {
    EXPECT_DOUBLE_EQ(shape_gap(c.a, c.b), c.mm) << c.name;
    // An empty polygon has no copper to measure to, so its gap is kFarAway; that row is checked in
    // one order only.
    if (c.mm < kFarAway) {
      EXPECT_DOUBLE_EQ(shape_gap(c.b, c.a), c.mm) << c.name << ", swapped";
    }
  }
}

TEST(rect_gap, IsZeroFromTouchingOn) {
  EXPECT_EQ(rect_gap({0, 0, 1, 1}, {1, 0, 2, 1}), 0);
  EXPECT_EQ(rect_gap({0, 0, 1, 1}, {4, 5, 6, 6}), 5);
  // Sharing an edge gives a gap of 0 and still doesn't count as overlap, so a zero gap alone can't
  // stand in for rects_overlap.
  EXPECT_FALSE(rects_overlap({0, 0, 1, 1}, {1, 0, 2, 1}));
  EXPECT_TRUE(rects_overlap({0, 0, 1, 1}, {0.9, 0, 2, 1}));
}

TEST(escape_side, TakesTheEarlierSideOnATie) {
  const Box box{0, 0, 10, 10};
  // The middle is 5 from each side and left wins; (9, 1) is 1 from both right and bottom, and
  // right wins.
  EXPECT_STREQ(escape_side(box, {5, 5}).side, "left");
  EXPECT_STREQ(escape_side(box, {9, 1}).side, "right");
  EXPECT_STREQ(escape_side(box, {5, 1}).side, "bottom");
  EXPECT_STREQ(escape_side(box, {5, 9.5}).side, "top");
}

TEST(round_mm, RoundsHalvesAwayFromZero) {
  // 0.0625 is exact in binary, so this is a true half at the third decimal and not a rounding
  // accident.
  EXPECT_EQ(round_mm(0.0625), 0.063);
  EXPECT_EQ(round_mm(-0.0625), -0.063);
  EXPECT_EQ(round_mm(1e308), 1e308) << "no overflow";
}

}  // namespace
}  // namespace eda
