// Signing in to the cloud: the user approves in a browser, which comes back to a page
// of this program (signin_callback.h). The organisation's application has no secret;
// what proves that the code is ours is the verifier, which never leaves the program
// before the exchange.

#include "bridge/cloud/cloud.h"
#include "bridge/signin/consent_page.h"
#include "bridge/signin/signin.h"
#include "bridge/signin/signin_browser.h"
#include "bridge/signin/signin_callback.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/channels/agent_client.h"
#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/state.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "os-win/programs.h"

namespace {

constexpr double kPreflightSeconds = 8;
constexpr double kProbeSeconds = 30;
constexpr std::size_t kShownOfClientId = 8;
constexpr std::size_t kShownOfError = 120;

Json not_configured(const HandlerContext& context) {
  return plain_failure("No APS Client ID configured.",
                       {{"errorCode", "aps_not_configured"},
                        {"orgSettingsCommand", "zurn-wiki settings get <org> autodesk-aps"},
                        {"_hint", fill(cloud_hint_text("no_application"), {context.addresses().cloud.applications,
                                                                           join(aps_redirect_uris(context), ", ")})}});
}

Json ports_busy(const HandlerContext& context) {
  std::vector<std::string> ports;
  for (const int port : context.addresses().cloud.signin_ports) ports.push_back(std::to_string(port));
  return plain_failure("All callback ports busy on this machine: [" + join(ports, ", ") + "]",
                       {{"_hint",
                         "Close whatever is holding these ports, or a sign-in is already in progress. These are only "
                         "bound for ~10 min during sign-in."}});
}

std::string authorization_url(const HandlerContext& context, const PendingSignin& signin,
                              const std::string& client_id) {
  return context.addresses().cloud.services + "/authentication/v2/authorize?" +
         query_string({{"response_type", "code"},
                       {"client_id", client_id},
                       {"redirect_uri", signin.redirect_uri},
                       {"scope", "data:read data:write data:create"},
                       {"code_challenge", base64url_encode(sha256(signin.verifier))},
                       {"code_challenge_method", "S256"},
                       {"state", signin.state}});
}

/// The sign-in whose page still waits: it is opened again, so that an approval in either window counts.
std::optional<PendingSignin> take_up_again(const HandlerContext& context) {
  CloudState& cloud = *context.program().cloud;
  const std::lock_guard lock(cloud.mutex);
  if (!cloud.signin || cloud.signin->done || now_secs() - cloud.signin->started_at > kSigninPatience - 30) return {};
  cloud.signin->started_at = now_secs();
  return cloud.signin;
}

void set_pending(const HandlerContext& context, std::optional<PendingSignin> signin) {
  CloudState& cloud = *context.program().cloud;
  const std::lock_guard lock(cloud.mutex);
  cloud.signin = std::move(signin);
}

/// Nothing when no port is free for the page that the browser comes back to.
std::optional<PendingSignin> new_signin(const HandlerContext& context) {
  auto callback = std::make_unique<SigninCallback>(context);
  if (callback->port() == 0) return std::nullopt;
  PendingSignin signin;
  signin.verifier = base64url_encode(random_bytes(48));
  signin.state = base64url_encode(random_bytes(12));
  signin.redirect_uri = callback->redirect_uri();
  signin.started_at = now_secs();
  set_pending(context, signin);
  in_background("sign-in callback", [callback = std::move(callback)] { callback->run(); });
  return signin;
}

std::string port_of(const PendingSignin& signin) {
  const std::string_view after_host = std::string_view(signin.redirect_uri).substr(signin.redirect_uri.rfind(':') + 1);
  return std::string(after_host.substr(0, after_host.find('/')));
}

/// The user would only see an error page before any login.
bool application_lost_its_product(const std::string& auth_url) {
  const HttpAnswer answer = http_get(auth_url, kPreflightSeconds);
  if (answer.status == 0 || (answer.status >= 300 && answer.status < 400)) return false;
  return contains(answer.body, "AUTH-001") ||
         contains(ascii_lower(answer.body), "does not have access to the api product");
}

Json missing_product(const HandlerContext& context, const std::string& auth_url, const std::string& client_id) {
  const std::string& applications = context.addresses().cloud.applications;
  return plain_failure(
      "APS AUTH-001: the app's Client ID does not have access to the Data Management API product.",
      {{"errorCode", "aps_app_missing_product"},
       {"authUrl", auth_url},
       {"appManagementUrl", applications},
       {"clientId", client_id},
       {"recoverable", true},
       {"_hint", fill(cloud_hint_text("product_lost"), {first_chars(client_id, kShownOfClientId), applications})}});
}

/// Whether the browser extension is there; the sign-in works without it.
Json extension_probe(const HandlerContext& context) {
  const Json answer = kelo_post("nbrowser_readiness", Json::object(), context.caller(), kProbeSeconds).value_or_null();
  if (!answer.contains("ready"))
    return Json::object(
        {{"known", false},
         {"note", "could not probe ZBE (verb missing or CLI too old); the extension-free path does not need it"}});
  const auto list = [&](const char* key) { return answer[key].is_array() ? answer[key] : Json::array(); };
  return Json::object({{"known", true},
                       {"ready", answer["ready"]},
                       {"extensionConnected", answer["extensionConnected"]},
                       {"profiles", list("profiles")},
                       {"chromeInstalled", answer["chromeInstalled"]},
                       {"extensionStale", answer["extensionStale"]},
                       {"staleProfiles", list("staleProfiles")}});
}

/// How the consent page was opened.
struct Opened {
  std::string via = "none_use_extension";
  Json browser;         // the program that was started
  Json extension_free;  // what the desktop agent said

  explicit operator bool() const { return via != "none_use_extension"; }
};

Json specified_browser(const Json& args) {
  return Json::object({{"name", arg_str(args, {"browser", "name"})},
                       {"exe", args["exe"]},
                       {"profileDir", args["profileDir"]},
                       {"newWindow", opens_new_window(args)}});
}

bool start_browser(const Json& browser, const std::string& auth_url) {
  const std::string& exe = browser["exe"].as_text();
  std::error_code error;
  if (exe.empty() || !std::filesystem::exists(exe, error)) return false;
  ProgramStart start;
  start.command = {exe};
  if (const std::string& profile = browser["profileDir"].as_text(); !profile.empty())
    start.command.push_back("--profile-directory=" + profile);
  if (!browser["newWindow"].is_false()) start.command.emplace_back("--new-window");
  start.command.push_back(auth_url);
  return start_program(start).pid != 0;
}

Opened open_page(HandlerContext& context, const Json& args, const std::string& auth_url) {
  const auto folder = aps_dir(context);
  const bool specified = !text_arg(args, "exe").empty();
  const std::optional<Json> remembered = signin_browser_read(folder);
  const Json browser = specified ? specified_browser(args) : remembered.value_or(Json());

  if (start_browser(browser, auth_url)) {
    signin_browser_write(folder, browser);
    return {specified ? "specified_browser" : "remembered_browser",
            Json::object({{"name", browser["name"]}, {"exe", browser["exe"]}, {"profileDir", browser["profileDir"]}}),
            {}};
  }
  if (args["allowDefaultBrowser"].is_true() && !remembered) {
    const Json page =
        Json::object({{"url", auth_url}, {"reason", "open the Autodesk consent so cloud search can be signed in"}});
    if (agent_refused(signin_agent_call(context, "desktop_open_url", page, kProbeSeconds))) return {};
    return {"os_default_browser", {}, {}};
  }
  Opened opened;
  opened.extension_free = open_consent_page(context, auth_url, args["profile"]);
  if (opened.extension_free["launched"].is_true()) opened.via = "os_window_extension_free";
  return opened;
}

std::string next_step_hint(const Opened& opened, const std::string& port) {
  if (opened.via == "os_default_browser") return cloud_hint_text(opened.via);
  if (!opened.browser.is_null()) {
    const std::string profile = opened.browser["profileDir"].as_text();
    return fill(cloud_hint_text("own_browser"),
                {text_member(opened.browser, "name", "cached") + (profile.empty() ? "" : "/" + profile), port});
  }
  std::string about;  // where the page is, or why it isn't open
  const std::string& error = opened.extension_free["error"].as_text();
  if (opened)
    about = text_member(opened.extension_free, "where", "the user's browser profile");
  else if (!error.empty())
    about = ": " + first_chars(error, kShownOfError);
  return fill(cloud_hint_text(opened.via), {about, port}) + cloud_hint_text("optional_extension");
}

Json next_steps(const Opened& opened, const Json& extension) {
  if (opened) return cloud_hint("steps_opened");
  Json steps = cloud_hint("steps_not_opened");
  if (extension["known"].is_true() && !extension["extensionConnected"].is_true())
    steps.push_back(cloud_hint("step_extension"));
  return steps;
}

}  // namespace

Json handle_aps_signin(const Json& args, HandlerContext& context) {
  const std::string client_id = aps_client_id(aps_dir(context));
  if (client_id.empty()) return not_configured(context);

  std::optional<PendingSignin> waiting = take_up_again(context);
  if (!waiting) waiting = new_signin(context);
  if (!waiting) return ports_busy(context);
  const PendingSignin& signin = *waiting;

  const std::string auth_url = authorization_url(context, signin, client_id);
  if (application_lost_its_product(auth_url)) {
    set_pending(context, {});  // which ends the callback page
    return missing_product(context, auth_url, client_id);
  }
  const Json extension = extension_probe(context);
  const Opened opened = open_page(context, args, auth_url);
  return Json::object({{"success", true},
                       {"output", std::string("Autodesk sign-in started. ") +
                                      (opened ? "Approve access in the opened browser, then call fusion_aps_status."
                                              : "Open authUrl in the user's real browser (new window) to approve.")},
                       {"data", Json::object({{"authUrl", auth_url},
                                              {"redirectUri", signin.redirect_uri},
                                              {"openedVia", opened.via},
                                              {"openedBrowser", opened.browser},
                                              {"needsExtensionOpen", !opened},
                                              {"_surfaceOptions", cloud_hint("surface_options")}})},
                       {"extensionFree", opened.extension_free},
                       {"errorCode", opened ? Json() : Json("browser_open_failed")},
                       {"zbe", extension},
                       {"setupChain", next_steps(opened, extension)},
                       {"_hint", next_step_hint(opened, port_of(signin))}});
}
