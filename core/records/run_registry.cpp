/*
 * Keeps the records of background runs in one registry file that several processes may change.
 * Changes go through `prove_runs_change`, which applies the caller's edit and then moves pictures
 * out to a file for each run; `prove_run_record` puts them back. A run saves itself with
 * `prove_runs_upsert` and learns from `prove_run_cancel` whether to stop. Members stand in order
 * of age: the last is the latest run, and the first goes when there are too many.
 * `mark_orphaned_runs` has to run before the program's first own run, since it takes records with
 * its own process id for leftovers.
 */
#include "core/records/run_registry.h"

#include <algorithm>

#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/log.h"
#include "core/records/process_marks.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "core/system/process.h"
#include "os-win/os_host.h"

namespace {

constexpr std::size_t kMostRuns = 20;
constexpr const char* kPicture = "thumbnailDataUrl";

/// A run works on its own copy of its record, which knows nothing of a request made since.
Json with_cancel_request(Json record, const Json& saved) {
  // A record that already carries the request keeps its own `cancelledBy`.
  if (!saved["cancelRequested"].is_true() || record["cancelRequested"].is_true()) return record;
  record.set("cancelRequested", true);
  if (const Json* by = saved.find("cancelledBy")) record.set("cancelledBy", *by);
  return record;
}

std::filesystem::path evidence_path(OsHost& host, const std::string& run_id) {
  return host.temp_dir() / fill("fusion-prove-evidence-{}.json", {file_word(run_id)});
}

bool has_pictures(const Json& run) {
  return std::ranges::any_of(run["evidence"].items(), [](const Json& frame) { return frame.contains(kPicture); });
}

/// They stay in the record when their file can't be written.
void put_pictures_aside(OsHost& host, const std::string& run_id, Json& run) {
  // A record without pictures returns before the write. Otherwise a later change to the registry,
  // whose records are stripped by then, would overwrite the run's file with frames that have lost
  // their pictures.
  if (!has_pictures(run) || !write_file_copy(evidence_path(host, run_id), json_text(run["evidence"])).empty()) return;
  for (Json& frame : run.member("evidence").mutable_items()) frame.erase(kPicture);
}

}  // namespace

std::filesystem::path prove_runs_path(OsHost& host) { return host.temp_dir() / "fusion-prove-runs.json"; }
std::filesystem::path prove_last_path(OsHost& host) { return host.temp_dir() / "fusion-prove-last.json"; }

Json prove_runs_load(OsHost& host) {
  std::optional<Json> runs = read_json_file(prove_runs_path(host));
  if (!runs || !runs->is_object()) return Json::object();
  // An older version of the program kept the pictures in the registry.
  if (std::ranges::any_of(runs->members(), [](const auto& member) { return has_pictures(member.second); }))
    prove_runs_change(host, [](Json&) {});
  return std::move(*runs);
}

Json prove_run_record(OsHost& host, const std::string& run_id) {
  Json run = prove_runs_load(host)[run_id];
  const std::size_t frames = run["evidence"].size();
  if (frames == 0) return run;
  // The file is written first, so it may be ahead of the record.
  if (std::optional<Json> whole = read_json_file(evidence_path(host, run_id)); whole && whole->size() >= frames) {
    // With 4 frames in the record and 5 in the file, the fifth is dropped, so the evidence matches
    // the rest of the record. A file with fewer frames than the record isn't used at all.
    whole->mutable_items().resize(frames);
    run.set("evidence", std::move(*whole));
  }
  return run;
}

std::string prove_runs_change(OsHost& host, const std::function<void(Json& runs)>& change) {
  return update_json_file(prove_runs_path(host), [&](Json& runs) {
    change(runs);
    // This runs after each change and for each run, so `change` may store records with their
    // pictures still in them.
    std::vector<std::string> ids;
    for (const auto& member : runs.members()) ids.push_back(member.first);
    for (const std::string& id : ids) put_pictures_aside(host, id, runs.member(id));
  });
}

Json own_program_mark(OsHost& host) { return process_mark(host, process_id()); }

std::string prove_run_id() { return hex_text(random_bytes(6)); }

std::string prove_runs_upsert(OsHost& host, const std::string& run_id, const Json& record) {
  bool is_new = false;
  std::string problem = prove_runs_change(host, [&](Json& runs) {
    // Has to be asked before `set` below adds the run.
    is_new = !runs.contains(run_id);
    // After its verdict, a run still closes its documents, and another one may have started.
    const bool is_outdated = run_is_over(runs[run_id]) && runs.members().back().first != run_id;
    // Reads the saved record for a cancel request, so it has to come before `set` replaces that
    // record.
    const Json current = with_cancel_request(record, runs[run_id]);
    runs.set(run_id, current);
    // Only the registry's copy gets these two; the latest record is written from `current`,
    // without them.
    runs.member(run_id).merge(Json::object({{"program", own_program_mark(host)}, {"savedAt", now_secs()}}));
    if (!is_new && !is_outdated) prove_last_write(host, current);
    while (runs.size() > kMostRuns) {
      // A copy, because `erase` destroys the name in the registry and the evidence path still
      // needs it.
      const std::string oldest = runs.members().front().first;
      runs.erase(oldest);
      remove_entry(evidence_path(host, oldest));
    }
  });
  // One that isn't in the registry won't start, so it never was the latest.
  if (is_new && problem.empty()) prove_last_write(host, record);
  return problem;
}

void prove_last_write(OsHost& host, const Json& record) {
  const FileLock lock(prove_last_path(host));
  (void)write_file_copy(prove_last_path(host), json_text(record));
}

std::optional<std::string> prove_run_cancel(OsHost& host, const std::string& run_id) {
  // Loads the registry anew, so a request that another process has stored since the last call is
  // seen.
  const Json run = prove_runs_load(host)[run_id];
  if (!run["cancelRequested"].is_true()) return std::nullopt;
  return text_member(run, "cancelledBy", "user");
}

// A record without a stage isn't over either, which is why the callers that look for live runs
// also ask whether the stage is a text.
bool run_is_over(const Json& run) {
  const std::string& stage = run["stage"].as_text();
  return stage == "done" || stage == "failed" || stage == "cancelled";
}

bool run_is_at_work(OsHost& host, const Json& run) {
  return run["stage"].is_text() && !run_is_over(run) && still_runs(host, run["program"]);
}

int mark_orphaned_runs(OsHost& host) {
  // A program that starts has no runs of its own yet, and one on another port may be at work.
  const auto is_orphan = [&](const Json& run) {
    // A process id may be used again. As this program has started no run yet, a record with its id
    // comes from an earlier one, though `still_runs` might be asked about a living process.
    const bool is_own = run["program"]["pid"] == Json(process_id());
    return run["stage"].is_text() && !run_is_over(run) && (is_own || !run_is_at_work(host, run));
  };
  int orphans = 0;
  // Counted first without a change, so a start without orphans writes nothing.
  for (const auto& member : prove_runs_load(host).members()) orphans += is_orphan(member.second);
  if (orphans == 0) return 0;

  std::string last;
  prove_runs_change(host, [&](Json& runs) {
    runs.for_each_value([&](Json& run) {
      // Asked again on the records as they are now, since another program may have saved its run
      // after the count.
      if (!is_orphan(run)) return;
      // A copy, as the message below names the stage that the next line replaces.
      const std::string stage = run["stage"].as_text();
      run.set("stage", "failed");
      run.set("success", false);
      run.set("verdict", "not_proven");
      run.set("errorCode", "bridge_restarted_mid_run");
      run.set("error",
              fill("The bridge process restarted (a bridge_install or crash) while this run was at '{}', which "
                   "killed the run. Nothing after that stage happened. Start the import again.",
                   {stage}));
      run.set("orphanedAt", now_secs());
    });
    last = runs.members().back().first;
  });
  // Comes after the registry is saved, so that the record read here has its new stage and gets its
  // pictures back from their file.
  prove_last_write(host, prove_run_record(host, last));
  log_line(fill("{} run(s) were mid-flight when the previous bridge died - marked failed (bridge_restarted_mid_run)",
                {std::to_string(orphans)}));
  return orphans;
}
