/*
 * The kinds of failure that kelo_post reports are provoked one after the other: a wrong token, an
 * address without a listener, an error status and an unreadable answer. A second test counts what
 * reached the agent when the connection broke.
 */
#include "core/channels/agent_client.h"

#include <gtest/gtest.h>

#include "core/context.h"
#include "tests/support/simulator.h"

TEST(kelo_post, TellsUnreachableFromRefused) {
  const Simulator desktop(Simulator::Fusion::closed);
  const KeloAnswer windows = kelo_post("desktop_list_windows", Json::object(), {"thread-1", "", "why"}, 10);
  ASSERT_TRUE(windows) << kelo_error_text(windows.error());
  EXPECT_TRUE(windows.value()["windows"].is_array());

  KeloClient client = *kelo_client_from_env();
  client.token = "wrong";
  const KeloAnswer refused = kelo_post(client, "desktop_list_windows", Json::object(), {}, 10);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().kind, KeloError::Kind::refused) << kelo_error_text(refused.error());

  // The token is still wrong, but without a connection nobody can refuse it, so the kind changes
  // from refused to unreachable.
  client.address = "http://127.0.0.1:9";
  EXPECT_EQ(kelo_post(client, "status", Json::object(), {}, 10).error().kind, KeloError::Kind::unreachable);

  // The status alone may tell that it went wrong.
  desktop.control("fault", *parse_json(R"({"where": "agent", "command": "desktop_click", "kind": "status_500",
                                          "answer": {"error": "no such window"}})"));
  // The answer has no "success" member, so the status must mark it as failed, while the message
  // still comes from "error".
  const KeloAnswer failed = kelo_post("desktop_click", Json::object(), {}, 10);
  ASSERT_FALSE(failed) << failed.value();
  EXPECT_EQ(failed.error().message, "no such window");

  desktop.answers_nonsense_on("desktop_list_windows", "agent");
  EXPECT_EQ(kelo_post("desktop_list_windows", Json::object(), {}, 10).error().kind, KeloError::Kind::failed);
}

TEST(kelo_post, NeverSendsARequestTwice) {
  const Simulator desktop(Simulator::Fusion::closed);
  EXPECT_TRUE(kelo_post("desktop_list_windows", Json::object(), {}, 10));
  // The agent has noted the notice by the time the connection drops, so a second try would show it
  // to the user twice.
  desktop.drops_the_connection_on("notify_user", "agent");
  EXPECT_FALSE(kelo_post("notify_user", Json::object({{"title", "x"}}), {}, 10));
  EXPECT_EQ(desktop.control("state")["notices"].size(), 1u);
}
