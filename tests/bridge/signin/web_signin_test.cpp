// Signing in a web site in the simulated agent's own browser.

#include <gtest/gtest.h>

#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr const char* kSite = "https://hub.example/portal";

Json page(const char* url, const char* body) { return Json::object({{"url", url}, {"body", body}}); }

}  // namespace

TEST(web_signin, StopsWhereTheUserIsNeeded) {
  const Simulator desktop(Simulator::Fusion::closed, 100);
  // The program is built on the simulated desktop, so the desktop has to come first; both then
  // serve all the cases below.
  const TemporaryProgram program(desktop);
  const Json portal = page(kSite, "Projects"), autodesk = page("https://signin.autodesk.com/x", "Sign in");
  const Json google = page("https://accounts.google.com/x", "Enter your password"),
             code = page("https://accounts.google.com/x", "2-Step Verification");
  // The real host name stands here twice, as the start of a longer host and in the query. A check
  // that looked for the name anywhere in the address would take this page for Google's.
  const Json impostor = page("https://accounts.google.com.example/?accounts.google.com", "Sign in to Autodesk");
  const Json clicked = Json::object({{"clicked", true}}), missing = Json::object({{"clicked", false}});
  // The order of the answers is the script of a case: "a code" shows the Autodesk page, reports a
  // click, shows the password page and then the page for the second step, where the sign-in has to
  // stop.
  const struct {
    const char* name;
    const char* provider;
    std::vector<Json> answers;  // of the page, one after the other
    const char* outcome;        // an errorCode, or a member that is true
  } cases[] = {
      {"a session from before", "google", {portal}, "alreadySignedIn"},
      {"a stored login", "google", {autodesk, clicked, google, portal}, "signedIn"},
      {"a session at Google", "google", {autodesk, clicked, portal}, "signedIn"},
      {"a page that poses as Google's", "google", {impostor, clicked, impostor, portal}, "google_sso_unavailable"},
      {"a site that doesn't load", "google", {page("chrome-error://chromewebdata/", "")}, "page_unreadable"},
      {"no Google there", "google", {autodesk, missing, autodesk}, "google_sso_unavailable"},
      {"a code", "google", {autodesk, clicked, google, code}, "second_factor_required"},
      {"no stored login", "google", {autodesk, clicked, google, google}, "human_credential_required"},
      {"the site's own login", "Password", {autodesk, portal}, "signedIn"},
      {"nobody answers", "google", {nullptr}, "page_unreadable"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Json shown = Json::object({{"url", kSite}, {"results", c.answers}});
    desktop.control("browser", Json::object({{"pages", Json::array({shown})}}));
    const Json reply = program.run("web_signin", Json::object({{"url", kSite}, {"provider", c.provider}}));
    // The outcome is tried both ways. For "signedIn" the errorCode differs and the member of that
    // name decides; for "page_unreadable" the errorCode matches.
    EXPECT_TRUE(reply["errorCode"] == Json(c.outcome) || reply[c.outcome].is_true()) << reply;
    // Success and an errorCode exclude each other, and one of the two has to be there.
    EXPECT_EQ(reply["success"].is_true(), reply["errorCode"].is_null());
  }
  // The requests of the whole loop are collected here, so the last one is looked at. It names the
  // site but no user, as none was given.
  const std::vector<Json> logins = desktop.asked("agent", "wisp_login");
  EXPECT_EQ(logins.back()["args"]["url"], Json(kSite));
  EXPECT_TRUE(logins.back()["args"]["username"].is_null());
  // A blank address has to fail too, although it is not an empty string.
  EXPECT_FALSE(program.run("web_signin", Json::object({{"url", " "}}))["success"].is_true());
}
