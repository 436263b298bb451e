// What keeps an optimised GLB from being published.

#include "bridge/exports/glb/publish_gates.h"

#include <gtest/gtest.h>

#include "core/base/text.h"

TEST(publish_gates, NamesEveryGateThatIsNotMet) {
  // Warnings count as none when they are an empty list, the text "none" or absent. In the last
  // case the 1 isn't taken for true and footprint_applied is missing, so one hint has to name
  // three problems.
  const struct {
    const char* stats;
    bool board_sent;
    std::vector<std::string> problems;
  } cases[] = {
      {R"({"molecule_anchored": true, "footprint_applied": true, "warnings": []})", true, {}},
      {R"({"molecule_anchored": true, "footprint_applied": true, "warnings": "none"})", true, {}},
      {R"({"molecule_anchored": true, "footprint_applied": true})", false, {"no board file was sent"}},
      {R"({"molecule_anchored": 1, "warnings": ["thin"]})", true, {"MP1-MP4", "use the .brd", "returned warnings"}},
  };
  for (const auto& [stats, board_sent, problems] : cases) {
    const std::string hint = publish_gates(*parse_json(stats), board_sent).hint;
    // An empty hint means that every gate is met, so it must be empty exactly when no problem is
    // expected.
    EXPECT_EQ(hint.empty(), problems.empty()) << hint;
    for (const std::string& problem : problems) EXPECT_TRUE(contains(hint, problem)) << hint;
  }
}
