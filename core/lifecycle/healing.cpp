/*
 * Answers how ready Fusion is, in a fixed order: gather the facts, mend what can be mended through
 * the sidecar, build the reply from the facts, and then act on what the reply decided, such as a
 * launch time to record or a restart. Whatever should influence the reply must therefore change
 * the facts before it is built. The signed-in user is looked up in the background and kept in the
 * lifecycle state, so he may appear only in a later answer. The comparing variant builds the same
 * kind of reply beside the sidecar's, but only lists the actions that would follow.
 */
#include "core/lifecycle/healing.h"

#include <array>

#include "core/background.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/channels/sidecar.h"
#include "core/context.h"
#include "core/desktop/assertions.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/fusion_options.h"
#include "core/desktop/rescued_work.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/hung_fusion.h"
#include "core/lifecycle/readiness_facts.h"
#include "core/lifecycle/restart_notice.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/state.h"
#include "core/log.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"

namespace {

/// What the two readiness answers must agree on.
constexpr std::array kCompared = {"installed", "installing", "running",      "ready",       "needsSignin",
                                  "updating",  "addinStale", "addinVersion", "lastReadyAt", "lastSignedInAt",
                                  "_hint",     "statusVerb", "kicadIngest"};

constexpr const char* kBehindDialogs =
    "A dialog is open in Fusion ({}), and Fusion may do nothing until it is answered: fusion_check_dialogs tells its "
    "text, its buttons and whose it is. {}";

Json ask_sidecar(HandlerContext& context, const char* verb, const Json& args = Json::object()) {
  return sidecar_forward_long(context.program(), verb, args, context.caller());
}

void learn_user(HandlerContext& context) {
  const Json script = Json::object({{"script", embedded_script("scripts/read_user.py")}});
  const Json answer = ask_sidecar(context, "fusion_run_modeling_script", script);
  const Json& found = answer["data"]["result"];
  LifecycleState& state = *context.program().lifecycle;
  if (found["user"].is_text()) {
    const std::lock_guard lock(state.mutex);
    state.user = Json::object({{"user", found["user"]}, {"userId", found["id"]}});
  }
  // Lowered after the user is stored, and also when none was found, so that a later readiness call
  // can try again.
  state.fetching_user = false;
}

std::optional<Json> known_user(HandlerContext& context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  return state.user;
}

void forget_user(HandlerContext& context) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.user.reset();
}

void start_learning_user(HandlerContext& context) {
  // exchange raises the flag and tells its old value in one step, so of two calls at the same time
  // only one starts the look-up.
  if (known_user(context) || context.program().lifecycle->fetching_user.exchange(true)) return;
  // The task gets its own copy of the context, as it may outlast the call that started it.
  in_background("look-up of the user", [own = context]() mutable { learn_user(own); });
}

void take_update(HandlerContext& context, ReadinessFacts& facts) {
  const Json answer = ask_sidecar(context, "apply_fusion_update");
  facts.update_offered = answer["offered"].is_true();
  // An update can be offered without having been applied; the button is noted only when it was.
  if (answer["applied"].is_true()) facts.update_button = text_member(answer, "button");
}

void heal(HandlerContext& context, ReadinessFacts& facts) {
  // A reported version shows that the add-in is up. Where it is missing or a sign-in is pending,
  // the work below goes to crash reports instead of updates.
  const bool serving = facts.installed && facts.running && facts.reported_addin_version && !facts.needs_signin;
  // Somebody else may sign in to the next Fusion, so the known user isn't kept beyond the end of
  // this one.
  if (!facts.running) return forget_user(context);
  if (serving) {
    take_update(context, facts);
    return start_learning_user(context);
  }
  const Json crash_reports = Json::object({{"categories", Json::array({"crash_report"})}});
  const Json answer = ask_sidecar(context, "dismiss_blocking_dialogs", crash_reports);
  // A count of -1 would turn into a huge number as std::size_t, so negative ones become 0 first.
  facts.crash_reports_cleared = static_cast<std::size_t>(std::max<std::int64_t>(answer["count"].as_int(), 0));
}

/// Whether Fusion has ended. Without its add-in nobody can tell scratch from the user's
/// work, the sidecar neither, so it is killed only where the policy gives work up.
bool end_through_sidecar(HandlerContext& context, bool may_kill) {
  // Only an explicit false counts as a failure to stop. The kill below is stricter and must report
  // true.
  if (!ask_sidecar(context, "stop")["success"].is_false()) return true;
  return may_kill && restart_policy(context.settings_dir()) == RestartPolicy::force &&
         ask_sidecar(context, "kill")["success"].is_true();
}

void restart_through_sidecar(HandlerContext& context, int attempt) {
  log_line(fill("add-in never came up; restarting Fusion (attempt {})", {std::to_string(attempt)}));
  in_background("restart through the sidecar", [own = context, attempt]() mutable {
    // Attempt 1 may only ask Fusion to stop; from attempt 2 on it may be killed too, if the policy
    // is `force`. If it hasn't ended, nothing is started beside it.
    if (!end_through_sidecar(own, attempt > 1)) return;
    sleep_secs(8);
    ask_sidecar(own, "start");
  });
}

// The orientation is looked up by the user's id, so it stays unset until the user is known.
void add_user(HandlerContext& context, ReadinessFacts& facts) {
  facts.fusion_user = known_user(context);
  if (facts.fusion_user)
    facts.modeling_orientation = modeling_orientation(context.host(), text_member(*facts.fusion_user, "userId"));
}

/// Work ends by itself, and a question doesn't.
void tell_of_dialogs(HandlerContext& context, Json& reply) {
  // Comes before the listing, so that a box settled here isn't reported as blocking.
  answer_error_boxes(context);
  const std::vector<Json> dialogs = certain_dialogs(context);
  if (dialogs.empty()) return;
  reply.set("blockingDialogs", dialogs);
  // The hint that the reply had so far becomes the end of the new one; setting the member alone
  // would lose it.
  reply.set("_hint", fill(kBehindDialogs, {dialog_names(dialogs), text_member(reply, "_hint")}));
}

}  // namespace

Json handle_readiness(HandlerContext& context) {
  ReadinessFacts facts = gather_readiness_facts(context);
  if (facts.can_restart || !facts.running) heal(context, facts);
  // Done before the reply is built, so that the reply doesn't count on a restart that is the
  // user's to decide.
  if (facts.can_restart && user_decides_on_restart(context)) facts.can_restart = false;
  add_user(context, facts);
  ReadinessReply result = readiness_reply(facts);
  (void)prefs_merge(context.settings_dir(), result.prefs);
  if (result.launch_seconds) timing_record(context.settings_dir(), "launch", *result.launch_seconds, "cold");
  // The restart runs in the background, so this answer still describes Fusion as it was before it.
  if (result.restart_attempt) restart_through_sidecar(context, *result.restart_attempt);
  result.reply.set("readinessOwner", "exe");
  if (result.silent) {
    // Runs in the background, because judging the silence can take 20 seconds and more, and this
    // answer shouldn't wait for it.
    look_after_silent_fusion(context);
    tell_of_dialogs(context, result.reply);
    advise_to_wait(context, result.reply);
  }
  tell_of_rescued_work(context, now_secs() - kRescuedWorkToldFor, result.reply);
  if (const auto warning = display_adapter_warning(context.host())) result.reply.set("displayWarning", *warning);
  return std::move(result.reply);
}

Json compare_readiness(HandlerContext& context, const Json& args) {
  Json answer = ask_sidecar(context, "fusion_readiness", args);
  // An answer that isn't an object has no members to compare, and goes back as it came.
  if (!answer.is_object()) return answer;
  // Gathered after the sidecar has answered, so something that changed in between also shows up as
  // a difference.
  const ReadinessReply own = readiness_reply(gather_readiness_facts(context));
  Json shadow = Json::object({{"shadow", true},
                              {"actions", Json::object({{"applyUpdateSilently", own.ready_advice},
                                                        {"healLaunch", own.restart_attempt},
                                                        {"recordLaunchSeconds", own.launch_seconds}})}});
  Json different = Json::array();
  for (const char* key : kCompared)
    if (!(answer[key] == own.reply[key])) different.push_back(key);
  answer.set("nativeReadiness", shadow.merge(own.reply));
  answer.set("shadowDiff", different);
  return answer;
}
