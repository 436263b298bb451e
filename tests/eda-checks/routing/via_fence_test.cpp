/*
 * Checks the via_fence tool, which sets a row of ground vias along both sides of a track or along
 * the board's edge. fence() supplies a standard board, runs the tool and returns the answer; the
 * tables change what is fenced, the pitch and what stands in the way. Besides the number of vias,
 * the tests look at the candidates, the length left open and the length where the fence's net has
 * no copper. The later tests check the geometry itself: offsets, the widest gap between vias and a
 * round outline.
 */
#include <cmath>

#include "core/base/numbers.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// A board of 20 x 10 mm with a track of net RF from (5, 5) to (15, 5). `args` and `board` are further members; the
/// last of equal ones counts.
Json fence(const std::string& args, const std::string& board = "", const char* pours = "[]") {
  // 'gnd' is in lower case while the board has GND, so net names must match whatever their case.
  Json input =
      json("{'args': {'viaNet': 'gnd'" + args +
           "}, 'board': {'nets': ['GND', 'RF'], 'outline': [[0, 0], [20, 0], [20, 10], [0, 10]], 'tracks': ["
           "{'net': 'RF', 'layer': 'F.Cu', 'width': 0.4, 'start': {'x': 5, 'y': 5}, 'end': {'x': 15, 'y': 5}}]" +
           board + "}}");
  // Poured copper stands beside the board in the input and not within it, which is why it has a
  // parameter of its own.
  input.set("pours", json(pours));
  return run("via_fence", input);
}

struct FenceCase {
  const char* name;
  std::string args, board;
  int vias;  // none: the error code tells why
  int candidates;
  // True if no length of the fence was left open. A refused call has no such length and counts as
  // false.
  bool is_whole;
  const char* code;
};

// The plain row has 6 vias a side, which is 5 gaps of 2 mm over the 10 mm track; splitting the
// track, with one piece reversed, must not change that. At 60 GHz 20 vias a side leave 19 gaps of
// 0.526 mm. A ground via already at (9, 6) replaces the one due at (9, 5.8), so the fence stays
// whole with 11. The slots take away the upper row. The text lies on the other side from the
// track, yet still costs a via, because a via passes through both.
const FenceCase kFences[] = {
    {"both sides of a track", ", 'nets': ['rf']", "", 12, 12, true, ""},
    {"a track of many pieces", ", 'nets': ['RF']",
     ", 'tracks': [{'net': 'RF', 'layer': 'F.Cu', 'width': 0.4, 'start': {'x': 5, 'y': 5}, 'end': {'x': 8.9, 'y': 5}},"
     "{'net': 'RF', 'layer': 'F.Cu', 'width': 0.4, 'start': {'x': 12, 'y': 5}, 'end': {'x': 8.9, 'y': 5}},"
     "{'net': 'RF', 'layer': 'F.Cu', 'width': 0.4, 'start': {'x': 12, 'y': 5}, 'end': {'x': 15, 'y': 5}}]",
     12, 12, true, ""},
    {"a pitch longer than the track", ", 'nets': ['RF'], 'pitchMm': 11", "", 2, 2, true, ""},
    {"the edge, its spacing carried round the corners", ", 'edge': true", "", 26, 27, true, ""},
    {"at 10 GHz", ", 'nets': ['RF'], 'freqGHz': 10", "", 26, 26, true, ""},
    // 0.135 mm between centres: drilled 0.5 mm apart at least
    {"at 60 GHz the drills stay apart", ", 'nets': ['RF'], 'freqGHz': 60", "", 40, 40, true, ""},
    {"another net in the way", ", 'nets': ['RF']",
     ", 'pads': [{'net': 'GND', 'x': 9, 'y': 5.8, 'sizeX': 0.3, 'sizeY': 0.3}]", 12, 12, true, ""},
    {"a via of the fence's net stands there already", ", 'nets': ['RF']",
     ", 'vias': [{'net': 'GND', 'position': {'x': 9, 'y': 6}, 'size': 0.6}]", 11, 12, true, ""},
    {"a slot along the track", ", 'nets': ['RF']", ", 'outlineCutouts': [[[4, 6], [16, 6], [16, 7], [4, 7]]]", 6, 12,
     false, ""},
    {"a slot drawn as one line", ", 'nets': ['RF']",
     ", 'outlineLines': [{'points': [[4, 7.1], [16, 7.1]], 'width': 1.5}]", 6, 12, false, ""},
    {"a text in copper", ", 'nets': ['RF']",
     ", 'copperTexts': [{'layer': 'B.Cu', 'points': [[8, 6], [10, 6], [10, 7], [8, 7]]}]", 11, 12, false, ""},
    {"no board to stand on", ", 'nets': ['RF']", ", 'outline': []", 0, 12, false, "no_room"},
    {"no pitch", ", 'edge': true, 'pitchMm': 0", "", 0, 0, false, "bad_args"},
    {"a pitch that never gets round", ", 'edge': true, 'pitchMm': 1e-9", "", 0, 0, false, "bad_args"},
    {"nothing to fence", ", 'nets': []", "", 0, 0, false, "bad_args"},
    {"an unknown net to fence", ", 'nets': ['RFX']", "", 0, 0, false, "no_such_net"},
    {"an unknown net", ", 'viaNet': 'VSS', 'edge': true", "", 0, 0, false, "no_such_net"},
};

TEST(via_fence, StandsWhereItShortsNothing) {
  for (const FenceCase& c : kFences) {
    const Json answer = fence(c.args, c.board);
    EXPECT_EQ(answer["planned"]["vias"].as_int(), c.vias) << c.name;
    EXPECT_EQ(answer["planned"]["candidates"].as_int(), c.candidates) << c.name;
    // Fewer vias than candidates do not by themselves mean a gap, so this is checked separately
    // from the counts.
    EXPECT_EQ(answer["planned"]["openMm"] == Json(0.0), c.is_whole) << c.name;
    EXPECT_EQ(answer["errorCode"].as_text(), c.code) << c.name;
    EXPECT_EQ(answer["apply"]["args"]["vias"].size(), static_cast<std::size_t>(c.vias)) << c.name;
  }
}

struct PlaneCase {
  const char* name;
  std::string board;
  int vias;
  double without_copper_mm;
  const char* pours = "[]";
};

const std::string kPlane =
    ", 'polygons': [{'net': 'GND', 'layer': 'B.Cu', 'points': [[0, 0], [20, 0], [20, 10], [0, 10]]}]";

// The track runs from x = 5 to 15. With the copper gone from x = 10 on, 5 mm a side lie without
// it, of which 9.5 mm in total are reported. The hole in the poured copper starts at x = 8, which
// gives 7 mm a side and 13.5 mm reported. In that row the drawn polygon still covers the whole
// board, so the real fill must win over it.
const PlaneCase kPlanes[] = {
    {"a whole plane", kPlane, 12, 0},
    {"a plane that was cut away round an antenna",
     kPlane + ", 'pourCutouts': [{'layer': 'B.Cu', 'points': [[10, 0], [20, 0], [20, 10], [10, 10]]}]", 8, 9.5},
    {"a cutout of another layer",
     kPlane + ", 'pourCutouts': [{'layer': 'F.Cu', 'points': [[10, 0], [20, 0], [20, 10], [10, 10]]}]", 12, 0},
    {"as it is poured", kPlane, 6, 13.5,
     "[{'net': 'GND', 'layer': 'B.Cu', 'filled': true, 'fills': [{'outline': [[0, 0], [20, 0], [20, 10], [0, 10]],"
     " 'holes': [[[8, 3], [20, 3], [20, 9], [8, 9]]]}]}]"},
};

TEST(via_fence, StandsOnlyWhereItsNetHasCopper) {
  for (const PlaneCase& c : kPlanes) {
    const Json answer = fence(", 'nets': ['RF']", c.board, c.pours), &planned = answer["planned"];
    EXPECT_FALSE(answer.contains("warning")) << c.name;
    EXPECT_EQ(planned["vias"].as_int(), c.vias) << c.name;
    EXPECT_EQ(planned["withoutCopperMm"].as_double(), c.without_copper_mm) << c.name;
  }
  // Without any copper of its net the fence is still planned, but the answer warns about it, with
  // the net spelled as the caller did.
  EXPECT_TRUE(fence(", 'nets': ['RF']")["warning"].as_text().starts_with("gnd has no pour"));
}

TEST(via_fence, KeepsItsDistanceFromTrackAndEdge) {
  const Json track = fence(", 'nets': ['RF']");
  EXPECT_EQ(track["planned"]["offsetMm"].as_double(), 0.8);  // 0.2 + 0.2 + 0.3 + 0.1
  EXPECT_EQ(json_text(track["planned"]["points"][0]), "[5.0,5.8]");
  // The upper side comes first with its 6 vias, so index 6 is the first one of the lower side.
  EXPECT_EQ(json_text(track["planned"]["points"][6]), "[5.0,4.2]");
  EXPECT_EQ(json_text(fence(", 'edge': true")["planned"]["points"][0]), "[0.8,0.8]");
  // The distance is the clearance of 1 and the via's radius of 0.3, with 0.002 mm on top.
  EXPECT_EQ(json_text(fence(", 'edge': true, 'edgeClearanceMm': 1")["planned"]["points"][0]), "[1.302,1.302]");
  // An edge drawn 0.2 mm wide takes another 0.1 mm, since the clearance counts from the line's
  // inner side and not from its middle.
  const Json wide_edge = fence(", 'edge': true, 'edgeClearanceMm': 1",
                               ", 'outlineLines': [{'points': [[0, 0], [20, 0], [20, 10]], 'width': 0.2}]");
  EXPECT_EQ(json_text(wide_edge["planned"]["points"][0]), "[1.402,1.402]");
}

TEST(via_fence, LeavesNoGapWiderThanItsPitch) {
  // None of these pitches divides the 10 mm track evenly, so the spacing has to be adjusted;
  // rounding it the wrong way would leave gaps wider than asked.
  for (const double pitch : {1.1, 1.9, 2.6, 5.1, 9.9}) {
    std::vector<double> left;
    // Keeps the upper side only. The checks below need its points in order of rising x.
    for (const Json& at : fence(", 'nets': ['RF'], 'pitchMm': " + float_text(pitch))["planned"]["points"].items())
      if (at[1].as_double() > 5) left.push_back(at[0].as_double());
    ASSERT_FALSE(left.empty());
    EXPECT_LE(left.front() - 5, pitch) << pitch;
    EXPECT_LE(15 - left.back(), pitch) << pitch;
    // The extra 0.002 mm allows for the rounding of the coordinates in the answer.
    for (std::size_t i = 1; i < left.size(); ++i) EXPECT_LE(left[i] - left[i - 1], pitch + 0.002) << pitch;
  }
}

TEST(via_fence, GoesRoundARoundBoard) {
  // The arc has neither ends nor angles and so is a full circle. It must replace the 20 x 10 mm
  // outline that fence() still passes along.
  const Json answer =
      fence(", 'edge': true", ", 'tracks': [], 'outlineEdges': [{'kind': 'arc', 'center': [0, 0], 'radius': 10}]");
  EXPECT_EQ(answer["planned"]["vias"].as_int(), 31);  // 62.8 mm of edge
  // The vias stand 0.8 mm inside the radius of 10, just as far from the edge as on the rectangular
  // board.
  for (const Json& at : answer["planned"]["points"].items()) {
    EXPECT_NEAR(std::hypot(at[0].as_double(), at[1].as_double()), 9.2, 0.01);
  }
}

}  // namespace
}  // namespace eda
