/*
 * Lays straight tracks over partly poured copper and checks where `return_path` finds no reference
 * beside them, and which pours it proposes as a fix. The text builders `track()` and
 * `return_path()` assemble the board, and `rows()` shortens the answer to one entry per net and
 * layer. Most figures follow from a pour that ends at x = 20 on a board that ends at x = 40,
 * walked in steps of 0.5 mm.
 */
#include "core/base/numbers.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// The braces in here survive being pasted by `fill`, which puts its values into the outer
// pattern's places and not into those of the pasted text.
constexpr const char* kTwoLayers = "{'layers': [{}, {}]}";
/// GND poured on the bottom, from the left edge to x = 20.
constexpr const char* kHalfPour =
    "{'layer': 'B.Cu', 'net': 'GND', 'filled': true, 'fills': [{'outline': [[0, 0], [20, 0], [20, 10], [0, 10]]}]}";

/// A board of 40 x 10 mm.
Json return_path(std::string_view tracks, std::string_view stack, std::string_view pours, std::string_view args = "") {
  // `args` lands directly behind the resolution, so it must be empty or begin with a comma.
  // `tracks` and `pours` are list contents without brackets and may be empty.
  return run("return_path",
             json(fill("{'board': {'outline': [[0, 0], [40, 0], [40, 10], [0, 10]], 'tracks': [{}]}, 'stack': {},"
                       " 'pours': [{}], 'args': {'resolutionMm': 0.5{}}}",
                       {tracks, stack, pours, args})));
}

// The track is horizontal, as both ends share `y`. The default of 5 is the middle of the board,
// well away from its edges.
std::string track(std::string_view net, std::string_view layer, double x0, double x1, double y = 5) {
  return fill("{'net': '{}', 'layer': '{}', 'width': 0.2, 'start': {'x': {}, 'y': {}}, 'end': {'x': {}, 'y': {}}}",
              {net, layer, float_text(x0), float_text(y), float_text(x1), float_text(y)});
}

// Each entry ends in "; ", so an empty text means that no net was reported. The order of the
// answer is kept, which lets the cases test sorting too.
std::string rows(const Json& answer) {
  std::string text;
  for (const Json& row : answer["nets"].items()) {
    text += fill("{} {} {}; ", {row["net"].as_text(), row["layer"].as_text(), json_text(row["unreferencedMm"])});
  }
  return text;
}

TEST(return_path, FindsATrackThatLeavesItsReference) {
  const Json answer = return_path(track("CLK", "F.Cu", 2, 38), kTwoLayers, kHalfPour);
  EXPECT_EQ(plain(answer["referenceNets"]), "[GND]");
  // The steps are measured at their middles: the first one past the pour is at 20.25 and the last
  // at 37.75. That makes 36 steps of 0.5 mm, or 18 of the 36 mm.
  EXPECT_EQ(plain(answer["nets"]),
            "[{net:CLK,layer:F.Cu,lengthMm:36.0,unreferencedMm:18.0,percent:50.0,firstGapAt:[20.25,5.0],"
            "gapRuns:[[20.25,5.0,37.75,5.0]]}]");
  EXPECT_EQ(plain(answer["layersWithNoReferenceCopper"]), "[F.Cu]");
  EXPECT_TRUE(answer["ok"].is_false());

  const Json& fix = answer["fix"];
  // The patch is the gap run widened by 1 mm on each side: 20.25 - 1 = 19.25, 37.75 + 1 = 38.75,
  // and y from 4 to 6. It thereby overlaps the pour between 19.25 and 20, which is what connects
  // it.
  EXPECT_EQ(plain(fix["args"]),
            "{pours:[{net:GND,layer:B.Cu,name:Return CLK 1,removeDead:false,"
            "points:[[19.25,4.0],[38.75,4.0],[38.75,6.0],[19.25,6.0]]}]}");
  EXPECT_EQ(plain(fix["closes"]), "[{net:CLK,layer:F.Cu}]");
  EXPECT_EQ(plain(fix["floating"]), "[]") << "it hangs on the pour";
}

// `floats` tells whether the planned patch would touch no copper of its own net.
struct PatchCase {
  const char* name;
  std::string tracks;
  bool floats;
};

// GND is poured up to x = 20, and its tracks lie on the patch's layer.
const PatchCase kPatches[] = {
    {"nothing of its net there", track("CLK", "F.Cu", 30, 38), true},
    {"the pour, which stops half way", track("CLK", "F.Cu", 2, 38), false},
    {"a track of its net", track("CLK", "F.Cu", 30, 38) + "," + track("GND", "B.Cu", 34, 35, 5.5), false},
    {"one behind another net's",
     track("CLK", "F.Cu", 30, 38) + "," + track("GND", "B.Cu", 32, 33, 7.5) + "," + track("D", "B.Cu", 26, 39.9, 6.3),
     true},
};

// With a margin of 3 mm the patch under a track from 30 to 38 begins at 30.25 - 3 = 27.25, short
// of the pour at 20. In the last case D's track runs from 26 to the board's edge and cuts the
// patch at y = 6.3; the GND track at 7.5 ends up on the far side, so the part below CLK stays
// unconnected.
TEST(return_path, TellsWhichPatchesHangOnNothing) {
  for (const PatchCase& c : kPatches) {
    const Json fix = return_path(c.tracks, kTwoLayers, kHalfPour, ", 'nets': ['CLK'], 'fixMarginMm': 3")["fix"];
    EXPECT_EQ(plain(fix["floating"]), c.floats ? "[{name:Return CLK 1,layer:B.Cu}]" : "[]") << c.name;
  }
}

// `rows` is compared with the output of `rows()`; when it is empty, `ok` has to be true as well.
struct PathCase {
  const char* name;
  std::string tracks;
  const char* stack;
  const char* args;
  const char* rows;
};

// Names are compared without regard to case, and the number among the asked nets is skipped. VSYNC
// comes before VBUS despite its shorter gap, as a leading V alone doesn't make a supply. A track
// on a layer outside the stack is left out and not reported as a gap. Once `referenceNets` is
// given, CLK is covered by the VCC track that runs at the same y, while D at y = 8 isn't.
const PathCase kPaths[] = {
    {"covered on the whole length", track("CLK", "F.Cu", 2, 18), kTwoLayers, "", ""},
    {"reference nets are no signals", track("gnd", "F.Cu", 2, 38) + "," + track("", "F.Cu", 2, 38), kTwoLayers, "", ""},
    {"supplies come last", track("VBUS", "F.Cu", 22, 38) + "," + track("VSYNC", "F.Cu", 22, 24), kTwoLayers, "",
     "VSYNC F.Cu 2.0; VBUS F.Cu 16.0; "},
    {"a layer that the stack-up lacks", track("CLK", "In7.Cu", 22, 38), kTwoLayers, "", ""},
    {"a plane on one side is enough", track("CLK", "F.Cu", 2, 38), "{'layers': [{}, {'kind': 'plane'}, {}]}", "", ""},
    {"a layer alone has no reference", track("CLK", "F.Cu", 2, 4), "{'layers': [{}]}", "", "CLK F.Cu 2.0; "},
    {"the longest gap first, then by name",
     track("B", "F.Cu", 22, 32) + "," + track("C", "F.Cu", 22, 36) + "," + track("A", "F.Cu", 22, 32), kTwoLayers, "",
     "C F.Cu 14.0; A F.Cu 10.0; B F.Cu 10.0; "},
    {"only the nets that were asked for", track("B", "F.Cu", 22, 32) + "," + track("C", "F.Cu", 22, 36), kTwoLayers,
     ", 'nets': ['b', 1]", "B F.Cu 10.0; "},
    {"other reference nets, whose tracks count as copper",
     track("VCC", "B.Cu", 20, 40, 5.25) + "," + track("CLK", "F.Cu", 22, 32, 5.25) + "," +
         track("D", "F.Cu", 22, 32, 8),
     kTwoLayers, ", 'referenceNets': ['vcc']", "D F.Cu 10.0; "},
};

TEST(return_path, JudgesTracksByTheirNeighbours) {
  for (const PathCase& c : kPaths) {
    SCOPED_TRACE(c.name);
    const Json answer = return_path(c.tracks, c.stack, kHalfPour, c.args);
    EXPECT_EQ(rows(answer), c.rows);
    EXPECT_EQ(answer["ok"].is_true(), std::string_view(c.rows).empty());
  }
}

TEST(return_path, ASplitPlaneIsAGapAndACrossedTrackIsNone) {
  // The second pour starts at x = 21 and leaves a slot of 1 mm. It has no `filled` member, and its
  // regions count as copper nevertheless.
  const auto check = [](const std::string& tracks) {
    const char* rest =
        ", {'layer': 'B.Cu', 'net': 'GND', 'fills': [{'outline': [[21, 0], [40, 0], [40, 10], [21, 10]]}]}";
    return rows(return_path(tracks, kTwoLayers, std::string(kHalfPour) + rest));
  };
  EXPECT_EQ(check(track("CLK", "F.Cu", 2, 38)), "CLK F.Cu 0.5; ");
  // The same slot is no gap once another net's track lies in it on the reference layer.
  EXPECT_EQ(check(track("CLK", "F.Cu", 2, 38) + "," + track("D", "B.Cu", 20.1, 20.4)), "");
}

TEST(return_path, GroupsGapsThatLieTogether) {
  const auto runs = [](const std::string& tracks) {
    return plain(return_path(tracks, kTwoLayers, kHalfPour)["nets"][0]["gapRuns"]);
  };
  // The runs end at 23.75 and start again at 25.25; these 1.5 mm are enough to keep them apart.
  EXPECT_EQ(runs(track("A", "F.Cu", 22, 24) + "," + track("A", "F.Cu", 25, 27)),
            "[[22.25,5.0,23.75,5.0],[25.25,5.0,26.75,5.0]]");
  // The third joins the first two.
  EXPECT_EQ(runs(track("A", "F.Cu", 30, 32) + "," + track("A", "F.Cu", 22, 24) + "," + track("A", "F.Cu", 34, 36) +
                 "," + track("A", "F.Cu", 32, 34, 5.5)),
            "[[30.25,5.0,35.75,5.5],[22.25,5.0,23.75,5.0]]");
}

TEST(return_path, PatchesTheSignalLayerBeside) {
  // Reading on through a missing `fix` yields null instead of failing, which the second
  // expectation relies on.
  const auto layer = [](std::string_view stack) {
    return plain(return_path(track("A", "In1.Cu", 22, 38), stack, "",
                             ", 'referenceNets': ['GND']")["fix"]["args"]["pours"][0]["layer"]);
  };
  EXPECT_EQ(layer("{'layers': [{}, {}, {}]}"), "B.Cu") << "the lower one when neither has copper";
  EXPECT_EQ(layer("{'layers': [{}, {}]}"), "null") << "the layer isn't there";

  // Without any pour or named reference net the answer explains itself in `note` and still plans
  // nothing.
  const Json bare = return_path(track("A", "F.Cu", 22, 38), kTwoLayers, "");
  EXPECT_TRUE(bare["note"].is_text());
  EXPECT_TRUE(bare["fix"].is_null()) << "no net to pour";
}

TEST(return_path, PatchesWithAReferenceNet) {
  // The VCC pour comes first in the list on purpose: the patch must take the requested net and not
  // the first one poured. The name is written as the board spells it, GND for "gnd".
  const std::string supply = "{'layer': 'B.Cu', 'net': 'VCC', 'fills': [{'outline': [[0, 0], [2, 0], [2, 2]]}]}, ";
  const Json answer =
      return_path(track("CLK", "F.Cu", 2, 38), kTwoLayers, supply + kHalfPour, ", 'referenceNets': ['gnd']");
  EXPECT_EQ(answer["fix"]["args"]["pours"][0]["net"], Json("GND")) << answer;
  const Json bare = return_path(track("CLK", "F.Cu", 2, 38), kTwoLayers, "", ", 'referenceNets': ['3V3', 'GND']");
  EXPECT_EQ(bare["fix"]["args"]["pours"][0]["net"], Json("3V3")) << "the first of two";
}

TEST(return_path, PatchesSuppliesOnlyWhenTheyAreNamed) {
  // The gap under a supply is still reported, but a patch is planned only if `nets` names it.
  const std::string supply = track("VBUS", "F.Cu", 22, 38);
  EXPECT_TRUE(return_path(supply, kTwoLayers, kHalfPour)["fix"].is_null());
  EXPECT_EQ(return_path(supply, kTwoLayers, kHalfPour, ", 'nets': ['VBUS']")["fix"]["patches"], Json(1));
}

TEST(return_path, NamesPoursThatWereNeverPoured) {
  // The polygon is drawn on the board, but the input brings no `pours` with regions for it. The
  // last expectation checks that the member is absent, not merely empty, when there is nothing to
  // name.
  const Json answer =
      run("return_path", json("{'board': {'outline': [[0, 0], [9, 0], [9, 9]], 'tracks': [{'net': 'A', 'layer': "
                              "'F.Cu', 'end': {'x': 5, 'y': 0}}], 'polygons': [{'net': 'GND', 'layer': 'B.Cu'}]},"
                              "'stack': {'layers': [{}, {}]}}"));
  EXPECT_EQ(plain(answer["poursWithoutRegions"]), "[{net:GND,layer:B.Cu}]");
  EXPECT_TRUE(contains(answer["_hint"].as_text(), "repour")) << answer["_hint"];
  EXPECT_FALSE(return_path(track("CLK", "F.Cu", 2, 38), kTwoLayers, kHalfPour).contains("poursWithoutRegions"));
}

// CLK starts on a via, around which the plane has its opening.
TEST(return_path, PlansNoPourWhereNoneCanLie) {
  const auto check = [](double end, std::string_view polygons, std::string_view cutouts = "") {
    // The hole in the plane spans 4.5 to 5.5 around the via at (5, 5), so the track starts over
    // missing copper whatever `end` is.
    return run(
        "return_path",
        json(fill(
            "{'board': {'outline': [[0, 0], [40, 0], [40, 10], [0, 10]], 'tracks': [{}], 'polygons': [{}], "
            "'pourCutouts': [{}], 'vias': [{'net': 'CLK', 'size': 0.6, 'position': {'x': 5, 'y': 5}}]}, 'stack': {}, "
            "'pours': [{'layer': 'B.Cu', 'net': 'GND', 'filled': true, 'fills': [{'outline': [[0, 0], [20, 0], [20, "
            "10], [0, 10]], 'holes': [[[4.5, 4.5], [5.5, 4.5], [5.5, 5.5], [4.5, 5.5]]]}]}]}",
            {track("CLK", "F.Cu", 5, end), polygons, cutouts, kTwoLayers})));
  };
  EXPECT_EQ(rows(check(15, "")), "") << "round its own via";
  // Past x = 20 there is a real gap. The single patch shows that the opening round the via doesn't
  // get one of its own.
  EXPECT_EQ(check(30, "")["fix"]["patches"], Json(1));
  EXPECT_EQ(check(30, "")["fix"]["args"]["pours"][0]["name"], Json("Return CLK 1"));
  const char* cutout = "{'layer': 'B.Cu', 'points': [[20, 0], [40, 0], [40, 10], [20, 10]]}";
  EXPECT_TRUE(check(30, "", cutout)["fix"].is_null());
  const char* whole = "{'net': 'GND', 'layer': 'B.Cu', 'points': [[0, 0], [40, 0], [40, 10], [0, 10]]}";
  EXPECT_TRUE(check(30, whole)["fix"].is_null()) << "the pour is drawn there, and didn't get there";

  // Neither a teardrop nor a footprint's copper makes a signal a reference, which would not be checked.
  for (const char* polygon :
       {"{'net': 'CLK', 'layer': 'F.Cu', 'teardrop': true, 'points': [[5, 5.3], [5.6, 5.1], [5.6, 4.9], [5, 4.7]]}",
        "{'net': 'CLK', 'layer': 'F.Cu', 'kind': 'copper', 'points': [[1, 1], [2, 1], [2, 2]]}"}) {
    EXPECT_EQ(plain(check(30, polygon)["referenceNets"]), "[GND]") << polygon;
  }
}

}  // namespace
}  // namespace eda
