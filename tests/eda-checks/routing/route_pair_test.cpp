/*
 * Runs route_pair on small boards written as JSON text and compares the planned tracks, the
 * reported problems and the refusals with tables of expected text. pair_input() pastes a row's
 * members behind its own defaults, so a row holds just what differs from the plain case. Planned
 * routes pass through path_text(), which makes one line of text of them, and problems are
 * flattened in the same way. The last tests cover a pair whose width and gap are solved from an
 * impedance, and input that is turned down before any planning.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

std::string pad(const char* name, const char* net, double x, double y, const char* layer = "F.Cu") {
  return fill("{'ref': 'U', 'name': '{}', 'net': '{}', 'x': {}, 'y': {}, 'sizeX': 0.2, 'sizeY': 0.2, 'layer': '{}'}",
              {name, net, std::to_string(x), std::to_string(y), layer});
}

/// The pads 1 and 2 of nets P and N lie 0.5 mm apart, 3 and 4 face them 10 mm to the right.
const std::string kStraight = pad("1", "P", 0, 0.25) + "," + pad("2", "N", 0, -0.25) + "," + pad("3", "P", 10, 0.25) +
                              "," + pad("4", "N", 10, -0.25);
/// The same start, but the pair ends 10 mm up.
const std::string kCorner = pad("1", "P", 0, 0.25) + "," + pad("2", "N", 0, -0.25) + "," + pad("3", "P", 4.75, 10) +
                            "," + pad("4", "N", 5.25, 10);

/// `args` and `board` are further members; the last of equal ones counts.
Json pair_input(const std::string& args, const std::string& pads, const std::string& board = "") {
  // The names 'p' and 'u.1' are in lower case on purpose: they must still find net P and pad U.1.
  // The answers repeat the caller's spelling, which is why the tables expect "u.1" and
  // "off_the_board p".
  return json(
      "{'args': {'pos': 'p', 'neg': 'N', 'from': {'pos': 'u.1', 'neg': 'U.2'}, 'to': {'pos': 'U.3', 'neg': "
      "'U.4'}" +
      args + "}, 'board': {'pads': [" + pads + "]" + board + "}}");
}

// Reads the first path of a route only. A stop on a pad is written as the pad's name, any other as
// its x and y.
std::string path_text(const Json& route) {
  std::vector<std::string> points;
  for (const Json& stop : route["paths"][0].items()) {
    points.push_back(stop.contains("pad") ? stop["pad"].as_text() : json_text(stop["x"]) + " " + json_text(stop["y"]));
  }
  return join(points, ", ");
}

// Puts the track centres 0.4 mm apart, 0.2 mm to each side of the middle line, while the pads lie
// 0.25 mm from it. So each track needs a short slanting piece at both ends.
const std::string kSize = ", 'width': 0.2, 'gap': 0.2";

struct PathCase {
  const char* name;
  std::string args, pads;
  const char *positive, *negative;
  double skew;
};

// At the corner the middle line turns at (5, 0), so P on the inside turns at (4.8, 0.2) and N on
// the outside at (5.2, -0.2). Between the fan-outs P runs 3.8 + 8.8 = 12.6 mm and N 4.2 + 9.2 =
// 13.4 mm; the slanting ends are equally long, which leaves a skew of 0.8. In the last row two
// fan-outs of 5 mm would use up all 10 mm, so they shrink to 2.5 mm each.
const PathCase kPaths[] = {
    {"straight", kSize, kStraight, "u.1, 1.0 0.2, 9.0 0.2, U.3", "U.2, 1.0 -0.2, 9.0 -0.2, U.4", 0},
    {"round a corner", kSize + ", 'via': [[5, 0]]", kCorner, "u.1, 1.0 0.2, 4.8 0.2, 4.8 9.0, U.3",
     "U.2, 1.0 -0.2, 5.2 -0.2, 5.2 9.0, U.4", 0.8},
    {"fan-outs as long as the way leave half of it to the pair", kSize + ", 'fanMm': 5", kStraight,
     "u.1, 2.5 0.2, 7.5 0.2, U.3", "U.2, 2.5 -0.2, 7.5 -0.2, U.4", 0},
};

TEST(route_pair, RunsBothTracksBesideOneLine) {
  for (const PathCase& c : kPaths) {
    const Json answer = run("route_pair", pair_input(c.args, c.pads));
    EXPECT_TRUE(answer["success"].is_true()) << c.name << ": " << answer["problems"];
    EXPECT_EQ(path_text(answer["routeNet"][0]), c.positive) << c.name;
    EXPECT_EQ(path_text(answer["routeNet"][1]), c.negative) << c.name;
    EXPECT_EQ(answer["skewMm"].as_double(), c.skew) << c.name;
  }
}

struct ProblemCase {
  const char* name;
  std::string args, pads, board;
  const char* problems;  // what each is about
};

// Swapped pads make the last pieces cross; the place given is the middle of P's, from (9, 0.2) to
// (10, -0.25). Track A's round end stops at y = 0.4, 0.1 mm above P's copper, and still counts as
// hit. Pad U.5 fills the gap from -0.1 to 0.1 and so is reported once for each track. At 0.4 mm
// wide, the tracks have only 0.1 mm between them at the pads. In the last row the middle line
// peaks at y = 4, so only the outer track P passes the edge at 4.1.
const ProblemCase kProblems[] = {
    {"the pads are swapped at one end", ", 'to': {'pos': 'U.4', 'neg': 'U.3'}", kStraight, "",
     "pair_crosses [9.5,-0.025]"},
    {"copper of another net", "", kStraight,
     ", 'tracks': [{'net': 'A', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 5, 'y': 0.5}, 'end': {'x': 5, 'y': 9}}]",
     "over_copper track A"},
    {"on another layer", "", kStraight,
     ", 'tracks': [{'net': 'A', 'layer': 'B.Cu', 'width': 0.2, 'start': {'x': 5, 'y': 0}, 'end': {'x': 5, 'y': 9}}]",
     ""},
    {"an arc of another net", "", kStraight,
     ", 'arcs': [{'net': 'A', 'layer': 'F.Cu', 'width': 0.2, 'center': {'x': 5, 'y': 1.4}, 'radius': 1}]",
     "over_copper track A"},
    {"a pad without a net between the tracks", "", kStraight + "," + pad("5", "", 5, 0), "",
     "over_a_pad U.5 , over_a_pad U.5 "},
    {"tracks too wide for the pitch of the pads", ", 'width': 0.4, 'gap': 0.4", kStraight, "", "over_copper track N"},
    {"the pair leaves the board", ", 'via': [[5, 4]]", kStraight,
     ", 'outline': [[-1, -2], [11, -2], [11, 4.1], [-1, 4.1]]", "off_the_board p"},
};

TEST(route_pair, TellsWhatIsInTheWay) {
  for (const ProblemCase& c : kProblems) {
    // c.args must follow kSize, or the row with the wider tracks would not override the width and
    // gap.
    const Json answer = run("route_pair", pair_input(kSize + c.args, c.pads, c.board));
    std::vector<std::string> problems;
    for (const Json& p : answer["problems"].items()) {
      // Names the thing that was hit if there is one, else the net, else the place. An empty net
      // leaves a blank at the end, as in "over_a_pad U.5 ".
      problems.push_back(p["problem"].as_text() + " " +
                         (p.contains("with")  ? p["with"].as_text() + " " + p["withNet"].as_text()
                          : p.contains("net") ? p["net"].as_text()
                                              : json_text(p["at"])));
    }
    EXPECT_EQ(join(problems, ", "), c.problems) << c.name;
    EXPECT_EQ(answer["errorCode"].as_text(), problems.empty() ? "" : "pair_plan_blocked") << c.name;
  }
}

// The stack describes one named layer over a second copper layer. Neither width nor gap is passed
// at first, so both must come from the solver.
TEST(route_pair, SolvesItsSizeForAnImpedance) {
  const auto plan = [](const std::string& args, const char* layer) {
    Json input = pair_input(", 'diffOhms': 90" + args, kStraight);
    input.set("stack", json(fill("{'layers': [{'layer': '{}', 'copperUm': 35, 'dielectricUm': 200}, {'copperUm': 35}]}",
                                 {layer})));
    return run("route_pair", input);
  };
  const Json solved = plan("", "F.Cu");
  EXPECT_EQ(solved["widthMm"], solved["sizedFor"]["diffWidth"]);
  EXPECT_EQ(solved["gapMm"], solved["sizedFor"]["diffGap"]);
  EXPECT_NEAR(solved["sizedFor"]["zdiff"].as_double(), 90, 0.2);
  const Json given_gap = plan(", 'gap': 0.15", "F.Cu");
  EXPECT_EQ(given_gap["gapMm"].as_double(), 0.15);
  // Closer tracks couple more strongly, which lowers the differential impedance; a narrower width
  // brings it back to 90 ohms.
  EXPECT_LT(given_gap["widthMm"].as_double(), solved["widthMm"].as_double()) << "a closer pair is narrower";
  EXPECT_EQ(plan("", "In1.Cu")["errorCode"].as_text(), "bad_args") << "nothing is known of the pair's layer";
}

struct RefusalCase {
  const char* args;
  const char* error;
};

// Only the first two rows are about the size, though none of the rows gives a usable one. The
// nets, the pads and the layer must therefore be checked before the size. A gap of 0 counts as not
// given, and 'n' equals 'N', which makes both nets the same.
const RefusalCase kRefusals[] = {
    {"", "give width and gap (mm), or diffOhms with the stack to solve them"},
    {", 'width': 0.2, 'gap': 0", "give width and gap (mm), or diffOhms with the stack to solve them"},
    {", 'pos': 'n'", "pos and neg are the pair's two nets"},
    {", 'from': 'U.1'", "from: {pos: 'U1.3', neg: 'U1.4'} and to: {pos, neg} name the pads at each end"},
    {", 'to': {'pos': 'U.3', 'neg': 'X'}", "one of u.1, U.2, U.3, X is not a pad on the board"},
    {", 'layer': 'B.Cu'", "u.1 is on F.Cu, not B.Cu"},
};

TEST(route_pair, AsksForItsPads) {
  for (const RefusalCase& c : kRefusals) {
    const Json answer = run("route_pair", pair_input(c.args, kStraight));
    // Double quotes in the message become single ones so that the table needs no escapes.
    EXPECT_EQ(replace_all(answer["error"].as_text(), "\"", "'"), c.error) << c.args;
  }
}

}  // namespace
}  // namespace eda
