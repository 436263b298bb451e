/*
 * Checks how long a tour repeats an add-in command while Fusion is busy, and when it sends none.
 * The fixture passes tour_addin_call a fake sender that counts its calls, and stops the clock so
 * that the waits take no real time.
 */
#include "bridge/tour/tour_addin.h"

#include <gtest/gtest.h>

#include "bridge/tour/tour.h"
#include "core/system/clock.h"
#include "tests/support/temporary_program.h"

namespace {

class TourAddin : public testing::Test {
 protected:
  TourAddin() { stop_clock_at(1000); }
  ~TourAddin() override { run_clock_at(1, 0); }

  /// Sends a command to a Fusion that fails with `error` that many times.
  Json call(const char* error, int failures) {
    calls = 0;
    const auto send = [&](std::string_view, const Json&) {
      // The first calls up to the given number fail and the next one succeeds, so a success proves
      // that the command was repeated.
      return ++calls > failures ? Json::object({{"success", true}})
                                : Json::object({{"success", false}, {"error", error}});
    };
    return tour_addin_call(tour, send, "show_schematic", Json::object());
  }

  const TemporaryProgram program;
  Tour& tour = *tour_begin(program.context(), false).tour;
  int calls = 0;
};

TEST_F(TourAddin, WaitsABusyFusionOutForTwentySeconds) {
  // One failure would be cured by a second try; that the error comes back shows that other errors
  // aren't retried.
  EXPECT_TRUE(call("no such document", 1)["success"].is_false());
  EXPECT_TRUE(call("main thread busy", 2)["success"].is_true());
  EXPECT_TRUE(tour_record_get(tour, "events").empty());

  // Far more failures than fit into the wait, so time ends it. Only then is an event recorded.
  EXPECT_EQ(call("Fusion is busy", 1000)["error"], Json("Fusion is busy"));
  const Json detail = tour_record_get(tour, "events")[0]["detail"];
  EXPECT_EQ(detail["verb"], Json("show_schematic"));
  EXPECT_NEAR(detail["secs"].as_double(), 20.2, 0.3);
}

TEST_F(TourAddin, SendsNothingBetweenAStopAndTheTidyingUp) {
  tour.stop_requested = true;
  EXPECT_EQ(call("", 0)["error"], Json("the user stopped the tour"));
  EXPECT_EQ(calls, 0);
  // Tidying up has to reach Fusion after a stop too, or the tour's documents would stay open.
  tour.tearing_down = true;
  EXPECT_TRUE(call("Fusion is busy", 1)["success"].is_true());
}

}  // namespace
