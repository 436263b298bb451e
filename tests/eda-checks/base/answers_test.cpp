#include "eda-checks/base/answers.h"

#include "tests/eda-checks/input.h"

namespace eda {

TEST(entries_touching_refs, LooksAtRefAndParts) {
  const Json entries = json("[{'ref': 'C1'}, {'parts': ['U1', 'C1']}, {'parts': ['U1', 'C2']}, {'ref': 'c1'}, 7]");
  EXPECT_EQ(entries_touching_refs(entries.items(), {"C1"}), json("[{'ref': 'C1'}, {'parts': ['U1', 'C1']}]"));
}

TEST(median_value, TakesTheUpperOfTwo) {
  EXPECT_EQ(median_value({3, 1, 2, 4}), 3);
  EXPECT_EQ(median_value({}), std::nullopt);
}

TEST(route_point, IsRoundedToMicrometres) {
  EXPECT_EQ(json_text(route_point({1.23456, 2}, "F.Cu")), R"({"x":1.235,"y":2.0,"layer":"F.Cu"})");
}

}  // namespace eda
