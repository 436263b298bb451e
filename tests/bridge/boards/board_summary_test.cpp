#include "tests/bridge/open_design.h"

namespace {

class BoardSummary : public OpenDesign {};

TEST_F(BoardSummary, CountsTheWholeBoard) {
  const Json counts = run("routing_state")["counts"];
  const Json summary = run("board_summary")["summary"];
  EXPECT_EQ(summary["board"]["name"], Json("amp"));
  EXPECT_EQ(summary["components"].size(), counts["components"].as_int());
  EXPECT_EQ(summary["componentsTop"], counts["components"]);
  EXPECT_EQ(summary["nets"], counts["nets"]);
  const Json short_summary = run("board_summary", R"({"limit": 1})")["summary"];
  EXPECT_EQ(short_summary["components"].size(), 1u);
  EXPECT_EQ(short_summary["componentsTop"], summary["componentsTop"]);
  EXPECT_EQ(json_text(summary["copperLayersInUseNames"]), R"(["F.Cu"])");
  EXPECT_TRUE(run("board_summary", R"({"raw": true})").contains("data"));
  EXPECT_EQ(program.run("board_summary")["errorCode"], Json("wrong_document"));
}

}  // namespace
