/*
 * Tests the box each component gets from its body and pads, and the order of parts by box size.
 * Pads are matched by designator, so two components named U1 both get the same pad.
 */
#include "eda-checks/base/silk_labels.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

TEST(read_silk_parts, ABoxHoldsBodyAndPads) {
  const Json pads = json(
      "{'pads': [{'ref': 'U1', 'name': '1', 'x': 5, 'y': 0, 'sizeX': 2, 'sizeY': 2, 'layer': 'F.Cu'},"
      " {'x': -9, 'sizeX': 1, 'sizeY': 1}]}");
  const Json components =
      json("{'components': [{'ref': 'U1', 'body': [4, 1, 0, -1]}, {'ref': 'U1'}, {'ref': 'R1'}, {}]}");
  const SilkParts silk = read_silk_parts(components, read_board(pads));
  // The body's corners come in reverse and are put in order: it spans 0 to 4, and the pad adds 4
  // to 6.
  EXPECT_EQ(silk.parts[0].box->x0, 0);
  EXPECT_EQ(silk.parts[0].box->x1, 6);
  EXPECT_EQ(silk.parts[1].area(), 4);
  EXPECT_FALSE(silk.parts[2].box);
  EXPECT_EQ(silk.parts[3].box->x0, -9.5) << "pads without a designator go with parts without one";
  const auto parts = [&](std::initializer_list<std::size_t> numbers) {
    std::vector<const SilkPart*> parts;
    for (const std::size_t i : numbers) parts.push_back(&silk.parts[i]);
    return parts;
  };
  // The areas are 12, 4 and 1 for parts 0, 1 and 3; part 2 has no box and goes last.
  EXPECT_EQ(larger_box_first(parts({2, 1, 3, 0})), parts({0, 1, 3, 2}));
}

}  // namespace
}  // namespace eda
