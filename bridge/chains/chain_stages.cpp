/*
 * Takes a run through launch, bind and prove, and closes it with what follows a verdict. A stage
 * that answers false has already put the run's ending on record, so nothing after it is started.
 * Only a run that gets past the proof stage is finished here: its library is published if the call
 * asked for that, then come the last toast, the metadata coverage and the save that shows the
 * final record.
 */
#include "bridge/chains/chain_stages.h"

#include "bridge/common/metadata_coverage.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"

namespace {

/// How it goes changes nothing about the verdict. Callers stop polling at a final stage, so that has to wait.
void publish(ChainRunContext& run, const Json& wanted) {
  const Json final_stage = run.record["stage"];
  // Saved by chain_label just below. The verdict's stage is put back at the end of this function
  // but reaches readers with the save in chain_finish.
  run.record.set("stage", "publishing");
  chain_label(run, "saving the library to your cloud Library Manager");
  Json answer =
      run.host.run_step("chain_publish_library",
                        Json::object({{"libraryPath", run.library_path},
                                      {"name", wanted.contains("name") ? wanted["name"] : Json("")},
                                      {"folder", wanted.contains("folder") ? wanted["folder"] : Json("Zurn Libraries")},
                                      {"replaceExisting", flag_arg(wanted, "replaceExisting")}}),
                        300);
  answer.erase("success");
  answer.erase("_hint");
  run.record.set("cloudLibrary", std::move(answer));
  run.record.set("stage", final_stage);
}

ChainToast closing_toast(const Json& record, bool by_ai_thread) {
  if (!record["success"].is_true())
    return {.title = "Import did not complete",
            .detail = first_chars(text_member(record, "error", text_member(record, "errorCode")), 120),
            .eta_seconds = 0,
            .tone = "failed"};
  const Json& proof = record["prove"];
  // With 3 parts bound and the proof skipped for an AI thread: "3 part(s) bound; proof skipped (AI
  // thread)". With 2 of 3 proven: "2 of 3 parts proven".
  const std::string detail =
      proof["skipped"].is_true()
          ? fill("{} part(s) bound; {}", {std::to_string(record["bind"]["partsBound"].as_int()),
                                          by_ai_thread ? "proof skipped (AI thread)" : "no proof was asked for"})
          : fill("{} of {} parts proven", {json_text(proof["partsProven"]), json_text(proof["partsTotal"])});
  return {.title = "Library imported", .detail = detail, .percent = 100, .eta_seconds = 0, .tone = "done"};
}

void chain_finish(ChainRunContext& run) {
  const Json& to_cloud = run.args["_publishToCloud"];
  if (to_cloud.is_object() && run.record["bind"]["success"].is_true()) publish(run, to_cloud);
  run.banner.toast(closing_toast(run.record, run.host.called_by_ai_thread()));
  run.banner.hide_later();
  run.record.set("partMetadata", bom_metadata_coverage(run.library_path));
  chain_save(run);
}

}  // namespace

void chain_run_stages(ChainRunContext& run) {
  if (run.addin_silent && !chain_launch_stage(run)) return;
  // Has to come before binding opens anything, or the run's own documents would count as the
  // user's.
  if (!run.documents_before) chain_note_open_documents(run);
  if (chain_bind_stage(run) && chain_prove_stage(run)) chain_finish(run);
}
