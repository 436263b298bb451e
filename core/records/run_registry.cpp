#include "core/records/run_registry.h"

#include "core/base/hashes.h"
#include "core/base/text.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr std::size_t kMostRuns = 20;

/// A run works on its own copy of its record, which knows nothing of a request made since.
Json with_cancel_request(Json record, const Json& saved) {
  if (!saved["cancelRequested"].is_true() || record["cancelRequested"].is_true()) return record;
  record.set("cancelRequested", true);
  if (const Json* by = saved.find("cancelledBy")) record.set("cancelledBy", *by);
  return record;
}

}  // namespace

std::filesystem::path prove_runs_path(OsHost& host) { return host.temp_dir() / "fusion-prove-runs.json"; }
std::filesystem::path prove_last_path(OsHost& host) { return host.temp_dir() / "fusion-prove-last.json"; }

Json prove_runs_load(OsHost& host) {
  const auto runs = read_json_file(prove_runs_path(host));
  return runs && runs->is_object() ? *runs : Json::object();
}

void prove_runs_change(OsHost& host, const std::function<void(Json& runs)>& change) {
  (void)update_json_file(prove_runs_path(host), change);  // a record less stops no run
}

std::string prove_run_id() { return hex_text(random_bytes(6)); }

void prove_runs_upsert(OsHost& host, const std::string& run_id, const Json& record) {
  prove_runs_change(host, [&](Json& runs) {
    prove_last_write(host, runs.set(run_id, with_cancel_request(record, runs[run_id])));
    while (runs.size() > kMostRuns) runs.erase(std::string(runs.members().front().first));
  });
}

void prove_last_write(OsHost& host, const Json& record) {
  const FileLock lock(prove_last_path(host));
  (void)write_file_copy(prove_last_path(host), json_text(record));
}

std::optional<std::string> prove_run_cancel(OsHost& host, const std::string& run_id) {
  const Json run = prove_runs_load(host)[run_id];
  if (!run["cancelRequested"].is_true()) return std::nullopt;
  return text_arg(run, "cancelledBy", "user");
}

bool run_is_over(const Json& run) {
  const std::string& stage = run["stage"].as_text();
  return stage == "done" || stage == "failed" || stage == "cancelled";
}

int mark_orphaned_runs(OsHost& host) {
  const auto is_orphan = [](const Json& run) { return run["stage"].is_text() && !run_is_over(run); };
  int orphans = 0;
  for (const auto& member : prove_runs_load(host).members()) orphans += is_orphan(member.second);
  if (orphans == 0) return 0;

  Json last;
  prove_runs_change(host, [&](Json& runs) {
    runs.for_each_value([&](Json& run) {
      if (!is_orphan(run)) return;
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
    last = runs.members().back().second;
  });
  prove_last_write(host, last);
  log_line(fill("{} run(s) were mid-flight when the previous bridge died - marked failed (bridge_restarted_mid_run)",
                {std::to_string(orphans)}));
  return orphans;
}
