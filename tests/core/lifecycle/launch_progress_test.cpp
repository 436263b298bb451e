/*
 * Checks the progress shown while Fusion starts, from launch statistics, a start time and the
 * present time.
 */
#include "core/lifecycle/launch_progress.h"

#include <gtest/gtest.h>

TEST(launch_progress, CreepsOnWhenALaunchTakesLonger) {
  const Json stats = *parse_json(R"({"p50":100,"count":3})");
  const Json half = launch_progress(stats, 1000, 1050, "x");
  EXPECT_EQ(
      json_text(half),
      R"({"phase":"launch","stepLabel":"x","percent":40,"elapsedSec":50,"estimatedSec":100,"etaSec":50,"confidence":"measured","startKind":"cold","overdue":false})");
  // After 250 seconds the estimate of 100 is stretched to 313, which leaves 63 to go and keeps the
  // percentage below 100.
  const Json late = launch_progress(stats, 1000, 1250, "x");
  EXPECT_EQ(late["percent"], Json(89));
  EXPECT_EQ(late["estimatedSec"], Json(313));
  EXPECT_EQ(late["etaSec"], Json(63));
  EXPECT_EQ(late["confidence"], Json("unknown"));
  EXPECT_EQ(launch_progress(Json(), 1000, 900, "x")["etaSec"], Json(150)) << "a clock that went backwards";
}
