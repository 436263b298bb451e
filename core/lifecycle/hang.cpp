/*
 * Judges whether a Fusion whose window doesn't react hangs or works, and restarts one that hangs.
 * A long operation, a window that reacts, an answer from the add-in or use of the processor each
 * settle the verdict early. What passes all of these counts as silence, which is kept in the
 * lifecycle state under its mutex from one call to the next, until it has lasted long enough to be
 * a confirmed hang. The verdict names the processes it judged, and the check for a comeback and
 * the restart both go by those ids, so callers must pass it on whole.
 */
#include "core/lifecycle/hang.h"

#include <algorithm>
#include <functional>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/lifecycle/restart.h"
#include "core/lifecycle/start.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// Seconds for which a long operation is believed without proof. Beyond them it must show some use
// of the processor.
constexpr double kOperationCeiling = 1800;
constexpr double kSilenceSeconds = 180;
constexpr double kAliveShare = 0.05 / 7;  // 5 ms of processor time in 0.7 s
// Over the 1.5 s that hang_verdict measures, this means at least about 0.225 s of processor time.
constexpr double kWorkingShare = 0.15;

using Pids = std::vector<std::uint32_t>;

/// How much of one processor those processes use during the next `seconds`.
double processor_share(HandlerContext& context, const Pids& pids, double seconds) {
  const std::uint64_t before = context.host().process_time(pids);
  sleep_secs(seconds);
  const std::uint64_t after = context.host().process_time(pids);
  // The times are in units of 100 ns, so 1e7 of them make a second: a rise of 3,000,000 over 1.5 s
  // is 0.3 s of work, a share of 0.2. The total can fall when a process ends in between; that
  // counts as 0, as the unsigned difference would wrap round.
  return after > before ? static_cast<double>(after - before) / 1e7 / real_seconds(seconds) : 0;
}

/// The verdict while a long operation accounts for the silence.
std::optional<Json> check_long_operation(HandlerContext& context) {
  const std::optional<BusyMarker> busy = addin_busy_command(context);
  if (!busy) return std::nullopt;
  const double elapsed = now_secs() - busy->started_at;
  const bool under_ceiling = elapsed < kOperationCeiling;
  // At 1,790 s the operation is believed as it is. At 1,810 s it takes another 0.7 s to measure
  // the processor, and an idle Fusion falls through to the ordinary checks.
  if (!under_ceiling && processor_share(context, context.host().fusion_pids(), 0.7) <= kAliveShare) return std::nullopt;
  return Json::object({{"hung", false},
                       {"phase", "long-op-in-flight"},
                       {"longOp", busy->command},
                       {"longOpElapsedSec", round_to(elapsed, 1)},
                       {"keptBy", under_ceiling ? "under-ceiling" : "fusion-cpu-active"}});
}

// Ghosts are matched by the beginning of their title, so an empty title would match every ghost on
// the desktop. Titles without "Fusion" in them are left out for that reason.
std::vector<std::string> titles_of(const std::vector<Json>& windows) {
  std::vector<std::string> titles;
  for (const Json& window : windows)
    if (const std::string& title = window["title"].as_text(); contains(title, "Fusion")) titles.push_back(title);
  return titles;
}

// The processes that show a sign of a hang. The two flags sum up the signs of all of them and
// don't tell which process showed which.
struct Suspects {
  Pids pids;
  bool hung = false, ghost = false;

  Json signals() const {
    Json list = Json::array();
    if (hung) list.push_back("IsHungAppWindow");
    if (ghost) list.push_back("GhostWindow");
    return list;
  }
};

/// The user may have a second Fusion, which works on: each is judged by its own windows.
std::vector<Json> windows_of(std::uint32_t pid, const Pids& fusion_pids, std::vector<Json> windows) {
  // With a single Fusion nothing is filtered out, so windows listed under another process id count
  // as its own.
  if (fusion_pids.size() > 1) std::erase_if(windows, [&](const Json& window) { return window["pid"] != Json(pid); });
  return windows;
}

Suspects find_suspects(HandlerContext& context) {
  Suspects suspects;
  const std::vector<Json> own = list_fusion_windows(context).windows, desktop = list_desktop_windows(context).windows;
  const Pids pids = context.host().fusion_pids();
  for (const std::uint32_t pid : pids) {
    const std::vector<Json> windows = windows_of(pid, pids, own);
    const std::optional<std::int64_t> main = fusion_windows_in(windows).main;
    // Without a main window there is nothing to ask Windows about, and only a ghost can make the
    // process a suspect.
    const bool hung = main && context.host().window_is_hung(*main);
    const bool ghost = !ghost_window_hwnds(desktop, titles_of(windows)).empty();
    if (!hung && (!ghost || pids.size() > 1)) continue;  // a ghost has only a title, which both may have
    suspects.pids.push_back(pid);
    suspects.hung |= hung;
    suspects.ghost |= ghost;
  }
  return suspects;
}

/// Seconds for which those processes have been silent and idle, without the machine's sleep. Verbs may be far apart:
/// the janitor asks Fusion every 20 seconds, and an answer to it ends the silence too.
double silence_so_far(HandlerContext& context, const Pids& pids) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  LifecycleState::Silence& silence = state.silence;
  const double awake = awake_secs();
  // A silence goes on only for the same list of processes and while the add-in has answered
  // nothing since it began. Otherwise it begins anew here, and this call returns 0.
  const bool same_silence =
      silence.since > 0 && silence.pids == pids && !addin_has_answered_since(context, silence.since);
  // Two clocks are kept: `since` is compared with the time of the add-in's answers, `awake_since`
  // gives the length. From 1,000 to 1,190 on the second clock is 190 s of silence, even if the
  // machine slept for an hour in between.
  if (!same_silence) silence = {.since = now_secs(), .awake_since = awake, .pids = pids};
  return awake - silence.awake_since;
}

bool is_judged(const Json& verdict, std::uint32_t pid) {
  return std::ranges::count(verdict["pids"].items(), Json(pid)) > 0;
}

// Hands the verdict through and drops the silence measured so far, so that the next suspicion
// counts from zero.
Json alive(HandlerContext& context, Json verdict) {
  LifecycleState& state = *context.program().lifecycle;
  const std::lock_guard lock(state.mutex);
  state.silence = {};
  return verdict;
}

/// As Fusion told last.
OpenDocuments open_documents(HandlerContext& context) {
  // Both conditions are needed: when the documents aren't known, an empty list of unsaved ones
  // proves nothing.
  OpenDocuments open{.are_saved = documents_are_known(context) && unsaved_documents(context).empty()};
  for (const Json& document : documents_listed_last(context).value_or(ListedDocuments()).rows)
    if (document["isSaved"].is_true()) open.names.push_back(document["name"].as_text());
  return open;
}

}  // namespace

std::vector<std::int64_t> ghost_window_hwnds(const std::vector<Json>& desktop,
                                             const std::vector<std::string>& fusion_titles) {
  std::vector<std::int64_t> ghosts;
  for (const Json& window : desktop) {
    if (window["className"] != Json("Ghost") || !window_is_visible(window)) continue;
    const std::string& title = window["title"].as_text();  // "... - Autodesk Fusion (Not Responding)"
    // A window "Part - Autodesk Fusion" is matched by its ghost "Part - Autodesk Fusion (Not
    // Responding)". Comparing only the beginning leaves out the suffix, which depends on the
    // language of Windows.
    const bool stands_for_fusion = std::any_of(fusion_titles.begin(), fusion_titles.end(),
                                               [&](const std::string& own) { return title.starts_with(own); });
    if (const auto hwnd = window_handle(window); hwnd && stands_for_fusion) ghosts.push_back(*hwnd);
  }
  return ghosts;
}

Json hang_verdict(HandlerContext& context) {
  // This way out doesn't go through alive(), so a silence that is already being measured is kept.
  if (std::optional<Json> operation = check_long_operation(context)) return *std::move(operation);
  const Suspects suspects = find_suspects(context);
  const Json signals = suspects.signals();
  if (suspects.pids.empty()) return alive(context, Json::object({{"hung", false}, {"phase", "pumping"}}));
  // Asked only once a window looks bad, as it can hold the caller up for 20 seconds.
  if (addin_status_get(context, 20))
    return alive(context, Json::object({{"hung", false}, {"phase", "busy-not-hung"}, {"signals", signals}}));
  if (processor_share(context, suspects.pids, 1.5) >= kWorkingShare)
    return alive(
        context,
        Json::object(
            {{"hung", false}, {"phase", "busy-not-hung"}, {"keptBy", "fusion-cpu-active"}, {"signals", signals}}));
  // The first call to get this far starts the silence and gives "suspect" with 0 s, so a hang is
  // confirmed by a later call at the earliest: 0 s and 95 s are "suspect", 181 s is "confirmed".
  const double held = silence_so_far(context, suspects.pids);
  const bool confirmed = held >= kSilenceSeconds;
  return Json::object({{"hung", confirmed},
                       {"phase", confirmed ? "confirmed" : "suspect"},
                       {"pids", Json(suspects.pids)},
                       {"heldSeconds", round_to(held, 1)},
                       {"signals", signals}});
}

// False for "pumping", where the window reacts, and for "confirmed", where the question is
// settled.
bool hang_may_be_work(const Json& verdict) {
  const std::string& phase = verdict["phase"].as_text();
  return phase == "suspect" || phase == "busy-not-hung" || phase == "long-op-in-flight";
}

bool hung_fusion_came_back(HandlerContext& context, const Json& verdict, double since) {
  const Pids pids = context.host().fusion_pids();
  Pids judged = pids;
  std::erase_if(judged, [&](std::uint32_t pid) { return !is_judged(verdict, pid); });
  // None of the judged processes is left, so what counts is whether another Fusion runs now.
  if (judged.empty()) return !pids.empty();
  // The answer already on record is checked first, as it spares the probe and its wait.
  if (addin_has_answered_since(context, since) || addin_status_get(context, 20)) return true;
  const std::vector<Json> windows = list_fusion_windows(context).windows;
  return std::ranges::any_of(judged, [&](std::uint32_t pid) {
    const std::optional<std::int64_t> main = fusion_windows_in(windows_of(pid, pids, windows)).main;
    return main && !context.host().window_is_hung(*main);  // what can't be seen hasn't come back
  });
}

std::string restart_hung_fusion(HandlerContext& context, const Json& verdict) {
  // Listed before waiting for the lock: a Fusion that somebody starts during the wait isn't in the
  // list, and so isn't ended.
  FusionProcesses hung = fusion_processes(context);
  const auto judged = [&](std::uint32_t pid) { return is_judged(verdict, pid); };
  // With no other Fusion there, its helpers go too.
  if (!std::ranges::all_of(context.host().fusion_pids(), judged)) std::erase_if(hung.pids, std::not_fn(judged));
  const std::lock_guard turn(context.program().lifecycle->starting);
  // Read before the restart, since a new Fusion may report other documents, and the notice is
  // about the old ones.
  const OpenDocuments open = open_documents(context);
  if (!still_running(context, hung).empty()) {  // nobody else has done it meanwhile
    end_processes(context, hung);               // its documents can't be reached
    sleep_secs(6);
    if (!still_running(context, hung).empty()) return "Windows could not end it.";
  }
  // A second Fusion is the user's: starting one beside it would end in a question, or restart his.
  if (!context.host().fusion_pids().empty()) return {};
  const Json started = handle_start(context);
  if (!started["success"].is_true())
    return fill("It has ended, and did not start again: {}", {started["error"].as_text()});
  tell_user_what_was_open(context, open);
  return {};
}
