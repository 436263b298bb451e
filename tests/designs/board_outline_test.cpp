/*
 * Turns outline descriptions in JSON into wires and compares these, or the message of the refusal,
 * with the expected text. Rectangles and polygons both end as a closed ring in which each wire
 * starts where the one before it ended.
 */
#include "designs/board_outline.h"

#include <gtest/gtest.h>

#include "lbr/error.h"

using namespace designs;

namespace {

/// "0,0 20,0; 20,0 20,15 curve; ..." or the refusal.
std::string drawn(std::string_view outline) {
  try {
    std::string text;
    for (const lbr::LbrElement& wire : outline_wires(*parse_json(outline))) {
      const auto at = [&](std::string_view key) { return lbr::lbr_attr_text(wire.attributes, key); };
      text += at("x1") + "," + at("y1") + " " + at("x2") + "," + at("y2");
      // Only a curve of exactly 90 degrees is shown as an arc, so any other value would pass for a
      // straight wire here.
      text += at("curve") == "90" ? " arc; " : "; ";
    }
    return text;
  } catch (const std::runtime_error& refused) {
    return refused.what();
  }
}

}  // namespace

TEST(outline_wires, DrawRectanglesAndPolygons) {
  struct Case {
    const char* outline;
    const char* wires;
  };
  // A negative radius counts as none, and one too large is cut to half the side: 50 on a 10 by 10
  // board becomes 5, which leaves no straight edges, only four arcs. Numbers may come as text,
  // 5.12345 is rounded to 5.1235, and anything after x and y in a point is ignored. A `rect` of
  // null counts as not given.
  const Case cases[] = {
      {R"({"rect": [0, 0, 20, 15]})", "0,0 20,0; 20,0 20,15; 20,15 0,15; 0,15 0,0; "},
      {R"({"rect": [0, 0, 20, 15], "cornerRadius": -3})", "0,0 20,0; 20,0 20,15; 20,15 0,15; 0,15 0,0; "},
      {R"({"rect": [1, 1, 20, 15], "cornerRadius": 1})",
       "2,1 20,1; 20,1 21,2 arc; 21,2 21,15; 21,15 20,16 arc; 20,16 2,16; 2,16 1,15 arc; 1,15 1,2; 1,2 2,1 arc; "},
      {R"({"rect": [0, 0, 10, 10], "cornerRadius": 50})", "5,0 10,5 arc; 10,5 5,10 arc; 5,10 0,5 arc; 0,5 5,0 arc; "},
      {R"({"rect": null, "points": [[0, 0], ["10", 0], [10, 5.12345]]})", "0,0 10,0; 10,0 10,5.1235; 10,5.1235 0,0; "},
      {R"({"rect": [0, 0, 0, 5]})", "outline.rect: w and h must be above 0"},
      {R"({"rect": [0, 0, 5]})", "outline.rect is [x0, y0, w, h] in mm"},
      {R"({"points": [[0, 0, 7], [10, 0], [10, 5]]})", "0,0 10,0; 10,0 10,5; 10,5 0,0; "},
      {R"({"points": [[0, 0], [10, 0]]})", "outline.points is [[x, y], ...] in mm, three at least"},
      {R"({"points": [[0, 0], [10, 0], "x"]})", "outline.points is [[x, y], ...] in mm, three at least"},
      {R"({})", "outline is {rect: [x0, y0, w, h], cornerRadius?} or {points: [[x, y], ...]} (mm)"},
  };
  for (const Case& c : cases) EXPECT_EQ(drawn(c.outline), c.wires) << c.outline;
}
