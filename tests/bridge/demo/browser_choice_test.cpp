// In which profile of the simulated user's browser the demo opens the sign-in.

#include <gtest/gtest.h>

#include "bridge/demo/staged_demo.h"
#include "core/base/text.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class DemoSignin : public testing::Test {
 protected:
  // Runs the sign-in step alone, with a fresh call each time and no tour around it.
  Json signin() const {
    DemoCall call;
    return demo_browser_signin(program.context(), call);
  }
  void set_up_browser(std::string_view settings) const { desktop.control("browser", parse_json(settings).value()); }
  // Makes one browser tool fail at the simulated agent, while the others go on answering.
  void fails(const char* tool) const {
    desktop.control("fault", Json::object({{"where", "agent"}, {"command", tool}}));
  }

  // The program is built on this desktop, so the desktop has to be declared first; it is then also
  // destroyed last.
  const Simulator desktop{Simulator::Fusion::closed, 1};
  const TemporaryProgram program{desktop};
};

// Both profiles are running, so the cases that use them turn on login and address alone. The
// capitals in the first address check that webmail is recognised in any letter case.
constexpr const char* kHomeAndWork = R"([
  {"profile": "home", "email": "ANN@GMAIL.COM", "live": true},
  {"profile": "work", "email": "ann@example.com", "live": true}])";

}  // namespace

TEST_F(DemoSignin, GoesByEvidence) {
  // Login evidence counts first, and confidence before the number of cookies: high with 2 beats
  // medium with 30. Without evidence a running profile comes before a sleeping one, and an address
  // at work before webmail. In "all asleep" home is reported as signed in but isn't running, so
  // that report doesn't count and work is chosen. The choice is unambiguous in the first case
  // alone.
  const struct {
    const char *name, *profiles, *logins, *chosen;
    bool ambiguous;
    const char* reason;
  } cases[] = {
      {"the one that is signed in", kHomeAndWork, R"({"home": {"loggedIn": true}})", "home", false,
       "(null auth cookies, None confidence)"},
      {"confidence before cookies", kHomeAndWork,
       R"({"home": {"loggedIn": true, "confidence": "medium", "cookieCount": 30},
           "work": {"loggedIn": true, "confidence": "high", "cookieCount": 2}})",
       "work", true, "(2 auth cookies, high confidence)"},
      {"the first of equals", kHomeAndWork, R"({"home": {"loggedIn": true}, "work": {"loggedIn": true}})", "home", true,
       "actually signed"},
      {"work before webmail", kHomeAndWork, "{}", "work", true, "CONFIRM"},
      {"one that runs before one that sleeps",
       R"([{"profile": "work", "email": "ann@example.com"}, {"profile": "home", "live": true}])", "{}", "home", true,
       "CONFIRM"},
      {"all asleep", R"([{"profile": "home"}, {"profile": "work", "email": "ann@example.com"}])",
       R"({"home": {"loggedIn": true}})", "work", true, "CONFIRM"},
      {"none that can be used",
       R"([{"profile": "a", "blocked": true}, {"profile": "b", "unresolved": true}, {"profile": ""}])", "{}", "", true,
       "CONFIRM"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    set_up_browser(fill(R"({"profiles": {}, "logins": {}})", {c.profiles, c.logins}));
    const Json reply = signin();
    EXPECT_EQ(reply["signinProfile"], Json(c.chosen));
    EXPECT_EQ(reply["signinProfileAmbiguous"], Json(c.ambiguous));
    // Looks for a part of the reason. CONFIRM stands in it where no login backs the choice and the
    // user has to be asked.
    EXPECT_TRUE(contains(reply["signinProfileReason"].as_text(), c.reason)) << reply["signinProfileReason"];
    EXPECT_EQ(reply["signinSession"], Json("fusion-signin"));
    // Takes the latest request, as all cases share one desktop. What was really asked of the
    // browser must agree with the reply, even where no profile was chosen and the name is empty.
    const Json opened = desktop.asked("agent", "nbrowser_open_window").back()["args"];
    EXPECT_EQ(opened["profile"].as_text(), c.chosen);
    EXPECT_TRUE(opened["background"].is_true());
  }
}

TEST_F(DemoSignin, TellsWhyNothingWasOpened) {
  // A failed login probe must not end the step: the profile is listed as unprobed, and the window
  // is still tried, as the failure recorded under "steps" shows.
  fails("nbrowser_login_state");
  fails("nbrowser_open_window");
  const Json refused = signin();
  // The call succeeds although no window was opened, so callers have to look at signinOpened.
  EXPECT_TRUE(refused["success"].is_true() && refused["signinOpened"].is_false()) << refused;
  EXPECT_EQ(refused["signinProfileChoices"][0]["autodesk"], Json("unprobed"));
  EXPECT_TRUE(contains(refused["steps"][0].as_text(), "nbrowser_open_window")) << refused["steps"];
  EXPECT_TRUE(contains(refused["_hint"].as_text(), "open it yourself"));

  set_up_browser(R"({"extension_installed": false})");
  // Without the extension there are no profiles to choose from, so the list is empty and the
  // choice isn't called ambiguous.
  const Json without = signin();
  EXPECT_EQ(without["steps"], Json::array({"could not auto-open the browser sign-in: no_extension"}));
  EXPECT_EQ(without["nbState"], Json("no_extension"));
  EXPECT_TRUE(without["signinProfileChoices"].empty() && without["signinProfileAmbiguous"].is_false());
}
