/*
 * Keeps a run's record, banner and taskbar in step while it goes through its stages, and ends it
 * on failure, cancel or sleep. chain_stage_set() stamps the start from which chain_stage_done()
 * measures, and each finished stage adds its planned seconds to estimates.done, the base of
 * percent and time left. Changes to the record reach the registry only through chain_save().
 * Cancel requests are read from the registry, and it takes a call of chain_run_cancel() to act on
 * one.
 */
#include "bridge/chains/chain_run.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/records/run_registry.h"
#include "core/records/timings.h"
#include "core/system/clock.h"

namespace {

void show_on_taskbar(ChainRunContext& run) {
  run.host.show_taskbar_progress(run.estimates.done * 100 / run.estimates.total);
}

struct Cause {
  std::string_view code;
  std::string by;
  std::string in_words;  // "Cancelled by Ada"
};

// Both kinds of stop end with the stage and verdict "cancelled"; the error code and `cancelledBy`
// tell them apart. The merge changes only the run's own record, and chain_label() then saves it
// with the label.
void stop_run(ChainRunContext& run, const Cause& cause, std::string_view place, std::string_view detail) {
  run.record.merge(Json::object({{"stage", "cancelled"},
                                 {"success", false},
                                 {"verdict", "cancelled"},
                                 {"errorCode", cause.code},
                                 {"cancelRequested", true},
                                 {"cancelledAt", place},
                                 {"cancelledBy", cause.by},
                                 {"error", fill("{} while {}. {}", {cause.in_words, place, detail})}}));
  chain_label(run, fill("cancelled while {}", {place}));
  run.banner.toast(
      {.title = "Import cancelled", .detail = first_chars(detail, 120), .eta_seconds = 0, .tone = "failed"});
  // Comes after the toast, because toast() sets up the repeat that hide_later() takes away.
  run.banner.hide_later();
}

}  // namespace

void chain_save(const ChainRunContext& run) { prove_runs_upsert(run.host.os(), run.run_id, run.record); }

void chain_label(ChainRunContext& run, std::string_view label) {
  run.record.set("stageLabel", label);
  chain_save(run);
}

// `detail` is a pattern for the number of parts and the plural: "Binding {} part{}" becomes
// "Binding 1 part" or "Binding 3 parts". A total below 1 counts as 1.
void chain_stage_set(ChainRunContext& run, std::string_view stage, std::string_view detail) {
  run.record.set("stage", stage);
  run.record.set("stageStartedAt", now_secs());
  chain_save(run);
  show_on_taskbar(run);
  const std::int64_t parts = std::max<std::int64_t>(run.record["partsTotal"].as_int(), 1);
  // The title leaves out a bracketed end, so "proving (2 of 5)" becomes "proving", while the
  // record has it whole.
  chain_progress_toast(
      run, stage.substr(0, stage.find(" (")),
      detail.empty() ? std::string(stage) : fill(detail, {std::to_string(parts), parts == 1 ? "" : "s"}));
}

void chain_stage_done(ChainRunContext& run, std::string_view key) {
  const double now = now_secs();
  const double seconds = now - run.record["stageStartedAt"].as_double(now);
  const std::string timing = fill("stage:{}", {key});
  verb_time_record(run.host.settings_folder(), timing, seconds, true);  // for the list of all that took time
  timing_record(run.host.settings_folder(), timing, seconds);           // for the next run's plan
  // The entry is saved with the next chain_save(), not here.
  run.record.member("stagesDone").push_back(Json::object({{"stage", key}, {"seconds", round_to(seconds, 1)}}));
  // The planned seconds, not the measured ones, since the total is of the same plan: a stage
  // planned at 60 that took 90 adds 60.
  run.estimates.done += run.estimates.stages[key].as_double();
  show_on_taskbar(run);
}

void chain_progress_toast(ChainRunContext& run, std::string_view doing, const std::string& detail,
                          double seconds_into_stage) {
  // With 50 of 200 seconds done and 30 into the stage, it shows 40 percent and 120 seconds left.
  // Past the plan the rest turns negative, which the banner sends as 0.
  const double done = run.estimates.done + seconds_into_stage;
  run.banner.toast({.title = fill("{}: {}", {library_display_name(run.library_path), doing}),
                    .detail = detail,
                    .percent = done * 100 / run.estimates.total,
                    .eta_seconds = run.estimates.total - done});
}

bool chain_cancel_requested(const ChainRunContext& run) {
  return prove_run_cancel(run.host.os(), run.run_id).has_value();
}

void chain_run_fail(ChainRunContext& run, std::string_view code, std::string_view error) {
  run.record.merge(Json::object(
      {{"stage", "failed"}, {"success", false}, {"verdict", "not_proven"}, {"errorCode", code}, {"error", error}}));
  chain_save(run);
  run.banner.hide_later();  // it would promise "3 min left" for ever
}

void chain_run_cancel(ChainRunContext& run, std::string_view place, std::string_view detail) {
  // The registry knows who asked; "user" stands in when it has no request.
  const std::string who = prove_run_cancel(run.host.os(), run.run_id).value_or("user");
  stop_run(run, {"cancelled_by_user", who, "Cancelled by " + who}, place, detail);
}

void chain_run_stop_after_sleep(ChainRunContext& run, std::string_view place, std::string_view detail) {
  stop_run(run, {"interrupted_by_sleep", "sleep", "Stopped"}, place, detail);
}

void chain_note_open_documents(ChainRunContext& run) {
  const Json answer = run.host.run_step("chain_docs_open", Json::object(), 15);
  // An answer with a `why` or without a list leaves documents_before unset, and then nothing is
  // closed at the end. This must run before the run opens documents, or they would count as the
  // user's.
  if (answer["documents"].is_array() && !answer.contains("why")) run.documents_before = text_items(answer["documents"]);
}

std::string chain_library_document(const ChainRunContext& run) {
  const Json& published = run.record["cloudLibrary"];
  const std::string of_file = library_display_name(run.library_path);
  return published["saved"].is_true() ? text_member(published, "name", of_file) : of_file;
}

// Gives back what the step lists as closed. `before` spares the user's documents, and `keep` the
// library's own, under its cloud name if it was saved there.
Json chain_close_run_documents(ChainRunContext& run, bool keep_library) {
  // Without it, a sidecar would take every document of the user's for the run's.
  if (!run.documents_before) return Json::array();
  Json keep = Json::array();
  if (keep_library) keep.push_back(lower(chain_library_document(run)));
  return run.host.run_step("chain_close_docs_since", Json::object({{"before", *run.documents_before}, {"keep", keep}}),
                           120)["closed"];
}
