/*
 * Checks which part names printed on the board come too near a pad. Pads are read into a board
 * model and the parts' names into silk parts; designators_on_pads then compares the two, by side
 * and distance.
 */
#include "eda-checks/fabrication/silk_over_pads.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct LabelCase {
  const char* name;
  const char* part;
  const char* pad;  // "": none touched
};

// Pad U1.1 reaches from x = 4 to 6, so a box beginning at 6.13 is 0.13 mm away. The limit passed
// below is 0.15, yet 0.14 already counts as enough.
const LabelCase kLabels[] = {
    {"0.13 mm beside the pad", "'side': 'top', 'name': {'box': [6.13, 0, 9, 1]}", "U1.1"},
    {"0.14 mm is enough", "'side': 'top', 'name': {'box': [6.14, 0, 9, 1]}", ""},
    {"the pad is on the other side", "'side': 'bottom', 'name': {'box': [5, 0, 9, 1]}", ""},
    {"a through pad is on both", "'side': 'bottom', 'name': {'box': [20, 0, 21, 1]}", "J1.A"},
    {"hidden", "'side': 'top', 'name': {'shown': false, 'box': [5, 0, 9, 1]}", ""},
    {"without a place", "'side': 'top', 'name': {}", ""},
};

TEST(designators_on_pads, TellsThePadOfEach) {
  const Json pads = json(
      "{'pads': [{'ref': 'U1', 'name': '1', 'x': 5, 'y': 0, 'sizeX': 2, 'sizeY': 2, 'layer': 'F.Cu'},"
      " {'ref': 'J1', 'name': 'A', 'x': 20, 'y': 0, 'sizeX': 1, 'sizeY': 1, 'layer': '*.Cu'}]}");
  const BoardModel board = read_board(pads);
  for (const LabelCase& c : kLabels) {
    const Json components = json("{'components': [{'ref': 'R1', " + std::string(c.part) + "}]}");
    const SilkParts silk = read_silk_parts(components, board);
    // The check gets a pointer into silk, which therefore has to outlive the call.
    const Json found = designators_on_pads({&silk.parts[0]}, board, 0.15);
    // Where nothing is found the list is empty, and reading its first entry has to give an empty
    // text.
    EXPECT_EQ(found[0]["pad"].as_text(), c.pad) << c.name;
    EXPECT_EQ(found.size(), *c.pad ? 1u : 0u) << c.name;
  }
}

}  // namespace
}  // namespace eda
