/*
 * Runs length_tune on a net with one straight 20 mm track and compares the serpentine it proposes,
 * the reason it gives for having no room, or its error code. The board is put together from text:
 * each test adds arguments, tracks or obstacles to the same base. Most expected numbers follow
 * from one relation, that a bump lengthens the track by twice its height.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Net S runs from (0, 0) to (20, 0), 0.2 mm wide. `args` and `more` (of the board) are further members; the last of
/// equal ones counts.
Json tune(const std::string& args, const std::string& more_tracks = "", const std::string& more = "") {
  // `args` is pasted directly after a member and `more` after the tracks' closing bracket, so each
  // text that is not empty must begin with a comma. The argument says 's' and the track 'S', so
  // the cases also depend on net names matching whatever their letter case.
  return run("length_tune", json("{'args': {'net': 's'" + args +
                                 "}, 'board': {'revision': 'r7', 'tracks': [{'net': 'S', 'layer': 'F.Cu', 'width': "
                                 "0.2, 'start': {'x': 0, 'y': 0}, 'end': {'x': 20, 'y': 0}}" +
                                 more_tracks + "]" + more + "}}"));
}

std::string points_text(const Json& answer) {
  std::vector<std::string> points;
  for (const Json& p : answer["routeNet"]["paths"][0].items())
    points.push_back(json_text(p["x"]) + " " + json_text(p["y"]));
  return join(points, ", ");
}

TEST(length_tune, ReplacesATrackByASerpentine) {
  // 23 - 20 leaves 3 mm to add, which is one bump 1.5 mm high. Its width is half the pitch, 1.2 /
  // 2 = 0.6, and it ends at the track's middle: from 9.4 to 10. For a track towards positive x,
  // left is the side of positive y.
  const Json answer = tune(", 'targetMm': 23");
  EXPECT_EQ(points_text(answer), "0.0 0.0, 9.4 0.0, 9.4 1.5, 10.0 1.5, 10.0 0.0, 20.0 0.0");
  EXPECT_EQ(json_text(answer["plan"]),
            R"({"layer":"F.Cu","replaces":[[0.0,0.0],[20.0,0.0]],"bumps":1,"amplitudeMm":1.5,)"
            R"("pitchMm":1.2,"side":"left","addsMm":3.0})");
  // The track to remove carries the net as the caller spelled it, 's', not as the board does.
  EXPECT_EQ(json_text(answer["remove"]),
            R"({"tracks":[{"net":"s","layer":"F.Cu","start":{"x":0.0,"y":0.0},"end":{"x":20.0,"y":0.0}}]})");
  EXPECT_EQ(answer["expectedMm"].as_double(), 23);
  EXPECT_EQ(answer["revision"].as_text(), "r7");
}

TEST(length_tune, EndsExactlyWhereTheTrackDid) {
  // This second track makes the net 50 mm long, so 53 again asks for 3 mm more. The bump goes on
  // this one, the longer of the two.
  const char* track =
      ", {'net': 'S', 'layer': 'F.Cu', 'width': 0.2,"
      " 'start': {'x': 0.934475, 'y': 9.3175}, 'end': {'x': 30.934475, 'y': 9.3175}}";
  const std::string points = points_text(tune(", 'targetMm': 53", track));
  // Points inside the serpentine are rounded to thousandths, but both ends keep every digit of the
  // old track. An end rounded to 9.318 would no longer lie exactly where the neighbouring copper
  // meets it.
  EXPECT_TRUE(points.starts_with("0.934475 9.3175, 15.334 9.318, ")) << points;
  EXPECT_TRUE(points.ends_with(", 30.934475 9.3175")) << points;
}

struct TuneCase {
  const char* name;
  std::string args, tracks, board;
  const char* result;  // bumps, height and side, or the error
};

// The stub meets the track at x = 9.7, inside the stretch from 9.4 to 10 that a single bump would
// lift away. Being on net S it counts towards the length: 20.5 mm, so only 2.5 are left to add. It
// must be defined before kTunes, which copies it during initialization.
const std::string kBranch =
    ", {'net': 'S', 'layer': 'F.Cu', 'width': 0.2, 'start': {'x': 9.7, 'y': 0}, 'end': {'x': 9.7, 'y': -0.5}}";

const TuneCase kTunes[] = {
    {"lower bumps, more of them", ", 'targetMm': 23, 'maxAmplitudeMm': 0.5", "", "", "3 0.5 left"},
    {"too many for the track", ", 'targetMm': 23, 'maxAmplitudeMm': 0.05", "", "",
     "too short for the bumps this needs at this amplitude"},
    {"a bump height of nothing", ", 'targetMm': 23, 'maxAmplitudeMm': 0", "", "",
     "too short for the bumps this needs at this amplitude"},
    {"a via on the left", ", 'targetMm': 23", "", ", 'vias': [{'position': {'x': 9.7, 'y': 1}, 'size': 0.5}]",
     "1 1.5 right"},
    {"pads on both sides", ", 'targetMm': 23", "",
     ", 'pads': [{'x': 9.7, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'F.Cu'}, {'x': 9.7, 'y': -1, 'sizeX': 1, 'sizeY': "
     "1, 'drill': 0.5, 'layer': 'B.Cu'}]",
     "no clear room on either side for the bumps"},
    {"lower bumps between vias on both sides", ", 'targetMm': 23", "",
     ", 'vias': [{'position': {'x': 9.7, 'y': 1}, 'size': 0.6}, {'position': {'x': 9.7, 'y': -1}, 'size': 0.6}]",
     "4 0.375 left"},
    {"a pad on the other side of the board", ", 'targetMm': 23", "",
     ", 'pads': [{'x': 9.7, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'layer': 'B.Cu'}]", "1 1.5 left"},
    {"an arc of another net", ", 'targetMm': 23", "",
     ", 'arcs': [{'net': 'A', 'layer': 'F.Cu', 'width': 0.2, 'center': {'x': 9.7, 'y': 0}, 'radius': 1, 'startAngle': "
     "30, 'endAngle': 150}]",
     "1 1.5 right"},
    {"the board's edge on the left", ", 'targetMm': 23", "",
     ", 'outline': [[-1, -9], [21, -9], [21, 1.55], [-1, 1.55]]", "1 1.5 right"},
    {"a notch between the points of a bump", ", 'targetMm': 23, 'pitchMm': 4", "",
     ", 'outline': [[-1, -9], [21, -9], [21, 9], [10, 9], [10, 1], [9.9, 1], [9.9, 9], [-1, 9]]", "1 1.5 right"},
    {"a branch stays joined between two bumps", ", 'targetMm': 23", kBranch, "", "2 0.625 left"},
    {"legs that would touch each other", ", 'targetMm': 23, 'pitchMm': 0.2, 'maxAmplitudeMm': 0.5", "", "",
     "3 0.5 left"},
};

// The notch case shows that testing a bump's corners is not enough: the notch is 0.1 mm wide and
// lies between the corners of a bump that is 2 mm wide at pitch 4.
TEST(length_tune, FitsItsBumpsBetweenOtherCopper) {
  for (const TuneCase& c : kTunes) {
    const Json answer = tune(c.args, c.tracks, c.board);
    const Json& plan = answer["plan"];
    const std::string result =
        plan.is_null() ? answer["tried"][0]["why"].as_text()
                       : json_text(plan["bumps"]) + " " + json_text(plan["amplitudeMm"]) + " " + plan["side"].as_text();
    EXPECT_EQ(result, c.result) << c.name;
    // A pitch of 0.8 sets the legs 0.4 mm apart, which leaves 0.2 mm between tracks 0.2 mm wide.
    // The case that asks for a pitch of 0.2 must therefore get a larger one.
    if (!plan.is_null()) EXPECT_GE(plan["pitchMm"].as_double(), 0.8) << c.name;
  }
}

struct TargetCase {
  const char* args;
  const char* code;  // "" when there is nothing to do
};

// 20.01 is close enough to the present 20 mm, 5 is already exceeded, and a net matched to itself
// needs nothing, so these give neither an error nor a plan.
const TargetCase kTargets[] = {
    {", 'targetMm': 20.01", ""},
    {", 'targetMm': 5", ""},
    {", 'targetMm': null, 'matchTo': 'S'", ""},
    {", 'matchTo': 'NONE'", "not_routed"},
    {"", "bad_args"},
    {", 'net': null", "bad_args"},
    {", 'net': 'NONE', 'targetMm': 5", "not_routed"},
    {", 'targetMm': 1e300", "no_room"},
};

TEST(length_tune, AsksForAReachableTarget) {
  for (const TargetCase& c : kTargets) {
    const Json answer = tune(c.args);
    EXPECT_EQ(answer["errorCode"].as_text(), c.code) << c.args;
    EXPECT_FALSE(answer.contains("plan")) << c.args;
  }
}

}  // namespace
}  // namespace eda
