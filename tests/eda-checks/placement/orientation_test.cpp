/*
 * Checks which turn check_orientation suggests for R1 when the straight connections to U1 would
 * get shorter. Each case changes the rotation and side that R1 states, while its pads stay where
 * they are.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct OrientationCase {
  const char* name;
  const char* args;
  double rotation;
  const char* side;
  const char* suggestions;
};

// R1 stands at the origin with its pads left (net A) and right (net B); A comes from the right, B from above.
const OrientationCase kOrientations[] = {
    {"of equal savings the smaller turn", "{}", 270, "top",
     "[{ref:R1,rotation:270.0,suggested:0.0,airlineNowMm:21.05,airlineThenMm:19.05,savesMm:2.0}]"},
    {"a rotation below 0", "{}", -90, "top",
     "[{ref:R1,rotation:-90.0,suggested:0.0,airlineNowMm:21.05,airlineThenMm:19.05,savesMm:2.0}]"},
    {"a part on the bottom turns the other way", "{}", 0, "bottom",
     "[{ref:R1,rotation:0.0,suggested:180.0,airlineNowMm:21.05,airlineThenMm:19.05,savesMm:2.0}]"},
    {"too little to gain", "{'minImprovementMm': 2.1}", 0, "top", "[]"},
    {"another part is asked for", "{'parts': ['R2']}", 0, "top", "[]"},
    {"a list without names means all", "{'parts': []}", 0, "top",
     "[{ref:R1,rotation:0.0,suggested:90.0,airlineNowMm:21.05,airlineThenMm:19.05,savesMm:2.0}]"},
};

// As it stands, net A spans 11 and net B sqrt(1 + 100) = 10.05, in all 21.05. Turned left by 90 or
// by 180 degrees, the sum is 9 + 10.05 = 19.05. The smaller step wins, so 270 becomes 360, written
// 0. At the bottom, adding 90 turns right and gains nothing, so 180 is the first step that helps.
TEST(check_orientation, SuggestsTheShortestTurn) {
  for (const OrientationCase& c : kOrientations) {
    SCOPED_TRACE(c.name);
    Json input = json(
        "{'board': {'components': [{'ref': 'R1'}, {'ref': 'U1'}, {'ref': 'R2'}],"
        "'pads': [{'ref': 'R1', 'x': -1, 'net': 'A'}, {'ref': 'R1', 'x': 1, 'net': 'B'},"
        "         {'ref': 'U1', 'x': 10, 'net': 'A'}, {'ref': 'U1', 'y': 10, 'net': 'B'}, {'ref': 'U1'},"
        "         {'ref': 'R2', 'x': 5}, {'ref': 'R2', 'x': 6}]}}");
    Json& r1 = input.member("board").member("components").mutable_items()[0];
    r1.set("rotation", c.rotation);
    r1.set("side", c.side);
    input.set("args", json(c.args));
    EXPECT_EQ(plain(run("check_orientation", input)["suggestions"]), c.suggestions);
  }
}

}  // namespace
}  // namespace eda
