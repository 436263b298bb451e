// The first-time demo's own sign-in: in which of the user's browser profiles, and why there.

#include <algorithm>

#include "bridge/demo/staged_demo.h"
#include "bridge/demo/texts.h"
#include "bridge/signin/signin_profile.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"

namespace {

constexpr double kListSeconds = 40, kProbeSeconds = 45, kOpenSeconds = 60;
// Given to the agent when the window is opened and returned as `signinSession`, so that the caller
// can refer to the same session.
constexpr const char* kSession = "fusion-signin";

/// A usable browser profile, as the answer lists it.
using SigninProfileChoice = Json;

// What is learned on the way to the sign-in page. `demo_browser_signin` fills it in order: the
// profiles, the choice among them, then the outcome of opening the page. If the browser isn't
// ready, only `problem` is set.
struct BrowserSignin {
  std::vector<SigninProfileChoice> choices;
  SigninProfileChoice chosen;  // null when there is none
  std::string reason;
  bool ambiguous = false;
  bool opened = false;
  std::string where;
  std::string problem;  // why it isn't open
};

// A blocked or unresolved profile, or one without a name to address it by, can't be asked or
// opened later, so it never becomes a choice.
bool is_usable(const Json& entry) {
  return !entry["blocked"].is_true() && !entry["unresolved"].is_true() && !entry["profile"].as_text().empty();
}

// Brings an entry of the agent's list into a fixed shape, with missing flags as false.
// `extensionInstalled` is the exception: when the agent doesn't mention it, it counts as
// installed.
SigninProfileChoice choice_of(const Json& entry) {
  return Json::object(
      {{"profile", entry["profile"]},
       {"browser", lower(entry["browser"].as_text())},
       {"email", entry["email"].as_text()},
       {"displayName", entry["displayName"].as_text()},
       {"profileDir", entry["profileDir"].as_text()},
       {"active", entry["active"].is_true()},
       {"live", entry["live"].is_true()},
       {"asleep", entry["asleep"].is_true()},
       {"extensionInstalled", entry.contains("extensionInstalled") ? entry["extensionInstalled"] : Json(true)},
       {"describe", browser_profile_label(entry)}});
}

/// Notes whether the profile holds a session at Autodesk. One that doesn't run isn't woken for it.
void probe(const CallerContext& caller, SigninProfileChoice& choice) {
  if (!choice["live"].is_true()) {
    // This differs from "signed-out" on purpose: nothing is known of the session, and the profile
    // can still be chosen by guess.
    choice.set("autodesk", "unprobed(asleep)");
    return;
  }
  const Json args = Json::object({{"profile", choice["profile"]}, {"url", kAccountSite}});
  const Json state = agent_data(kelo_call(caller, "nbrowser_login_state", args, kProbeSeconds));
  // Tells a real "no" from silence. With neither `ok` nor `loggedIn` in the answer, the profile is
  // noted as "unprobed" rather than "signed-out".
  const bool answered = !state["ok"].is_null() || !state["loggedIn"].is_null();
  choice.set("autodesk", state["loggedIn"].is_true() ? "signed-in" : answered ? "signed-out" : "unprobed");
  choice.set("autodeskConfidence", state["confidence"]);
  choice.set("autodeskCookies", state["cookieCount"]);
}

// The profiles are probed one after another, so the waiting adds up with the number of running
// ones.
std::vector<SigninProfileChoice> probed_profiles(const CallerContext& caller) {
  std::vector<SigninProfileChoice> choices;
  const Json listed = agent_data(kelo_call(caller, "nbrowser_profiles", Json::object(), kListSeconds));
  for (const Json& entry : listed["profiles"].items())
    if (is_usable(entry)) probe(caller, choices.emplace_back(choice_of(entry)));
  return choices;
}

/// Greater is better.
auto signin_evidence_key(const SigninProfileChoice& choice) {
  // Used only among profiles that are signed in, where confidence and cookie count decide which
  // session is the more credible.
  return login_evidence_rank(choice["autodeskConfidence"], choice["autodeskCookies"]);
}

/// Smaller is better: a profile that runs, and among those a work address.
std::pair<bool, bool> signin_identity_key(const SigninProfileChoice& choice) {
  // Pairs compare from the left and false comes before true: a running work profile is {false,
  // false}, a running personal one {false, true}, and a sleeping work one {true, false}, which
  // comes after both.
  return {!choice["live"].is_true(), is_personal_email(choice["email"].as_text())};
}

/// Of equals the first in the agent's list is taken.
void choose(BrowserSignin& signin) {
  // Works on a copy, because the answer lists all the choices and not just those that are signed
  // in.
  std::vector<SigninProfileChoice> signed_in = signin.choices;
  std::erase_if(signed_in, [](const Json& choice) { return choice["autodesk"].as_text() != "signed-in"; });
  // Only exactly one signed-in profile is a clear case; none is as ambiguous as two.
  signin.ambiguous = signed_in.size() != 1;
  // Without evidence the choice falls back on identity. If there are no profiles at all, `chosen`
  // stays null and `open_page` names none.
  if (signed_in.empty()) {
    if (!signin.choices.empty()) signin.chosen = *std::ranges::min_element(signin.choices, {}, signin_identity_key);
    signin.reason = demo_text("signin", "by_guess");
    return;
  }
  signin.chosen = *std::ranges::max_element(signed_in, {}, signin_evidence_key);
  signin.reason = fill(demo_text("signin", "by_evidence"), {json_text(signin.chosen["autodeskCookies"]),
                                                            text_member(signin.chosen, "autodeskConfidence", "None")});
}

// Needs `choose` to have run, since it takes the profile and its label from `chosen`.
void open_page(const CallerContext& caller, BrowserSignin& signin) {
  Json args = Json::object({{"sessionId", kSession},
                            {"url", kAccountSite},
                            {"background", true},
                            {"thread", "fusion-demo"},
                            {"purpose", "Autodesk sign-in for Fusion"}});
  if (!signin.chosen.is_null()) args.set("profile", signin.chosen["profile"]);
  const Json answer = kelo_call(caller, "nbrowser_open_window", args, kOpenSeconds);
  // Success can show in any of three places: a session id in the data, or `ok` or `success` on the
  // answer itself.
  signin.opened = !agent_data(answer)["sessionId"].is_null() || answer["ok"].is_true() || answer["success"].is_true();
  signin.where = text_member(signin.chosen, "describe", "your browser");
  if (!signin.opened) signin.problem = text_member(answer, "_zdCallError", "the desktop agent opened no window");
}

std::string narration(const BrowserSignin& signin) {
  if (!signin.opened) return demo_text("signin", "narrate_not_opened");
  return fill(demo_text("signin", "narrate_opened"), {signin.where, signin.reason});
}

// Unlike the narration, this gives the address of the account site when no window was opened, so
// the user can go there by hand.
std::string demo_finish_signin_hint(const BrowserSignin& signin) {
  const std::string where_line = signin.opened ? fill(demo_text("signin", "where_opened"), {signin.where})
                                               : fill(demo_text("signin", "where_not_opened"), {kAccountSite});
  return fill(demo_text("signin", "hint"), {where_line});
}

}  // namespace

// Goes on to the profiles only if the agent reports the browser as "ready". Whatever happens, the
// stage ends with a reply that says `needsSignin`, and a failure to open the page only changes its
// words.
Json demo_browser_signin(const HandlerContext& context, DemoCall& call) {
  const Json readiness = kelo_call(context.caller(), "nbrowser_readiness", Json::object(), kListSeconds);
  const Json browser = agent_data(readiness);
  BrowserSignin signin;
  if (browser["state"].as_text() == "ready") {
    signin.choices = probed_profiles(context.caller());
    choose(signin);
    open_page(context.caller(), signin);
  } else {
    // The most specific reason wins: the error of the call, else the browser's state, else
    // "unknown".
    signin.problem = text_member(readiness, "_zdCallError", text_member(browser, "state", "unknown"));
  }
  call.steps.push_back(signin.opened ? fill("opened Autodesk sign-in in {} (background)", {signin.where})
                                     : fill("could not auto-open the browser sign-in: {}", {signin.problem}));
  return demo_stage_reply(call, "signin", narration(signin), demo_finish_signin_hint(signin),
                          Json::object({{"needsSignin", true},
                                        {"signinOpened", signin.opened},
                                        {"signinWhere", signin.where},
                                        {"signinProfile", signin.chosen["profile"].as_text()},
                                        {"signinSession", signin.opened ? Json(kSession) : Json()},
                                        {"signinProfileChoices", signin.choices},
                                        {"signinProfileReason", signin.reason},
                                        {"signinProfileAmbiguous", signin.ambiguous},
                                        {"nbState", browser["state"].is_text() ? browser["state"] : Json()}}));
}
