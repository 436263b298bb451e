#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct TeardropCase {
  const char* name;
  const char* args;
  const char* board;
  const char* planned;  // the first corners of each, from the joint to the track
  const char* skipped;
};

#define TRACK(net, layer, x0, x1, width, y)                                                        \
  "{'net': '" net "', 'layer': '" layer "', 'width': " #width ", 'start': {'x': " #x0 ", 'y': " #y \
  "}, 'end': {'x': " #x1 ", 'y': " #y "}}"
#define VIA(net, x, size, y) "{'net': '" net "', 'position': {'x': " #x ", 'y': " #y "}, 'size': " #size "}"
#define PAD(net, layer, x, size, y)                                                                              \
  "{'ref': 'U1', 'name': '2', 'net': '" net "', 'layer': '" layer "', 'x': " #x ", 'y': " #y ", 'sizeX': " #size \
  ", 'sizeY': " #size ", 'shape': 'round'}"

const TeardropCase kTeardrops[] = {
    {"a via", "{}", "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) "]}",
     "via 0.0 0.3 0.6 0.1", ""},
    {"a track as wide as the via", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.6, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) "]}", "", ""},
    {"a track that ends inside of the pad", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 0.5, 0.2, 0) "], 'pads': [" PAD("A", "*.Cu", 0, 1, 0) "]}", "", ""},
    {"surface pads only when asked for", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'pads': [" PAD("A", "F.Cu", 0, 0.6, 0) "]}", "", ""},
    {"asked for", "{'targets': ['smd']}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 2, 0.6, 0) "], 'pads': [" PAD(
         "A", "F.Cu", 0, 0.6, 0) "]}",
     "U1.2 0.0 0.3 0.6 0.1", ""},
    {"a pad on the other side", "{'targets': ['smd']}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'pads': [" PAD("A", "B.Cu", 0, 0.6, 0) "]}", "", ""},
    {"both ends", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) ", " VIA("A", 2, 0.6, 0) "]}",
     "via 0.0 0.3 0.6 0.1, via 2.0 -0.3 1.4 -0.1", ""},
    {"a via whose ring is wider on an inner layer", "{}",
     "{'tracks': [" TRACK("A", "In1.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA(
         "A", 0, 0.6, 0) ", "
                         "{'net': 'B', 'position': {'x': 0.5, 'y': 0.7}, 'size': 0.4, 'innerSizes': {'In1.Cu': 0.8}}]}",
     "", "no room: it would come within 0.2 mm of B"},
    {"where nothing is poured", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA(
         "A", 0, 0.6, 0) "], "
                         "'pourCutouts': [{'layer': 'F.Cu', 'points': [[-5, -5], [5, -5], [0, 5]]}]}",
     "", "a cutout keeps poured copper away there"},
    {"a pad without a net in the way", "{}",
     "{'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) "], 'pads': [" PAD(
         "", "F.Cu", 0.5, 0.2, 0.4) "]}",
     "", "no room: it would come within 0.2 mm of "},
};

TEST(teardrops, WidenTracksWhereThereIsRoom) {
  for (const TeardropCase& c : kTeardrops) {
    Json input = Json::object({{"board", json(c.board)}, {"args", json(c.args)}});
    const Json answer = run("teardrops", input);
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

TEST(teardrops, CountTheLineTheyAreDrawnWithAndEachOther) {
  const auto plan = [](const std::string& board) {
    return run("teardrops", json("{'rules': [{'kind': 'width', 'minMm': 0.1}], 'board': {" + board + "}}"));
  };
  const std::string one = "'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) "]";
  Json first = plan(one)["teardrops"][0];
  EXPECT_EQ(plain(first["points"]), "[[0.0,0.25],[0.6,0.05],[0.6,-0.05],[0.0,-0.25]]");
  EXPECT_EQ(first["width"], Json(0.1));
  first.set("teardrop", true);
  EXPECT_EQ(plan(one + ", 'polygons': [" + json_text(first) + "]")["count"], Json(0)) << "it is there already";
  const std::string pointed =
      "{'net': 'A', 'layer': 'F.Cu', 'teardrop': true, 'points': [[0, 0.25], [0.6, 0], [0, -0.25]]}";
  EXPECT_EQ(plan(one + ", 'polygons': [" + pointed + "]")["count"], Json(0));

  // The corners are 0.26 mm from another net's teardrop, the copper of the two only 0.16 mm.
  const std::string narrow = "'tracks': [" TRACK("A", "F.Cu", 0, 2, 0.2, 0) "], 'vias': [" VIA("A", 0, 0.6, 0) "], "
      "'polygons': [{'net': 'B', 'layer': 'F.Cu', 'teardrop': true, 'width': 0.1, 'points': [[0.3, 0.42], [0.5, 0.9], [0.1, 0.9]]}]";
  EXPECT_EQ(plain(plan(narrow)["skipped"][0]["why"]), "no room: it would come within 0.2 mm of B");
}

}  // namespace
}  // namespace eda
