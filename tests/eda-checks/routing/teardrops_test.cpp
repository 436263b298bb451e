/*
 * Checks the teardrops tool, which plans copper wedges where a track meets a via or a pad. Every
 * board has a track of net A along the x axis, with its joint at the origin, at the far end or at
 * both. The first test reduces each wedge to two corners and compares these and the reasons for
 * skipped joints with a table. The DrawnTeardrops tests add a minimum line width and existing
 * polygons, to check how the outline's own width and wedges already on the board are taken into
 * account.
 */
#include "core/base/numbers.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

std::string track(const char* layer, double length, double width) {
  return fill("{'net': 'A', 'layer': '{}', 'width': {}, 'start': {'x': 0, 'y': 0}, 'end': {'x': {}, 'y': 0}}",
              {layer, float_text(width), float_text(length)});
}

std::string via(double x) { return fill("{'net': 'A', 'position': {'x': {}, 'y': 0}, 'size': 0.6}", {float_text(x)}); }

// Gives no position, so the pad's centre counts as (0, 0), the start of the track.
std::string pad(const char* layer, double size) {
  return fill("{'ref': 'U1', 'name': '2', 'net': 'A', 'layer': '{}', 'sizeX': {}, 'sizeY': {}, 'shape': 'round'}",
              {layer, float_text(size), float_text(size)});
}

/// A track of net A goes from (0, 0) to the right.
struct TeardropCase {
  // Joints that need no wedge, or were not asked for, appear in neither list; only a wedge that
  // was wanted and could not be placed gives a reason in `skipped`.
  const char* name;
  std::string tracks, vias, pads;
  const char* planned;  // the first corners of each, from the joint to the track
  const char* skipped = "";
  const char* targets = "['via', 'tht']";
  const char* cutouts = "";
};

// The wedge at a 0.6 mm via starts at its radius, 0.3, and narrows over 0.6 mm to half the track's
// width, 0.1. At the far end it points the other way, so its first corner lies below the axis. Via
// B's centre is 0.54 mm from the slanting edge: its inner ring of radius 0.4 leaves 0.14 mm, too
// little, while the outer radius of 0.2 would leave 0.34 mm and pass. The pad without a net comes
// within about 0.15 mm.
const TeardropCase kTeardrops[] = {
    {"a via", track("F.Cu", 2, 0.2), via(0), "", "via 0.0 0.3 0.6 0.1"},
    {"a track as wide as the via", track("F.Cu", 2, 0.6), via(0), "", ""},
    {"a track that ends inside of the pad", track("F.Cu", 0.5, 0.2), "", pad("*.Cu", 1), ""},
    {"surface pads only when asked for", track("F.Cu", 2, 0.2), "", pad("F.Cu", 0.6), ""},
    {"asked for", track("F.Cu", 2, 0.2), via(2), pad("F.Cu", 0.6), "U1.2 0.0 0.3 0.6 0.1", "", "['smd']"},
    {"a pad on the other side", track("F.Cu", 2, 0.2), "", pad("B.Cu", 0.6), "", "", "['smd']"},
    {"both ends", track("F.Cu", 2, 0.2), via(0) + ", " + via(2), "", "via 0.0 0.3 0.6 0.1, via 2.0 -0.3 1.4 -0.1"},
    {"a via whose ring is wider on an inner layer", track("In1.Cu", 2, 0.2),
     via(0) + ", {'net': 'B', 'position': {'x': 0.5, 'y': 0.7}, 'size': 0.4, 'innerSizes': {'In1.Cu': 0.8}}", "", "",
     "no room: it would come within 0.2 mm of B"},
    {"where nothing is poured", track("F.Cu", 2, 0.2), via(0), "", "", "a cutout keeps poured copper away there",
     "['via']", "{'layer': 'F.Cu', 'points': [[-5, -5], [5, -5], [0, 5]]}"},
    {"a pad without a net in the way", track("F.Cu", 2, 0.2), via(0),
     "{'layer': 'F.Cu', 'x': 0.5, 'y': 0.4, 'sizeX': 0.2, 'sizeY': 0.2, 'shape': 'round'}", "",
     "no room: it would come within 0.2 mm of "},
};

TEST(teardrops, WidenTracksWhereThereIsRoom) {
  for (const TeardropCase& c : kTeardrops) {
    // The values fill the braces in order, so their order must match the members in the text.
    const Json answer =
        run("teardrops", json(fill("{'args': {'targets': {}}, 'board': {'tracks': [{}], 'vias': [{}], 'pads': [{}],"
                                   " 'pourCutouts': [{}]}}",
                                   {c.targets, c.tracks, c.vias, c.pads, c.cutouts})));
    std::vector<std::string> planned, skipped;
    for (const Json& teardrop : answer["teardrops"].items()) {
      const Json &a = teardrop["points"][0], &b = teardrop["points"][1];
      planned.push_back(teardrop["at"].as_text() + " " + json_text(a[0]) + " " + json_text(a[1]) + " " +
                        json_text(b[0]) + " " + json_text(b[1]));
    }
    for (const Json& joint : answer["skipped"].items()) skipped.push_back(joint["why"].as_text());
    EXPECT_EQ(join(planned, ", "), c.planned) << c.name;
    EXPECT_EQ(join(skipped, ", "), c.skipped) << c.name;
    EXPECT_EQ(answer["count"].as_int(), static_cast<int>(planned.size())) << c.name;
  }
}

// The rules want lines of 0.1 mm at least, and a teardrop's copper reaches half of that beyond its corners.
class DrawnTeardrops : public testing::Test {
 protected:
  /// The plan for a track that ends on a via, on a board with these polygons.
  static Json plan(const std::string& polygons) {
    // Passes no targets, so this relies on vias being among the default ones.
    return run("teardrops", json(fill("{'rules': [{'kind': 'width', 'minMm': 0.1}], 'board': {'tracks': [{}],"
                                      " 'vias': [{}], 'polygons': [{}]}}",
                                      {track("F.Cu", 2, 0.2), via(0), polygons})));
  }
};

TEST_F(DrawnTeardrops, HaveTheirCornersInsideOfTheirCopper) {
  const Json teardrop = plan("")["teardrops"][0];
  // Each corner lies 0.05 mm, half the line width, inside the wanted copper: 0.3 becomes 0.25 at
  // the via and 0.1 becomes 0.05 at the track.
  EXPECT_EQ(plain(teardrop["points"]), "[[0.0,0.25],[0.6,0.05],[0.6,-0.05],[0.0,-0.25]]");
  EXPECT_EQ(teardrop["width"], Json(0.1));
}

// Feeds the plan's own wedge back as a polygon of the board, marked as a teardrop. Running the
// tool again must not stack a second wedge on the same joint.
TEST_F(DrawnTeardrops, AreDrawnOnce) {
  Json drawn = plan("")["teardrops"][0];
  drawn.set("teardrop", true);
  EXPECT_EQ(plan(json_text(drawn))["count"], Json(0));
  // A wedge of another shape, with three corners and no width, must be recognised at this joint as
  // well.
  const char* pointed = "{'net': 'A', 'layer': 'F.Cu', 'teardrop': true, 'points': [[0, 0.25], [0.6, 0], [0, -0.25]]}";
  EXPECT_EQ(plan(pointed)["count"], Json(0));
}

TEST_F(DrawnTeardrops, KeepTheirCopperApart) {
  // The corners are 0.26 mm from another net's teardrop, the copper of the two only 0.16 mm.
  const Json answer = plan(
      "{'net': 'B', 'layer': 'F.Cu', 'teardrop': true, 'width': 0.1, 'points': [[0.3, 0.42], [0.5, 0.9], [0.1, 0.9]]}");
  // Both outlines have to be counted: with only one half width of 0.05 mm taken off, about 0.206
  // mm would remain and the wedge would pass the 0.2 mm limit.
  EXPECT_EQ(plain(answer["skipped"][0]["why"]), "no room: it would come within 0.2 mm of B");
}

}  // namespace
}  // namespace eda
