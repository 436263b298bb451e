/*
 * The count of calls lives in usage.json beside its month, and each case writes that file first to
 * choose where the count begins.
 */
#include "core/cloud/usage.h"

#include <gtest/gtest.h>

#include "core/cloud/account.h"
#include "tests/support/temporary_folder.h"

TEST(aps_count_call, StopsAtTheCapAndBeginsAnewEachMonth) {
  const TemporaryFolder folder;
  const std::string month = aps_usage_calls(folder.path()).month;
  const auto used = [&](const std::string& in, std::int64_t calls) {
    EXPECT_EQ(aps_write_json(folder.path(), "usage.json", Json::object({{"month", in}, {"calls", calls}})), "");
  };
  used(month, kMonthlyCap - 1);
  // This call takes the last place; the next is refused and leaves the count at the cap.
  EXPECT_TRUE(aps_count_call(folder.path()));
  EXPECT_FALSE(aps_count_call(folder.path()));
  EXPECT_EQ(aps_usage_calls(folder.path()).calls, kMonthlyCap);
  used("2020-01", kMonthlyCap);
  EXPECT_TRUE(aps_count_call(folder.path()));
  EXPECT_EQ(aps_usage_calls(folder.path()).calls, 1);
}
