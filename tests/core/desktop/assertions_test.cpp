#include "core/desktop/assertions.h"

#include <gtest/gtest.h>

#include "core/system/clock.h"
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
  EXPECT_TRUE(assertions_since(context, now_secs() + 1).empty());
}

TEST(DialogWatch, FreesACommandThatOpensDocuments) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  fusion.shows_dialog("fusion_unexpected_condition");
  EXPECT_TRUE(
      context.addin("execute_text_command", Json::object({{"command", "TextCommands.List"}}))["success"].is_true());
  EXPECT_EQ(fusion.dialog_answers(), "fusion_unexpected_condition: OK\n");
}
