#include "bridge/checks/silkscreen_prep.h"

#include "tests/bridge/open_design.h"

namespace {

struct LooseCase {
  const char* element;
  bool outside;
};

// The board reaches from 0 to 10 both ways.
const LooseCase kLoose[] = {
    {R"(<wire x1="-5" y1="2" x2="-1" y2="4" width="0.1" layer="21"/>)", true},
    {R"(<wire x1="-5" y1="2" x2="1" y2="4" width="0.1" layer="21"/>)", false},
    {R"(<wire x1="-5" y1="5" x2="15" y2="5" width="0.1" layer="21"/>)", false},
    {R"(<circle x="12" y="5" radius="1" width="0.1" layer="22"/>)", true},
    {R"(<circle x="12" y="5" radius="3" width="0.1" layer="22"/>)", false},
    {R"(<text x="5" y="11" size="1" layer="21">A &lt;draft></text>)", true},
    {R"(<text x="5" y="11" size="1" layer="51">documentation</text>)", false},
    {R"(<rectangle x1="11" y1="11" x2="12" y2="12" layer="21"/>)", true},
};

using SilkscreenPrep = OpenDesign;

}  // namespace

TEST(silk_outside_board, ListsWhatDoesntReachTheBoard) {
  for (const LooseCase& c : kLoose) {
    const std::string source =
        "<eagle><drawing><board><plain>" + std::string(c.element) + "</plain></board></drawing></eagle>";
    EXPECT_EQ(silk_outside_board(*parse_json("[[0, 0], [10, 0], [10, 10], [0, 10]]"), source).size(), c.outside)
        << c.element;
  }
}

TEST_F(SilkscreenPrep, MovesTheDesignatorsOnPadsAndNoOthers) {
  const auto labels = [&] {
    std::string places;
    for (const Json& part : run("silk_state")["components"].items())
      places += part["ref"].as_text() + json_text(part["name"]["x"]) + json_text(part["name"]["y"]) + " ";
    return places;
  };
  const std::string before = labels();
  const Json planned = run("silkscreen_prep", R"({"dryRun": true})");
  EXPECT_EQ(planned["planned"], Json(2u)) << planned;
  EXPECT_EQ(planned["after"], planned["before"]);
  EXPECT_EQ(planned["silkOutsideBoard"], *parse_json(R"([{"kind": "text", "x": 60.0, "y": 5.0}])"));
  EXPECT_EQ(labels(), before);

  const Json moved = run("silkscreen_prep");
  EXPECT_EQ(moved["moved"], Json(2)) << moved;
  EXPECT_EQ(moved["before"]["designatorsOnPads"], Json(2u));
  EXPECT_TRUE(moved["silkOffCopper"].is_true());
  const std::string after = labels();
  EXPECT_EQ(after.substr(0, after.find(' ')), before.substr(0, before.find(' '))) << "U1 was clear of pads";

  const Json removed = run_with(Json::object({{"items", moved["silkOutsideBoard"]}}), "remove_graphics");
  EXPECT_EQ(removed["removed"], Json(1)) << removed;
  const Json again = run("silkscreen_prep");
  EXPECT_TRUE(again["mutated"].is_false()) << again;
}
