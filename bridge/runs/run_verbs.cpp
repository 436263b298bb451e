// Verbs that follow and cancel background runs.

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/records/import_runs.h"
#include "core/records/run_registry.h"
#include "core/system/files.h"

namespace {

// Both ways of asking answer with either the record or a failure object, so a caller can hand on
// what it gets without telling the two apart. Without a runId the latest record's own file is
// read, and a file that is missing or holds no object counts as no run.
Json find_run(const Json& args, HandlerContext& context) {
  const std::string run_id = text_arg(args, "runId");
  if (run_id.empty()) {
    const auto last = read_json_file(prove_last_path(context.host()));
    if (last && last->is_object()) return *last;
    return failure("no_prove_run", "No run was started on this box yet.",
                   "fusion_create_library or fusion_install_library_bundle starts one.");
  }
  // A null record stands for an unknown runId here, so the null test decides between the run and
  // the failure below.
  if (Json run = prove_run_record(context.host(), run_id); !run.is_null()) return run;
  return failure("unknown_run_id", fill("no prove run with runId {} on this box", {run_id}),
                 "Call fusion_prove_result without runId for the latest run.");
}

/// They come to hundreds of kilobytes, which every poll would bring again.
void leave_out_pictures(Json& record) {
  // The key goes at this level first; then the function calls itself on the values, so pictures in
  // nested records go too.
  record.erase("thumbnailDataUrl");
  record.for_each_value(leave_out_pictures);
}

Json prove_result(const Json& args, HandlerContext& context) {
  Json record = find_run(args, context);
  // Only the record in hand loses its pictures: the stored one keeps them, and a later call with
  // "base64" can still bring them.
  if (word_arg(args, "imagesAs", {"paths", "base64"}) == "paths") leave_out_pictures(record);
  return record;
}

/// Of the runs that are still going, the one that started last; "" when there is none.
std::string run_in_flight(const Json& runs) {
  std::string latest;
  // While `latest` is "", the comparison reads a member that isn't there, so the first run still
  // going can take its place. The >= lets the later member win a tie: of runs started at 100, 250
  // and 250, the third is taken.
  for (const auto& [id, run] : runs.members())
    if (!run_is_over(run) && run["startedAt"].as_double() >= runs[latest]["startedAt"].as_double()) latest = id;
  return latest;
}

// The caller's thread comes before `by`, which counts only when no thread text is given and falls
// back to "user". Either is cut to 60 characters before it goes into the record.
std::string who_cancels(const Json& args) {
  const Json& thread = args["caller"]["aiThread"];
  return first_chars(thread.is_text() ? thread.as_text() : text_arg(args, "by", "user"), 60);
}

void request_cancel(Json& run, const std::string& by) {
  // The first request stands. A second would replace the name of who cancelled, and would wrap the
  // label that the first one wrote into another "stopping at ...".
  if (run["cancelRequested"].is_true()) return;
  const Json& label = run["stageLabel"];
  // The text is copied before the record changes, since `label` refers into `run` and `stageLabel`
  // is set below. A label "Placing parts" becomes "stopping at the next part boundary (Placing
  // parts)"; without a label the stage's name goes into the brackets.
  const std::string doing = label.is_text() ? label.as_text() : text_member(run, "stage");
  run.set("cancelRequested", true);
  run.set("cancelledBy", by);
  run.set("stageLabel", fill("stopping at the next part boundary ({})", {doing}));
}

/// The latest record is a copy; it follows when it is this run's.
void mark_latest_record(OsHost& host, const std::string& run_id) {
  const auto path = prove_last_path(host);
  // The lock is held from the read to the write, so that whoever else takes it can't put another
  // run's record there in between and have it overwritten by this one.
  const FileLock lock(path);
  auto last = read_json_file(path);
  if (!last || (*last)["runId"] != Json(run_id)) return;
  last->set("cancelRequested", true);
  (void)write_file(path, json_text(*last));
}

Json handle_cancel_run(const Json& args, HandlerContext& context) {
  std::string run_id = text_arg(args, "runId");
  // This copy of the registry only serves to choose the run and to check that it exists. The
  // request itself is made on what prove_runs_change hands over, which may be newer.
  const Json runs = prove_runs_load(context.host());
  if (run_id.empty()) run_id = run_in_flight(runs);
  if (run_id.empty())
    return failure("no_run_in_flight", "No import is running on this box, so there is nothing to cancel.",
                   "fusion_eagle_import_status tells of one that brings EAGLE files into Fusion.");
  // Only a runId from the caller can fail here, since run_in_flight picks its id from these same
  // runs.
  if (!runs.contains(run_id))
    return failure("unknown_run_id", fill("no prove run with runId {} on this box", {run_id}));

  Json run;  // as the request leaves it
  const std::string problem = prove_runs_change(context.host(), [&](Json& all) {
    Json* found = all.find(run_id);
    if (!found) return;
    // The run may have ended since the registry was loaded, so this is asked again. A finished run
    // keeps its record unchanged, and the copy taken next tells the code below which case it was.
    if (!run_is_over(*found)) request_cancel(*found, who_cancels(args));
    run = *found;
  });
  const bool over = run_is_over(run);
  Json reply = success({{"runId", run_id}, {"cancelRequested", !over}, {"stage", run["stage"]}});
  // This comes before the look at `problem`: for a finished run there was no request to record, so
  // a failed write changes nothing about the answer.
  if (over) {
    reply.set("alreadyFinished", true);
    reply.set("statusVerb", "fusion_prove_result");
    return reply;
  }
  if (!problem.empty())
    return failure("write_failed", "The run goes on: the request could not be recorded: " + problem);
  // The copy is marked only once the registry has the request, so it can't announce a cancel that
  // was refused above.
  mark_latest_record(context.host(), run_id);
  // The answer of this call isn't looked at. The banner only shows what the registry already
  // holds, and the cancel doesn't depend on it.
  addin_probe(context, "activity_banner",
              Json::object({{"action", "update"},
                            {"title", "Stopping the import"},
                            {"detail", "Finishing the current part, then stopping"},
                            {"percent", nullptr},
                            {"etaSec", nullptr},
                            {"tone", "working"}}),
              20);
  reply.set("statusVerb", "fusion_prove_result");
  reply.set("_hint", "The run stops at its next part boundary; fusion_prove_result tells when it has.");
  return reply;
}

constexpr const char* kProgramEnded =
    "The program ended in the middle of this run. Look at what Fusion has open before you start it again.";

/// A run that failed is found all the same: the caller reads its stage and result.
Json eagle_import_status(const Json& args, HandlerContext& context) {
  std::string run_id = text_arg(args, "runId");
  if (run_id.empty()) run_id = latest_import_run(context.settings_dir());
  if (run_id.empty()) return failure("no_import_run", "No EAGLE import has run on this box.");
  std::optional<Json> record = eagle_import_record(context.settings_dir(), run_id);
  if (!record) return failure("unknown_run_id", fill("no EAGLE import run {} on this box", {run_id}));
  // A record can still say that the run goes on when nothing works on it any more, and whoever
  // polls would wait without end. The merge turns such a run into a failed one in the answer
  // alone; the stored record isn't written, so each call works this out anew.
  if (!run_is_over(*record) && !run_is_at_work(context.host(), *record))
    record->merge(
        Json::object({{"stage", "failed"}, {"errorCode", "bridge_restarted_mid_run"}, {"error", kProgramEnded}}));
  record->set("success", true);
  record->set("runId", run_id);
  return *record;
}

}  // namespace

VerbTable run_verbs() {
  return {
      {.name = "cancel_run", .handler = handle_cancel_run, .timed = false},
      {.name = "eagle_import_status", .handler = eagle_import_status, .timed = false, .only_reads = true},
      {.name = "prove_result", .handler = prove_result, .timed = false},
  };
}
