#include "core/lifecycle/hung_fusion.h"

#include <algorithm>

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/user_question.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/hang.h"
#include "core/lifecycle/restart_policy.h"
#include "core/records/ledger.h"

namespace {

constexpr const char* kWorkingError =
    "Fusion's main thread is not answering right now - most likely WORKING on something heavy (a STEP import or save "
    "starves the add-in's probes), not hung.";
constexpr const char* kWorkingHint =
    "WAIT and re-poll; do not restart anything. The bridge only declares a real hang after 180s of continuous silence "
    "with Fusion idle (not using CPU), including a 20s probe. Then it restarts Fusion itself where nothing is lost, or "
    "asks the user, and says so.";
constexpr const char* kHungError =
    "Fusion 360 itself is NOT RESPONDING (hung host process, held {}s with the add-in refusing a 20s probe); the "
    "add-in cannot answer while it is.";
constexpr const char* kHungHint =
    "Do NOT hunt for a blocking dialog - there is not one. Nothing reaches Fusion over IPC while the host is hung. The "
    "bridge force-restarted it; poll fusion_readiness.";
constexpr const char* kUsersError =
    "Fusion has not responded for {}s. Ending it may lose unsaved changes ({}), so that is the user's to decide: a "
    "notice asks him.";
constexpr const char* kUsersHint =
    "WAIT for the user's answer, and poll fusion_readiness: Fusion may also come back by itself. Only when he says so: "
    "fusion_kill, then fusion_start.";
constexpr const char* kUnknown = "Fusion has not told which";
constexpr const char* kQuestion =
    "Fusion hasn't responded for {} minutes. It may still come back. Ending it may lose unsaved changes: {}.";
constexpr const char* kRestartId = "restart";
constexpr const char* kRestartButton = "End and restart Fusion";

bool may_restart(HandlerContext& context) {
  const std::string policy = restart_policy(context.settings_dir());
  return policy == "force" || (policy == "auto" && nothing_is_at_stake(context));
}

void restart(HandlerContext& context, const Json& verdict) {
  ledger_append(context.settings_dir(), "hang_gate_kill",
                Json::object({{"heldSeconds", verdict["heldSeconds"]}, {"signals", verdict["signals"]}}));
  restart_hung_fusion(context, verdict);
}

void carry_out(HandlerContext& context, const Json& choice) {
  ledger_append(context.settings_dir(), "hung_fusion_choice", Json::object({{"choice", choice}}));
  if (choice != Json(kRestartId) && choice != Json(kRestartButton)) return;
  // It may have come back while he read.
  if (const Json verdict = hang_gate(context); verdict["hung"].is_true()) restart(context, verdict);
}

Json leave_to_user(HandlerContext& context, const Json& verdict, const std::vector<std::string>& unsaved) {
  const std::string names = unsaved.empty() ? kUnknown : join(unsaved, ", ");
  const std::string minutes = std::to_string(static_cast<int>(verdict["heldSeconds"].as_double() / 60));
  const UserQuestion question = {.record = "hung_fusion_notice.json",
                                 .title = "Fusion doesn't respond",
                                 .text = fill(kQuestion, {minutes, names}),
                                 .buttons = {{kRestartId, kRestartButton}, {"wait", "Keep waiting"}}};
  const Json notice = ask_user(
      context, question, [](HandlerContext& own, const std::string&, const Json& choice) { carry_out(own, choice); });
  return failure("hung_fusion_has_work", fill(kUsersError, {json_text(verdict["heldSeconds"]), names}), kUsersHint,
                 {{"unsavedDocuments", unsaved},
                  {"hungSignals", verdict["signals"]},
                  {"restartAttempted", false},
                  {"waitsFor", "the user's answer to a notice"},
                  {"toast", notice}});
}

Json answer_for_working_fusion(const Json& verdict) {
  return plain_failure(kWorkingError, {{"errorCode", "fusion_addin_busy"},
                                       {"hostResponding", verdict["phase"] == Json("busy-not-hung")},
                                       {"hungHeldSeconds", verdict["heldSeconds"]},
                                       {"keptBy", verdict["keptBy"]},
                                       {"_hint", kWorkingHint}});
}

Json answer_for_hung_fusion(HandlerContext& context, const Json& verdict) {
  const std::vector<std::string> unsaved = unsaved_documents(context);
  if (!may_restart(context)) return leave_to_user(context, verdict, unsaved);
  restart(context, verdict);
  return plain_failure(fill(kHungError, {json_text(verdict["heldSeconds"])}),
                       {{"errorCode", "fusion_host_hung"},
                        {"unsavedDocuments", unsaved},
                        {"hungSignals", verdict["signals"]},
                        {"ghostWindow", std::ranges::count(verdict["signals"].items(), Json("GhostWindow")) > 0},
                        {"restartAttempted", true},
                        {"_hint", kHungHint}});
}

}  // namespace

std::optional<Json> refuse_silent_fusion(HandlerContext& context) {
  const Json verdict = hang_gate(context);
  if (verdict["hung"].is_true()) return answer_for_hung_fusion(context, verdict);
  return hang_may_be_work(verdict) ? std::optional(answer_for_working_fusion(verdict)) : std::nullopt;
}
