// The stage of a chain in which the parts get their 3D packages.

#include <algorithm>

#include "bridge/chains/chain_stages.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace {

namespace fs = std::filesystem;

constexpr int kBusyPolls = 60;
constexpr int kAttempts = 40;

constexpr const char* kMinting =
    "Minting one 3D package per footprint ({} STEP import{}), then binding the urns into the library";

/// The run's own banner and probes don't count.
bool is_busy(const Json& status) {
  const std::string& command = status["busyCommand"].as_text();
  return status["busy"].is_true() && command != "activity_banner" && command != "get_app_state";
}

void wait_until_fusion_is_free(ChainRunContext& run) {
  for (int poll = 0; poll < kBusyPolls && is_busy(run.host.probe_addin()); ++poll) {
    chain_label(run, "waiting for Fusion to finish a previous command before binding");
    sleep_secs(2);
  }
}

/// A sidecar's build may tell it only in words.
bool tells_of_a_busy_main_thread(const Json& outcome) {
  return outcome["errorCode"] == Json("main_thread_busy") ||
         contains(ascii_lower(text_member(outcome, "error")), "main thread busy");
}

/// A build in which every part failed has its reasons in the parts.
bool met_a_busy_main_thread(const Json& answer) {
  return !answer["success"].is_true() && !answer["cancelled"].is_true() &&
         (tells_of_a_busy_main_thread(answer) ||
          std::ranges::any_of(answer["parts"].items(), tells_of_a_busy_main_thread));
}

Json build(ChainRunContext& run, const Json& parts) {
  const Json args = Json::object({{"lbrPath", run.library_path},
                                  {"parts", parts},
                                  {"outLbrPath", run.library_path},
                                  {"async", false},
                                  {"_keepOwnBodies", run.args["_keepOwnBodies"].is_true()},
                                  {"_cancelKey", run.run_id}});
  for (int attempt = 1;; ++attempt) {
    Json answer = run.host.run_step("build_library_3d", args, 3600);
    if (attempt == kAttempts || !met_a_busy_main_thread(answer)) return answer;
    sleep_secs(3);
  }
}

/// A sidecar's build also tells of the library as a whole, and calls its parts "results".
Json bind_result(const Json& answer) {
  Json bind;
  for (const char* key : {"success", "error", "wip_urn", "reopened", "reopenError"}) bind.set(key, answer[key]);
  bind.set("parts", answer["results"].is_null() ? answer["parts"] : answer["results"]);
  bind.set("partsBound", answer["partsBound"]);
  return bind;
}

std::string reason_of_failure(const Json& bind) {
  if (!bind["error"].as_text().empty()) return bind["error"].as_text();
  // A build in which every part failed has no reason of its own.
  for (const Json& part : bind["parts"].items())
    if (!part["error"].as_text().empty())
      return fill("{}: {}", {text_member(part, "package"), part["error"].as_text()});
  const std::string& urn = bind["wip_urn"].as_text();
  if (urn.empty()) return "bind failed and returned no reason and no urn";
  return fill("bind reported failure but gave no reason; a urn WAS minted ({}) silently", {urn});
}

/// A bind succeeds with a single part, so those that were left out are named.
void note_parts_not_bound(Json& record) {
  const Json parts = record["bind"]["parts"];
  for (const Json& part : parts.items())
    if (part["success"].is_false())
      record.member("partsNotBound").push_back(Json::object({{"package", part["package"]}, {"error", part["error"]}}));
}

/// Bodies that may be of another model, or may stand wrongly on their pads. `asked` are the parts as the build got
/// them; it answers them in the same order.
void note_bodies_to_look_at(Json& record, const Json::Array& asked) {
  const Json parts = record["bind"]["parts"];
  for (std::size_t i = 0; i < std::min(parts.size(), asked.size()); ++i) {
    if (parts[i]["success"].is_false()) continue;
    const Json& standing = parts[i]["standing"];
    const Json& doubt_of_standing = standing["status"] == Json("unclear") ? standing["why"] : standing["guessed"];
    for (const Json& why : {asked[i]["doubt"], doubt_of_standing})
      if (why.is_text())
        record.member("bodiesToLookAt").push_back(Json::object({{"package", parts[i]["package"]}, {"why", why}}));
  }
}

/// The paths come from the caller, so links and ".." are resolved first: only what really
/// lies below the temporary folder goes.
void remove_temporary_folders(OsHost& os, const std::vector<std::string>& folders) {
  const fs::path temporary = real_path(os.temp_dir());
  for (const std::string& folder : folders) {
    if (entry_kind(folder) == EntryKind::missing) continue;  // links behind a missing folder stay unresolved
    const fs::path real = real_path(folder);
    const auto [in_temporary, in_real] = std::ranges::mismatch(temporary, real);
    if (in_temporary == temporary.end() && in_real != real.end()) remove_tree(real);
  }
}

}  // namespace

bool chain_bind_stage(ChainRunContext& run) {
  const Json::Array& parts = list_arg(run.args, "parts");
  run.record.set("partsTotal", parts.size());
  if (parts.empty()) return true;

  chain_stage_set(run, "binding 3D (STEP -> f3d -> package3d)", kMinting);
  wait_until_fusion_is_free(run);
  const double began_at = now_secs();
  const Json answer = build(run, parts);
  const double seconds_per_part = (now_secs() - began_at) / static_cast<double>(parts.size());
  run.record.set("bind", bind_result(answer));

  if (answer["cancelled"].is_true() || chain_cancel_requested(run)) {
    chain_run_cancel(run, "binding 3D",
                     fill("{} of {} part(s) were bound before the stop; their urns are in the library.",
                          {std::to_string(answer["partsBound"].as_int()), std::to_string(parts.size())}));
    return false;
  }
  if (!answer["success"].is_true()) {
    const std::string reason = reason_of_failure(run.record["bind"]);
    run.record.member("bind").set("error", reason);
    const char* code = met_a_busy_main_thread(answer) ? "main_thread_busy" : "bind_failed";
    chain_run_fail(run, text_member(answer, "errorCode", code), "3D bind failed: " + first_chars(reason, 300));
    return false;
  }
  chain_stage_done(run, "bind");
  timing_record(run.host.settings_folder(), "stage:bind_per_part",
                seconds_per_part);  // for the plan of other libraries
  note_parts_not_bound(run.record);
  note_bodies_to_look_at(run.record, parts);
  // A second try for those parts needs their libraries.
  if (!run.record.contains("partsNotBound"))
    remove_temporary_folders(run.host.os(), texts_arg(run.args, "_cleanupAfterBind"));
  return true;
}
