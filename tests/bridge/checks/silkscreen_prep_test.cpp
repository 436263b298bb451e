/*
 * Runs silkscreen_prep first as a dry run and then for real, and compares the places of all labels
 * before and after.
 */
#include "tests/bridge/open_design.h"

using SilkscreenPrep = OpenDesign;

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
  // Nothing was moved, so the state after is the state before.
  EXPECT_EQ(planned["after"], planned["before"]);
  EXPECT_EQ(planned["silkOutsideBoard"], *parse_json(R"([{"kind": "text", "x": 60.0, "y": 5.0}])"));
  EXPECT_EQ(labels(), before);

  const Json moved = run("silkscreen_prep");
  EXPECT_EQ(moved["moved"], Json(2)) << moved;
  EXPECT_EQ(moved["before"]["designatorsOnPads"], Json(2u));
  EXPECT_TRUE(moved["silkOffCopper"].is_true());
  const std::string after = labels();
  // Compares the text up to the first space, which is U1's entry.
  EXPECT_EQ(after.substr(0, after.find(' ')), before.substr(0, before.find(' '))) << "U1 was clear of pads";

  // Text beside the board is only reported, in a form that remove_graphics takes as it is.
  const Json removed = run_with(Json::object({{"items", moved["silkOutsideBoard"]}}), "remove_graphics");
  EXPECT_EQ(removed["removed"], Json(1)) << removed;
  // With the pads clear, another run has nothing to change.
  const Json again = run("silkscreen_prep");
  EXPECT_TRUE(again["mutated"].is_false()) << again;
}
