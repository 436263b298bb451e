/*
 * Carries one accepted run from its thread's first step to the closing of its documents. It waits
 * for earlier runs to tidy up, plans the stages with their expected durations, lets them work, and
 * then closes what was opened, also after a failure. The verdict is on record before the closing
 * begins, so a set of live run ids, shared by all run threads under a mutex, tells the next run
 * that a finished one still has documents to close.
 */
#include "bridge/chains/create_library_run.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "bridge/chains/chain_stages.h"
#include "bridge/common/documents_of_files.h"
#include "bridge/common/library_edit.h"
#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/log.h"
#include "core/records/run_registry.h"
#include "core/records/timings.h"
#include "core/system/clock.h"

namespace {

// Stands in for launching, and for binding one part, where no duration has been measured.
constexpr double kTypicalStageSeconds = 60;
// After that a new run goes ahead, even if another one is still tidying.
constexpr double kLongestTidyingSeconds = 900;

std::mutex live_runs_mutex;
// Guarded by live_runs_mutex. Kept in memory, so a run of a program that has ended can't be in it.
std::set<std::string> live_runs;  // the ids of those that have a thread in this program

/// Keeps a run among them until its thread ends.
class LiveRun {
 public:
  explicit LiveRun(std::string run_id) : run_id_(std::move(run_id)) {
    const std::lock_guard lock(live_runs_mutex);
    live_runs.insert(run_id_);
  }
  // Runs after close_documents, and also when an exception leaves the run's function, so that an
  // id can't stay behind and delay later runs.
  ~LiveRun() {
    const std::lock_guard lock(live_runs_mutex);
    live_runs.erase(run_id_);
  }

 private:
  const std::string run_id_;
};

/// Whether a run has given its verdict, and still closes its documents.
bool somebody_tidies(OsHost& os) {
  // Read before the lock is taken, so that no thread waits for the mutex while the records load.
  const Json records = prove_runs_load(os);
  const std::lock_guard lock(live_runs_mutex);
  return std::ranges::any_of(live_runs, [&](const std::string& id) { return run_is_over(records[id]); });
}

/// A run may start on the verdict of the last one, which would then close the new documents with its own. One that
/// hangs before its verdict isn't waited for.
void wait_until_others_have_tidied(OsHost& os) {
  const double deadline = now_secs() + kLongestTidyingSeconds;
  while (somebody_tidies(os) && now_secs() < deadline) sleep_secs(1);
}

const char* decided_by_text(ProofDecision::By by) {
  if (by == ProofDecision::By::argument) return "argument";
  if (by == ProofDecision::By::anonymous_caller) return "caller: web control / anonymous";
  return "caller: AI thread (bind only; pass prove:true or use fusion_capture_library_views afterwards)";
}

Json stage_plan_entry(const char* stage, double seconds, const std::string& confidence) {
  return Json::object(
      {{"stage", stage}, {"estimatedSec", round_to(std::max(seconds, 1.0), 1)}, {"confidence", confidence}});
}

Json stage_plan(const ChainRunContext& run) {
  const std::filesystem::path settings = run.host.settings_folder();
  Json entries = Json::array();
  if (run.addin_silent) {
    const auto [seconds, confidence] = timing_estimate_or(settings, "stage:launch", kTypicalStageSeconds);
    // A measured launch can raise the plan but not lower it: 20 s still counts as 60, 90 s as 90.
    // The proof below has a floor of 300 in the same way, while binding follows its measurement.
    entries.push_back(stage_plan_entry("launch", std::max(seconds, kTypicalStageSeconds), confidence));
  }
  // By the part, as a proof is.
  if (const std::size_t parts = list_arg(run.args, "parts").size(); parts > 0) {
    // With a silent add-in, 3 parts, a proof and nothing measured, the plan is 60 for launch, 3 x
    // 60 = 180 for bind and 300 for prove, 540 s together.
    const auto [per_part, confidence] = timing_estimate_or(settings, "stage:bind_per_part", kTypicalStageSeconds);
    entries.push_back(stage_plan_entry("bind", per_part * static_cast<double>(parts), confidence));
  }
  if (run.prove) {
    const std::size_t parts = parts_to_prove(run.args, list_library_file(run.library_path)).size();
    const auto [seconds, confidence] = proof_estimate(settings, parts);
    entries.push_back(stage_plan_entry("prove", std::max(seconds, kTypicalProofSeconds), confidence));
  }
  return entries;
}

// stage_plan reads addin_silent and prove, so both are set before it is called. Whether the add-in
// is silent is settled here once; chain_run_stages goes by the same flag, which keeps the launch
// stage and its planned seconds together.
void plan(ChainRunContext& run) {
  run.addin_silent = !run.host.addin_app_state_ok();
  const ProofDecision proof = decide_on_proof(run.host, run.args);
  run.prove = proof.planned;
  run.record.set("prove", Json::object({{"planned", proof.planned}, {"decidedBy", decided_by_text(proof.by)}}));

  Json entries = stage_plan(run);
  double total = 0;
  for (const Json& entry : entries.items()) {
    run.estimates.stages.set(entry["stage"].as_text(), entry["estimatedSec"]);
    total += entry["estimatedSec"].as_double();
  }
  // An empty plan gives 1 and not 0, the value that ChainEstimates starts with.
  run.estimates.total = std::max(total, 1.0);
  run.record.set("plan", std::move(entries));
  run.record.set("stagesDone", Json::array());
}

void work(ChainRunContext& run) {
  // Lasts until the stages return; the closing of documents comes after it.
  const LongOperation operation("create_library:" + run.run_id);
  run.banner.toast({.action = "show",
                    .title = library_display_name(run.library_path) + ": starting",
                    .detail = "checking the bundle and Fusion"});
  chain_note_open_documents(run);
  plan(run);
  run.descriptions = read_part_descriptions(run.library_path);
  chain_run_stages(run);
}

bool was_open_before(const ChainRunContext& run, const std::string& library) {
  return run.documents_before && std::ranges::any_of(*run.documents_before, [&](const std::string& document) {
           return is_named_after(Json::object({{"name", document}}), library);
         });
}

bool close_library(ChainRunContext& run, const std::string& name) {
  // When Fusion never told what was open before, the library might be the user's, so it isn't
  // touched and counts as not closed.
  return run.documents_before &&
         run.host.run_step("chain_close_bridge_doc", Json::object({{"name", name}}), 60)["closed"].is_true();
}

/// A library that goes to the cloud stays open, and in front. One that was open before the run stays the user's.
void close_documents(ChainRunContext& run) {
  // Asked for now and not before the stages, because publishing can change the document's name.
  const std::string library = chain_library_document(run);
  // Goes by what was asked, not by how it went: if publishing fails or isn't reached, the library
  // stays open too.
  const bool publishes = object_arg(run.args, "_publishToCloud").is_object();
  const bool stays = publishes || was_open_before(run, library);
  if (!publishes) {
    run.record.set("libraryDocClosed", !stays && close_library(run, library));
    chain_save(run);
  }
  run.record.set("scratchDocsClosed", chain_close_run_documents(run, stays));
  if (publishes) {
    // After the other documents are closed, since closing them can change which one is in front.
    // libraryLeftOpen is true only if this step succeeded.
    const Json shown = run.host.run_step("activate_document", Json::object({{"name", library}}), 10);
    run.record.set("libraryDocClosed", false);
    run.record.set("libraryLeftOpen", shown["success"].is_true());
  }
  chain_save(run);
}

}  // namespace

void chain_run_create_library(ChainHost& host, const std::string& run_id, const Json& args,
                              const std::string& call_mark) {
  ChainBanner banner(host, run_id);
  // Before this run joins live_runs, and before it notes which documents are open. Documents that
  // an earlier run is about to close would otherwise be taken for the user's.
  wait_until_others_have_tidied(host.os());
  const LiveRun live(run_id);
  ChainRunContext run{host, banner, run_id, args, path_arg(args, {"libraryPath"})};
  // Replaces the acceptance record's content, so the call's mark has to be given again for
  // repeated calls to be recognised.
  run.record = Json::object({{"stage", "starting"},
                             {"success", nullptr},
                             {"libraryPath", run.library_path},
                             {"runId", run_id},
                             {"startedAt", now_secs()},
                             {"verb", "create_library"},
                             {"callMark", call_mark},
                             {"owner", "exe"}});
  try {
    work(run);
  } catch (const std::exception& error) {
    log_line(fill("run {} failed inside the program: {}", {run_id, error.what()}));
    const Json failed = thrown_failure("The chain", error);
    chain_run_fail(run, failed["errorCode"].as_text(), failed["error"].as_text());
  }
  // Reached after a success, a refusal by a stage and an exception alike.
  host.clear_taskbar_progress();
  close_documents(run);
}

std::pair<double, std::string> proof_estimate(const std::filesystem::path& settings_dir, std::size_t parts) {
  const auto count = static_cast<double>(parts);
  // `parts` must be at least 1, as it divides. Unmeasured, 5 parts give 300 / 5 x 5 = 300 s, the
  // same as any other number; measured at 40 s a part, they give 200.
  const auto [per_part, confidence] =
      timing_estimate_or(settings_dir, "stage:prove_per_part", kTypicalProofSeconds / count);
  return {per_part * count, confidence};
}

ProofDecision decide_on_proof(ChainHost& host, const Json& args) {
  // Only a real boolean decides. Anything else, such as the text "true", is treated as if nothing
  // had been said.
  if (args["prove"].is_bool()) return {args["prove"].is_true(), ProofDecision::By::argument};
  if (host.called_by_ai_thread()) return {false, ProofDecision::By::ai_thread};
  return {true, ProofDecision::By::anonymous_caller};
}
