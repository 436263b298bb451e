/*
 * The answers of kelo_call are read here for a call that works and for calls that the simulated
 * agent refuses, garbles or drops. A caller gets a JSON object in every one of these cases.
 */
#include "core/channels/agent_calls.h"

#include <gtest/gtest.h>

#include "core/context.h"
#include "tests/support/simulator.h"

TEST(kelo_call, TurnsEveryOutcomeIntoAnObject) {
  const Simulator desktop(Simulator::Fusion::closed);
  const auto call = [] { return kelo_call({"thread-7", "", ""}, "desktop_list_monitors", Json::object(), 600); };

  EXPECT_EQ(listed_in(call(), "monitors").size(), 1u);
  // The first field of the caller travels with the request under this name.
  EXPECT_EQ(desktop.asked("agent", "desktop_list_monitors").back()["caller"]["X-Zurn-Caller-Thread"], Json("thread-7"));

  const Json refusal = Json::object({{"success", false}, {"errorCode", "no"}, {"error", "not \"now\"\n"}});
  const std::pair<const char*, const char*> faults[] = {
      {"error", R"(Refused { verb: "desktop_list_monitors", code: "no", message: "not \"now\"\n" })"},
      {"garbage", R"(Failed("desktop_list_monitors", ")"},
      {"drop", R"(Unreachable(")"},
  };
  // Only the start is compared, as the rest of a failure's text may differ. Each fault is set for
  // one call.
  for (const auto& [kind, start] : faults) {
    desktop.control("fault", Json::object({{"where", "agent"}, {"kind", kind}, {"answer", refusal}, {"times", 1}}));
    const Json answer = call();
    EXPECT_TRUE(answer["success"].is_false());
    EXPECT_TRUE(answer["_zdCallError"].as_text().starts_with(start)) << answer;
    // The two members are "success" and "_zdCallError"; the refusal's own "errorCode" is not
    // copied beside them.
    EXPECT_EQ(answer.size(), 2u);
  }
}
