/*
 * Runs the copper_balance check on small boards and compares each layer's copper share, the
 * pairing of mirrored layers and the list of pours without copper. The balance helper puts the
 * JSON together from a fixed outline and the parts a test cares about; boards that need another
 * outline call run directly. Shares are counted in grid cells, so the shapes mostly lie on cell
 * edges to give exact percentages.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// 20 x 10 mm, so 2 mm2 of copper is one percent.
constexpr const char* kOutline = "'outline': [[0, 0], [20, 0], [20, 10], [0, 10]]";
constexpr const char* kFourLayers = "{'layers': [{}, {'kind': 'plane', 'net': 'GND'}, {}, {}]}";

// fill puts the texts in place of the {} pairs in order, and the other braces stay as JSON. The
// 0.5 mm cells fix the smallest step a share can take.
Json balance(std::string_view board, std::string_view stack, std::string_view pours = "[]") {
  return run("copper_balance", json(fill("{'board': {{}, {}}, 'stack': {}, 'pours': {}, 'args': {'resolutionMm': 0.5}}",
                                         {kOutline, board, stack, pours})));
}

/// Copper on a layer as {layer: percent}.
std::string shares(const Json& answer) {
  std::string text;
  for (const Json& layer : answer["layers"].items()) {
    text += layer["layer"].as_text() + " " + json_text(layer["percent"]) + " ";
  }
  return text;
}

struct ShareCase {
  const char* name;
  const char* board;
  const char* pours;
  const char* shares;  // of 200 mm2
};

// A square of 0.25 mm2 is 0.125 percent.
const ShareCase kShares[] = {
    {"a plane covers the board, whatever is on it", "'pads': []", "[]", "F.Cu 0.0 In1.Cu 100.0 In2.Cu 0.0 B.Cu 0.0 "},
    {"a through pad is on every layer, a pad on its own",
     "'pads': [{'layer': '*.Cu', 'x': 5, 'y': 5, 'sizeX': 4, 'sizeY': 5}, {'layer': 'B.Cu', 'x': 15, 'y': 5, 'sizeX': "
     "4, 'sizeY': 5, 'rotation': 90}, {'layer': 'b.cu', 'x': 9, 'y': 9, 'sizeX': 9, 'sizeY': 9}]",
     "[]", "F.Cu 10.0 In1.Cu 100.0 In2.Cu 10.0 B.Cu 20.0 "},
    {"copper beyond the edge doesn't count",
     "'tracks': [{'layer': 'F.Cu', 'start': {'x': -5, 'y': 5}, 'end': {'x': 25, 'y': 5}, 'width': 2}]", "[]",
     "F.Cu 20.0 In1.Cu 100.0 In2.Cu 0.0 B.Cu 0.0 "},
    {"poured copper, not the pour's edge",
     "'polygons': [{'layer': 'F.Cu', 'net': 'GND', 'points': [[0, 0], [20, 0], [20, 10]]}]",
     "[{'layer': 'F.Cu', 'fills': [{'outline': [[0, 0], [5, 0], [5, 10], [0, 10]]}]}]",
     "F.Cu 25.0 In1.Cu 100.0 In2.Cu 0.0 B.Cu 0.0 "},
};

// Each 4 x 5 pad is 20 mm2 or 10 percent, so B.Cu gets 20 from the through pad and its own. The
// pad on 'b.cu' adds nothing, as layer names are matched with their case. The track is cut to the
// board's 20 mm, giving 40 mm2 or 20 percent. The pour counts 50 mm2 of fill, not the 100 mm2 its
// edge encloses.
TEST(copper_balance, MeasuresEachLayer) {
  for (const ShareCase& c : kShares) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(shares(balance(c.board, kFourLayers, c.pours)), c.shares);
  }
}

TEST(copper_balance, ComparesMirroredLayers) {
  // 20 and 40 percent, with a layer between them that has no partner
  const char* const board =
      "'pads': [{'layer': 'F.Cu', 'x': 5, 'y': 5, 'sizeX': 4, 'sizeY': 10}, {'layer': 'B.Cu', 'x': 5, 'y': 5, 'sizeX': "
      "8, 'sizeY': 10}{}]";
  const Json answer = balance(fill(board, {""}), "{'layers': [{}, {}, {}]}");
  EXPECT_EQ(plain(answer["pairs"]), "[{layers:[F.Cu,B.Cu],percent:[20.0,40.0],differencePoints:20.0,ok:true}]");
  // Exactly 20 points still pass.
  EXPECT_TRUE(answer["balanced"].is_true());
  EXPECT_EQ(answer["boardMm2"], Json(200.0));

  const Json more = balance(fill(board, {",{'layer': 'B.Cu', 'x': 15.25, 'y': 5.25, 'sizeX': 0.5, 'sizeY': 0.5}"}),
                            "{'layers': [{}, {}, {}]}");
  // One more cell lifts B.Cu to 40.125 percent, which prints as 20.1 points and tips the verdict,
  // so the limit sits right at 20.
  EXPECT_EQ(plain(more["pairs"][0]["differencePoints"]), "20.1");
  EXPECT_TRUE(more["balanced"].is_false());
}

TEST(copper_balance, NamesPoursWithoutCopper) {
  const Json answer = balance(
      "'polygons': [{'layer': 'F.Cu', 'net': 'GND'}, {'layer': 'F.Cu', 'net': 'gnd'}, {'layer': 'B.Cu', 'net': 'GND'}]",
      "{'layers': [{}, {}]}",
      "{'zones': [{'layer': 'F.Cu', 'net': 'GND', 'filled': true}, {'layer': 'B.Cu', 'net': 'GND', 'filled': false}]}");
  // Only the zone of GND on F.Cu is filled. The pour of "gnd" on that layer isn't covered by it
  // because net names keep their case here, and the zone on B.Cu exists but is marked unfilled.
  EXPECT_EQ(plain(answer["poursWithoutRegions"]), "[{net:gnd,layer:F.Cu},{net:GND,layer:B.Cu}]");
  EXPECT_TRUE(contains(answer["_hint"].as_text(), "repour")) << "balanced or not";
}

TEST(copper_balance, RefusesBoardsWithoutOutlineOrStack) {
  // Two points enclose no area and count as no outline.
  EXPECT_EQ(run("copper_balance", json("{'board': {'outline': [[0, 0], [1, 1]]}}"))["error"].as_text(),
            "the board has no outline");
  EXPECT_EQ(balance("'pads': []", "{'layers': []}")["errorCode"].as_text(), "no_stack");
}

TEST(copper_balance, TakesLargerCellsOnHugeBoards) {
  const Json answer =
      run("copper_balance",
          json("{'board': {'outline': [[0, 0], [1e6, 0], [1e6, 1e6], [0, 1e6]]}, 'stack': {'layers': [{}]}}"));
  // Cells of 50 mm would already make 20000 x 20000, or 400 million, so the check has to coarsen
  // the grid further and report the size it really used. The area may then be off by 0.1 percent.
  EXPECT_GT(answer["resolutionMm"].as_double(), 50);
  EXPECT_NEAR(answer["boardMm2"].as_double(), 1e12, 1e9);
}

TEST(copper_balance, CountsDrawnCopperAndNoCutout) {
  const Json answer = balance(
      "'outlineCutouts': [[[10, 0], [20, 0], [20, 10], [10, 10]]], 'polygons': [{'kind': 'copper', "
      "'layer': 'F.Cu', 'points': [[0, 0], [20, 0], [20, 5], [0, 5]]}]",
      kFourLayers);
  // The cutout takes half of the 200 mm2. The tolerance allows for one column of cells along its
  // edge, 0.5 x 10 = 5 mm2.
  EXPECT_NEAR(answer["boardMm2"].as_double(), 100, 5.1);
  // The drawn copper runs over the cutout, but only the 50 mm2 on the remaining board count, out
  // of 100.
  EXPECT_NEAR(answer["layers"][0]["percent"].as_double(), 50, 0.1);
  // Drawn copper is no pour, so it isn't reported as one that lacks its fill.
  EXPECT_EQ(plain(answer["poursWithoutRegions"]), "[]");
}

}  // namespace
}  // namespace eda
