/*
 * Accepts or refuses a call to build a library, and hands an accepted one to a background thread.
 * A call is first compared with the chain in flight, by a mark made of its arguments and its
 * files' times; then leftovers are swept, the arguments and the library are checked, and the run
 * is put on record before its thread starts. The saved run records are the state shared with other
 * calls, so the look for a competing chain is repeated inside the change that adds the new record.
 * Other verbs use the same lookup and refusal while a chain has Fusion.
 */
#include "bridge/chains/create_library.h"

#include <algorithm>

#include "bridge/chains/create_library_run.h"
#include "bridge/chains/part_of_model.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/runs/run_not_recorded.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/records/run_registry.h"
#include "core/system/clock.h"
#include "core/system/paths.h"
#include "lbr/preflight.h"

namespace {

// Four looks in all, with 3 x 0.6 = 1.8 s of waiting between them, which the caller sits through.
constexpr int kRechecks = 3;
constexpr double kRecheckSeconds = 0.6;

constexpr const char* kAttachedHint =
    "An import is ALREADY running ({}, stage: {}). Not starting a second one; two chains on one Fusion would fight "
    "over documents. Poll this runId.";
constexpr const char* kBeingBoundError = "An earlier import is binding {} at this moment (stage: {}).";
constexpr const char* kBeingBoundHint =
    "Nothing was {}. Call again in about {} s, or end that run first: fusion_prove_result {runId: \"{}\"} tells how "
    "far it is, and nothing about what you asked for.";
constexpr const char* kKicadError =
    "zurn-lbr (the canonical KiCad->EAGLE converter) does not run on this platform - Zurn binaries are "
    "Linux-container-only by design - and this bridge deliberately does NOT convert KiCad formats itself.";
constexpr const char* kKicadHint =
    "Convert at AUTHORING time, where zurn-lbr genuinely runs: in a container, `zurn-lbr generate --sym <.kicad_sym> "
    "--fp <.kicad_mod> -o <out.lbr>` (auto-linted), publish the .lbr on the part page, then call "
    "fusion_create_library shape A {libraryPath, stepPath}.";
constexpr const char* kNoInputError = "libraryPath (a ready .lbr) is required.";
constexpr const char* kNoInputHint =
    "{libraryPath, stepPath}. Importing a whole wiki Cloud Library? fusion_install_library_bundle {zipPath} pairs "
    "every deviceset to its STEP for you.";
constexpr const char* kPreflightError =
    "Pre-analysis says Fusion will NOT open this library (re-checked {} times over {}s): {}";
constexpr const char* kPreflightHint =
    "This is NOT 'Fusion failed to start' - there is no runId because the chain refused to begin. Fix the named "
    "checks; fusion_preflight_lbr runs these checks in isolation.";
constexpr const char* kStartedHint =
    "The chain runs in the background (it outlives the relay window by design): poll fusion_prove_result {runId} for "
    "measured progress, streamed proof frames and the verdict. ONE call, ONE consent, ONE poll verb.";

/// No step of a chain takes that long, unless it hangs.
constexpr double kLongestStepSeconds = 1800;

// A record without a verb counts as a chain.
bool is_chain_at_work(OsHost& os, const Json& run) {
  return text_member(run, "verb", "create_library") == "create_library" && run_is_at_work(os, run);
}

// Measured from the last save, not from the start, so a long run that keeps saving doesn't count.
// A record without savedAt gets an age of 0 and doesn't count either.
bool hangs(const Json& run) { return now_secs() - run["savedAt"].as_double(now_secs()) >= kLongestStepSeconds; }

/// Should they wake up, they stop at their next part instead of fighting the new run over documents.
void cancel_hanging_chains(OsHost& os, Json& runs) {
  // This only leaves a request in the record. The thread itself goes on until it looks there.
  runs.for_each_value([&](Json& run) {
    if (is_chain_at_work(os, run) && hangs(run))
      run.merge(Json::object({{"cancelRequested", true}, {"cancelledBy", "a later import"}}));
  });
}

// The acceptance record has no plan yet, so a run that is still starting is taken to need
// kTypicalProofSeconds.
double planned_seconds(const Json& run) {
  double seconds = 0;
  for (const Json& stage : run["plan"].items()) seconds += stage["estimatedSec"].as_double();
  return seconds > 0 ? seconds : kTypicalProofSeconds;
}

/// The latest one.
std::optional<ChainInFlight> in_flight(OsHost& os, const Json& runs) {
  std::optional<ChainInFlight> latest;
  for (const auto& [id, run] : runs.members()) {
    // A hanging chain is passed over; otherwise it would hold off every later import for as long
    // as its record looked alive.
    if (!is_chain_at_work(os, run) || hangs(run)) continue;
    // Planned 420 s and started 100 s ago leaves 320. After 400 s it would be 20, which is raised
    // to 60, as is the negative number of a run that has outlasted its plan.
    const double left = planned_seconds(run) - (now_secs() - run["startedAt"].as_double(now_secs()));
    latest = {id, run["libraryPath"].as_text(), run["stage"].as_text(), run["callMark"].as_text(),
              std::max(left, 60.0)};
  }
  return latest;
}

/// Tells a call that is only repeated from one that wants something else, or the same of files that were corrected.
std::string call_mark(const Json& args) {
  // The arguments as they were sent, then a line for the time of each file they name. A file whose
  // time can't be told adds nothing, so the mark changes once it appears.
  std::string args_and_times = json_text(args);
  const auto add_time = [&](const std::string& path) {
    if (const auto time = changed_at(path)) args_and_times += "\n" + std::to_string(time->time_since_epoch().count());
  };
  for (const char* key : {"libraryPath", "stepPath"}) add_time(path_arg(args, {key}));
  for (const Json& part : list_arg(args, "parts")) add_time(part["modelPath"].as_text());
  return std::to_string(siphash13(args_and_times));
}

/// While a chain is in flight: its id for whoever repeats the call that has started it. Its verdict says nothing about
/// what others ask for, so they have to wait.
std::optional<Json> answer_during(const std::optional<ChainInFlight>& chain, const std::string& mark) {
  // Three ways out: nothing in flight lets the caller go on, another mark is told to wait, and the
  // same mark is attached to the run under way. That last answer is a success with started false,
  // so callers have to look at the flag to know whether a run is new.
  if (!chain) return std::nullopt;
  if (chain->call_mark != mark) return wait_for_chain(*chain, "started");
  return success({{"started", false},
                  {"attached", true},
                  {"runId", chain->run_id},
                  {"statusVerb", "fusion_prove_result"},
                  {"stage", chain->stage},
                  {"_hint", fill(kAttachedHint, {chain->run_id, chain->stage})}});
}

/// A file that is still being staged is looked at again.
std::optional<Json> refuse_library_that_will_not_open(const std::string& path) {
  lbr::LbrPreflightReport report = lbr::lbr_preflight(path);
  // Ends at the first report that is good, so a library that is fine from the start costs no
  // waiting. The refusal carries the last report, not the first.
  for (int recheck = 0; !report.ok && recheck < kRechecks; ++recheck) {
    sleep_secs(kRecheckSeconds);
    report = lbr::lbr_preflight(path);
  }
  if (report.ok) return std::nullopt;
  return Json::object(
      {{"success", false},
       {"errorCode", "lbr_preflight_failed"},
       {"preflight", lbr::preflight_report_to_json(report)},
       {"runId", nullptr},
       {"preflightRetries", kRechecks},
       {"error", fill(kPreflightError, {std::to_string(kRechecks + 1), fixed_text(kRechecks * kRecheckSeconds, 1),
                                        first_chars(join(report.errors, "; "), 360)})},
       {"_hint", kPreflightHint}});
}

std::optional<Json> refuse_arguments(const Json& args) {
  // Comes before the check for libraryPath, because a call with nothing but KiCad files would
  // otherwise be told that its input is missing, and not why those files don't do.
  if (!path_arg(args, {"kicadSymbolPath", "kicadFootprintPath"}).empty())
    return Json::object({{"success", false},
                         {"errorCode", "zurn_lbr_unavailable"},
                         {"kicadIngest", false},
                         {"error", kKicadError},
                         {"_hint", kKicadHint}});
  const std::optional<std::string> library = arg_path(args, "libraryPath");
  if (!library) return failure("no_input", kNoInputError, kNoInputHint);
  return refuse_library_that_will_not_open(*library);
}

// What pollers see until the run's thread writes its own record. The mark is in it from the start,
// so that a repeated call finds its run even before the thread has begun.
Json acceptance_record(OsHost& os, const std::string& run_id, const Json& args, const std::string& mark) {
  return Json::object({{"runId", run_id},
                       {"program", own_program_mark(os)},
                       {"verb", "create_library"},
                       {"stage", "starting"},
                       {"stageLabel", "accepted, chain starting"},
                       {"startedAt", now_secs()},
                       {"libraryPath", arg_path(args, "libraryPath")},
                       {"callMark", mark},
                       {"percent", 0},
                       {"owner", "exe"}});
}

/// With args.parts. A single model is for one part, which the library tells.
Json arguments_of_run(ChainHost& host, const Json& asked) {
  Json args = asked;
  // Parts that the caller lists win over a stepPath. From here on the stages need to know only one
  // form, the list.
  if (list_arg(asked, "parts").empty() && arg_path(asked, "stepPath"))
    args.set("parts", Json::array({part_of_model(host.settings_folder(), asked)}));
  (void)parts_to_build(args);  // refuses before a run what would end it in its middle
  if (!args["allowRestart"].is_null() && !args["allowRestart"].is_bool())
    ignore_argument("allowRestart", args["allowRestart"]);
  return args;
}

/// Puts the run on record, also as the latest. Answers why it can't start, such as that another request was quicker.
std::optional<Json> accept_run(OsHost& os, const std::string& run_id, const Json& args, const std::string& mark) {
  const Json record = acceptance_record(os, run_id, args, mark);
  std::optional<Json> other;
  // Looking for another chain and adding this one happen in a single change of the records. Done
  // apart, two calls could both find nothing in flight and both start.
  const std::string problem = prove_runs_change(os, [&](Json& runs) {
    other = answer_during(in_flight(os, runs), mark);
    // Leaves the records as they are; the answer is handed out through `other`.
    if (other) return;
    // in_flight has just found no chain but hanging ones, so whatever is still at work here is
    // told to stop.
    cancel_hanging_chains(os, runs);
    runs.set(run_id, record);
  });
  // Asked before `problem`: if another chain was found, this run was never added, and how the
  // write went doesn't matter to the caller.
  if (other) return other;
  if (!problem.empty()) return run_not_recorded(problem);
  prove_last_write(os, record);
  return std::nullopt;
}

}  // namespace

Json handle_create_library(std::shared_ptr<ChainHost> host, const Json& asked) {
  // Made from what was asked, not from the arguments of the run, which may have gained a parts
  // list. A repeated call arrives without that list and has to give the same mark.
  const std::string mark = call_mark(asked);
  // An early answer that spares a repeated call the sweep and the checks. It doesn't reserve
  // anything: those steps take time in which another call can get in, which is why accept_run
  // looks again.
  if (const std::optional<Json> other = answer_during(chain_in_flight(host->os()), mark)) return *other;
  host->run_step("chain_sweep_orphans", Json::object(), 60);
  if (const std::optional<Json> refusal = refuse_arguments(asked)) return *refusal;

  // Only after the preflight, since finding the part of a single model relies on a library that
  // can be read.
  const Json args = arguments_of_run(*host, asked);
  const std::string run_id = prove_run_id();
  if (const std::optional<Json> refusal = accept_run(host->os(), run_id, args, mark)) return *refusal;
  // The thread shares ownership of the host and has copies of the rest, as this function returns
  // long before the run ends. `host` is moved away here and can't be used below.
  in_background("library chain",
                [host = std::move(host), run_id, args, mark] { chain_run_create_library(*host, run_id, args, mark); });

  Json reply = success({{"started", true},
                        {"runId", run_id},
                        {"statusVerb", "fusion_prove_result"},
                        {"shape", "A (.lbr direct)"},
                        {"owner", "exe"},
                        {"_hint", kStartedHint}});
  // A caller who gave a single model learns which package and component were picked for it.
  if (list_arg(asked, "parts").empty()) copy_known(args["parts"][0], {"package", "component"}, reply);
  return reply;
}

std::optional<ChainInFlight> chain_in_flight(OsHost& os) { return in_flight(os, prove_runs_load(os)); }

// With `undone` "started" and 320 s left, the hint reads "Nothing was started. Call again in about
// 320 s". The same number is given as retryAfterSec for callers that don't read the text.
Json wait_for_chain(const ChainInFlight& chain, const std::string& undone) {
  return failure("library_being_bound", fill(kBeingBoundError, {chain.library_path, chain.stage}),
                 fill(kBeingBoundHint, {undone, fixed_text(chain.seconds_left, 0), chain.run_id}),
                 {{"started", false},
                  {"runId", chain.run_id},
                  {"statusVerb", "fusion_prove_result"},
                  {"retryAfterSec", chain.seconds_left}});
}
