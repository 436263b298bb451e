/*
 * Runs GLB exports in background jobs and answers questions about them from a table in memory.
 * `start_glb_job` settles which document is meant, adds a job and returns its id; the background
 * run exports the sources, waits for the conversion service and stores the final answer. The
 * threads meet in `GlbJobTable` alone, whose mutex guards each access. `glb_job_status` works on a
 * copy of the job, so it doesn't hold up the run.
 */
#include "bridge/exports/glb/glb_jobs.h"

#include <cstdio>
#include <map>
#include <mutex>
#include <optional>

#include "bridge/common/bound_steps.h"
#include "bridge/common/design_files.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/glb/optimized_glb.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// Used twice: as the default "wait" of the export and as the wait of one fetch while the
// conversion is pending.
constexpr int kWaitSeconds = 20;
constexpr double kBackgroundSeconds = 400;
constexpr double kConversionSeconds = 600;

constexpr const char* kStartedHint =
    "Export running ASYNC (the sync form can outlive the relay window on a cold Fusion session). Poll "
    "fusion_fetch_optimized_glb {\"exportId\": \"{}\"} every few seconds: phase walks exporting-step -> optimizing -> "
    "complete, and the final poll carries glbPath/sizeBytes.";
constexpr const char* kUnknownHint =
    "Start one with fusion_export_optimized_glb {async: true}; its response carries the exportId.";

/// What only the export knows, and a later fetch doesn't.
constexpr const char* kExportKeys[] = {"documentName", "documentId",  "boardPath",        "boardNote",       "stepPath",
                                       "fabZipPath",   "gerbersNote", "exportRecordPath", "exportRecordNote"};
// What a status reply takes over from the final answer. A new field of the export stays invisible
// to pollers until it is named here, and one that a fetch can't know belongs in `kExportKeys` too.
constexpr const char* kResultKeys[] = {
    "documentName",  "documentId", "glbPath",    "sizeBytes",  "meshesAfter", "moleculeAnchored", "silkscreenApplied",
    "gates",         "boardPath",  "boardNote",  "fabZipPath", "gerbersNote", "exportRecordPath", "exportRecordNote",
    "footprintPath", "symbolPath", "webGlbPath", "keptCopies", "_hint"};

// `result` stays null until the job has ended; `glb_job_status` derives "done" from that.
struct GlbJob {
  std::string phase = "exporting-step";  // then "optimizing", and at last "complete" or "failed"
  double started = now_secs();
  std::string job_id;  // the service's
  Json result;         // the answer that ended it
};

class GlbJobTable {
 public:
  /// The new job's id.
  std::string add() {
    const std::lock_guard lock(mutex_);
    // The id is the low 32 bits of the time in milliseconds, which repeat after about 49.7 days.
    // `try_emplace` refuses an id that is taken, and the loop then tries the next number.
    auto milliseconds = static_cast<std::uint64_t>(now_secs() * 1000);
    while (true) {
      // "glbx-" and eight hex digits need 14 characters with the closing null.
      char id[16];
      std::snprintf(id, sizeof id, "glbx-%08x", static_cast<std::uint32_t>(milliseconds));
      if (jobs_.try_emplace(id).second) return id;
      ++milliseconds;  // another job began in the same one
    }
  }

  // Hands out a copy, so the caller can read it after the lock is gone while the job goes on
  // changing.
  std::optional<GlbJob> find(const std::string& id) {
    const std::lock_guard lock(mutex_);
    const auto found = jobs_.find(id);
    return found == jobs_.end() ? std::nullopt : std::optional(found->second);
  }

  // `change` runs under the lock, which isn't recursive: it must not call the table again and
  // should be short. An unknown id makes `at` throw, so pass only ids that came from `add`.
  template <typename Change>
  void change(const std::string& id, const Change& change) {
    const std::lock_guard lock(mutex_);
    change(jobs_.at(id));
  }

 private:
  std::mutex mutex_;
  std::map<std::string, GlbJob> jobs_;
};

/// Never destroyed: a job may still run while the program ends.
GlbJobTable& jobs() {
  static auto* const table = new GlbJobTable;
  return *table;
}

/// Fetches until the conversion that `exported` left pending has ended.
Json finish_conversion(HandlerContext& context, const Json& exported) {
  const Json request = Json::object({{"jobId", exported["jobId"]},
                                     {"outputPath", exported["glbPath"]},
                                     {"wait", kWaitSeconds},
                                     {"boardSent", exported["boardPath"].is_text()}});
  // The deadline is checked between fetches, so the last one may run past it by its own wait of up
  // to 20 seconds.
  const double deadline = now_secs() + kConversionSeconds;
  while (now_secs() < deadline) {
    Json fetched = handle_fetch_optimized_glb(request, context);
    if (!fetched["pending"].is_true()) return fetched;
    sleep_secs(5);
  }
  // 600 seconds are told as "10 min".
  return plain_failure(fill("optimizer did not finish within {} min", {fixed_text(kConversionSeconds / 60, 0)}));
}

/// The answer that ends the job.
Json run_export(HandlerContext context, const std::string& id, const Json& args) {
  context.host().keep_fusion_in_background(kBackgroundSeconds, false);
  Json exported;
  {
    // Bound to the document just for the export; the scope closes before the wait for the
    // conversion, which may take ten minutes.
    const BoundSteps steps(context, true, args["expectDocument"]);
    exported = handle_export_optimized_glb(args, context);
  }
  // Stored before the wait, so that a poll can already tell the service's job id and the phase
  // "optimizing".
  jobs().change(id, [&](GlbJob& job) {
    job.job_id = exported["jobId"].as_text();
    if (exported["pending"].is_true()) job.phase = "optimizing";
  });
  // Either the export failed or the conversion ended within the first wait; in both cases this is
  // the final answer.
  if (!exported["pending"].is_true()) return exported;
  Json fetched = finish_conversion(context, exported);
  // The fetch knows nothing of the sources, so their fields and kept copies are carried over from
  // the export's answer.
  copy_known(exported, kExportKeys, fetched);
  add_copies(exported, fetched);
  return fetched;
}

/// What the caller means now: the user may be elsewhere when the job begins.
Json meant_document(HandlerContext& context, const Json& args) {
  if (context.fusion_pids().empty()) return args["expectDocument"];  // starting it takes longer than an answer may
  if (args["expectDocument"].is_null()) return context.addin("get_app_state")["data"]["documentId"];
  // A document was named: its id is looked up now, so that the job doesn't depend on what is in
  // front later. Several candidates end in a Refusal, as the caller has to choose.
  const Json asked = docs_script_call(context, "asked_design", args);
  if (asked.contains("candidates")) throw Refusal{asked};
  // A 3D design by itself is none of electronics; what isn't open fails the job.
  return asked["success"].is_true() ? asked["documentId"] : args["expectDocument"];
}

void glb_export_job_run(HandlerContext context, const std::string& id, const Json& args) {
  Json result;
  // An exception becomes the job's failed result; otherwise a poller would see the job as running
  // for good.
  try {
    result = run_export(std::move(context), id, args);
  } catch (const std::exception& error) {
    result = thrown_failure("export_optimized_glb", error);
  }
  // Phase and result change under one lock, so no poll finds "complete" without the result.
  jobs().change(id, [&](GlbJob& job) {
    job.phase = result["success"].is_true() ? "complete" : "failed";
    job.result = std::move(result);
  });
}

}  // namespace

Json start_glb_job(HandlerContext& context, const Json& args) {
  // The run passes these arguments to the ordinary export, so the flag that asked for a job is
  // taken out.
  Json prepared = args;
  prepared.erase("async");
  // Comes before `add`: when it throws, no job is left in the table that nobody would ever finish.
  prepared.set("expectDocument", meant_document(context, args));
  if (!prepared.contains("wait")) prepared.set("wait", kWaitSeconds);
  const std::string id = jobs().add();
  // The job outlives this call and the caller's context, so the lambda owns a context of its own
  // and copies of the id and the arguments.
  in_background("GLB export", [own = HandlerContext(context.program_pointer(), context.caller()), id,
                               prepared]() mutable { glb_export_job_run(std::move(own), id, prepared); });
  return success({{"pending", true},
                  {"exportId", id},
                  {"statusVerb", "fusion_fetch_optimized_glb"},
                  {"_hint", fill(kStartedHint, {id})}});
}

Json glb_job_status(const std::string& export_id) {
  const std::optional<GlbJob> job = jobs().find(export_id);
  if (!job) return plain_failure("unknown exportId " + export_id, {{"_hint", kUnknownHint}});
  const bool failed = job->phase == "failed";
  // "success" is false for a failed job alone; one that still runs answers true with "done" false.
  // "elapsedSec" counts from the start to this question.
  Json reply = Json::object({{"success", !failed},
                             {"exportId", export_id},
                             {"phase", job->phase},
                             {"done", !job->result.is_null()},
                             {"elapsedSec", static_cast<std::int64_t>(now_secs() - job->started)}});
  if (!job->job_id.empty()) reply.set("jobId", job->job_id);
  // The service may give its reason as an object.
  const Json& error = job->result["error"];
  if (failed) reply.set("error", first_chars(error.is_text() ? error.as_text() : py_literal(error), 200));
  copy_known(job->result, kResultKeys, reply);
  return reply;
}
