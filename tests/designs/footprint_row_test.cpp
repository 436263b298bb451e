/*
 * Checks how new footprints line up from a start point, and how that point and the next number are
 * read from a board.
 */
#include "designs/footprint_row.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;
using namespace lbr;

namespace {

const LbrElement kLibrary = lbr_parse(
    "<eagle><packages><package name='A'><rectangle x1='0' y1='0' x2='2' y2='1'/></package>"
    "<package name='B'><rectangle x1='-2' y1='-1' x2='2' y2='2'/></package></packages></eagle>");

}  // namespace

TEST(footprint_row, StandsWithGapsAroundAMiddleLine) {
  // A is 1 high, so y 4.5 puts its middle on 5. It ends at x 5; B reaches 2 left of its origin 10
  // and begins at 8. The gap of 3 also follows B's right edge 12, hence the end 15.
  const FootprintRow row = footprint_row(kLibrary, {"a", "B"}, "U", {{3, 5}, 7, 0});
  EXPECT_EQ(row.parts[0].name + row.parts[0].footprint + row.parts[1].name, "U7AU8");
  EXPECT_EQ(row.parts[0].at.x, 3);
  EXPECT_EQ(row.parts[0].at.y, 4.5);
  EXPECT_EQ(row.parts[1].at.x, 10);
  EXPECT_EQ(row.end, 15);
  EXPECT_EQ(row.tallest, 3);
}

TEST(row_after, GoesOnRightOfTheBoardsParts) {
  const LbrElement board = lbr_parse(
      "<eagle><board><libraries><library name='l'><packages><package name='A'><rectangle x1='0' y1='0' x2='2' y2='1'/>"
      "</package></packages></library></libraries><elements><element name='R1' library='L' package='a' x='10' y='4'/>"
      "<element name='R7' library='l' package='A' x='9' y='1'/>"
      "<element name='U9' library='none' package='A' x='11' y='2'/><element name='R8b' x='0' y='0'/>"
      "<element name='R99999999999' x='0' y='0'/></elements></board></eagle>");
  // R1 reaches farthest, to 12, and the gap of 3 makes 15; its library and package match despite
  // their case. R7 leads to 8, as R8b and R99999999999 give no usable number, yet both count as
  // parts.
  const RowStart start = row_after(board, "R");
  EXPECT_EQ(start.at.x, 15);
  EXPECT_EQ(start.at.y, 4);
  EXPECT_EQ(start.number, 8);
  EXPECT_EQ(start.existing_parts, 5u);
}
