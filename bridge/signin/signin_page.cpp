#include "bridge/signin/signin_page.h"

#include <algorithm>

#include "bridge/signin/signin_profile.h"
#include "bridge/signin/texts.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "embedded/signin_files.h"

namespace {

constexpr int kPasses = 10;
constexpr double kScriptSeconds = 30, kTabSeconds = 45;
constexpr double kProviderPause = 5, kPagePause = 4;
constexpr double kTabPause = 7, kTabAccountPause = 8;
constexpr int kMostClicks = 2;  // on a method's button, after which the page should have gone on
constexpr const char* kTabText =
    "JSON.stringify({u:location.href.slice(0,120),b:document.body.innerText.slice(0,200)})";

/// The value of a script, wherever the agent put it.
Json browser_eval_result(const Json& answer) {
  const Json output = parse_json(answer["output"].as_text()).value_or(Json());
  for (const Json* value :
       {&answer["data"]["result"], &answer["result"], &answer["data"]["value"], &answer["value"], &output["result"]})
    if (!value->is_null()) return *value;
  return nullptr;
}

Json run_in_page(const HandlerContext& context, const std::string& session_id, const std::string& script) {
  const Json args = Json::object({{"sessionId", session_id}, {"expression", script}});
  return browser_eval_result(signin_agent_call(context, "nbrowser_eval", args, kScriptSeconds));
}

bool click_page_label(const HandlerContext& context, const std::string& session_id, const std::string& label) {
  return run_in_page(context, session_id, page_script("click_label.js", json_text(label)))["clicked"].is_true();
}

bool click_text_in_tab(const HandlerContext& context, const std::string& profile, const Json& tab_id,
                       const std::string& text) {
  const Json args = Json::object({{"profile", profile}, {"tabId", tab_id}, {"text", text}});
  return agent_did(signin_agent_call(context, "nbrowser_click", args, kTabSeconds), {"ok", "success", "changed"});
}

std::vector<Json> texts_in(const Json& list) {
  std::vector<Json> texts = list.items();
  std::erase_if(texts, [](const Json& item) { return !item.is_text(); });
  return texts;
}

/// One page after the other. Each step answers when the road ends there, and
/// nothing when the page was led on and has to be read again.
class PageDriver {
 public:
  PageDriver(const HandlerContext& context, const std::string& session_id, const std::optional<std::string>& method,
             const std::optional<std::string>& account)
      : context_(context), session_id_(session_id), method_(method), account_(account) {}

  Json drive() {
    for (int pass = 0; pass < kPasses; ++pass)
      if (std::optional<Json> end = pass_page(run_in_page(context_, session_id_, page_script("read_page.js", ""))))
        return *end;
    return stage("gave_up");
  }

 private:
  std::optional<Json> pass_page(const Json& page) {
    if (!page.is_object()) return stage("unreadable");
    if (page["signedIn"].is_true() || page["openProduct"].is_true()) return open_product();
    if (page["hasPassword"].is_true()) return stage("password_required", {}, {{"method", "password"}});
    return is_provider_host(page_host(page["url"].as_text())) ? choose_account(page) : choose_method(page);
  }

  Json open_product() {
    const bool clicked = click("open product");
    steps_.push_back(fill("signed in; clicked Open Product: {}", {clicked ? "true" : "false"}));
    return stage("signed_in", {}, {{"openProductClicked", clicked}});
  }

  std::optional<Json> choose_account(const Json& page) {
    const Json accounts = texts_in(page["accounts"]);
    if (!account_) return stage("account_choice_required", {{"accounts", accounts}});
    if (!click(*account_)) return stage("account_not_listed", {{"accounts", accounts}, {"wanted", *account_}});
    steps_.push_back("picked account " + *account_);
    sleep_secs(kProviderPause);
    return std::nullopt;
  }

  std::optional<Json> choose_method(const Json& page) {
    const Json methods = texts_in(page["methods"]);
    if (!method_) {
      const Json usual = Json::Array(std::begin(kSigninMethods), std::end(kSigninMethods));
      return stage("method_required", {{"methods", methods.empty() ? usual : methods}});
    }
    if (*method_ == "password") return go_to_password();

    const std::string label = "continue with " + *method_;
    if (method_clicks_ == kMostClicks)
      return stage("click_did_not_advance", {{"methods", methods}, {"wanted", *method_}});
    if (!click(label)) return stage("method_not_on_page", {{"methods", methods}, {"wanted", *method_}});
    ++method_clicks_;
    steps_.push_back("clicked '" + label + "'");
    sleep_secs(kPagePause);
    return std::nullopt;
  }

  std::optional<Json> go_to_password() {
    if (account_) {
      click("email");
      steps_.push_back("password route for " + *account_);
    }
    click("next");
    sleep_secs(kPagePause);
    return std::nullopt;
  }

  bool click(const std::string& label) { return click_page_label(context_, session_id_, label); }

  /// The answer. Its members stand before and after `steps` where callers know them.
  Json stage(const char* name, std::initializer_list<Json::Member> before_steps = {},
             std::initializer_list<Json::Member> after_steps = {}) const {
    Json end = Json::object({{"stage", name}});
    for (const auto& [key, value] : before_steps) end.set(key, value);
    end.set("steps", steps_);
    for (const auto& [key, value] : after_steps) end.set(key, value);
    end.set("_hint", signin_text("page", name));
    return end;
  }

  const HandlerContext& context_;
  const std::string& session_id_;
  const std::optional<std::string>& method_;
  const std::optional<std::string>& account_;
  int method_clicks_ = 0;
  std::vector<std::string> steps_;
};

/// "Keep me signed in" is what providers ask before.
bool says_signed_in(const std::string& page) {
  std::string text = lower(page);
  for (const char* other : {"keep me signed in", "stay signed in", "not signed in"})
    text = replace_all(text, other, "");
  return contains(text, "signed in");
}

}  // namespace

std::string page_host(std::string_view url) {
  constexpr std::string_view kScheme = "https://";
  if (!url.starts_with(kScheme)) return {};
  url.remove_prefix(kScheme.size());
  return std::string(url.substr(0, url.find_first_of("/?#")));
}

bool is_autodesk_host(std::string_view host) {
  // Browsers end a host at more characters than `page_host` does: "evil.example\@x.autodesk.com" is the first one.
  const bool is_plain = std::ranges::all_of(
      host, [](unsigned char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.'; });
  return is_plain && (host == "autodesk.com" || host.ends_with(".autodesk.com"));
}

bool is_provider_host(std::string_view host) {
  constexpr std::string_view kHosts[] = {"accounts.google.com", "appleid.apple.com", "login.live.com",
                                         "login.microsoftonline.com", "www.facebook.com"};
  return std::ranges::find(kHosts, host) != std::end(kHosts);
}

std::string page_script(std::string_view file, const std::string& argument) {
  const std::string_view function = trim(embedded_file(embedded_signin_files(), file));
  return "(" + std::string(function) + ")(" + argument + ")";
}

Json drive_signin_page(const HandlerContext& context, const std::string& session_id,
                       const std::optional<std::string>& method, const std::optional<std::string>& account) {
  return PageDriver(context, session_id, method, account).drive();
}

ProviderSignin continue_with_provider(const HandlerContext& context, const std::string& profile, const Json& tab_id,
                                      const std::optional<std::string>& account, const std::string& provider) {
  const std::string button = "Continue with " + provider;
  if (!click_text_in_tab(context, profile, tab_id, button))
    return {false,
            {py_str_literal(button) + " not on the page - this is probably NOT a fresh flow (a resumed flowId goes "
                                      "straight to the password screen)."}};
  ProviderSignin signin = {false, {"clicked " + py_str_literal(button)}};
  sleep_secs(kTabPause);
  if (account && click_text_in_tab(context, profile, tab_id, *account)) {
    signin.steps.push_back(fill("picked the {} account", {*account}));
    sleep_secs(kTabAccountPause);
  }

  const Json read = Json::object({{"profile", profile}, {"tabId", tab_id}, {"expression", kTabText}});
  const Json page = browser_eval_result(signin_agent_call(context, "nbrowser_eval", read, kTabSeconds));
  signin.done = says_signed_in(page.as_text());
  if (!signin.done) {
    signin.steps.push_back("did not reach the signed-in page; a provider password/2FA may be required");
    return signin;
  }
  signin.steps.push_back("provider returned 'You're signed in'");
  if (click_text_in_tab(context, profile, tab_id, "Open Product"))
    signin.steps.push_back("clicked 'Open Product' to hand the token to Fusion");
  return signin;
}
