/*
 * Checks that a request to the owner gets through by one of two ways, or that the reply admits the
 * failure. The agent's own command comes first, then its command-line tool. The test blocks them
 * one after the other, so the order of its steps matters. What arrived is read from the
 * simulator's list of notices.
 */
#include "core/desktop/owner_notification.h"

#include <gtest/gtest.h>

#include "core/system/paths.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(handle_notify_owner, ReachesThePersonOrSaysThatItDidNot) {
  const Simulator fusion(Simulator::Fusion::closed);
  const TemporaryProgram program(fusion);
  HandlerContext context = program.context();
  // Joins the newest notice into title|body|level, so that one comparison covers all three.
  const auto notice = [&] {
    const Json state = fusion.control("state");
    const Json& last = state["notices"].items().back();
    return last["title"].as_text() + "|" + last["body"].as_text() + "|" + last["level"].as_text();
  };

  EXPECT_TRUE(program.run("notify_owner")["success"].is_true()) << "the last resort has words of its own";
  Json reply = handle_notify_owner(Json::object({{"message", "Please unlock"}}), context);
  EXPECT_EQ(reply["via"], Json("kelo_client:direct(all)"));
  EXPECT_EQ(notice(), "Velquin needs you|Please unlock|warning");
  // An empty body is not replaced by the message; the standard sentence is sent instead of "b".
  handle_notify_owner(*parse_json(R"({"title":"A","body":"","message":"b","level":"info"})"), context);
  EXPECT_EQ(notice(), "A|A human step is required to continue.|info");

  // The agent's command-line tool takes over, then nobody does.
  fusion.control("fault", *parse_json(R"({"where":"agent","command":"notify_user","kind":"refuse","times":9})"));
  // Both kinds of quotes have to survive the trip through a command line.
  reply = handle_notify_owner(Json::object({{"body", "It's \"urgent\""}}), context);
  EXPECT_EQ(reply["via"], Json("cli:--target all")) << json_text(reply);
  EXPECT_EQ(notice(), "Velquin needs you|It's \"urgent\"|warning");
  // This takes the command-line tool away while the agent still refuses, so no way is left.
  remove_tree(context.host().local_dir() / "Zurn Bridge");
  reply = handle_notify_owner(Json::object(), context);
  EXPECT_EQ(reply["success"], Json(false));
  EXPECT_TRUE(reply["error"].as_text().ends_with("failed: zurn-bridge CLI not found"));
  EXPECT_EQ(reply["notifyUser"]["title"], Json("Velquin needs you"));
}
