// The second half of fusion_signin: the request is opened in the browser profile
// that holds the user's Autodesk session, and led through as far as no secret is asked for.

#include <algorithm>

#include "bridge/cloud/cloud.h"
#include "bridge/signin/signin.h"
#include "bridge/signin/signin_page.h"
#include "bridge/signin/signin_profile.h"
#include "bridge/signin/signin_run.h"
#include "bridge/signin/signin_wall.h"
#include "bridge/signin/signin_windows.h"
#include "bridge/signin/texts.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/healing.h"
#include "core/system/clock.h"

namespace {

constexpr double kLoginSeconds = 40, kOpenSeconds = 60, kTabsSeconds = 45;

// The choice of the profile

struct Choice {
  std::string profile;
  std::string reason;
};

bool is_work_profile(const Json& profile) {
  return profile["live"].is_true() && !is_personal_email(profile["email"].as_text());
}

const char* login_state(const Json& answer) {
  if (answer["loggedIn"].is_true()) return "signed-in";
  return answer["ok"].is_null() ? "unprobed" : "signed-out";
}

/// Notes on every running profile whether it is signed in to Autodesk.
void probe_logins(const HandlerContext& context, std::vector<Json>& profiles) {
  for (Json& profile : profiles) {
    if (!profile["live"].is_true()) continue;
    const Json args = Json::object({{"profile", profile["profile"]}, {"url", kAccountSite}});
    const Json state = agent_data(signin_agent_call(context, "nbrowser_login_state", args, kLoginSeconds));
    profile.set("_ad", login_state(state));
    profile.set("_conf", state["confidence"]);
    profile.set("_cookies", state["cookieCount"]);
  }
}

std::optional<Choice> choose_profile(const HandlerContext& context, SigninRun& run) {
  if (run.profile) return Choice{*run.profile, "you told me to use it"};
  for (const Json& profile : run.profiles)
    if (run.account && ascii_iequals(profile["email"].as_text(), *run.account))
      return Choice{profile["profile"].as_text(), "its browser profile is signed into " + *run.account};
  probe_logins(context, run.profiles);
  if (const std::optional<Json> profile = best_signed_in_profile(run.profiles))
    return Choice{(*profile)["profile"].as_text(), "it holds a live Autodesk session"};
  const auto work = std::ranges::find_if(run.profiles, is_work_profile);
  if (work == run.profiles.end()) return std::nullopt;
  return Choice{(*work)["profile"].as_text(),
                "it is a work/corporate profile (no live Autodesk session detected - CONFIRM)"};
}

Json ask_for_profile(const SigninRun& run) {
  return success({{"stage", "ask_profile"},
                  {"done", false},
                  {"steps", run.steps},
                  {"signinAuthUrl", run.visit.url},
                  {"profileChoices", run.profiles},
                  {"_hint", signin_texts("ask_profile").text()},
                  {"statusVerb", "fusion_signin"}});
}

// Walls

struct HandledWall {
  SigninWall wall;
  bool delivered = false;  // the notice to the user

  Json name() const { return wall ? Json(wall.kind) : Json(); }
  Json hint() const { return wall ? Json(wall_hint(wall.kind, delivered)) : Json(); }
};

HandledWall handle_wall(HandlerContext& context, const std::optional<std::string>& email,
                        const std::vector<std::int64_t>& excluded = {}) {
  HandledWall handled = {drive_credentials_wall(context, signin_wall(context, excluded), email)};
  if (handled.wall) handled.delivered = notify_wall_owner(context, handled.wall.kind);
  return handled;
}

std::vector<std::int64_t> autodesk_signin_windows(HandlerContext& context) {
  std::vector<std::int64_t> found;
  for (const Json& window : list_desktop_windows(context).windows) {
    const std::string title = lower(window["title"].as_text());
    if (window["hwnd"].is_integer() && contains(title, "autodesk") && !contains(title, "fusion"))
      found.push_back(window["hwnd"].as_int());
  }
  return found;
}

// Whether the page was opened: the agent has several ways of saying so

bool extension_has_opened(const Json& answer) {
  const Json data = agent_data(answer);
  return !data["sessionId"].is_null() || agent_ok(answer["ok"]) || agent_ok(answer["success"]) ||
         agent_ok(data["opened"]) || contains(answer["_hint"].as_text(), "opened in the BACKGROUND");
}

bool browser_has_started(const Json& answer) {
  if (!answer["_zdCallError"].is_null()) return false;
  const bool launched = !answer["hwnd"].is_null() && contains(answer["_hint"].as_text(), "Launch fired");
  return launched || agent_ok(answer["ok"]);
}

// The cloud's sign-in: while the browser session is warm, it needs nobody

Json cloud_status(HandlerContext& context) {
  const Json data = handle_aps_status(Json::object(), context)["data"];
  return Json::object({{"configured", data["configured"].is_true()}, {"signedIn", data["signedIn"].is_true()}});
}

bool needs_signin(const Json& cloud) { return cloud["configured"].is_true() && !cloud["signedIn"].is_true(); }

bool fusion_gets_ready(HandlerContext& context) {
  for (int i = 0; i < 6; ++i) {
    sleep_secs(5);
    if (handle_readiness(context)["ready"].is_true()) return true;
  }
  return false;
}

/// The browser may still ask whether it may hand Fusion its login, which runs out in two minutes: the caller is
/// answered before.
void sign_in_to_cloud_later(const HandlerContext& context, const std::string& profile) {
  in_background("sign-in to the cloud",
                [profile, own = HandlerContext(context.program_pointer(), context.caller())]() mutable {
                  if (needs_signin(cloud_status(own)) && fusion_gets_ready(own))
                    handle_aps_signin(Json::object({{"profile", profile}}), own);
                });
}

// The road through the browser

class BrowserSignin {
 public:
  BrowserSignin(HandlerContext& context, const Json& args, SigninRun run, const Choice& choice)
      : context_(context), args_(args), run_(std::move(run)), profile_(choice.profile), reason_(choice.reason) {
    const auto record = std::ranges::find(run_.profiles, Json(profile_), [](const Json& p) { return p["profile"]; });
    if (record != run_.profiles.end()) record_ = *record;
    label_ = record_.is_null() ? profile_ : browser_profile_label(record_);
    if (arg_str(args, "email"))
      email_ = text_arg(args, "email");
    else if (record_["email"].is_text())
      email_ = record_["email"].as_text();
  }

  Json finish() {
    if (!run_.method && fusion_chose_this_profile()) return finish_where_fusion_opened_it();
    const std::vector<std::int64_t> before = autodesk_signin_windows(context_);
    open_request();
    if (how_ == "extension") {
      if (std::optional<Json> reply = drive_page()) return *reply;
      if (flag_arg(args_, "driveSso", true) && continue_in_tab() && fusion_gets_ready(context_)) return signed_in();
    }
    return hand_to_user(before);
  }

 private:
  std::string profile_dir() const {
    return text_member(record_, record_["profileDir"].is_text() ? "profileDir" : "dir");
  }

  /// "chrome" or "edge"; empty when neither the agent nor the profile's name tells.
  std::string profile_browser() const {
    if (record_["browser"].is_text()) return lower(record_["browser"].as_text());
    return contains(profile_, ":") ? lower(profile_.substr(0, profile_.find(':'))) : "";
  }

  /// Every browser has a folder called "Default", so the browser has to be the same, too.
  bool fusion_chose_this_profile() const {
    const std::string dir = lower(trim(profile_dir())), browser = profile_browser();
    return !dir.empty() && dir == lower(trim(run_.visit.source_profile_dir)) &&
           (browser.empty() || browser == run_.visit.browser);
  }

  Json finish_where_fusion_opened_it() {
    const std::string dir = profile_dir();
    step("Fusion already opened the sign-in in {} (profile dir {}) - no re-open needed",
         {profile_, py_str_literal(dir)});
    const HandledWall handled = handle_wall(context_, email_);
    const std::string next = handled.wall ? handled.hint().as_text() : "Poll fusion_readiness until ready:true.";
    return success({{"stage", "already_right_profile"},
                    {"done", false},
                    {"steps", run_.steps},
                    {"signinProfile", profile_},
                    {"signinProfileDir", dir},
                    {"signinWhere", profile_},
                    {"signinWall", handled.name()},
                    {"signinWallHwnd", handled.wall.hwnd},
                    {"notifyDelivered", handled.delivered},
                    {"signinWallHint", handled.hint()},
                    {"signinAuthUrl", run_.visit.url},
                    {"narrate", fill(signin_text("already_right_profile", "narrate"), {profile_})},
                    {"_hint", fill(signin_text("already_right_profile", "hint"), {py_str_literal(dir), next})},
                    {"statusVerb", "fusion_readiness"}});
  }

  /// Through the browser's extension, else by starting the browser itself.
  void open_request() {
    session_id_ = "fusion-signin-" + std::to_string(unix_now());
    const Json page = Json::object({{"sessionId", session_id_},
                                    {"url", run_.visit.url},
                                    {"background", true},
                                    {"profile", profile_},
                                    {"thread", "fusion-signin"},
                                    {"purpose", "Fusion Autodesk sign-in (correct profile)"}});
    const Json driven = signin_agent_call(context_, "nbrowser_open_window", page, kOpenSeconds);
    if (extension_has_opened(driven))
      how_ = "extension";
    else if (browser_has_started(signin_agent_call(context_, "nbrowser_open_os_window", page, kOpenSeconds)))
      how_ = "extension_free";
    if (how_.empty()) {
      open_error_ = text_member(driven, "_zdCallError", "None");
      step("could not open {} (raw: {})", {label_, first_chars(json_text(driven), 160)});
      return;
    }
    step("re-opened it in {}{}", {label_, how_ == "extension_free" ? " (extension-free)" : ""});
    remember_signin_window(context_, session_id_, profile_, "fusion");
  }

  /// Nothing when the extension can't read the page.
  std::optional<Json> drive_page() {
    sleep_secs(3);
    const std::optional<std::string>& who = run_.account ? run_.account : email_;
    Json reply = drive_signin_page(context_, session_id_, run_.method, who);
    const std::string stage = reply["stage"].as_text();
    if (stage == "unreadable") {
      step("the extension could not read the page; falling back to the window on screen", {});
      return std::nullopt;
    }
    const bool needs_password = stage == "password_required";
    const bool delivered = needs_password && notify_wall_owner(context_, kPasswordWall);
    reply.merge(Json::object({{"success", !needs_password},
                              {"done", stage == "signed_in"},
                              {"method", run_.method},
                              {"account", who},
                              {"signinProfile", profile_},
                              {"signinSession", session_id_},
                              {"notifyDelivered", delivered},
                              {"stepsBefore", run_.steps}}));
    if (stage == "signed_in") sign_in_to_cloud_later(context_, profile_);
    return reply;
  }

  /// By the visible texts of the tab that was opened; whether the provider says that the user is signed in.
  bool continue_in_tab() {
    const Json listed =
        signin_agent_call(context_, "nbrowser_list_tabs", Json::object({{"profile", profile_}}), kTabsSeconds);
    Json opened;
    for (const Json& tab : agent_data(listed)["tabs"].items())
      if (contains(lower(tab["url"].as_text()), "autodesk") && tab["owner"] == Json("agent-opened")) opened = tab;
    if (opened.is_null()) return false;
    const Json& tab_id = opened[opened["tabId"].is_null() ? "id" : "tabId"];
    const std::string provider = word_arg(args_, "ssoProvider", {"Google", "Apple", "Microsoft", "Facebook"}, "Google");
    const ProviderSignin signin = continue_with_provider(context_, profile_, tab_id, email_, provider);
    run_.steps.insert(run_.steps.end(), signin.steps.begin(), signin.steps.end());
    return signin.done;
  }

  /// Once Fusion is ready; the cloud's status afterwards.
  Json sign_in_to_cloud() {
    step("Fusion reports ready:true - SIGNED IN", {});
    Json cloud = cloud_status(context_);
    if (needs_signin(cloud)) {
      handle_aps_signin(Json::object({{"profile", profile_}}), context_);
      step("APS not signed in - started its consent on the SAME warm SSO session (no second login for the user)", {});
      for (int i = 0; i < 5 && !cloud["signedIn"].is_true(); ++i) {
        sleep_secs(4);
        cloud = cloud_status(context_);
      }
      if (cloud["signedIn"].is_true()) step("APS signed in too - one login covered both", {});
    }
    return cloud;
  }

  Json signed_in() {
    const Json cloud = sign_in_to_cloud();
    const bool both = cloud["signedIn"].is_true();
    const Texts texts = signin_texts("signed_in");
    return success({{"stage", "signed_in"},
                    {"done", true},
                    {"steps", run_.steps},
                    {"signinProfile", profile_},
                    {"signinWhere", label_},
                    {"signinOpenedVia", how_},
                    {"aps", cloud},
                    {"narrate", fill(texts["narrate"].text(),
                                     {email_.value_or(profile_), both ? texts["aps_narrate"].text() : ""})},
                    {"_hint", fill(texts["hint"].text(), {texts[both ? "aps" : "no_aps"].text()})},
                    {"statusVerb", "fusion_readiness"}});
  }

  /// What is left needs the user, in the window that was opened or in the one that Fusion opened.
  Json hand_to_user(const std::vector<std::int64_t>& before) {
    if (how_.empty()) {
      // Whose window that is isn't known, so only an address that the caller gave is typed there.
      const Json& email = args_["email"];
      const HandledWall existing =
          handle_wall(context_, email.is_text() ? std::optional(email.as_text()) : std::nullopt);
      return existing.wall ? driving_existing_window(existing) : opened_or_failed({});
    }
    const HandledWall handled = handle_wall(context_, email_, before);
    if (handled.wall)
      step("hit {} wall; toasted the user (delivered={})", {handled.wall.kind, py_literal(handled.delivered)});
    return opened_or_failed(handled);
  }

  Json driving_existing_window(const HandledWall& handled) {
    const SigninWall& wall = handled.wall;
    const std::string done = wall.report.empty() ? "wall " + py_str_literal(wall.kind) : wall.report;
    step("no extension on this box - drove the EXISTING browser window instead: {}", {done});
    return success({{"stage", "driving_existing_window"},
                    {"done", false},
                    {"steps", run_.steps},
                    {"signinWall", wall.kind},
                    {"signinWallHwnd", wall.hwnd},
                    {"advanced", wall.advanced},
                    {"notifyDelivered", handled.delivered},
                    {"signinWallHint", handled.hint()},
                    {"signinAuthUrl", run_.visit.url},
                    {"narrate", fill(signin_text("driving_existing_window", "narrate"), {done})},
                    {"_hint", fill(signin_text("driving_existing_window", "hint"), {handled.hint().as_text()})},
                    {"statusVerb", "fusion_readiness"}});
  }

  Json opened_or_failed(const HandledWall& handled) const {
    const bool opened = !how_.empty();
    const char* stage = opened ? "opened" : "open_failed";
    const std::string& source = run_.visit.source_profile_dir;
    const std::string &narrate = signin_text(stage, "narrate"), &hint = signin_text(stage, "hint");
    return Json::object({{"success", opened},
                         {"stage", stage},
                         {"done", false},
                         {"steps", run_.steps},
                         {"signinWhere", label_},
                         {"signinProfile", profile_},
                         {"signinOpenedVia", opened ? Json(how_) : Json()},
                         {"signinWall", handled.name()},
                         {"signinWallHwnd", handled.wall.hwnd},
                         {"notifyDelivered", handled.delivered},
                         {"signinWallHint", handled.hint()},
                         {"signinProfileReason", reason_},
                         {"signinSession", opened ? Json(session_id_) : Json()},
                         {"signinWrongBrowser", fill("{} / {}", {run_.visit.browser, source})},
                         {"signinAuthUrl", run_.visit.url},
                         {"narrate", opened ? fill(narrate, {source, label_, reason_}) : narrate},
                         {"_hint", opened ? fill(hint, {label_, source}) : fill(hint, {open_error_, profile_})},
                         {"statusVerb", "fusion_signin"}});
  }

  void step(std::string_view pattern, std::initializer_list<std::string_view> values) {
    run_.steps.push_back(fill(pattern, values));
  }

  HandlerContext& context_;
  const Json& args_;
  SigninRun run_;
  std::string profile_, reason_;  // the chosen profile, and why
  Json record_;                   // that profile as the agent describes it; null when it doesn't
  std::string label_;
  std::optional<std::string> email_;
  std::string session_id_;
  std::string how_;  // "extension" or "extension_free"; empty while nothing is open
  std::string open_error_;
};

}  // namespace

Json finish_with_visit(HandlerContext& context, const Json& args, SigninRun run) {
  const std::optional<Choice> choice = choose_profile(context, run);
  if (!choice) return ask_for_profile(run);
  save_signin_profile(context, choice->profile);
  return BrowserSignin(context, args, std::move(run), *choice).finish();
}
