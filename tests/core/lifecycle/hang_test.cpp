#include "core/lifecycle/hang.h"

#include <gtest/gtest.h>

#include "core/busy.h"
#include "core/channels/addin_client.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(hang_gate, WaitsThreeMinutesBeforeItCallsFusionHung) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_EQ(hang_gate(context)["phase"], Json("pumping"));

  fusion.control("hang_fusion");
  const Json first = hang_gate(context);
  EXPECT_EQ(first["phase"], Json("suspect")) << first;
  EXPECT_TRUE(first["hung"].is_false());
  sleep_secs(170);
  const Json second = hang_gate(context);
  EXPECT_EQ(second["phase"], Json("confirmed")) << second;
  EXPECT_TRUE(second["hung"].is_true());

  // A sign of life in between starts the count again.
  fusion.control("resume_fusion");
  addin_status_get(context, 100);
  fusion.control("hang_fusion");
  EXPECT_EQ(hang_gate(context)["phase"], Json("suspect"));
  sleep_secs(700);
  EXPECT_EQ(hang_gate(context)["phase"], Json("suspect")) << "nobody looked in between";
}

TEST(hang_gate, LetsFusionWork) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.control("hang_fusion", Json::object({{"how", "busy"}, {"seconds", 1000}}));
  EXPECT_EQ(hang_gate(context)["phase"], Json("busy-not-hung"));
  const LongOperation operation("fusion_bind_library_3d");
  EXPECT_EQ(hang_gate(context)["longOp"], Json("fusion_bind_library_3d"));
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
  EXPECT_EQ(ghost_window_hwnds(desktop, {"amp - Autodesk Fusion"}), std::vector<std::int64_t>{1});
}
