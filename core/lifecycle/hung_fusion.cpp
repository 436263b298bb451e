/*
 * Turns the verdict on a silent Fusion into an answer for the caller: wait while it may be
 * working, the report of a restart where the policy and the documents allow one, or word that the
 * user has been asked. His choice arrives later through a callback, which works from the verdict
 * kept with the question, long after the command was answered. The question, the look at his last
 * answer and the waiting for standing questions meet through one record name, so they must go on
 * sharing it.
 */
#include "core/lifecycle/hung_fusion.h"

#include <algorithm>
#include <mutex>

#include "core/background.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/owner_notification.h"
#include "core/desktop/user_question.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/hang.h"
#include "core/lifecycle/restart_policy.h"
#include "core/lifecycle/state.h"
#include "core/records/ledger.h"

namespace {

// The wording for one of the two moments at which silence is met: `working` while Fusion may be
// busy, `hung` after a restart was tried.
struct Texts {
  const char *working_error, *working_hint, *hung_error, *hung_hint;
};

// The {} in hung_error takes the seconds of silence. The 180s and 20s in the hints repeat
// kSilenceSeconds and the probe's time limit in hang.cpp, and have to change together with them.
constexpr Texts kBeforeCommand = {
    "Fusion's main thread is not answering right now - most likely WORKING on something heavy (a STEP import or save "
    "starves the add-in's probes), not hung.",
    "WAIT and re-poll; do not restart anything. The bridge only declares a real hang after 180s of continuous silence "
    "with Fusion idle (not using CPU), including a 20s probe - if that happens it restarts Fusion itself and says so. "
    "Where work would be lost, it asks the user first.",
    "Fusion 360 itself is NOT RESPONDING (hung host process, held {}s with the add-in refusing a 20s probe); the "
    "add-in cannot answer while it is.",
    "Do NOT hunt for a blocking dialog - there is not one. Nothing reaches Fusion over IPC while the host is hung. The "
    "bridge force-restarted it; poll fusion_readiness."};

// hung_error has no place for the seconds here; the caller of this answer gets the signals as a
// separate member.
constexpr Texts kAfterTimeout = {
    "Fusion's main thread is not answering right now - most likely WORKING on something heavy, not hung (the probes "
    "it starves are the very ones this gate reads).",
    "WAIT and re-poll. A real hang is only declared after 180s of continuous silence with Fusion idle (not using CPU), "
    "including a 20s probe, and then the bridge restarts Fusion itself. Where work would be lost, it asks the user "
    "first.",
    "Fusion 360 itself is NOT RESPONDING (the host process stopped pumping its message queue), so the add-in cannot "
    "answer.",
    "This is NOT a blocking dialog and NOT an add-in crash - do not go looking for a modal, there is not one. Nothing "
    "reaches Fusion over IPC while it is hung; only a restart clears it. The bridge already force-restarted it (kill + "
    "start) - poll fusion_readiness until ready:true."};

// The first {} takes the seconds, the second the names of the unsaved documents or kUnknown.
constexpr const char* kUsersError =
    "Fusion has not responded for {}s. Ending it may lose unsaved changes ({}), so that is the user's to decide: a "
    "notice asks him.";
constexpr const char* kUsersHint =
    "WAIT for the user's answer, and poll fusion_readiness: Fusion may also come back by itself. Only when he says so: "
    "fusion_kill, then fusion_start.";
constexpr const char* kUnknown = "Fusion has not told which";
constexpr const char* kPerhapsOthers = ", and perhaps others";
constexpr const char* kQuestion =
    "Fusion hasn't responded for {} minutes. It may still come back. Ending it may lose unsaved changes: {}.";
constexpr const char* kRecord = "hung_fusion_notice.json";
constexpr const char* kRestartId = "restart";
constexpr const char* kRestartButton = "End and restart Fusion";
constexpr const char* kWaitId = "wait";
constexpr const char* kWaitButton = "Keep waiting";
constexpr const char* kCameBackTitle = "Fusion has responded again";
constexpr const char* kCameBack =
    "So nothing was ended, and what is open there stays as it is. If it hangs again, you will be asked again.";
constexpr const char* kNotRestartedHint =
    "Nothing reaches Fusion until it runs again, and the bridge tried to restart it in vain. fusion_readiness tells "
    "how it stands; call fusion_start once it is closed. Why the restart failed: {}";
constexpr const char* kNotRestartedTitle = "Fusion could not be restarted";

/// He has said so, and Fusion hasn't answered since.
bool user_waits(HandlerContext& context) {
  const Json answer = last_answer(context, kRecord);
  // A choice counts by its id or by the words on the button. When either constant changes, an
  // answer recorded in the old form is no longer recognised.
  const bool waits = answer["choice"] == Json(kWaitId) || answer["choice"] == Json(kWaitButton);
  // If he chose to wait at 1,000 and the add-in answered at 1,200, his choice is used up, and the
  // next hang is judged afresh.
  return waits && !addin_has_answered_since(context, answer["at"].as_double());
}

// `force` goes ahead even if the user chose to wait. `automatic` needs both: no such choice, and
// nothing at stake. `ask` leaves every restart to him.
bool may_restart(HandlerContext& context) {
  switch (restart_policy(context.settings_dir())) {
    case RestartPolicy::force: return true;
    case RestartPolicy::automatic: return !user_waits(context) && nothing_is_at_stake(context);
    case RestartPolicy::ask: break;
  }
  return false;
}

std::string restart(HandlerContext& context, const Json& verdict) {
  // Written before the attempt, so the ledger has it even when the restart fails.
  ledger_append(context.settings_dir(), "hang_gate_kill",
                Json::object({{"heldSeconds", verdict["heldSeconds"]}, {"signals", verdict["signals"]}}));
  return restart_hung_fusion(context, verdict);
}

/// Done as he says, whatever else waits for Fusion, unless it has come back since he was asked.
void carry_out(HandlerContext& context, const UserAnswer& answer) {
  const Json &choice = answer.choice, &verdict = answer.about;
  ledger_append(context.settings_dir(), "hung_fusion_choice", Json::object({{"choice", choice}}));
  // Any other choice, such as to wait, ends here once it is in the ledger; user_waits finds it
  // through the record of the question.
  if (choice != Json(kRestartId) && choice != Json(kRestartButton)) return;
  // Counts from the time of the question, not of the click. Asked at 1,000, with an answer from
  // the add-in at 1,300 and a click at 1,400, nothing is ended and he is told why.
  if (hung_fusion_came_back(context, verdict, answer.asked_at)) return tell_user(context, kCameBackTitle, kCameBack);
  // may_restart isn't consulted here, since the click itself is the decision. No caller waits for
  // the result any more, so a failure goes to the user as a notice.
  if (const std::string problem = restart(context, verdict); !problem.empty())
    tell_user(context, kNotRestartedTitle, problem);
}

bool has_ghost_window(const Json& verdict) {
  return std::ranges::count(verdict["signals"].items(), Json("GhostWindow")) > 0;
}

Json leave_to_user(HandlerContext& context, const Json& verdict) {
  const std::vector<std::string> unsaved = unsaved_documents(context);
  const char* const others = documents_are_known(context) ? "" : kPerhapsOthers;
  // With "A" and "B" unsaved and the list not fully known, this gives "A, B, and perhaps others".
  // With no name at all, kUnknown stands alone.
  const std::string names = unsaved.empty() ? kUnknown : join(unsaved, ", ") + others;
  // Whole minutes, cut off and not rounded: 200 s gives 3.
  const std::string minutes = std::to_string(static_cast<int>(verdict["heldSeconds"].as_double() / 60));
  // The verdict goes along as `about`, because carry_out needs its process ids when the answer
  // comes.
  const UserQuestion question = {.record = kRecord,
                                 .title = "Fusion doesn't respond",
                                 .text = fill(kQuestion, {minutes, names}),
                                 .buttons = {{kRestartId, kRestartButton}, {kWaitId, kWaitButton}},
                                 .since = addin_answered_at(context),
                                 .about = verdict};
  const Json notice = ask_user(context, question, carry_out);
  return failure("fusion_host_hung", fill(kUsersError, {json_text(verdict["heldSeconds"]), names}), kUsersHint,
                 {{"hungSignals", verdict["signals"]},
                  {"ghostWindow", has_ghost_window(verdict)},
                  {"restartAttempted", false},
                  {"why", "hung_fusion_has_work"},
                  {"waitsFor", "the user's answer to a notice"},
                  {"toast", notice}});
}

// Which members the verdict has depends on its phase: heldSeconds comes with "suspect", keptBy
// with a long operation or use of the processor. The host counts as responding only in the phase
// "busy-not-hung".
Json answer_for_working_fusion(const Json& verdict, const Texts& texts) {
  return plain_failure(texts.working_error, {{"errorCode", "fusion_addin_busy"},
                                             {"hostResponding", verdict["phase"] == Json("busy-not-hung")},
                                             {"hungHeldSeconds", verdict["heldSeconds"]},
                                             {"keptBy", verdict["keptBy"]},
                                             {"_hint", texts.working_hint}});
}

Json answer_for_hung_fusion(HandlerContext& context, const Json& verdict, const Texts& texts) {
  if (!may_restart(context)) return leave_to_user(context, verdict);
  // Read before the restart, after which the documents of the ended Fusion may no longer be
  // listed.
  const std::vector<std::string> unsaved = unsaved_documents(context);
  const std::string problem = restart(context, verdict);
  // A failure even when the restart worked, since the command itself wasn't carried out.
  // restartAttempted is true either way, and the hint tells whether Fusion came up again.
  return plain_failure(fill(texts.hung_error, {json_text(verdict["heldSeconds"])}),
                       {{"errorCode", "fusion_host_hung"},
                        {"hungSignals", verdict["signals"]},
                        {"ghostWindow", has_ghost_window(verdict)},
                        {"restartAttempted", true},
                        {"unsavedDocuments", unsaved.size()},
                        {"unsavedDocumentNames", unsaved},
                        {"_hint", problem.empty() ? texts.hung_hint : fill(kNotRestartedHint, {problem})}});
}

}  // namespace

// Returns nothing only for "pumping", when no hang stands in the way. It is more than a check: on
// a confirmed hang it restarts Fusion or asks the user before it returns.
std::optional<Json> refuse_silent_fusion(HandlerContext& context, Met met) {
  const Texts& texts = met == Met::before_command ? kBeforeCommand : kAfterTimeout;
  const Json verdict = hang_verdict(context);
  if (verdict["hung"].is_true()) return answer_for_hung_fusion(context, verdict, texts);
  return hang_may_be_work(verdict) ? std::optional(answer_for_working_fusion(verdict, texts)) : std::nullopt;
}

void look_after_silent_fusion(const HandlerContext& context) {
  in_background("look after a silent Fusion", [own = context]() mutable {
    // Readiness is polled again and again, and each silent answer starts such a task. One that
    // finds another at work leaves at once; if it waited for its turn, the tasks would pile up
    // behind a slow probe.
    const std::unique_lock turn(own.program().lifecycle->looking_after_silence, std::try_to_lock);
    if (turn) (void)refuse_silent_fusion(own, Met::before_command);
  });
}

// Uses the same record and callback as ask_user above, so a choice that arrives this way is
// carried out just like any other.
void await_hang_choices(HandlerContext& context) { await_standing_questions(context, kRecord, carry_out); }
