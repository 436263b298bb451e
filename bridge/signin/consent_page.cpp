#include "bridge/signin/consent_page.h"

#include <algorithm>

#include "bridge/signin/signin_fields.h"
#include "bridge/signin/signin_profile.h"
#include "bridge/signin/signin_windows.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr double kOpenSeconds = 60, kUrlSeconds = 30, kWindowSeconds = 15;
constexpr int kSearches = 10;
constexpr std::size_t kShownOfError = 200;
constexpr const char* kUrlReason = "open the Autodesk consent so cloud search can be signed in";
constexpr const char* kWindowReason =
    "the Autodesk sign-in page needs the person at this machine to sign in, so it has to be visible";

std::optional<std::string> wanted_profile(const HandlerContext& context, const Json& profile) {
  const auto known = [](const std::optional<std::string>& name) { return name && !trim(*name).empty(); };
  const std::optional<std::string> asked = profile.is_text() ? std::optional(profile.as_text()) : std::nullopt;
  if (known(asked)) return asked;
  const std::optional<std::string> last = load_signin_profile(context);
  return known(last) ? last : std::nullopt;
}

/// What the agent said to the last attempt.
struct Attempt {
  Json answer;
  std::string problem;  // why there is no answer
  bool agent_owned = false;

  bool has(std::string_view key) const { return !answer[key].is_null(); }
  bool launched() const {
    return answer["ok"].is_true() || has("hwnd") || has("sessionId") ||
           contains(answer["_hint"].as_text(), "Launch fired");
  }
};

Attempt ask(const HandlerContext& context, const char* tool, const Json& args, double seconds) {
  const KeloAnswer answer = kelo_post(tool, args, context.caller(), seconds);
  return answer ? Attempt{answer.value(), {}, false} : Attempt{{}, kelo_error_text(answer.error()), false};
}

/// A window that the browser extension drives, else one that needs none, else the
/// system's browser with whatever profile it takes.
Attempt open_page(const HandlerContext& context, const std::string& url, const std::string& session_id,
                  const std::optional<std::string>& profile) {
  Json page = Json::object({{"sessionId", session_id},
                            {"thread", "fusion-aps-signin"},
                            {"purpose", "Autodesk APS consent"},
                            {"url", url},
                            {"background", true}});
  if (profile) page.set("profile", *profile);
  Attempt attempt = ask(context, "nbrowser_open_window", page, kOpenSeconds);
  attempt.agent_owned = attempt.answer["ok"].is_true() || attempt.has("sessionId");
  if (attempt.agent_owned) return attempt;

  page.set("background", false);
  attempt = ask(context, "nbrowser_open_os_window", page, kOpenSeconds);
  if (attempt.problem.empty() && !attempt.answer["ok"].is_false()) return attempt;

  const Attempt plain =
      ask(context, "desktop_open_url", Json::object({{"url", url}, {"reason", kUrlReason}}), kUrlSeconds);
  if (!plain.problem.empty() || plain.answer["ok"].is_false()) return attempt;
  return {Json::object({{"ok", true}, {"_hint", "Launch fired in the default browser (desktop_open_url)"}}), {}, false};
}

bool shows_signin(const Json& window, bool needs_signin_title) {
  const std::string& title = window["title"].as_text();
  return is_browser_window(window) && contains(title, "Autodesk") &&
         (!needs_signin_title || contains(title, "Sign in"));
}

/// The page's window is the one that the agent names, or one that has come or got its title since `before`.
bool is_consent_window(const Json& window, const Attempt& attempt, const WindowList& before) {
  if (!window["hwnd"].is_integer() || !shows_signin(window, attempt.agent_owned)) return false;
  const auto is_same = [&](const Json& old) {
    return old["hwnd"] == window["hwnd"] && old["title"] == window["title"];
  };
  return window["hwnd"] == attempt.answer["hwnd"] || (!before.error && std::ranges::none_of(before.windows, is_same));
}

/// The consent needs a person, so its window must not stay minimised; its handle once it was put on screen.
std::optional<std::int64_t> surface_minimised_window(HandlerContext& context, const Attempt& attempt,
                                                     const WindowList& before) {
  for (int search = 0; search < kSearches; ++search) {
    sleep_secs(1);
    const std::vector<Json> windows = list_desktop_windows(context).windows;
    const auto minimised = std::ranges::find_if(windows, [&](const Json& window) {
      return is_consent_window(window, attempt, before) && rect_is_minimised(rect_normalize(window["rect"]));
    });
    if (minimised == windows.end()) continue;
    const std::int64_t hwnd = (*minimised)["hwnd"].as_int();
    Json bounds = Json::object({{"hwnd", hwnd}, {"x", 80}, {"y", 60}, {"w", 1200}, {"h", 900}});
    bounds.set("reason", kWindowReason);
    ask(context, "desktop_set_window_bounds", bounds, kWindowSeconds);
    ask(context, "desktop_bring_to_front", Json::object({{"hwnd", hwnd}, {"reason", kWindowReason}}), kWindowSeconds);
    return hwnd;
  }
  return std::nullopt;
}

std::string refusal(const Json& answer) {
  return first_chars(text_member(answer, answer["error"].is_text() ? "error" : "_hint"), kShownOfError);
}

}  // namespace

Json open_consent_page(HandlerContext& context, const std::string& auth_url, const Json& profile) {
  const std::optional<std::string> wanted = wanted_profile(context, profile);
  const std::string session_id = "aps-signin-" + std::to_string(unix_now());
  const WindowList before = list_desktop_windows(context);
  Attempt attempt = open_page(context, auth_url, session_id, wanted);
  const auto surfaced = surface_minimised_window(context, attempt, before);
  if (surfaced && attempt.problem.empty()) attempt.answer.set("hwnd", *surfaced);

  if (!attempt.problem.empty())
    return Json::object({{"launched", false}, {"profile", wanted}, {"error", attempt.problem}});
  const bool launched = attempt.launched();
  if (launched) remember_signin_window(context, session_id, wanted.value_or(""), "aps");
  const Json& answer = attempt.answer;
  const Json used = attempt.has("profile") ? answer["profile"] : Json(wanted);
  return Json::object({{"launched", launched},
                       {"agentOwned", attempt.agent_owned},
                       {"surfaced", surfaced.has_value()},
                       {"where", attempt.has("displayName") ? answer["displayName"] : used},
                       {"profile", used},
                       {"hwnd", answer["hwnd"]},
                       {"extensionInstalled", answer["extensionInstalled"]},
                       {"error", launched ? Json() : Json(refusal(answer))}});
}
