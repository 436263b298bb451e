/*
 * Checks when a silent Fusion is called hung, and what is done about it then. A verdict starts as
 * "suspect" and becomes "confirmed" after enough silence that the program was awake to notice,
 * while a Fusion that is busy is left alone. The tests run on a fast clock, whose speed is the
 * simulator's second argument, so minutes of silence take seconds. Verdicts depend on earlier
 * looks and answers, so the order of calls within a test matters.
 */
#include "core/lifecycle/hang.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/addin_client.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// As when the machine wakes up: the clock is further on, and nothing has run meanwhile.
void move_clock(double seconds) {
  // The start is solved from the formula below. With speed 20, a real time of 1000 and 1380
  // wanted, it is (20000 - 1380) / 19 = 980, and 980 + 20 * 20 shows 1380. A speed of 1 would
  // divide by zero, so this needs a simulator with a faster clock.
  const double wanted = now_secs() + seconds, speed = 1 / real_seconds(1);
  const double real_now = std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
  // The clock shows start + (real_now - start) * speed, and only its start can be set.
  run_clock_at(speed, (real_now * speed - wanted) / (speed - 1));
}

}  // namespace

TEST(hang_verdict, DoesNotCountTimeAsleep) {
  const Simulator fusion(Simulator::Fusion::running, 20);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("hang_fusion");
  EXPECT_EQ(hang_verdict(context)["phase"], Json("suspect"));
  // The jump is longer than the 180 seconds that confirm a hang, so counting it would change the
  // phase.
  move_clock(300);
  const Json awake = hang_verdict(context);
  EXPECT_EQ(awake["phase"], Json("suspect")) << awake;
  EXPECT_GT(awake["heldSeconds"].as_double(), 0) << "the count goes on";
}

TEST(hang_verdict, WaitsThreeMinutesBeforeItCallsFusionHung) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_EQ(hang_verdict(context)["phase"], Json("pumping"));

  fusion.control("hang_fusion");
  const Json first = hang_verdict(context);
  EXPECT_EQ(first["phase"], Json("suspect")) << first;
  EXPECT_TRUE(first["hung"].is_false());
  // This stops ten seconds short of the limit. The loop below does not sleep, so the rest has to
  // pass during the looks themselves, a tenth of a real second at speed 100.
  sleep_secs(170);
  Json second = hang_verdict(context);
  // On a busy machine the program itself may stand still for a while.
  for (int look = 0; look < 20 && !second["hung"].is_true(); ++look) second = hang_verdict(context);
  EXPECT_GE(second["heldSeconds"].as_double(), 180);
  EXPECT_EQ(second["phase"], Json("confirmed")) << second;
  EXPECT_TRUE(second["hung"].is_true());

  // A sign of life in between starts the count again.
  fusion.control("resume_fusion");
  // Resuming alone tells the program nothing; it has to hear an answer before the next hang
  // begins.
  addin_status_get(context, 100);
  fusion.control("hang_fusion");
  EXPECT_EQ(hang_verdict(context)["phase"], Json("suspect"));
  // Unlike after move_clock, the program runs on during this time, so the silence counts although
  // no verdict was asked for meanwhile.
  sleep_secs(700);
  EXPECT_EQ(hang_verdict(context)["phase"], Json("confirmed")) << "it was silent, though nobody posted a verb";
}

TEST(hang_verdict, TakesWhatWasSentIntoTheSilenceForNoWork) {
  const Simulator fusion(Simulator::Fusion::running, 50);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("hang_fusion");
  EXPECT_FALSE(addin_status_get(context, 2));  // whoever sends a command asks first
  // The thread makes a context of its own, and being declared after the program it is joined
  // before the program goes away.
  const std::jthread janitor([&] {
    HandlerContext own = program.context();
    addin_post(own, "document_info", Json::object(), 150);
  });
  const LongOperation operation("fusion_autoroute");
  sleep_secs(10);
  EXPECT_EQ(hang_verdict(context)["phase"], Json("suspect"));
  const Json readiness = program.run("fusion_readiness");
  EXPECT_FALSE(readiness.contains("addinBusy")) << readiness;
  EXPECT_FALSE(contains(readiness["_hint"].as_text(), "It is working")) << readiness;
}

TEST(restart_hung_fusion, SparesASecondFusionThatWorks) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("hang_fusion");
  const Json second = fusion.control("start_fusion", Json::object({{"start_seconds", 0}}))["pid"];
  Json verdict = hang_verdict(context);
  for (int look = 0; look < 40 && !verdict["hung"].is_true(); ++look, sleep_secs(10)) verdict = hang_verdict(context);
  // Without a confirmed hang the restart below would prove nothing, so the test ends here.
  ASSERT_TRUE(verdict["hung"].is_true()) << verdict;
  restart_hung_fusion(context, verdict);
  EXPECT_EQ(Json(context.host().fusion_pids()), Json::array({second}));
}

TEST(hang_verdict, LetsFusionWork) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 1000}}));
  EXPECT_EQ(hang_verdict(context)["phase"], Json("busy-not-hung"));
  const LongOperation operation("fusion_bind_library_3d");
  EXPECT_EQ(hang_verdict(context)["longOp"], Json("fusion_bind_library_3d"));
}

TEST(ghost_window_hwnds, KnowsFusionsGhostsByTheirTitle) {
  const auto window = [](int hwnd, const char* class_name, const char* title, bool visible) {
    return Json::object({{"hwnd", hwnd}, {"className", class_name}, {"title", title}, {"visible", visible}});
  };
  const std::vector<Json> desktop = {
      window(1, "Ghost", "amp - Autodesk Fusion (Not Responding)", true),
      window(2, "Ghost", "Autodesk Fusion - Browser (Not Responding)", true),
      window(3, "Ghost", "amp - Autodesk Fusion (Not Responding)", false),
      window(4, "Qt683QWindowIcon", "amp - Autodesk Fusion", true),
  };
  // Only the first window passes: the second has another title, the third is hidden and the fourth
  // is not of the class Ghost. The title must be the known one followed by "(Not Responding)".
  EXPECT_EQ(ghost_window_hwnds(desktop, {"amp - Autodesk Fusion"}), std::vector<std::int64_t>{1});
}
