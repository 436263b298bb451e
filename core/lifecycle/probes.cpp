/*
 * Asks the add-in short questions and builds the two refusals for a command that cannot run. The
 * yes-or-no checks stack up: a single look at health, a single command carried out, and loops that
 * repeat either one with pauses. The refusals are plain Json in the shape of a failed command,
 * with an error code, an error text and a hint. The only state changed here is the time of the
 * last busy note, kept in the program's shared LifecycleState under its mutex.
 */
#include "core/lifecycle/probes.h"

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/lifecycle/state.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kNoteEverySeconds = 60;
constexpr const char* kSigninError =
    "Fusion is at the Autodesk sign-in screen ({}), so the add-in is not loaded yet and '{}' cannot run. This is NOT "
    "an add-in fault and NOT a hang.";
constexpr const char* kSigninHint =
    "Do NOT restart Fusion and do NOT diagnose the add-in: nothing loads until the user is signed in. Drive the "
    "sign-in with the fusion-autodesk-signin skill (fusion_signin), or ask the user to sign in, then poll "
    "fusion_readiness until needsSignin is false and ready is true, and retry this verb.";

/// Callers poll, so one line a minute is enough.
bool is_time_for_a_note(LifecycleState& state) {
  // The lock covers both the comparison and the new time, so two threads polling at once cannot
  // both write a line for the same minute.
  const std::lock_guard lock(state.mutex);
  const double now = now_secs();
  if (now - state.busy_noted_at <= kNoteEverySeconds) return false;
  state.busy_noted_at = now;
  return true;
}

}  // namespace

bool fusion_is_running(HandlerContext& context) { return !context.host().fusion_pids().empty(); }

// A failed look is followed by a second's sleep, the last one too: with 3 attempts a silent add-in
// costs at least 3 seconds plus the looks themselves. With 0 attempts nothing is asked and the
// answer is false.
bool addin_health_wait(HandlerContext& context, int attempts) {
  for (int i = 0; i < attempts; ++i) {
    if (addin_health(context, 1)) return true;
    sleep_secs(1);
  }
  return false;
}

std::optional<Json> addin_busy_status(HandlerContext& context) {
  std::optional<Json> status = addin_status_get(context, 3);
  return status && (*status)["busy"].is_true() ? status : std::nullopt;
}

bool addin_app_state_quick(HandlerContext& context) {
  return addin_probe(context, "get_app_state", Json::object(), 6)["success"].is_true();
}

// Pauses lie only between the questions: 3 times with a pause of 2 seconds sleeps 4 seconds in
// all. The first failure ends the streak at once, and 0 times counts as passed.
bool addin_app_state_streak(HandlerContext& context, int times, double pause_seconds) {
  for (int i = 0; i < times; ++i) {
    if (i > 0) sleep_secs(pause_seconds);
    if (!addin_app_state_quick(context)) return false;
  }
  return true;
}

Json addin_busy_reply(HandlerContext& context, std::string_view refused_command, const Json& evidence) {
  // Only the ledger line is limited to one a minute; the caller gets the full refusal each time.
  if (is_time_for_a_note(*context.program().lifecycle))
    ledger_append(context.settings_dir(), "addin_busy_not_restarted",
                  Json::object({{"forCommand", refused_command}, {"evidence", evidence}}));
  return Json::object(
             {{"success", false},
              {"errorCode", "fusion_addin_busy"},
              {"hostResponding", true},
              {"addinLoaded", true},
              {"error",
               "The Zurn add-in is loaded but not answering right now: it is working. A long command or a heavy Fusion "
               "operation holds its main thread and starves even its status probe. It was not installed while Fusion "
               "was running, so a restart would not help."},
              {"_hint",
               "WAIT and re-poll fusion_readiness; do not restart Fusion (a restart closes every open document and "
               "loses the work in flight). The add-in answers again when the operation in front of it finishes."}})
      .merge(evidence);
}

Json needs_signin_reply(std::string_view refused_command, const std::optional<std::string>& main_title) {
  const std::string title = main_title.value_or("Signing in - Autodesk Fusion");
  return Json::object({{"success", false},
                       {"errorCode", "needs_signin"},
                       {"needsSignin", true},
                       {"hostResponding", true},
                       {"mainTitle", main_title},
                       {"error", fill(kSigninError, {title, refused_command})},
                       {"_hint", kSigninHint}});
}
