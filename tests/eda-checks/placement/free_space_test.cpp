/*
 * Runs find_space on a 20 x 20 board and checks which free rectangles it offers, in which order,
 * and where the part's origin would go. small_board builds the input, with room for further pads
 * and copper, and extents reduces an answer to its rectangles for the table of cases. The last
 * test uses the check mode of the same tool, which looks for no spot but reports parts that
 * overlap or stand outside the outline.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A 20 x 20 board with U1 (2 x 2 mm) in its middle and C1 (1 x 1 mm), whose
/// origin is its lower left corner, in a corner.
Json small_board(std::string_view args, std::string_view more_pads = "", std::string_view copper = "") {
  Json input =
      json(fill("{'board': {'outline': [[0, 0], [20, 0], [20, 20], [0, 20]],"
                " 'components': [{'ref': 'U1', 'x': 10, 'y': 10}, {'ref': 'C1', 'x': 1.5, 'y': 1.5},"
                "                {'ref': 'J1', 'side': 'bottom'}],"
                " 'pads': [{'ref': 'U1', 'x': 10, 'y': 10, 'sizeX': 2, 'sizeY': 2, 'layer': 'F.Cu'},"
                "          {'ref': 'C1', 'x': 2, 'y': 2, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'}{}] {}}}",
                {more_pads, copper}));
  input.set("args", json(args));
  return input;
}

// Keeps the spots in the order of the answer, so a comparison also checks which one is offered
// first.
std::string extents(const Json& answer) {
  std::vector<std::string> texts;
  for (const Json& spot : answer["spots"].items()) texts.push_back(json_text(spot["extent"]));
  return join(texts, " ");
}

// pads and copper are handed to small_board as they are; extents lists the rectangles as
// [x0,y0,x1,y1], separated by blanks.
struct SpaceCase {
  const char* name;
  const char* args;
  const char* pads;
  const char* copper;
  const char* extents;
};

// Where nothing else is asked, spots keep 0.25 from other parts and copper: U1 begins at x = 9, so
// a 1 x 1 part beside it ends at 8.75. Of equally near spots the left one comes first and the
// lower one next, which is why blocking the left gives [9.5,7.75,10.5,8.75]. A count of 0 still
// gives one spot. With 'copper': false, tracks and vias are ignored, but pins, holes and parts are
// not. A hole wider than its pad counts with the drill: 5 - 0.5 - 0.25 = 4.25.
const SpaceCase kSpaces[] = {
    {"the nearest, left first", "{'near': 'u1', 'part': 'c1', 'count': 0}", "", "", "[7.75,9.5,8.75,10.5]"},
    {"spots keep clear of each other; the part itself is no obstacle",
     "{'at': {'x': 2, 'y': 2}, 'part': 'C1', 'count': 2}", "", "", "[1.5,1.5,2.5,2.5] [1.5,2.75,2.5,3.75]"},
    {"the edge", "{'at': {'x': 0, 'y': 10}, 'sizeMm': [1, 1], 'count': 1, 'edgeMm': 0.5}", "", "",
     "[0.5,9.5,1.5,10.5]"},
    {"a track in the way", "{'near': 'U1', 'sizeMm': [1, 1], 'count': 1}", "",
     ", 'tracks': [{'start': {'x': 8, 'y': 0}, 'end': {'x': 8, 'y': 20}, 'width': 0.5, 'layer': 'F.Cu', 'net': 'A'}]",
     "[9.5,7.75,10.5,8.75]"},
    {"not on its side", "{'near': 'U1', 'sizeMm': [1, 1], 'count': 1, 'side': 'bottom'}", "",
     ", 'tracks': [{'start': {'x': 8, 'y': 0}, 'end': {'x': 8, 'y': 20}, 'width': 0.5, 'layer': 'F.Cu', 'net': 'A'}]",
     "[9.5,9.5,10.5,10.5]"},
    {"an arc in the way", "{'at': {'x': 5, 'y': 5}, 'sizeMm': [1, 1], 'count': 1}", "",
     ", 'arcs': [{'center': {'x': 5, 'y': 0}, 'radius': 5, 'startAngle': 80, 'endAngle': 100, 'width': 0.5,"
     "            'layer': 'F.Cu', 'net': 'A'}]",
     "[4.5,5.5,5.5,6.5]"},
    {"a slot in the board", "{'at': {'x': 5, 'y': 5}, 'sizeMm': [1, 1], 'count': 1}", "",
     ", 'outlineCutouts': [[[4.9, 2], [5.1, 2], [5.1, 8], [4.9, 8]]]", "[3.5,4.5,4.5,5.5]"},
    {"a via on any side", "{'near': 'U1', 'sizeMm': [1, 1], 'count': 1, 'side': 'bottom'}", "",
     ", 'vias': [{'position': {'x': 10, 'y': 10}, 'size': 0.5}]", "[8.5,9.5,9.5,10.5]"},
    {"which the caller may ignore", "{'near': 'U1', 'sizeMm': [1, 1], 'count': 1, 'side': 'bottom', 'copper': false}",
     "", ", 'vias': [{'position': {'x': 10, 'y': 10}, 'size': 0.5}]", "[9.5,9.5,10.5,10.5]"},
    {"a pin of a part on the other side", "{'at': {'x': 5, 'y': 5}, 'sizeMm': [1, 1], 'count': 1, 'copper': false}",
     ", {'ref': 'J1', 'x': 5, 'y': 5, 'sizeX': 0.5, 'sizeY': 0.5, 'drill': 1, 'layer': '*.Cu'}", "",
     "[3.25,4.5,4.25,5.5]"},
    {"copper drawn round a pad", "{'at': {'x': 10, 'y': 10}, 'part': 'C1', 'count': 1}", "",
     ", 'polygons': [{'ref': 'U1', 'kind': 'copper', 'layer': 'F.Cu', 'points': [[7, 9], [9, 9], [9, 11], [7, 11]]}]",
     "[9.5,7.75,10.5,8.75]"},
    {"another part's peg", "{'at': {'x': 10, 'y': 10}, 'part': 'C1', 'count': 1}", "",
     ", 'holes': [{'ref': 'U1', 'x': 8, 'y': 10, 'drill': 1}]", "[9.5,7.75,10.5,8.75]"},
    {"its pin would go through a track behind it", "{'at': {'x': 5, 'y': 5}, 'part': 'J2', 'count': 1}",
     ", {'ref': 'J2', 'x': 18, 'y': 18, 'sizeX': 1, 'sizeY': 1, 'drill': 0.5, 'shape': 'round', 'layer': '*.Cu'}",
     ", 'tracks': [{'start': {'x': 5, 'y': 0}, 'end': {'x': 5, 'y': 20}, 'width': 0.5, 'layer': 'In1.Cu', 'net': 'A'}]",
     "[3.5,4.5,4.5,5.5]"},
    {"or through a part behind it", "{'at': {'x': 5, 'y': 5}, 'part': 'J2', 'count': 1, 'copper': false}",
     ", {'ref': 'J2', 'x': 18, 'y': 18, 'sizeX': 1, 'sizeY': 1, 'drill': 0.5, 'shape': 'round', 'layer': '*.Cu'}"
     ", {'ref': 'J1', 'x': 5, 'y': 5, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'}",
     "", "[3.25,4.5,4.25,5.5]"},
    {"a mounting hole", "{'at': {'x': 5, 'y': 5}, 'sizeMm': [1, 1], 'count': 1}",
     ", {'x': 5, 'y': 5, 'drill': 1, 'layer': '*.Cu'}", "", "[3.25,4.5,4.25,5.5]"},
};

TEST(find_space, OffersTheNearestFreeSpots) {
  for (const SpaceCase& c : kSpaces) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(extents(run("find_space", small_board(c.args, c.pads, c.copper))), c.extents);
  }
}

TEST(find_space, TellsWhereTheOriginGoes) {
  const Json answer = run("find_space", small_board("{'near': 'U1', 'part': 'c1', 'count': 1}"));
  // The distance runs from the centre of U1 to the centre of the spot, 10 - 8.25 = 1.75, while x
  // and y are those of the origin.
  EXPECT_EQ(plain(answer["spots"]), "[{x:7.75,y:9.5,distanceMm:1.75,extent:[7.75,9.5,8.75,10.5]}]");
  EXPECT_EQ(answer["part"].as_text(), "C1");
  // C1's origin is its lower left corner; seen from above, it is the lower right one when C1 lies at the bottom.
  const Json below = run("find_space", small_board("{'at': {'x': 5, 'y': 5}, 'part': 'C1', 'side': 'bottom'}"));
  // The spot is centred on the point asked for, hence the distance 0. Mirroring puts the origin at
  // the right end, x = 5.5, instead of 4.5.
  EXPECT_EQ(plain(below["spots"][0]), "{x:5.5,y:4.5,distanceMm:0.0,extent:[4.5,4.5,5.5,5.5]}");
}

TEST(find_space, ComesToAnEndWhateverIsAsked) {
  // A part 30 wide can't fit on a board 20 wide, so the search must give up by itself and not walk
  // through the whole radius.
  const Json crowded = run("find_space", small_board("{'near': 'U1', 'sizeMm': [30, 1.5], 'radiusMm': 1e15}"));
  EXPECT_EQ(crowded["errorCode"].as_text(), "no_space");
  EXPECT_EQ(crowded["error"].as_text(), "no free 30 x 1.5 mm spot within 1000000000000000 mm");
  Json endless = small_board("{'near': 'U1', 'sizeMm': [0, 0], 'radiusMm': 1e15, 'count': 1000000000000}");
  // Without an outline nothing bounds the board, and spots of size 0 fit nearly everywhere. The
  // answer then stops at 1000 spots, whatever count says.
  endless.member("board").erase("outline");
  EXPECT_EQ(run("find_space", endless)["spots"].size(), 1000u);
}

// The type may share its name with the one in the fanout tests because both sit in unnamed
// namespaces of separate source files. Including both in one would clash.
struct FailureCase {
  const char* args;
  const char* code;
  const char* error;
};

// The place must be an object with x and y; an array such as [1, 2] is refused.
const FailureCase kFailures[] = {
    {"{'near': 'U1', 'part': 'X1'}", "bad_args", "part (a designator on the board) or sizeMm [w, h] is required"},
    {"{'near': 'X1', 'part': 'C1'}", "no_such_part", "X1 is not on the board"},
    {"{'at': [1, 2], 'part': 'C1'}", "bad_args", "near (a designator) or at {x, y} is required"},
};

TEST(find_space, SaysWhatIsMissing) {
  for (const FailureCase& c : kFailures) {
    const Json answer = run("find_space", small_board(c.args));
    EXPECT_EQ(answer["errorCode"].as_text(), c.code);
    EXPECT_EQ(answer["error"].as_text(), c.error);
  }
}

TEST(find_space, ListsPartsThatOverlapOrLeaveTheBoard) {
  // check needs neither a place nor a size. U1 ends at x = 11 and R1 begins at 10.5, so they
  // overlap; R1 ends at 11.5, exactly where R2 begins. J1 at x = 21 is past the right edge.
  const Json answer = run(
      "find_space", small_board("{'check': true}",
                                ", {'ref': 'R1', 'x': 11, 'y': 10, 'sizeX': 1, 'sizeY': 1},"
                                "  {'ref': 'R2', 'x': 12, 'y': 10, 'sizeX': 1, 'sizeY': 1}, {'ref': 'J1', 'x': 21}"));
  EXPECT_EQ(plain(answer["overlaps"]), "[[R1,U1]]") << "R1 and R2 only touch";
  EXPECT_EQ(plain(answer["outsideOutline"]), "[J1]");
  // R1 and R2 are not among the components, yet they count as parts through their pads.
  EXPECT_EQ(answer["parts"].as_int(), 5);
}

}  // namespace
}  // namespace eda
