/*
 * Runs the `alerts` verb over a log with one very old alert, for time spans from ordinary to
 * extreme.
 */
#include <gtest/gtest.h>

#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(fusion_alerts, TakesAnyNumberOfSeconds) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const auto log = program.context().host().fusion_log_dirs().at(0) / "old.log";
  ASSERT_EQ(write_file(log, "20010203T040506 New Alert message: long ago\n"), "");
  // 600 seconds don't reach back to the old line, 1e12 do. 1e308 fits no integer type, yet must
  // still find the line, and its negative must find none.
  for (const auto& [seconds, count] : {std::pair(600.0, 0u), {1e12, 1}, {1e308, 1}, {-1e308, 0}})
    EXPECT_EQ(program.run("alerts", Json::object({{"sinceSec", seconds}}))["alerts"].size(), count) << seconds;
}
