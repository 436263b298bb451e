// The gates of the first-time demo. Where the user stands is read from Fusion and
// the cloud at every call, so a step that they finished by hand is simply passed.

#include "bridge/demo/staged_demo.h"

#include <algorithm>
#include <array>

#include "bridge/cloud/cloud.h"
#include "bridge/demo/demo.h"
#include "bridge/demo/texts.h"
#include "bridge/signin/signin.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/lifecycle/healing.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/start.h"
#include "core/system/clock.h"

namespace {

constexpr std::size_t kSampleHits = 5;
constexpr std::size_t kReasonChars = 220;
constexpr double kHandOverSeconds = 30;

/// At these stages fusion_signin's own answer says best what is to be done.
constexpr std::array<std::string_view, 4> kSigninStages = {"opened", "click_signin", "ask_profile", "open_failed"};

/// What keeps Fusion from being ready until the user has decided.
constexpr std::array<std::string_view, 4> kLeftToUser = {"addin_restart_required", "user_owns_restart",
                                                         "fusion_host_hung", "blocked_by_dialog"};

Json stop_at(const DemoCall& call, std::string_view stage, const Json& extra = {}) {
  return demo_stage_reply(call, stage, demo_text(stage, "narrate"), demo_text(stage, "hint"), extra);
}

Json still_waiting(const DemoCall& call, const Json& readiness) {
  const std::string reason = first_chars(readiness["_hint"].as_text(), kReasonChars);
  return demo_stage_reply(call, "waiting", demo_text("waiting", "narrate"),
                          fill(demo_text("waiting", "hint"), {reason}));
}

/// A Fusion that should long be up may never get ready by itself. The gates before a command see why, and ask the user.
Json wait_for_fusion(HandlerContext& context, const DemoCall& call, const Json& readiness) {
  Json reply = still_waiting(call, readiness);
  if (!readiness["running"].is_true() || fusion_starting_since(context)) return reply;
  const Json answer = context.addin("get_app_state");
  if (!std::ranges::count(kLeftToUser, answer["errorCode"].as_text())) return reply;
  reply.merge(answer);
  reply.set("screenshots", call.screenshots);  // those of a dialog have another form
  reply.set("narrate", answer["userMessage"].is_text() ? answer["userMessage"] : answer["error"]);
  return reply;
}

Json as_demo_stage(Json signin) {
  signin.set("demo", true);
  if (signin["done"].is_null()) signin.set("done", false);
  signin.set("_hint", fill(demo_text("signin", "delegated"), {signin["_hint"].as_text()}));
  return signin;
}

/// The browser is through a moment before Fusion has got the login from it.
Json readiness_after_signin(HandlerContext& context) {
  for (const double deadline = now_secs() + kHandOverSeconds;; sleep_secs(2)) {
    Json readiness = handle_readiness(context);
    if (!readiness["needsSignin"].is_true() || now_secs() >= deadline) return readiness;
  }
}

void search_sample(HandlerContext& context, DemoCall& call, const std::string& query) {
  const double started = now_secs();
  const Json answer =
      handle_aps_search(Json::object({{"query", query.empty() ? "board" : query}, {"limit", kSampleHits}}), context);
  if (answer["success"].is_false()) {
    call.steps.push_back(fill("APS sample search failed: {}", {answer["error"].as_text()}));
    return;
  }
  for (const Json& hit : answer["data"]["results"].items())
    if (call.cloud_sample.size() < kSampleHits)
      call.cloud_sample.push_back(Json::object({{"name", hit["name"]}, {"project", hit["projectName"]}}));
  call.steps.push_back(fill("APS sample search: {} hits in {}s",
                            {std::to_string(call.cloud_sample.size()), fixed_text(now_secs() - started, 1)}));
}

Json go_on_with_ready_fusion(const Json& args, HandlerContext& context, DemoCall& call) {
  call.steps.push_back("Fusion ready");
  const std::string query = text_arg(args, "query");
  const Json cloud = handle_aps_status(Json::object(), context)["data"];
  const bool configured = cloud["configured"].is_true(), signed_in = cloud["signedIn"].is_true();
  // `tokenLive` tells of the token before the status renewed it.
  if (configured && signed_in)
    search_sample(context, call, query);
  else if (trim(text_arg(args, "stage")) != "skip_aps")
    return stop_at(call, "aps_setup", Json::object({{"apsConfigured", configured}, {"apsSignedIn", signed_in}}));
  return demo_design_walk(context, call, query);
}

}  // namespace

Json demo_stage_reply(const DemoCall& call, std::string_view stage, std::string_view narrate, std::string_view hint,
                      const Json& extra) {
  Json reply = success({{"demo", true},
                        {"stage", stage},
                        {"done", stage == "done"},
                        {"steps", call.steps},
                        {"narrate", narrate},
                        {"screenshots", call.screenshots},
                        {"statusVerb", "fusion_demo"},
                        {"_hint", hint}});
  reply.merge(extra);
  return reply;
}

Json handle_demo_staged(const Json& args, HandlerContext& context) {
  DemoCall call;
  Json readiness = handle_readiness(context);
  if (!readiness["installed"].is_true()) return stop_at(call, "not_installed");

  if (!readiness["running"].is_true()) {
    call.steps.push_back("launched Fusion");
    handle_start(context);
    readiness = handle_readiness(context);
  }

  if (readiness["needsSignin"].is_true()) {
    const Json signin = handle_signin(Json::object({{"profile", args["signinProfile"]}}), context);
    if (std::ranges::count(kSigninStages, signin["stage"].as_text())) return as_demo_stage(signin);
    // With a warm browser session it gets all the way, and nobody is to be asked a second time.
    if (signin["done"].is_true()) readiness = readiness_after_signin(context);
    if (readiness["needsSignin"].is_true()) return demo_browser_signin(context, call);
    call.steps.push_back("signed in to Autodesk");
  }

  return readiness["ready"].is_true() ? go_on_with_ready_fusion(args, context, call)
                                      : wait_for_fusion(context, call, readiness);
}
