/*
 * Checks that progress appears on the taskbar button of Fusion's main window and goes away again
 * when it is cleared.
 */
#include "core/desktop/taskbar.h"

#include <gtest/gtest.h>

#include "core/desktop/windows.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(taskbar, ShowsProgressUntilItIsCleared) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const std::string main = std::to_string(*fusion_windows(context).main);
  const auto button = [&] { return fusion.control("state")["taskbar"][main]; };
  taskbar_progress(context, "normal", 40);
  EXPECT_EQ(json_text(button()["progress"]), R"({"state":"normal","value":40.0})");
  // Clearing sets the state to none, drops the value and also stops the button from flashing.
  taskbar_clear(context);
  EXPECT_EQ(json_text(button()), R"({"progress":{"state":"none"},"flash":"stop"})");
}
