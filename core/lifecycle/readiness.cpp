/*
 * Turns one snapshot of facts into the readiness answer, without asking Fusion or writing files
 * itself. The facts are first condensed into a State, which picks the advice and decides how the
 * launch is treated. The launch is then followed, healed or ended through Launch, which reads
 * prefs and collects the changes for the caller to write back. A restart is likewise only
 * requested, through restart_attempt. Last come the reports on updates and failures, some of which
 * put their text in front of the hint chosen before, so their order matters.
 */
#include "core/lifecycle/readiness.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/addin_files.h"
#include "core/lifecycle/launch_progress.h"
#include "core/texts.h"
#include "embedded/lifecycle_files.h"

namespace {

constexpr const char* kStatusVerb = "fusion_readiness";
constexpr const char* kOrientationWarning =
    " ⚠ Default Modeling Orientation is Y-UP on this account, but Zurn is a Z-UP environment (a fresh Autodesk account "
    "defaults to Y-up). Set it with fusion_set_preference {\"modelingOrientation\":\"zup\"} - no restart needed.";
constexpr const char* kExhausted =
    "Fusion has been restarted {} times and the add-in still does not serve. This is no longer a slow launch: "
    "screenshot the Fusion hwnd and read screenshots[] for a blocking dialog, or check whether Fusion is crashing at "
    "startup (fusionCrashed / crash_report).";
constexpr const char* kAddinFilesMissing =
    "The add-in's files are missing beside the program, so Fusion can't be given them: {}. Unpack the whole zip, start "
    "the program where it lies, then restart Fusion. {}";
constexpr const char* kOverrun =
    "{} - this is longer than this machine has ever taken; restarting Fusion, since the add-in only loads at launch";

constexpr const char* kRestartFailed = "THE LAST RESTART OF FUSION FAILED (lastRestartResult): {} {}";

// In seconds. A launch older than these 15 minutes no longer counts as under way, and the result
// of a failed restart is no longer reported after the same time.
constexpr double kStaleLaunch = 900;
constexpr int kMostRestarts = 4;

/// What the facts add up to.
struct State {
  bool installed, installing, running;
  bool serving;  // the add-in answers, whether or not it carries out commands
  bool ready;
  bool updating;
  bool signing_in;
  bool busy;    // working, not launching
  bool silent;  // the same, or stuck: nothing tells what holds it up
};

// Needs a number as the start: with launchStartedAt null or absent no launch is under way. A start
// at 1000 counts until just before 1900.
bool is_launching(const ReadinessFacts& facts) {
  const Json& since = facts.prefs["launchStartedAt"];
  return since.is_number() && facts.now - since.as_double() < kStaleLaunch;
}

// Installed and installing never both come out true. If both facts hold, a running Fusion settles
// it as installed, and one that isn't running as still installing. Running in turn needs
// installed, so a process seen without an installation is not reported as running.
State state_of(const ReadinessFacts& facts) {
  State state{};
  state.installed = facts.installed && (!facts.installing || facts.running);
  state.installing = facts.installing && (!facts.running || !facts.installed);
  state.running = facts.installed && facts.running;
  state.serving = state.running && facts.reported_addin_version && !facts.needs_signin;
  state.ready = state.serving && facts.roundtrip_ok;
  state.updating = facts.updating && state.installed && !state.serving;
  state.signing_in = state.running && facts.needs_signin;
  const bool is_up = state.running && !facts.needs_signin && !state.ready;
  state.busy = is_up && facts.busy;
  // A loaded add-in that doesn't answer is normal early in a launch, so it counts as silent only
  // once no launch is under way. Without that condition follow_launch would forget each launch
  // whose add-in is loaded but not serving yet.
  state.silent = is_up && !facts.busy && facts.loaded && !state.updating && !is_launching(facts);
  return state;
}

// Signed in is tested before configured, so the more advanced state wins when both facts hold.
std::string ready_advice(const ReadinessFacts& facts) {
  std::string advice = readiness_hint(facts.aps_signed_in    ? "ready_signed"
                                      : facts.aps_configured ? "ready_configured"
                                                             : "ready_unconfigured");
  advice += readiness_hint(facts.mcp_on ? "mcp_on" : "mcp_off");
  if (facts.update_button)
    advice += fill_names(readiness_hint("upd_applied_template"), {{"{button}", py_str_literal(*facts.update_button)}});
  else if (!facts.auto_update)
    advice += readiness_hint("upd_off");
  return advice;
}

// The first match wins, and states can overlap: a busy add-in may be serving as well, and then the
// advice is to wait, not to go ahead.
std::string advice_for(const ReadinessFacts& facts, const State& state, const Json& versions) {
  if (state.busy) return readiness_hint("addin_busy");
  if (state.silent) return readiness_hint("not_answering");
  if (state.updating) return readiness_hint("updating");
  if (state.signing_in) return readiness_hint("needs_signin");
  if (state.serving) {
    const std::string advice =
        versions["addinStale"].is_true() ? text_member(versions, "_staleHint") : ready_advice(facts);
    // Serving without ready means that the add-in reported its version but did not carry out the
    // test command, so the advice is kept and the caveat added behind it.
    return state.ready ? advice : advice + readiness_hint("roundtrip_note_prefix") + readiness_hint("roundtrip_note");
  }
  if (state.running) return readiness_hint("addin_silent");
  if (state.installed) return readiness_hint("installed_not_running");
  return readiness_hint(state.installing ? "installing" : "not_installed");
}

/// The launch under way, as prefs.json remembers it from call to call.
class Launch {
 public:
  // Keeps references to both arguments, so the facts and the changes must outlive this object.
  Launch(const ReadinessFacts& facts, Json& changes) : facts_(facts), changes_(changes) {}

  std::optional<double> started_at() const {
    const Json& at = get("launchStartedAt");
    return at.is_number() ? std::optional(at.as_double()) : std::nullopt;
  }
  // Zero when no start is known, so such a launch never looks old.
  double age() const { return facts_.now - started_at().value_or(facts_.now); }
  bool was_healed() const { return !get("launchHealedAt").is_null(); }

  // Clearing the healed mark allows this launch one restart of its own. The count in
  // launchHealAttempts stays, so that repeated launches still run into the limit.
  void begin() {
    set("launchHealedAt", nullptr);
    set("launchStartedAt", facts_.now);
  }
  void forget() { set("launchStartedAt", nullptr); }

  const Json& get(std::string_view key) const {
    // A change made earlier in this call hides the stored value, so later steps see what
    // follow_launch or end_launch has just decided.
    const Json* changed = changes_.find(key);
    return changed ? *changed : facts_.prefs[key];
  }
  void set(std::string_view key, const Json& value) {
    // Equal values are skipped, which keeps the changes down to what really has to be written
    // back.
    if (!(get(key) == value)) changes_.set(key, value);
  }

 private:
  const ReadinessFacts& facts_;
  Json& changes_;
};

// Keeps the start time in step with what is seen. A Fusion that is busy or silent has come up, so
// its launch is over; an abandoned launch is dropped if Fusion isn't running and timed afresh if
// it is. With a start at 1000 and now 1950, the age of 950 is past 900, and a running Fusion gets
// 1950 as its new start. A running Fusion without a start gets the present time.
void follow_launch(Launch& launch, const ReadinessFacts& facts, const State& state, Json& reply) {
  if (state.ready) return;
  const bool abandoned = launch.started_at() && launch.age() > kStaleLaunch;
  if (state.busy || state.silent || (abandoned && !state.running))
    launch.forget();
  else if (abandoned)
    launch.begin();
  else if (state.running && !launch.started_at())
    launch.set("launchStartedAt", facts.now);
  if (state.running && facts.crash_reports_cleared > 0) {
    reply.set("crashReportCleared", facts.crash_reports_cleared);
    reply.set("fusionCrashed", true);
    // After a crash the time already spent says nothing about the new start, so the clock begins
    // again, whatever was decided above.
    launch.begin();
  }
}

/// An add-in that is missing for much longer than launches take here will not come by itself.
void heal_launch(Launch& launch, const ReadinessFacts& facts, const State& state, ReadinessReply& result) {
  // Sign-in and updates are left out because they hold the add-in back for reasons that a restart
  // doesn't cure; busy and silent are left out because Fusion has come up there.
  const bool waits_for_addin = state.running && !state.ready && !state.busy && !state.silent && !state.signing_in &&
                               !state.updating && launch.started_at();
  if (!waits_for_addin || launch.was_healed() || !facts.can_restart) return;
  if (launch.age() <= longest_launch(facts.launch_stats)) return;
  // Set before the limit is checked, so a launch triggers one restart or one notice of exhaustion,
  // and further polls of it return early above.
  launch.set("launchHealedAt", facts.now);
  result.reply.set("addinRestartTriggered", true);
  // The stored count is of restarts already requested, with negative values taken as 0. Stored 3
  // gives attempt 4, which is still allowed; stored 4 gives 5, which is refused with a text naming
  // 4 restarts, and the count stays at 4.
  const int attempt = static_cast<int>(std::max<std::int64_t>(launch.get("launchHealAttempts").as_int(), 0)) + 1;
  if (attempt > kMostRestarts) {
    result.reply.set("addinRestartExhausted", true);
    result.reply.set("_hint", fill(kExhausted, {std::to_string(attempt - 1)}));
    return;
  }
  launch.set("launchHealAttempts", attempt);
  result.reply.set("addinRestartAttempt", attempt);
  result.restart_attempt = attempt;
}

void end_launch(Launch& launch, const ReadinessFacts& facts, ReadinessReply& result) {
  // Read before forget(), after which the age would be 0.
  const double seconds = launch.age();
  // Durations outside 3 to 3600 seconds are not handed on as a measurement, but the launch ends
  // all the same. On later ready polls no start is left, so a launch is measured once.
  if (launch.started_at() && seconds >= 3 && seconds <= 3600) result.launch_seconds = seconds;
  launch.forget();
  launch.set("launchHealedAt", nullptr);
  launch.set("launchHealAttempts", 0);
  launch.set("lastReadyAt", facts.now_text);
  launch.set("lastSignedInAt", facts.now_text);
}

std::string launch_step(const State& state) {
  if (state.signing_in) return "Signing in to Autodesk";
  if (state.updating) return "Applying a Fusion auto-update";
  return state.running ? "Fusion is up - waiting for the Zurn add-in to serve" : "Fusion is starting";
}

// The launch must have a start, since it is dereferenced here; readiness_reply checks that first.
Json progress_of(const Launch& launch, const ReadinessFacts& facts, const State& state) {
  const std::string step = launch_step(state);
  Json progress = facts.progress_override ? *facts.progress_override
                                          : launch_progress(facts.launch_stats, *launch.started_at(), facts.now, step);
  const bool overrun = progress["overdue"].is_true() && progress["confidence"] == Json("unknown");
  // The label that announces a restart is used only where somebody can carry one out; otherwise
  // the plain step stays.
  progress.set("stepLabel", overrun && facts.can_restart ? fill(kOverrun, {step}) : step);
  return progress;
}

void report_update(const ReadinessFacts& facts, Json& reply) {
  if (!facts.update_offered) return;
  reply.set("fusionUpdateOffered", true);
  // Handled means that a button was pressed during this call. Without one, the hint says "pending"
  // or "opted out", depending on auto_update.
  reply.set("fusionUpdateHandled", facts.update_button.has_value());
  reply.set("fusionUpdateHint", facts.update_button
                                    ? readiness_hint("fusion_update_hint_handled")
                                    : fill_names(readiness_hint("fusion_update_hint_pending_template"),
                                                 {{"{state}", facts.auto_update ? "pending" : "opted out"}}));
}

void report_start_failure(const ReadinessFacts& facts, Json& reply) {
  if (!facts.addin_start_failed) return;
  reply.set("addinStartFailed", *facts.addin_start_failed);
  // Put in front of the present hint, not in its place, so the general advice still follows.
  reply.set("_hint", text_member(*facts.addin_start_failed, "_hint") + " " + text_member(reply, "_hint"));
}

/// One in the background has no answer of its own.
void report_restart(const ReadinessFacts& facts, Json& reply) {
  const Json& result = facts.prefs["lastRestartResult"];
  // Success must be an explicit false: with no result stored, nothing is reported.
  if (!result["success"].is_false() || facts.now - result["at"].as_double() > kStaleLaunch) return;
  reply.set("lastRestartResult", result);
  const std::string why = text_member(result, "error", text_member(result, "errorCode"));
  reply.set("_hint", fill(kRestartFailed, {why, text_member(reply, "_hint")}));
}

void report_missing_addin(const ReadinessFacts& facts, Json& reply) {
  if (!facts.addin_files_missing) return;
  reply.set("addinFilesMissing", *facts.addin_files_missing);
  reply.set("_hint", fill(kAddinFilesMissing, {*facts.addin_files_missing, text_member(reply, "_hint")}));
}

Json opening(const ReadinessFacts& facts, const State& state) {
  // Success says that the question was answered; it is true even when Fusion isn't installed.
  return Json::object({{"success", true},
                       {"hostApp", "Fusion 360"},
                       {"installed", state.installed},
                       {"installing", state.installing},
                       {"running", state.running},
                       {"ready", state.ready},
                       {"kicadIngest", facts.kicad_ingest},
                       {"fusionUser", facts.fusion_user},
                       {"modelingOrientation", facts.modeling_orientation},
                       {"bridgeVersion", facts.bridge_version}});
}

}  // namespace

std::string readiness_hint(std::string_view key) {
  // Built at the first call and shared by later ones; C++ makes this initialisation happen once
  // even with several threads.
  static const Texts hints(embedded_lifecycle_files(), "readiness_hints.json");
  return hints[key].text();
}

ReadinessReply readiness_reply(const ReadinessFacts& facts) {
  const State state = state_of(facts);
  ReadinessReply result;
  // An alias into the result, so what heal_launch sets through result.reply lands in the same
  // object.
  Json& reply = result.reply = opening(facts, state);
  Json versions;
  if (facts.reported_addin_version)
    versions = addin_status(*facts.reported_addin_version, facts.expected_addin_version);
  reply.merge(versions);
  const bool warns = facts.modeling_orientation == "yup";
  reply.set("_hint", advice_for(facts, state, versions) + (warns ? kOrientationWarning : ""));
  result.silent = state.busy || state.silent;
  // Being ready is not required: an add-in that serves during a launch gets the go-ahead too, with
  // the caveat in its hint.
  result.ready_advice = state.serving && !result.silent && !versions["addinStale"].is_true();
  reply.set("timings", facts.launch_timings);
  if (state.busy) reply.set("addinBusy", facts.busy);

  Launch launch(facts, result.prefs);
  // Has to run before heal_launch, which judges by the start time set here: an abandoned launch
  // that was just begun again has age 0 and isn't restarted for its old age.
  follow_launch(launch, facts, state, reply);
  heal_launch(launch, facts, state, result);
  if (state.ready) end_launch(launch, facts, result);
  if (!state.ready && launch.started_at() && launch.age() < kStaleLaunch) {
    reply.set("progress", progress_of(launch, facts, state));
    reply.set("statusVerb", kStatusVerb);
  }
  for (const auto& [key, holds] : {std::pair("updating", state.updating), std::pair("needsSignin", state.signing_in)}) {
    if (!holds) continue;
    reply.set(key, true);
    reply.set("statusVerb", kStatusVerb);
  }
  // Read through launch, so a ready reply shows the time stamped by end_launch in this call, and
  // other replies the stored one.
  reply.set("lastReadyAt", launch.get("lastReadyAt"));
  reply.set("lastSignedInAt", launch.get("lastSignedInAt"));
  report_update(facts, reply);
  // From here each report puts its text before the hint so far. If all three apply, the caller
  // reads the missing files first, then the failed restart, the failed add-in start and last the
  // general advice.
  report_start_failure(facts, reply);
  report_restart(facts, reply);
  report_missing_addin(facts, reply);
  return result;
}
