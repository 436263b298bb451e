/*
 * Checks how a stack's layer list becomes `StackLayer` entries. The input names only the
 * dielectric below each layer, and the reader hands it to both neighbours; missing or useless
 * values fall back to defaults. The second test covers board layer names, which come from a
 * layer's place unless given.
 */
#include "eda-checks/copper/stackup.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(read_stack_layers, SharesDielectricsBetweenNeighbours) {
  // The last entry is no object but still takes a place, so it receives the 3660 / 1000 = 3.66
  // dielectric of the layer above it.
  const Json stack = json(
      "{'layers': [{'name': 'Top', 'copperUm': 35, 'dielectricUm': 120}, {'copperUm': -5, 'dielectricUm': 0},"
      " {'dielectricUm': 200, 'dk1000': 3660}, 7]}");
  const auto layers = read_stack_layers(stack);
  ASSERT_EQ(layers.size(), 4u);
  EXPECT_EQ(layers[0].name, "Top");
  EXPECT_DOUBLE_EQ(layers[0].copper_mm, 0.035);
  EXPECT_FALSE(layers[0].dielectric_above);
  EXPECT_DOUBLE_EQ(layers[0].dielectric_below->thickness_mm, 0.12);
  EXPECT_DOUBLE_EQ(layers[1].dielectric_above->dk, 4.3) << "the usual one when the stack tells none";
  EXPECT_EQ(layers[1].copper_mm, 0);
  EXPECT_FALSE(layers[1].dielectric_below) << "0 um is no dielectric";
  EXPECT_FALSE(layers[2].dielectric_above);
  EXPECT_DOUBLE_EQ(layers[3].dielectric_above->dk, 3.66);
  EXPECT_TRUE(read_stack_layers(json("{'layers': {}}")).empty());
}

TEST(read_stack_layers, NamesLayersByTheirPlace) {
  const auto names = [](std::string_view layers) {
    std::vector<std::string> names;
    for (const StackLayer& layer : read_stack_layers(json(fill("{'layers': {}}", {layers})))) {
      names.push_back(layer.board_layer + (layer.is_plane ? " plane " + layer.plane_net : ""));
    }
    return join(names, ",");
  };
  EXPECT_EQ(names("[{}, {}, {}, {}]"), "F.Cu,In1.Cu,In2.Cu,B.Cu");
  EXPECT_EQ(names("[{}]"), "F.Cu");
  // A given `layer` wins, yet its place still counts, so the next one is In2.Cu. The kind is
  // matched by exact case: "Plane" makes no plane.
  EXPECT_EQ(names("[{}, {'layer': 'L2', 'kind': 'plane', 'net': 'GND'}, {'kind': 'Plane', 'net': 'X'}, {}]"),
            "F.Cu,L2 plane GND,In2.Cu,B.Cu");
}

}  // namespace eda
