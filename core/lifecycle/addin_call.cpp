#include "core/lifecycle/addin_call.h"

#include <algorithm>
#include <array>

#include "core/answer_due.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_commands.h"
#include "core/channels/addin_files.h"
#include "core/channels/own_verbs.h"
#include "core/context.h"
#include "core/desktop/activity.h"
#include "core/desktop/assertions.h"
#include "core/desktop/dialog_owner.h"
#include "core/lifecycle/timeout_diagnosis.h"
#include "core/system/clock.h"

namespace {

constexpr double kDiagnosisSeconds = 20;
constexpr double kPutBackSeconds = 5;

/// An add-in older than the program refuses commands that it doesn't know: say so.
void explain_unknown_command(HandlerContext& context, Json& answer) {
  const std::string error = lower(text_member(answer, "error"));
  const std::array phrases = {"unknown command", "no such command", "not supported", "unsupported command"};
  if (std::none_of(phrases.begin(), phrases.end(), [&](const char* phrase) { return contains(error, phrase); })) return;
  const std::optional<Json> status = addin_status_get(context, 3);
  const Json* version = status ? status->find("version") : nullptr;
  const Json record = addin_status(version && version->is_text() ? std::optional(version->as_text()) : std::nullopt);
  if (!record["addinStale"].is_true()) return;
  answer.set("errorCode", "addin_stale");
  answer.set("_hint", record["_staleHint"]);
  for (const char* key : {"addinVersion", "expectedAddinVersion", "addinStale"}) answer.set(key, record[key]);
}

constexpr const char* kTimeIsUpError = "The time of fusion_{} is up, so its next step in Fusion was not begun.";
constexpr const char* kTimeIsUpHint =
    "Fusion or the desktop agent is slow: fusion_readiness tells more. What earlier steps did stays done, so look at "
    "the design and at the files before you post the verb again.";

Json step_after_time(HandlerContext& context, std::string_view command, const Json& args) {
  if (addin_command(command).puts_back) return addin_post(context, command, args, kPutBackSeconds);
  return failure("out_of_time", fill(kTimeIsUpError, {context.verb}), kTimeIsUpHint, {{"commandRan", false}});
}

/// The command's own time, or what the verb has left of its own. Some of that is for finding out what holds Fusion up.
double seconds_for(const HandlerContext& context, std::string_view command) {
  const double left = seconds_left(context);
  return std::min(addin_command(command).seconds, left - std::min(kDiagnosisSeconds, left / 2));
}

constexpr const char* kRunningError =
    "'{}' is still running in Fusion after its time of {}s, and goes on: what it does will be done.";
constexpr const char* kEndedError =
    "'{}' has ended in Fusion after its time of {}s: what it did is done, but its answer is lost.";
constexpr const char* kUnknownError =
    "'{}' gave no answer within its time of {}s: nobody can tell whether it was carried out.";
constexpr const char* kSentHint =
    "Do NOT post it again before you have looked: it may be done twice. Wait until fusion_readiness says ready, and "
    "read the document's state.";
constexpr const char* kNotRunHint = "Nothing of '{}' was run: it can be posted again.";

/// Null when nobody knows.
Json has_run(Fate fate) {
  if (fate == Fate::unknown) return {};
  return fate != Fate::not_run;
}

/// The connection broke, as when Fusion ends or somebody stops the add-in: the command may be done all the same.
Json tell_of_lost_answer(Json answer, Fate fate, std::string_view command) {
  answer.set("commandRan", has_run(fate));
  answer.set("errorCode", "addin_answer_lost");
  answer.set("_hint", fate == Fate::not_run ? fill(kNotRunHint, {command}) : kSentHint);
  return answer;
}

const char* late_command_error(Fate fate) {
  if (fate == Fate::running) return kRunningError;
  return fate == Fate::ended ? kEndedError : kUnknownError;
}

/// A caller posts a command again that was never run, or only reads. Another that outlasted its time would be done
/// twice.
Json tell_fate(Json diagnosis, Fate fate, std::string_view command, double seconds, bool only_reads) {
  if (diagnosis["restartAttempted"].is_true()) return diagnosis;  // what it did has gone with that Fusion
  diagnosis.set("commandRan", has_run(fate));
  if (fate == Fate::not_run) {
    diagnosis.set("_hint", trim(text_member(diagnosis, "_hint") + " " + fill(kNotRunHint, {command})));
    return diagnosis;
  }
  if (only_reads) return diagnosis;
  const Json why = diagnosis_code(diagnosis);
  diagnosis.set("why", why);
  diagnosis.set("errorCode", fate == Fate::running ? "command_still_running" : "command_outlasted_its_time");
  diagnosis.set("error", fill(late_command_error(fate), {command, std::to_string(static_cast<int>(seconds))}));
  const bool says_again = why == Json("dialog_expired_retry");
  diagnosis.set("_hint", trim(fill("{} {}", {kSentHint, says_again ? "" : text_member(diagnosis, "_hint")})));
  return diagnosis;
}

}  // namespace

Json addin_call(HandlerContext& context, std::string_view command, const Json& args, double timeout_seconds) {
  Json answer;
  {
    // The request leaves the in-flight list before its diagnosis runs, which would
    // otherwise take the command's own silence for a busy Fusion.
    const WorkInFusion work(context);
    const DialogWatch watch(context, command, timeout_seconds);
    answer = addin_post(context, command, args, timeout_seconds);
  }
  if (answer["notRun"].is_true()) answer.set("commandRan", false);  // another verb's command had the main thread
  if (addin_timed_out(answer) && context.program().gates.on_timeout) {
    // Who reads a board has posted no script.
    const std::string asked = context.only_reads ? context.verb : std::string(command);
    const bool only_reads = context.only_reads || addin_command(command).only_reads;
    Json diagnosis = context.program().gates.on_timeout(context, asked);
    return tell_fate(std::move(diagnosis), fate_of_command(context, answer), asked, timeout_seconds, only_reads);
  }
  if (addin_request_failed(answer) && answer.contains("requestId"))
    return tell_of_lost_answer(answer, fate_of_command(context, answer), command);
  if (!answer["success"].is_true()) explain_unknown_command(context, answer);
  return answer;
}

Json gated_addin_call(HandlerContext& context, std::string_view command, const Json& args) {
  const AddinGates& gates = context.program().gates;
  const std::string name(command);
  const auto send = [&] {
    if (time_is_up(context)) return step_after_time(context, command, args);
    const double arrived = now_secs();
    std::optional<Json> refusal = gates.before ? gates.before(context, name, args) : std::nullopt;
    const double sent = now_secs();
    context.addin_timing.before += sent - arrived;
    if (refusal) {
      refusal->set("commandRan", false);
      return *std::move(refusal);
    }
    if (time_is_up(context)) return step_after_time(context, command, args);
    note_callers_openings(context);
    const std::optional<ActivityBanner> banner = command_banner(context, command, args);
    Json answer = addin_call(context, command, args, seconds_for(context, command));
    context.addin_timing.addin += now_secs() - sent;
    return answer;
  };
  return gates.around ? gates.around(context, name, args, send) : send();
}
