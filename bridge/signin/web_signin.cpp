// Signing in a web site of Autodesk's (the hub's portal, the account's page) in the
// desktop agent's own browser, whose profile keeps the session. Fusion's sign-in
// doesn't reach there. Only the agent fills in passwords, from the user's own store.

#include <algorithm>

#include "bridge/signin/signin.h"
#include "bridge/signin/signin_page.h"
#include "bridge/signin/texts.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/system/clock.h"

namespace {

constexpr double kOpenSeconds = 120, kScriptSeconds = 60, kPagePause = 8, kProviderPause = 9;
constexpr std::string_view kGoogle = "accounts.google.com", kAutodesk = "signin.autodesk.com";
constexpr const char* kReadPage =
    R"js(({url:location.href,body:document.body.innerText.replace(/\s+/g,' ').slice(0,400)}))js";

std::string non_empty(const Json& args, std::string_view key, std::string_view fallback) {
  const std::string text = text_arg(args, key);
  return text.empty() ? std::string(fallback) : text;
}

class WebSignin {
 public:
  WebSignin(const HandlerContext& context, const Json& args, const std::string& url)
      : context_(context),
        args_(args),
        url_(url),
        session_id_(non_empty(args, "sessionId", "autodesk-web")),
        uses_google_(lower(non_empty(args, "provider", "google")) == "google") {}

  Json run() {
    const std::string reason = non_empty(args_, "reason", "sign in to an Autodesk web surface");
    call("open_window", {{"url", url_}, {"reason", reason}}, kOpenSeconds);
    sleep_secs(kPagePause);
    if (!read_page()) return unreadable();
    steps_.push_back(Json::object({{"step", "open"}, {"url", first_chars(address_, 120)}}));
    if (!asks_to_sign_in()) return already_signed_in();
    if (uses_google_) {
      continue_with_google();
      if (!read_page()) return unreadable();
      // When Google still knows the user, it sends the browser straight back.
      if (!asks_to_sign_in() && page_host(address_) == page_host(url_)) return signed_in();
      if (page_host(address_) != kGoogle) return no_google();
    }
    log_in();
    if (!read_page()) return unreadable();
    return asks_to_sign_in() ? needs_user() : signed_in();
  }

 private:
  Json call(std::string_view tool, std::initializer_list<Json::Member> more, double seconds) const {
    Json args = Json::object({{"sessionId", session_id_}});
    for (const auto& [key, value] : more) args.set(key, value);
    return signin_agent_call(context_, "wisp_" + std::string(tool), args, seconds);
  }

  /// False when the agent doesn't tell, or shows a blank tab or the browser's error: neither is a site without a
  /// sign-in.
  bool read_page() {
    const Json page = agent_data(call("eval", {{"expression", kReadPage}}, kScriptSeconds))["result"];
    address_ = page["url"].as_text();
    text_ = page["body"].as_text();
    return address_.starts_with("http");
  }

  bool asks_to_sign_in() const {
    return page_host(address_) == kAutodesk || page_host(address_) == kGoogle || contains(text_, "Sign in to Autodesk");
  }

  void continue_with_google() {
    const Json clicked = agent_data(call(
        "eval", {{"expression", page_script("click_label.js", "\"Continue with Google\"")}}, kScriptSeconds))["result"];
    const Json result = clicked["clicked"].is_true() ? Json::object({{"clicked", true}})
                        : clicked.is_object()        ? Json::object({{"found", false}})
                                                     : Json();
    steps_.push_back(Json::object({{"step", "google-sso"}, {"result", result}}));
    sleep_secs(kProviderPause);
  }

  void log_in() {
    const std::string username = text_arg(args_, "username");
    const Json answer = agent_data(call("login",
                                        {{"url", uses_google_ ? fill("https://{}/", {kGoogle}) : url_},
                                         {"username", username.empty() ? Json() : Json(username)},
                                         {"reason", "sign the user in so Zurn can drive their Autodesk web surfaces"}},
                                        kOpenSeconds));
    steps_.push_back(Json::object({{"step", "vault-login"}, {"used", answer["used"]}, {"ok", answer["success"]}}));
    sleep_secs(kPagePause);
  }

  Json unreadable() const {
    return failure("page_unreadable", fill("The page of {} could not be read in the agent's browser.", {url_}),
                   "The desktop agent may be closed, or the page still loading. Try again in a moment.",
                   {{"sessionId", session_id_}, {"steps", steps_}});
  }

  Json already_signed_in() const {
    return success({{"alreadySignedIn", true},
                    {"sessionId", session_id_},
                    {"steps", steps_},
                    {"_hint", "That surface was already authenticated in this wisp profile."}});
  }

  Json no_google() const {
    return Json::object({{"success", false},
                         {"errorCode", "google_sso_unavailable"},
                         {"steps", steps_},
                         {"state", first_chars(text_, 200)},
                         {"_hint", "The page did not hand off to Google. Retry with provider:'password'."}});
  }

  Json needs_user() const {
    const std::string text = lower(text_);
    const auto asks = [&](const char* words) { return contains(text, words); };
    constexpr const char* kSecondFactor[] = {"verify it", "2-step", "verification", "authenticator", "code was sent"};
    const bool second_factor = std::ranges::any_of(kSecondFactor, asks);
    return Json::object(
        {{"success", false},
         {"errorCode", second_factor ? "second_factor_required" : "human_credential_required"},
         {"sessionId", session_id_},
         {"steps", steps_},
         {"at", first_chars(address_, 120)},
         {"page", first_chars(text_, 200)},
         {"error", second_factor ? "Google is asking for the second factor, which only the user can supply."
                                 : "Stopped at the sign-in page: wisp has no stored credential for this user"},
         {"_hint", signin_texts("web_setup").text()}});
  }

  Json signed_in() const {
    return success({{"signedIn", true},
                    {"sessionId", session_id_},
                    {"steps", steps_},
                    {"at", first_chars(address_, 120)},
                    {"_hint",
                     "Signed in. The session persists in wisp's profile, so library.io, the hub portal and Autodesk "
                     "Account are now drivable for this user."}});
  }

  const HandlerContext& context_;
  const Json& args_;
  const std::string url_, session_id_;
  const bool uses_google_;
  std::vector<Json> steps_;
  std::string address_, text_;  // of the page, as last read
};

}  // namespace

Json handle_web_signin(const Json& args, HandlerContext& context) {
  const std::string url(trim(text_arg(args, "url")));
  if (url.empty()) return plain_failure("url is required (e.g. https://library.io or https://<hub>.autodesk360.com)");
  return WebSignin(context, args, url).run();
}
