#include "eda-checks/base/silk_labels.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

class SilkLabels : public testing::Test {
 protected:
  const Json pads_ = json(
      "{'pads': [{'ref': 'U1', 'name': '1', 'x': 5, 'y': 0, 'sizeX': 2, 'sizeY': 2, 'layer': 'F.Cu'},"
      " {'ref': 'J1', 'name': 'A', 'x': 20, 'y': 0, 'sizeX': 1, 'sizeY': 1, 'layer': '*.Cu'},"
      " {'x': -9, 'sizeX': 1, 'sizeY': 1}]}");
  const BoardModel board_ = read_board(pads_);

  SilkParts read(const std::string& components) {
    silk_ = json("{'components': [" + components + "]}");
    return read_silk_parts(silk_, board_);
  }

  Json silk_;
};

TEST_F(SilkLabels, ABoxHoldsBodyAndPads) {
  const SilkParts silk = read("{'ref': 'U1', 'body': [4, 1, 0, -1]}, {'ref': 'U1'}, {'ref': 'R1'}, {}");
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
  EXPECT_EQ(larger_box_first(parts({2, 1, 3, 0})), parts({0, 1, 3, 2}));
}

struct LabelCase {
  const char* name;
  const char* part;
  const char* pad;  // "": none touched
};

const LabelCase kLabels[] = {
    {"0.13 mm beside the pad", "'side': 'top', 'name': {'box': [6.13, 0, 9, 1]}", "U1.1"},
    {"0.14 mm is enough", "'side': 'top', 'name': {'box': [6.14, 0, 9, 1]}", ""},
    {"the pad is on the other side", "'side': 'bottom', 'name': {'box': [5, 0, 9, 1]}", ""},
    {"a through pad is on both", "'side': 'bottom', 'name': {'box': [20, 0, 21, 1]}", "J1.A"},
    {"hidden", "'side': 'top', 'name': {'shown': false, 'box': [5, 0, 9, 1]}", ""},
    {"without a place", "'side': 'top', 'name': {}", ""},
};

TEST_F(SilkLabels, FindsDesignatorsOnPads) {
  for (const LabelCase& c : kLabels) {
    const SilkParts silk = read("{'ref': 'R1', " + std::string(c.part) + "}");
    const Json found = designators_on_pads({&silk.parts[0]}, board_, 0.15);
    EXPECT_EQ(found[0]["pad"].as_text(), c.pad) << c.name;
    EXPECT_EQ(found.size(), *c.pad ? 1u : 0u) << c.name;
  }
}

}  // namespace
}  // namespace eda
