/*
 * Sets one environment variable to non-ASCII, long, empty and no text in turn and reads each back
 * unchanged.
 */
#include "core/system/environment.h"

#include <gtest/gtest.h>

TEST(environment, HoldsAnyTextAndTellsEmptyFromUnset) {
  const std::optional<std::string> values[] = {"Jürgen 李😀", std::string(1000, 'x'), "", std::nullopt};
  for (const std::optional<std::string>& value : values) {
    set_environment("ZURN_TEST_VARIABLE", value);
    EXPECT_EQ(find_environment("ZURN_TEST_VARIABLE"), value);
  }
}
