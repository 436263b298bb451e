// The cloud's consent page in the simulated user's browser.

#include "bridge/signin/consent_page.h"

#include <gtest/gtest.h>

#include "bridge/signin/signin_windows.h"
#include "core/cloud/state.h"
#include "core/system/clock.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(consent_page, IsOpenedWhereTheUserSeesItAndClosedAfterwards) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  const std::string url = "https://cloud.example/consent";
  const Json page = Json::object({{"url", url}, {"title", "Sign in - Autodesk"}});
  desktop.control("browser", Json::object({{"pages", Json::array({page})}}));

  // The extension opens it in the background.
  const Json driven = open_consent_page(context, url, "chrome:alex@example.com");
  EXPECT_TRUE(driven["agentOwned"].is_true()) << driven;
  EXPECT_TRUE(driven["surfaced"].is_true());
  EXPECT_EQ(driven["where"], Json("Chrome (Alex)"));

  const auto close_windows = [&](bool signed_in) {
    close_old_signin_windows(context, [&](HandlerContext&, const std::string& kind) {
      EXPECT_EQ(kind, "aps");
      return signed_in;
    });
    return desktop.asked("agent", "nbrowser_close_window").size();
  };
  EXPECT_EQ(close_windows(false), 0);
  EXPECT_EQ(close_windows(true), 1);
  EXPECT_EQ(close_windows(true), 1) << "once is enough";
}

TEST(consent_page, IsOpenedWithoutTheBrowsersExtensionAsWell) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  desktop.control("browser", Json::object({{"extension_installed", false}}));
  const Json opened = open_consent_page(context, "https://cloud.example/consent", nullptr);
  EXPECT_TRUE(opened["launched"].is_true() && opened["agentOwned"].is_false()) << opened;
}

TEST(consent_page, IsNotCalledOpenWhenTheAgentFails) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  desktop.control("fault", Json::object({{"where", "agent"}, {"kind", "error"}}));
  const Json failed = open_consent_page(context, "https://cloud.example/consent", " ");
  EXPECT_TRUE(failed["launched"].is_false()) << failed;
  EXPECT_FALSE(failed["error"].as_text().empty());
}

TEST(consent_page, IsNoWindowThatWasThereBefore) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  desktop.control("open_window",
                  Json::object({{"title", "Autodesk Forums"}, {"image", "chrome.exe"}, {"minimized", true}}));
  const Json no = Json::object({{"success", true}, {"ok", false}, {"error", "no browser"}});
  for (const char* tool : {"nbrowser_open_window", "nbrowser_open_os_window", "desktop_open_url"})
    desktop.control("fault", Json::object({{"where", "agent"}, {"command", tool}, {"answer", no}}));
  const Json opened = open_consent_page(context, "https://cloud.example/consent", nullptr);
  EXPECT_TRUE(opened["launched"].is_false()) << opened;
  EXPECT_TRUE(desktop.asked("agent", "desktop_bring_to_front").empty());
}

TEST(consent_page, IsNeededWhileASignedInUserSignsInAgain) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  desktop.signs_in_to_cloud();
  PendingSignin& again = program.program()->cloud->signin.emplace();
  again.started_at = now_secs();
  EXPECT_FALSE(signin_has_succeeded(context, "aps"));
  again.done = true;
  EXPECT_TRUE(signin_has_succeeded(context, "aps"));
}
