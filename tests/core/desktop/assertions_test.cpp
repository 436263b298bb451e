/*
 * Fusion's box about an unexpected condition has to be answered with OK and its message kept with
 * the time, so that assertions_since can tell it later. The tests cover a plain box, one that
 * vanishes while it is looked for, and one that stands in the way of a command.
 */
#include "core/desktop/assertions.h"

#include <gtest/gtest.h>

#include <future>

#include "core/desktop/dialogs.h"
#include "core/system/clock.h"
#include "tests/support/eventually.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(fusion_assert_dismiss, ClicksOkAndRemembersTheMessage) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  EXPECT_FALSE(fusion_assert_dismiss(context));
  const double before = now_secs();
  fusion.shows_dialog("fusion_unexpected_condition");
  const std::string message = "Fusion Electronics has detected an unexpected condition: pusher.cpp(2114), inLocator";
  EXPECT_EQ(fusion_assert_dismiss(context), message);
  EXPECT_EQ(fusion.dialog_answers(), "fusion_unexpected_condition: OK\n");
  EXPECT_EQ(assertions_since(context, before), std::vector<std::string>{message});
  // A start later than the note leaves the message out.
  EXPECT_TRUE(assertions_since(context, now_secs() + 1).empty());
}

TEST(fusion_assert_dismiss, NotesNoBoxThatWasGoneBeforeItCouldBeRead) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  const Json box = fusion.shows_dialog("fusion_unexpected_condition");
  ASSERT_EQ(list_dialogs(context).size(), 1u);  // from here on it is known by what was read of it
  fusion.control("forget");
  // The slow listing leaves time to close the box while fusion_assert_dismiss waits for its
  // answer.
  fusion.is_slow_on("desktop_enum_windows", 5, "agent");
  auto late = std::async(std::launch::async, [&] { return fusion_assert_dismiss(context); });
  // Closing the box before the request has arrived would only repeat the case without a box.
  ASSERT_TRUE(eventually([&] { return !fusion.asked("agent", "desktop_enum_windows").empty(); }));
  fusion.control("close_window", Json::object({{"hwnd", box}}));
  EXPECT_FALSE(late.get());
  EXPECT_TRUE(assertions_since(context, 0).empty());
}

TEST(DialogWatch, FreesACommandThatOpensDocuments) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.shows_dialog("fusion_unexpected_condition");
  // Nothing in the test answers the box, so the call itself has to see to it while the command
  // runs.
  EXPECT_TRUE(
      context.addin("execute_text_command", Json::object({{"command", "TextCommands.List"}}))["success"].is_true());
  EXPECT_EQ(fusion.dialog_answers(), "fusion_unexpected_condition: OK\n");
}
