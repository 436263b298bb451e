#include "eda-checks/base/board_model.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct PadCase {
  const char* name;
  const char* pad;
  bool is_polygon;
  Point first, second;  // the first two corners, or the ends
  double half_width;
};

const PadCase kPads[] = {
    {"rectangle", "{'x': 1, 'y': 1, 'sizeX': 2, 'sizeY': 1, 'shape': 'rect'}", true, {0, 0.5}, {2, 0.5}, 0},
    {"turned rectangle", "{'x': 1, 'y': 1, 'sizeX': 2, 'sizeY': 1, 'rotation': 90}", true, {1.5, 0}, {1.5, 2}, 0},
    {"disc", "{'x': 1, 'y': 1, 'sizeX': 1, 'sizeY': 1, 'shape': 'round'}", false, {1, 1}, {1, 1}, 0.5},
    {"oblong turned", "{'sizeX': 2, 'sizeY': 1, 'rotation': 90, 'shape': 'round'}", false, {0, -0.5}, {0, 0.5}, 0.5},
    {"oblong standing", "{'sizeX': 1, 'sizeY': 2, 'shape': 'circle'}", false, {0, -0.5}, {0, 0.5}, 0.5},
    {"drawn copper", "{'x': 9, 'sizeX': 2, 'copperPoints': [[0, 0], [1, 0], [0, 1]]}", true, {0, 0}, {1, 0}, 0},
    {"two points are no copper",
     "{'sizeX': 2, 'sizeY': 2, 'copperPoints': [[0, 0], [1, 0]]}",
     true,
     {-1, -1},
     {1, -1},
     0},
};

TEST(pad_copper_shape, FollowsThePadsShape) {
  for (const PadCase& c : kPads) {
    SCOPED_TRACE(c.name);
    const Json board = json("{'pads': [" + std::string(c.pad) + "]}");
    const BoardModel model = read_board(board);
    const CopperShape shape = pad_copper_shape(model.pads[0]);
    ASSERT_EQ(shape.is_polygon, c.is_polygon);
    const Point first = c.is_polygon ? shape.ring[0] : shape.a, second = c.is_polygon ? shape.ring[1] : shape.b;
    EXPECT_NEAR(distance(first, c.first), 0, 1e-12);
    EXPECT_NEAR(distance(second, c.second), 0, 1e-12);
    EXPECT_EQ(shape.half_width, c.half_width);
  }
}

struct LayersCase {
  const char* name;
  const char* board;
  const char* stack;
  const char* layers;
};

const LayersCase kLayers[] = {
    {"the stack-up counts", "{}", "{'copperLayers': 4}", "F.Cu In1.Cu In2.Cu B.Cu"},
    {"a fraction is no count", "{'tracks': [{'layer': 'In2.Cu'}, {'layer': 'In02.Cu'}]}", "{'copperLayers': 4.0}",
     "F.Cu In2.Cu B.Cu"},
    {"a board without a stack-up",
     "{'pads': [{'layer': '*.Cu'}], 'polygons': [{'layer': 'In10.Cu'}], 'arcs': [{'layer': 'In+9.Cu'}]}", "null",
     "F.Cu In9.Cu In10.Cu B.Cu"},
    {"names that only look like layers",
     "{'tracks': [{'layer': 'In.Cu'}, {'layer': 'in1.Cu'}, {'layer': 'In4294967296.Cu'}]}", "null", "F.Cu B.Cu"},
    {"more layers than any board has", "{}", "{'copperLayers': 4000000000}", "F.Cu B.Cu"},
};

TEST(copper_layer_names, GoFromTopToBottom) {
  for (const LayersCase& c : kLayers) {
    const Json board = json(c.board);
    EXPECT_EQ(join(copper_layer_names(read_board(board), json(c.stack)), " "), c.layers) << c.name;
  }
}

TEST(read_board, NumbersTellValuesApart) {
  const Json board = json(
      "{'pads': [{'ref': 'R1'}, {'ref': 'r1'}, {'ref': 1}, {'ref': 1.0}, {'ref': ''}, {}, {'ref': null}, {'ref': 1}]}");
  const BoardModel model = read_board(board);
  std::vector<NameId> refs;
  for (const Pad& pad : model.pads) refs.push_back(pad.ref);
  EXPECT_GT(refs[0], 0);
  EXPECT_NE(refs[0], refs[1]);
  EXPECT_NE(refs[2], refs[3]) << "1 is not 1.0";
  EXPECT_EQ(refs[2], refs[7]);
  EXPECT_EQ(refs[4], 0);
  EXPECT_EQ(refs[5], refs[6]);
  EXPECT_LT(refs[5], 0);
  EXPECT_EQ(model.refs.find("R2"), NameTable::kUnknown);
}

}  // namespace
}  // namespace eda
