/*
 * Checks when two lands count as fitting one part, by their names and pad positions.
 */
#include "core/base/lands.h"

#include <gtest/gtest.h>

TEST(fit_one_part, TakesAMetricNameByItsPads) {
  // The pads lie 1.7 apart. `RESC1608X55` at 1.6 fits, while `RESC0603X30` at 0.6 doesn't, though
  // its name also holds 0603.
  const Land inch{"R0603", {{-0.85, 0}, {0.85, 0}}};
  const struct {
    Land other;
    bool fits;
  } kCases[] = {
      {{"R_0603_1608Metric", {}}, true},
      {{"R0201", {{-0.3, 0}, {0.3, 0}}}, false},
      {{"RESC0603X30", {{-0.3, 0}, {0.3, 0}}}, false},
      {{"C0603M", {{-0.3, 0}, {0.3, 0}}}, false},
      {{"RESC1608X55", {{-0.8, 0}, {0.8, 0}}}, true},
  };
  for (const auto& c : kCases) EXPECT_EQ(fit_one_part(inch, c.other), c.fits) << c.other.name;
}
