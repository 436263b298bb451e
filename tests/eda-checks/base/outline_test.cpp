/*
 * Checks how line and arc edges become one board ring, and the bounding box taken from it. Arcs
 * are sampled into points, run in the direction their start point implies and keep concave corners
 * off the board. Where the edges are unusable the plain outline points serve instead, and with
 * neither the ring is empty and there is no box.
 */
#include "eda-checks/base/outline.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Ring outline_of(const char* edges) {
  return board_outline_polygon(json("{'outlineEdges': " + std::string(edges) + "}"));
}

std::string arc(const char* angles, const char* more = "") {
  return "[{'kind': 'arc', 'center': [0, 0], 'radius': 10, " + std::string(angles) + more + "}]";
}

struct ArcCase {
  const char* angles;
  std::size_t points;
};

// 90 degrees make 45 steps and so 46 points, and 350 to 10 wraps through zero for 20 degrees and
// 11 points. A short arc still gets four steps: 6 degrees would need three, yet five points are
// expected. Equal angles mean a full circle, which with 181 points is also the most the wild
// angles may give.
const ArcCase kArcs[] = {
    {"'angle1': 0, 'angle2': 90", 46},          {"'angle1': 0, 'angle2': 6", 5},
    {"'angle1': 350, 'angle2': 10", 11},        {"'angle1': 0, 'angle2': 0", 181},
    {"'angle1': 0, 'angle2': 1e300", 181},  // a wild number costs no memory
    {"'angle1': -1e300, 'angle2': 1e308", 181},
};

TEST(board_outline_polygon, SamplesArcsEveryTwoDegrees) {
  for (const ArcCase& c : kArcs) EXPECT_EQ(outline_of(arc(c.angles).c_str()).size(), c.points) << c.angles;
}

TEST(board_outline_polygon, FollowsAnArcTheWayItsEdgeRuns) {
  const Ring forth = outline_of(arc("'angle1': 0, 'angle2': 90", ", 'start': [10, 0]").c_str());
  EXPECT_NEAR(forth.front().x, 10, 1e-9);
  // On this arc (0, 10) lies at 90 degrees, the end of the angle range, so the samples have to be
  // reversed to begin there.
  const Ring back = outline_of(arc("'angle1': 0, 'angle2': 90", ", 'start': [0, 10]").c_str());
  EXPECT_NEAR(back.front().y, 10, 1e-9);
  // The start is the point at 0.5 degrees, and the two ends are only about 0.09 mm apart. Matching
  // ends with a coarser tolerance would take the wrong one and lose the direction.
  const Ring short_arc = outline_of(arc("'angle1': 0, 'angle2': 0.5", ", 'start': [9.99962, 0.08727]").c_str());
  EXPECT_GT(short_arc.front().y, short_arc.back().y) << "half a degree, run backwards";
}

// A 20 x 10 board whose upper right corner is cut out by a concave arc of radius 5.
TEST(board_outline_polygon, LeavesOutWhatAConcaveFilletCutsOff) {
  const Ring ring = outline_of(
      "[{'kind': 'line', 'start': [0, 0], 'end': [20, 0]}, {'kind': 'line', 'start': [20, 0], 'end': [20, 5]},"
      " {'kind': 'arc', 'start': [20, 5], 'end': [15, 10], 'center': [20, 10], 'radius': 5, 'angle1': 180, 'angle2': "
      "270},"
      " {'kind': 'line', 'start': [15, 10], 'end': [0, 10]}, {'kind': 'line', 'start': [0, 10], 'end': [0, 0]}]");
  EXPECT_FALSE(point_in_polygon({17.5, 7.5}, ring));
  // The point is about 4.72 from the arc's centre (20, 10), inside the radius of 5 and so cut off.
  // Its x + y is 23.4, short of the chord's 25, so a ring that replaced the arc by its chord would
  // wrongly contain it.
  EXPECT_FALSE(point_in_polygon({16.2, 7.2}, ring)) << "between the arc and its chord, off the board";
  EXPECT_TRUE(point_in_polygon({16, 6}, ring));
  EXPECT_TRUE(point_in_polygon({19, 4.5}, ring));
}

TEST(board_outline_polygon, FallsBackToTheSampledOutline) {
  // Edges that aren't a list count as missing, and the three outline points are used.
  EXPECT_EQ(board_outline_polygon(json("{'outlineEdges': 7, 'outline': [[0, 0], [10, 0], [10, 5]]}")).size(), 3u);
  EXPECT_TRUE(board_outline_polygon(json("{}")).empty());
}

TEST(board_outline_bbox, CountsArcsThatBulgeOut) {
  // This edge has neither a start nor an end, so the box can only come from the points along the
  // circle.
  const auto box = board_outline_bbox(json("{'outlineEdges': " + arc("'angle1': 0, 'angle2': 0") + "}"));
  ASSERT_TRUE(box);
  EXPECT_NEAR(box->x0, -10, 1e-9);
  EXPECT_NEAR(box->y1, 10, 1e-9);
  EXPECT_FALSE(board_outline_bbox(json("{}")));
}

}  // namespace
}  // namespace eda
