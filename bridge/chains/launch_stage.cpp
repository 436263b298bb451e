// The first stage of a chain, when the add-in is silent.

#include "bridge/chains/chain_stages.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/lifecycle/restart_policy.h"
#include "core/system/clock.h"

namespace {

constexpr double kUserSeconds = 1800;
constexpr double kLaunchSeconds = 240;

constexpr const char* kRestarting =
    "Fusion is open but its Zurn add-in is not answering - restarting Fusion (caller allowed it; only bridge documents "
    "are open)";
constexpr const char* kNotRestarting =
    "Fusion is open but its Zurn add-in is not answering - not restarting on my own (pass allowRestart:true with a "
    "reason, or restart yourself); {} unsaved document(s) look like the user's: {}";
constexpr const char* kRestartRefused =
    "Fusion is open but its Zurn add-in is not answering, and was not restarted: {}";
constexpr const char* kUserOwnsRestart =
    "You chose 'I'll handle it' on the restart notice, so nothing was restarted for you. Save and restart Fusion "
    "yourself, then start the import again.";
constexpr const char* kNobodyRestarted =
    "Fusion's add-in stayed silent for {} minutes and nobody restarted Fusion. Save and restart Fusion, then start the "
    "import again.";
constexpr const char* kLaunchTimeout = "Fusion did not become ready within {}s of the chain launching it.";

Json restart_info(ChainRunContext& run, bool notify_user) {
  return run.host.run_step("chain_addin_restart_info", Json::object({{"fireToast", notify_user}}), 30);
}

void start_fusion(ChainRunContext& run) {
  run.record.set("stageReason", "fusion_not_running");
  chain_stage_set(run, "launching Fusion (add-in loads at start)", "Starting Fusion and waiting for the Zurn add-in");
  run.host.run_step("start", Json::object({{"wait", true}}), 400);
}

/// False when the restart was refused to spare the user, or his work.
bool restart_fusion(ChainRunContext& run, const Json& info) {
  const std::string why = text_arg(run.args, "restartReason", "add-in not answering; caller passed allowRestart:true");
  run.record.merge(
      Json::object({{"restarts", Json::array({Json::object({{"at", now_secs()}, {"why", why}, {"kind", "fusion"}})})},
                    {"stageReason", "addin_not_answering"},
                    {"restartChoice", "auto"},
                    {"restartReason", "no unsaved user documents; open: " + json_text(info["openDocuments"])}}));
  chain_stage_set(run, kRestarting);
  const Json answer =
      run.host.run_step("restart_for_addin", Json::object({{"save", true}, {"auto", true}, {"wait", true}}), 900);
  Json& result = run.record.member("restartResult");
  for (const char* key : {"success", "error", "errorCode"}) result.set(key, answer[key]);
  // A silent add-in lists no documents, so it is the restart that finds unsaved work, and then refuses. If it has
  // restarted Fusion, its answer has `addinReady`.
  const bool refused = answer["success"].is_false() && !answer.contains("addinReady") &&
                       answer["errorCode"] != Json("restart_under_way");
  if (refused)
    for (const char* key : {"restarts", "restartChoice", "restartReason"}) run.record.erase(key);
  if (!answer["discarded"].empty())
    run.record.set("restartReason", "restartPolicy force; discarded: " + json_text(answer["discarded"]));
  chain_save(run);
  return !refused;
}

/// Shows the restart notice, and gives a caller who polls what it needs to ask the user itself.
void ask_user_to_restart(ChainRunContext& run, const std::vector<std::string>& unsaved) {
  run.record.set("stageReason", "addin_not_answering");
  const Json& refusal = run.record["restartResult"]["error"];
  chain_stage_set(run, refusal.is_text() ? fill(kRestartRefused, {refusal.as_text()})
                                         : fill(kNotRestarting, {std::to_string(unsaved.size()),
                                                                 first_chars(join(unsaved, ", "), 70)}));
  const Json info = restart_info(run, true);
  run.record.set("errorCode", "addin_restart_required");
  for (const char* key : {"userMessage", "documentsKnown", "openDocuments", "unsavedDocuments"})
    run.record.set(key, info[key]);
  run.record.set("remedyVerb", "fusion_restart_for_addin");
  run.record.set("notificationId", info["toast"]["id"]);
  chain_save(run);
}

bool wait_for_user(ChainRunContext& run) {
  for (const double deadline = now_secs() + kUserSeconds; now_secs() < deadline; sleep_secs(4)) {
    if (run.host.addin_app_state_ok()) {
      run.record.erase("errorCode");
      run.record.set("restartChoice", "restart");
      chain_save(run);
      return true;
    }
    if (user_holds_restart(run.host.settings_folder())) {
      chain_run_fail(run, "user_owns_restart", kUserOwnsRestart);
      return false;
    }
    if (chain_cancel_requested(run)) {
      chain_run_cancel(run, "waiting for a restart of Fusion", "Nothing was bound.");
      return false;
    }
  }
  chain_run_fail(run, "awaiting_user_restart", fill(kNobodyRestarted, {fixed_text(kUserSeconds / 60, 0)}));
  return false;
}

bool get_fusion_restarted(ChainRunContext& run) {
  const Json info = restart_info(run, false);
  const std::vector<std::string> unsaved = text_items(info["userUnsaved"]);
  if (unsaved.empty() && run.args["allowRestart"].is_true() && restart_fusion(run, info)) return true;
  ask_user_to_restart(run, unsaved);
  return wait_for_user(run);
}

bool addin_comes_up(ChainHost& host) {
  for (const double deadline = now_secs() + kLaunchSeconds; now_secs() < deadline; sleep_secs(5))
    if (host.addin_app_state_ok()) return true;
  return host.addin_app_state_ok();
}

}  // namespace

bool chain_launch_stage(ChainRunContext& run) {
  const bool is_loaded = run.host.addin_is_loaded();
  if (is_loaded)
    chain_stage_set(run, "waiting for Fusion, which is busy or asks something");
  else if (!run.host.fusion_running())
    start_fusion(run);
  else if (!get_fusion_restarted(run))
    return false;

  // Whatever the start or the restart answered: only the add-in's answer counts. Behind a Fusion that goes on being
  // busy, the next steps wait themselves, or tell what holds it up.
  if (!addin_comes_up(run.host) && !is_loaded) {
    const std::string problem = fill(kLaunchTimeout, {fixed_text(kLaunchSeconds, 0)});
    run.record.set("launch", plain_failure(problem));
    chain_run_fail(run, "launch_timeout", problem);
    return false;
  }
  chain_stage_done(run, "launch");
  return true;
}
