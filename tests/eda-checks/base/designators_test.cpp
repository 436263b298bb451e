/*
 * Pins down how reference designators sort, how their letter prefix is cut off and how an optional
 * list filters them. Case is ignored and digit runs compare as numbers, so R2 comes before R10,
 * while a bare prefix such as U comes before U1.
 */
#include "eda-checks/base/designators.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace eda {

TEST(designator_less, CountsLikePeople) {
  std::vector<std::string> refs{"U1", "R10", "R2", "C3", "R1A", "R1", "R99999999999999999999999", "U"};
  std::stable_sort(refs.begin(), refs.end(), designator_less);
  // A number beyond 64 bits counts as 0.
  EXPECT_EQ(refs, (std::vector<std::string>{"C3", "R99999999999999999999999", "R1", "R1A", "R2", "R10", "U", "U1"}));
  EXPECT_FALSE(designator_less("r1", "R1"));
  EXPECT_TRUE(designator_not_after("R1", "r1"));
  EXPECT_FALSE(designator_not_after("R10", "R9"));
}

TEST(designator_prefix, IsTheLeadingLetters) {
  EXPECT_EQ(designator_prefix("u12a"), "U");
  EXPECT_EQ(designator_prefix("LED"), "LED");
  EXPECT_EQ(designator_prefix("3V3"), "");
}

TEST(refs_filter_hits, TellsNoListFromAnEmptyOne) {
  EXPECT_TRUE(refs_filter_hits(std::nullopt, "R1"));
  // A list that is present but empty matches nothing, while nullopt stands for no filter and lets
  // R1 through.
  EXPECT_FALSE(refs_filter_hits(std::vector<std::string>{}, "R1"));
  EXPECT_TRUE(refs_filter_hits(std::vector<std::string>{"C1", "r1"}, "R1"));
}

}  // namespace eda
