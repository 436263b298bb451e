/*
 * Runs check_clearance in its two modes, between whole parts and between pads, and checks the
 * pairs it lists, their distances and the totals. row_of_parts serves the table of cases and the
 * refusals; the other tests bring boards of their own, for round pads, copper drawn by footprints
 * and parts beneath a raised body. Pairs come nearest first, and within a pair the lower
 * designator is named first.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Parts in a row, each one 1 x 1 pad: R10 at 0, r2 at 1.1 and R3 at 2.3.
Json row_of_parts(std::string_view args) {
  // The pads are 1 wide, so the gaps are 1.1 - 1 = 0.1, 1.2 - 1 = 0.2 and, from R10 to R3, 1.3. B1
  // lies right under R10 but on the other side, so it forms no pair. r2 and R3 share net B.
  Json input = json(
      "{'board': {'components': [{'ref': 'R10'}, {'ref': 'r2'}, {'ref': 'R3'}, {'ref': 'B1', 'side': 'bottom'}],"
      " 'pads': [{'ref': 'R10', 'name': '1', 'x': 0, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu', 'net': 'A'},"
      "          {'ref': 'r2', 'name': '1', 'x': 1.1, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu', 'net': 'B'},"
      "          {'ref': 'R3', 'name': '1', 'x': 2.3, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu', 'net': 'B'},"
      "          {'ref': 'B1', 'name': '1', 'x': 0, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu', 'net': 'C'}]}}");
  input.set("args", json(args));
  return input;
}

struct ClearanceCase {
  const char* name;
  const char* args;
  const char* pairs;  // without the keys that the case is not about
  // checked counts the pairs compared, count those nearer than the threshold, including pairs that
  // maxPairs keeps off the list.
  int checked, count;
};

// Numbers in designators compare as numbers, so r2 comes before R10. A negative threshold works
// like 0. With refs, a pair needs just one of its parts on the list, which leaves 2 of the 3
// pairs. In pads mode, a pair on the same net isn't even counted as checked.
const ClearanceCase kClearances[] = {
    {"nearest first, names in designator order", "{}", "r2-R10 0.1, r2-R3 0.2", 3, 2},
    {"a threshold of 0 finds nothing", "{'thresholdMm': -1}", "", 3, 0},
    {"the other key for the threshold", "{'threshold': 0.15}", "r2-R10 0.1", 3, 1},
    {"which does not count beside the first", "{'thresholdMm': '0.25', 'threshold': 0.15}", "r2-R10 0.1, r2-R3 0.2", 3,
     2},
    {"only the nearest is listed", "{'maxPairs': 1, 'thresholdMm': 9}", "r2-R10 0.1", 3, 3},
    {"pairs of one part, named in any letter case", "{'refs': [' r10 '], 'thresholdMm': 9}", "r2-R10 0.1, R3-R10 1.3",
     2, 2},
    {"no part listed", "{'refs': []}", "", 0, 0},
    {"pads of one net may touch", "{'mode': 'pads', 'thresholdMm': 0.25}", "r2.1-R10.1 0.1", 2, 1},
    {"unless the caller asks", "{'mode': 'pads', 'thresholdMm': 0.25, 'includeSameNet': true}",
     "r2.1-R10.1 0.1, r2.1-R3.1 0.2", 3, 2},
};

TEST(check_clearance, ListsTheNearestPairs) {
  for (const ClearanceCase& c : kClearances) {
    SCOPED_TRACE(c.name);
    const Json answer = run("check_clearance", row_of_parts(c.args));
    std::vector<std::string> pairs;
    for (const Json& pair : answer["pairs"].items()) {
      pairs.push_back(pair["a"].as_text() + "-" + pair["b"].as_text() + " " + json_text(pair["distanceMm"]));
    }
    EXPECT_EQ(join(pairs, ", "), c.pairs);
    EXPECT_EQ(answer["pairsChecked"].as_int(), c.checked);
    EXPECT_EQ(answer["violationCount"].as_int(), c.count);
    // An answer cut short by maxPairs must say so, since the list alone would look complete.
    EXPECT_EQ(answer["truncated"].as_bool(), answer["pairs"].size() < static_cast<std::size_t>(c.count));
    EXPECT_EQ(answer["clean"].as_bool(), c.count == 0);
  }
}

TEST(check_clearance, MeasuresRealCopperOnSharedLayers) {
  // Two discs whose boxes meet at a corner, and a pin that reaches the pad on the bottom.
  const Json answer =
      run("check_clearance",
          json("{'args': {'mode': 'pads', 'thresholdMm': 0.5}, 'board': {'components': [{'ref': 'A1'}, {'ref': 'A2'}, "
               "{'ref': 'A3'}],"
               "'pads': [{'ref': 'A1', 'name': '1', 'shape': 'round', 'x': 0, 'y': 0, 'sizeX': 1, 'sizeY': 1, 'layer': "
               "'F.Cu'},"
               "         {'ref': 'A2', 'name': '1', 'shape': 'round', 'x': 1, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': "
               "'F.Cu', 'drill': 0.5},"
               "         {'ref': 'A3', 'name': '1', 'x': 1, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'}]}}"));
  // The centres of the discs are sqrt(2) = 1.414 apart, less two radii of 0.5 gives 0.414, where
  // boxes would give 0. A2 is drilled and so meets A3 on B.Cu; A1 shares no layer with A3. Two
  // pads without a net don't count as being on the same one.
  EXPECT_EQ(plain(answer["pairs"]),
            "[{a:A2.1,b:A3.1,netA:,netB:,distanceMm:0.0,touching:true},"
            "{a:A1.1,b:A2.1,netA:,netB:,distanceMm:0.414,touching:false}]");
}

TEST(check_clearance, KnowsCopperThatFootprintsDraw) {
  // L1's winding comes close to R1's pad; not on the bottom, and the board's own track doesn't count.
  const Json answer =
      run("check_clearance",
          json("{'args': {'mode': 'pads'}, 'board': {'components': [{'ref': 'L1'}, {'ref': 'R1'}], 'pads': ["
               "{'ref': 'L1', 'name': '1', 'x': 0, 'sizeX': 0.2, 'sizeY': 0.2, 'layer': 'F.Cu', 'net': 'A'},"
               "{'ref': 'R1', 'name': '2', 'x': 5.6, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu', 'net': 'B'}], 'tracks': ["
               "{'ref': 'L1', 'net': 'A', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 0, 'y': 0}, 'end': {'x': 4, "
               "'y': 0}},"
               "{'ref': 'L1', 'net': 'A', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 4, 'y': 0}, 'end': {'x': 4.9, "
               "'y': 0}},"
               "{'ref': 'L1', 'net': 'A', 'layer': 'B.Cu', 'width': 0.2, 'start': {'x': 0, 'y': 0}, 'end': {'x': 9, "
               "'y': 0}},"
               "{'net': 'C', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 5, 'y': 0}, 'end': {'x': 9, 'y': 0}}]}}"));
  // The second track ends at 4.9 plus half its width, 5.0, and the pad begins at 5.6 - 0.5 = 5.1.
  // Copper that isn't a pad goes by the part's name and the word copper.
  EXPECT_EQ(plain(answer["pairs"]), "[{a:L1 copper,b:R1.2,netA:A,netB:B,distanceMm:0.1,touching:false}]");
}

TEST(check_clearance, PutsStackedPartsAside) {
  // The body of U1 begins 1 above the board and spans the gap between its pads, so TP1 at x = 5
  // stands beneath it. Such a pair is listed under stacked and leaves clean true.
  Json input = json(
      "{'board': {'components': [{'ref': 'TP1'}, {'ref': 'U1'}],"
      "'pads': [{'ref': 'TP1', 'x': 5, 'sizeX': 1, 'sizeY': 1}, {'ref': 'U1', 'sizeX': 1, 'sizeY': 1},"
      "         {'ref': 'U1', 'x': 9, 'sizeX': 1, 'sizeY': 1}]},"
      "'bodies': [{'ref': 'U1', 'x0': 0, 'x1': 9, 'y0': -1, 'y1': 1, 'z0': 1, 'z1': 3}]}");
  const Json answer = run("check_clearance", input);
  EXPECT_EQ(plain(answer["stacked"]), "[{a:TP1,b:U1,side:top,distanceMm:0.0,overlapping:true}]");
  EXPECT_TRUE(answer["clean"].is_true());
}

TEST(check_clearance, RefusesWhatItCannotCompare) {
  EXPECT_EQ(run("check_clearance", row_of_parts("{'mode': 'copper'}"))["error"].as_text(),
            "mode is courtyard or pads, not copper");
  // R2 is found as r2. The C++ and JSON escapes together leave one backslash in the last name, and
  // the message, which quotes the names as JSON in capitals, doubles it again.
  const Json answer = run("check_clearance", row_of_parts("{'refs': ['R2', 'x9', 'a\\\\b']}"));
  EXPECT_EQ(answer["errorCode"].as_text(), "no_such_part");
  EXPECT_EQ(answer["error"].as_text(), R"(not parts on this board: ["X9", "A\\B"])");
}

}  // namespace
}  // namespace eda
