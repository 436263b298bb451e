// The first half of fusion_signin: a running Fusion and a fresh sign-in request.
// Fusion lets a request expire after about two minutes, so it is pressed for and
// caught here, without a round to the caller.

#include <algorithm>

#include "bridge/signin/signin.h"
#include "bridge/signin/signin_button.h"
#include "bridge/signin/signin_profile.h"
#include "bridge/signin/signin_run.h"
#include "bridge/signin/texts.h"
#include "core/base/arguments.h"
#include "core/base/ignored_arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/healing.h"
#include "core/lifecycle/kill.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/stop.h"
#include "core/system/clock.h"

namespace {

constexpr int kLaunchSeconds = 120;
constexpr double kProfilesSeconds = 40, kVisitSeconds = 32;
constexpr std::int64_t kExpired = 150;      // older requests are refused
constexpr std::int64_t kWorthTaking = 140;  // and what is taken now has to last a while

std::optional<std::string> method_arg(const Json& args) {
  const std::string method = word_arg(args, "method", {std::begin(kSigninMethods), std::end(kSigninMethods)});
  return method.empty() ? std::nullopt : std::optional(method);
}

std::optional<std::string> account_arg(const Json& args) {
  const std::string account(trim(text_arg(args, "account")));
  if (contains(account, "@")) return account;
  if (!account.empty()) ignore_argument("account", account);
  return std::nullopt;
}

/// Method and profile are those of the last time unless the caller names others. The account isn't: which one to press
/// at the provider is asked.
SigninRun read_choices(const Json& args, HandlerContext& context) {
  SigninRun run;
  run.method = load_signin_method(context);
  run.profile = load_signin_profile(context);
  run.account = account_arg(args);
  if (const std::optional<std::string> method = method_arg(args)) {
    run.method = method;
    save_signin_method(context, *method, run.account);
  }
  if (const std::string profile = text_arg(args, "profile"); !profile.empty()) {
    run.profile = profile;
    save_signin_profile(context, profile);
  }
  return run;
}

void launch(HandlerContext& context, std::vector<std::string>& steps) {
  steps.push_back("Fusion was not running - launching it (background) as part of sign-in");
  const Json launch = handle_start(context);
  // A signed-out Fusion counts as a failed start there, and is what is wanted here.
  if (launch["success"].is_false() && !launch["needsSignin"].is_true())
    steps.push_back(fill("launch failed: {}", {first_chars(json_text(launch["error"]), 80)}));
}

/// Fusion's process runs long before it shows whether somebody is signed in.
bool is_starting(const Json& readiness) {
  if (readiness["needsSignin"].is_true() || readiness["ready"].is_true()) return false;
  return !readiness["running"].is_true() || readiness.contains("progress");
}

/// Fusion's readiness; a closed Fusion is started, and one that has only just begun is waited for.
Json started_fusion(HandlerContext& context, std::vector<std::string>& steps) {
  Json readiness = handle_readiness(context);
  const bool runs = readiness["running"].is_true();
  if (!runs) launch(context, steps);
  const double deadline = (runs ? fusion_starting_since(context).value_or(0) : now_secs()) + kLaunchSeconds;
  while (is_starting(readiness) && now_secs() < deadline) {
    sleep_secs(8);
    readiness = handle_readiness(context);
  }
  return readiness;
}

std::vector<Json> browser_profiles(const HandlerContext& context) {
  const Json answer = signin_agent_call(context, "nbrowser_profiles", Json::object(), kProfilesSeconds);
  std::vector<Json> profiles = agent_data(answer)["profiles"].items();
  std::erase_if(profiles, [](const Json& profile) { return profile["profile"].as_text().empty(); });
  return profiles;
}

/// Presses Sign In and waits for the page that Fusion then opens in some browser.
std::vector<OAuthVisit> request_signin(const Json& args, HandlerContext& context, std::vector<std::string>& steps) {
  const ClickOutcome click = click_fusion_signin(context);
  steps.push_back(click.clicked ? "clicked Fusion 'Sign In' for the user"
                                : fill("could not click Fusion 'Sign In' ({})", {click.why}));
  const std::int64_t asked = int_arg(args, "waitSec");
  const double deadline = now_secs() + (asked > 0 ? static_cast<double>(asked) : kVisitSeconds);
  while (true) {
    std::vector<OAuthVisit> visits = recent_fusion_oauth_visits(context);
    if (!visits.empty() && visits.front().age_secs <= kWorthTaking) return visits;
    if (now_secs() >= deadline) return visits;
    sleep_secs(2);
  }
}

/// Only a Fusion that shows nothing but its sign-in is restarted: there is no work in it.
bool may_restart_fusion(const Json& args, HandlerContext& context, const SigninRun& run) {
  if (!run.method || !args["_freshRetry"].is_null()) return false;
  std::optional<std::string> problem;
  const std::vector<Json> dialogs = detect_blocking_dialogs(context, &problem);
  // The sign-in screen itself counts as a dialog.
  const bool blocked =
      std::ranges::any_of(dialogs, [](const Json& dialog) { return dialog["category"] != Json("signin_required"); });
  return !blocked && !problem && fusion_windows(context).signing_in && !refuse_beside_second_fusion(context);
}

/// The whole sign-in once more, with a restarted Fusion; nothing when Fusion may have unsaved work after all.
std::optional<Json> retry_with_fresh_request(const Json& args, HandlerContext& context, std::int64_t age) {
  const FusionProcesses processes = fusion_processes(context);
  const Stop stop = stop_fusion(context);
  if (stop.outcome == StopOutcome::unsaved_work) return std::nullopt;
  if (stop.reply["success"].is_false()) {
    // No document is open before the sign-in.
    if (!stop.nothing_at_risk && !fusion_windows(context).signing_in) return std::nullopt;
    kill_fusion(context, processes);
  }
  sleep_secs(3);
  handle_start(context);

  Json again = args.is_object() ? args : Json::object();
  again.set("_freshRetry", true);
  Json reply = handle_signin(again, context);
  if (reply["stepsBefore"].is_array()) {
    Json::Array& steps = reply.member("stepsBefore").mutable_items();
    steps.insert(steps.begin(), fill("the pending sign-in request was {}s old (expired); restarted Fusion at its "
                                     "sign-in screen for a fresh one",
                                     {std::to_string(age)}));
  }
  return reply;
}

Json launch_failed(const SigninRun& run) {
  return Json::object(
      {{"success", false},
       {"stage", "launch_failed"},
       {"done", false},
       {"steps", run.steps},
       {"error", fill("Fusion did not come up within {}s of launch.", {std::to_string(kLaunchSeconds)})},
       {"_hint", "Check fusion_readiness; the box may be mid-update. Retry fusion_signin."},
       {"statusVerb", "fusion_readiness"}});
}

Json already_signed_in(const SigninRun& run, bool ready) {
  return success({{"stage", "already"},
                  {"done", true},
                  {"steps", run.steps},
                  {"narrate", "Fusion is already signed in."},
                  {"_hint", fill("Already signed in (ready:{}). Nothing to do.", {py_literal(ready)})},
                  {"statusVerb", "fusion_signin"}});
}

Json no_request_yet(const SigninRun& run) {
  return success({{"stage", "click_signin"},
                  {"done", false},
                  {"steps", run.steps},
                  {"narrate", signin_text("click_signin", "narrate")},
                  {"_hint", signin_text("click_signin", "hint")},
                  {"statusVerb", "fusion_signin"}});
}

Json request_expired(const SigninRun& run) {
  return success({{"stage", "stale"},
                  {"done", false},
                  {"steps", run.steps},
                  {"signinAuthUrl", run.visit.url},
                  {"signinAgeSec", run.visit.age_secs},
                  {"_hint", fill(signin_texts("stale").text(), {std::to_string(run.visit.age_secs)})},
                  {"statusVerb", "fusion_signin"}});
}

}  // namespace

Json handle_signin(const Json& args, HandlerContext& context) {
  SigninRun run = read_choices(args, context);
  const Json readiness = started_fusion(context, run.steps);
  if (!readiness["running"].is_true()) return launch_failed(run);
  if (!readiness["needsSignin"].is_true()) return already_signed_in(run, readiness["ready"].is_true());

  run.profiles = browser_profiles(context);
  std::vector<OAuthVisit> visits = recent_fusion_oauth_visits(context);
  const bool has_fresh = !visits.empty() && visits.front().age_secs <= kExpired;
  if (!has_fresh && flag_arg(args, "auto", true)) visits = request_signin(args, context, run.steps);
  if (visits.empty()) return no_request_yet(run);

  run.visit = visits.front();
  const std::int64_t age = run.visit.age_secs;
  run.steps.push_back(fill("captured Fusion OAuth URL from {} profile '{}' ({}s old)",
                           {run.visit.browser, run.visit.source_profile_dir, std::to_string(age)}));
  if (age <= kExpired) return finish_with_visit(context, args, std::move(run));
  if (may_restart_fusion(args, context, run))
    if (std::optional<Json> reply = retry_with_fresh_request(args, context, age)) return *reply;
  return request_expired(run);
}
