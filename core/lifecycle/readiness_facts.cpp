/*
 * Fills one ReadinessFacts value. What needs a running Fusion is asked on three extra threads,
 * while the calling thread reads the settings, timings, sign-in files and host itself. The threads
 * are joined last. With no Fusion running the function returns before that, so their fields keep
 * the defaults while the local facts are still filled in.
 */
#include "core/lifecycle/readiness_facts.h"

#include <future>

#include "core/base/members.h"
#include "core/busy.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_files.h"
#include "core/channels/mcp_client.h"
#include "core/channels/sidecar.h"
#include "core/cloud/account.h"
#include "core/context.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/installation.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"
#include "version.h"

namespace {

constexpr double kPatience = 3;

// What the add-in thread brings back. It is copied into ReadinessFacts after the join, so the
// threads don't write to the same object.
struct AddinFacts {
  std::optional<std::string> version;
  std::optional<BusyMarker> busy;
  bool roundtrip_ok = false;
  bool loaded = false;
};

// Takes its own copy of the context because it runs on another thread. Without a status reply,
// version stays empty, and that also skips the probe below.
AddinFacts ask_addin(HandlerContext context) {
  AddinFacts facts;
  const Json status = addin_status_get(context, kPatience).value_or(Json());
  if (status.is_object()) facts.version = text_member(status, "version", "unknown");
  facts.busy = addin_busy_command(context, status);
  // A busy add-in isn't probed, so roundtrip_ok stays false for it; loaded can still become true
  // through the evidence of life.
  if (facts.version && !status["busy"].is_true())
    facts.roundtrip_ok = addin_probe(context, "get_app_state", Json::object(), kPatience)["success"].is_true();
  facts.loaded = facts.roundtrip_ok || addin_alive_evidence(context, context.fusion_pids());
  return facts;
}

bool has_library_converter() {
  // With an error code, a check that fails counts as "not there" instead of throwing, and
  // find_program gets its turn.
  std::error_code error;
  return std::filesystem::exists(program_folder() / "zurn-lbr.exe", error) || find_program("zurn-lbr.exe");
}

void read_records(const std::filesystem::path& settings_dir, ReadinessFacts& facts) {
  facts.prefs = prefs_all(settings_dir);
  facts.auto_update = auto_update_is_on(settings_dir);
  const Json timings = timings_load(settings_dir);
  facts.launch_stats = timing_stats(timings, "launch", "cold");
  const Json launches = timing_entry_stats(timings)["launch"];
  facts.launch_timings = launches.is_object() ? launches : Json::object();
}

void read_cloud_sign_in(const HandlerContext& context, ReadinessFacts& facts) {
  const auto folder = aps_dir(context);
  facts.aps_configured = !aps_client_id(folder).empty();
  // A stored token that isn't empty counts as signed in; whether it still works isn't tested here.
  facts.aps_signed_in = !aps_read_json(folder, "tokens.json")["access_token"].as_text().empty();
}

}  // namespace

ReadinessFacts gather_readiness_facts(HandlerContext& context) {
  ReadinessFacts facts;
  OsHost& host = context.host();
  facts.running = !context.fusion_pids().empty();
  std::future<AddinFacts> addin;
  std::future<bool> signing_in, mcp;
  // The futures hold a task only after this branch, and get() on an empty one is undefined: the
  // early return below must keep the same condition.
  if (facts.running) {
    addin = std::async(std::launch::async, ask_addin, context);
    signing_in = std::async(std::launch::async, [own = context]() mutable { return fusion_windows(own).signing_in; });
    mcp = std::async(std::launch::async, [own = context]() mutable { return mcp_is_on(own); });
  }

  facts.expected_addin_version = expected_addin_version();
  if (const auto folder = missing_addin_files()) facts.addin_files_missing = path_text(*folder);
  facts.bridge_version = kVersion;
  facts.now = now_secs();
  facts.now_text = local_time_text(facts.now, "%Y-%m-%dT%H:%M:%S");
  facts.addin_start_failed = addin_start_failure(host);
  facts.installed = host.fusion_launcher_path().has_value();
  facts.installing = fusion_is_installing(host);
  facts.updating = host.fusion_updates_itself();
  facts.kicad_ingest = has_library_converter();
  facts.can_restart = sidecar_is_running(context.program());
  read_records(context.settings_dir(), facts);
  read_cloud_sign_in(context, facts);
  if (!facts.running) return facts;

  const AddinFacts answers = addin.get();
  facts.reported_addin_version = answers.version;
  facts.roundtrip_ok = answers.roundtrip_ok;
  facts.loaded = answers.loaded;
  if (answers.busy) facts.busy = answers.busy->to_json();
  facts.needs_signin = signing_in.get();
  facts.mcp_on = mcp.get();
  return facts;
}
