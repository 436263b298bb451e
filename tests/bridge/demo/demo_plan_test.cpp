/*
 * Checks which steps a tour takes for given arguments, in which order, and how long it is expected
 * to last. Estimates come from a settings folder: an empty one gives the built-in times, and
 * recorded timings take their place.
 */
#include "bridge/demo/demo_plan.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/records/timings.h"
#include "tests/support/temporary_folder.h"

TEST(demo_plan, FollowsWhatWasAskedFor) {
  // With a query the tour opens a design, without one it makes a project, and with includeDesign
  // false it does neither. The text "true" counts as true, and the preset is matched in any letter
  // case.
  const struct {
    const char* args;
    bool cold_start;
    const char* steps;
    std::uint64_t seconds;
  } cases[] = {
      {R"({"includeDesign": "true"})", false,
       "stage library symbol footprint device 3d-package datahub aps mcp make-project schematic 2d-board 3d-board "
       "exports",
       369},
      {R"({"includeDesign": false, "query": "x"})", false,
       "stage library symbol footprint device 3d-package datahub aps mcp", 240},
      {R"({"preset": "Electronics", "query": "x"})", true,
       "launch stage library symbol footprint 3d-package device open-design schematic 2d-board 3d-board", 526},
  };
  // Stays empty throughout; a recorded timing would change the sums expected above.
  const TemporaryFolder settings;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.args);
    const DemoPlan plan = demo_plan(demo_options(*parse_json(c.args)), c.cold_start, settings.path());
    std::vector<std::string> ids;
    for (const DemoStep& step : plan) {
      ids.push_back(step.id);
      EXPECT_TRUE(demo_step_caption(step.id)) << step.id;
    }
    EXPECT_EQ(join(ids, " "), c.steps);
    EXPECT_EQ(demo_plan_seconds(plan), c.seconds);
  }
}

TEST(demo_plan, EstimatesByWhatWasMeasured) {
  const TemporaryFolder settings;
  // Measured times are rounded to whole seconds: 7.5 becomes 8 and 7.4 becomes 7.
  timing_record(settings.path(), "stage", 7.5);
  timing_record(settings.path(), "library", 7.4);
  const DemoPlan plan = demo_plan({}, false, settings.path());
  EXPECT_EQ(plan[0].estimate_seconds, 8u);
  EXPECT_EQ(plan[1].estimate_seconds, 7u);
}
