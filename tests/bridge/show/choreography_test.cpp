#include "bridge/show/choreography.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/base/text.h"

TEST(tour_choreography, MovesInTheSpaceOfItsBeat) {
  const struct {
    const char* beat;
    const char* actions;
  } cases[] = {
      {"library", "sweep sweep sweep sweep zoom zoom"},
      {"symbol", "sweep zoom sweep zoom zoom fit"},
      {"footprint", "sweep zoom sweep zoom zoom fit"},
      {"schematic", "zoom sweep zoom zoom fit"},
      {"board2d", "zoom sweep zoom zoom fit"},
      {"chip", "iso orbit tilt zoom orbit orbit tilt zoom iso"},
      {"board3d", "iso orbit zoom tilt orbit zoom iso"},
      {"aps", ""},
      {"Symbol", ""},
  };
  for (const auto& c : cases) {
    std::vector<std::string> actions;
    for (const ChoreographyStep& step : tour_choreography(c.beat, {}, ""))
      actions.push_back(step.action["action"].as_text());
    EXPECT_EQ(join(actions, " "), c.actions) << c.beat;
  }
}

TEST(tour_choreography, ClosesInOnTheController) {
  const struct {
    const char* name;
    const char* board;
    TourPart first, second;
    bool focuses_second;
  } cases[] = {
      {"the board's name in a value beats a chip's name", "bq25792", {"U1", "TPS62"}, {"U3", "BQ25792RQMR"}, true},
      {"a chip's name in any case", "other", {"C1", "1u"}, {"ic7", ""}, true},
      {"no board name matches no value", "", {"R1", "10k"}, {"U12", ""}, true},
      {"nothing like a controller", "other", {"R1", "10k"}, {"U2", "LM358"}, false},
  };
  const Json on_second = Json::object({{"action", "focus"}, {"x", 4.25}, {"y", -1.7}, {"z", 0.15}});
  for (const auto& c : cases) {
    const auto plan = tour_choreography("board3d", {c.first, {c.second.name, c.second.value, 42.5, -17}}, c.board);
    EXPECT_EQ(std::ranges::count(plan, on_second, &ChoreographyStep::action), c.focuses_second ? 1 : 0) << c.name;
    EXPECT_EQ(plan.size(), c.focuses_second ? 9u : 7u) << c.name;
  }
}
