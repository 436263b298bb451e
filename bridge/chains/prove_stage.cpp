// The stage of a chain in which the parts are proven and the run gets its verdict.

#include <algorithm>
#include <set>

#include "bridge/chains/chain_stages.h"
#include "bridge/chains/prove_part.h"
#include "bridge/common/library_edit.h"
#include "bridge/proving/prove_library.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

using Names = std::vector<std::string>;

/// Between two proofs there is next to nothing to do. A proof itself may well take longer.
constexpr double kAsleepSeconds = 900;

/// Errors that say something about the moment and nothing about the part. A proof quotes those of its steps without
/// their codes.
constexpr std::string_view kTimingMisses[] = {"ACTIVE document",  "addin_command_timeout", "not responding",
                                              "main thread busy", "main_thread_busy",      "its time of"};

constexpr const char* kOpening =
    "Opening every deviceset and capturing its symbol, footprint, 3D and component views ({} part{})";
constexpr const char* kWhySkipped =
    "called from an AI thread: bind and place only (issue #88). Proof frames are for web control; ask for them with "
    "prove:true or fusion_capture_library_views {packages} for one part.";
constexpr const char* kWhyNotAsked =
    "called with prove:false: bind and place only. Ask for proof frames with prove:true or "
    "fusion_capture_library_views {packages} for one part.";
constexpr const char* kSkippedHint =
    "Bound, not proven: every part with a urn in bind.parts is placed in the library. No evidence frames were captured "
    "because {}; call fusion_capture_library_views {packages:[...]} to look at one part, or re-run "
    "with prove:true for the four frames per part (about 300 s per library).";
// Begins with a space because it is appended to kSkippedHint.
constexpr const char* kPartlyBound = " {} of {} parts got NO 3D package: partsNotBound says why.";
constexpr const char* kNoEvidence =
    "The chain ended with zero evidence frames: nothing was photographed, so the library is reported as not proven "
    "rather than done.";
constexpr const char* kNoEvidenceHint =
    "stage is 'failed', not 'done', because zero of the four evidence frames exist; the bind likely never produced a "
    "document to photograph.";
constexpr const char* kNotProvenHint =
    "prove.parts says what each part lacks. One without a 3D package needs a model: fusion_create_library "
    "{libraryPath, name, stepPath} binds it and proves the part anew. fusion_generate_body makes one from the "
    "datasheet's sizes.";
constexpr const char* kCancelled =
    "{} of {} parts were proven before the stop; the library keeps every binding. Run the import again for a full "
    "proof for every part";
constexpr const char* kSlept =
    "The machine was asleep or the bridge was frozen for {} minutes; {} of {} parts were proven before that. Run the "
    "import again for a full proof.";
constexpr const char* kChangedSince = "NOT proven - the part was changed after it had been proven in this run: {}";

// The run counts as a success because binding was all that was asked of it. The verdict tells it
// apart from a proven one.
void give_verdict_without_proof(Json& record, bool by_ai_thread) {
  record.merge(
      Json::object({{"stage", "done"}, {"success", true}, {"verdict", "bound_not_proven"}, {"evidenceCount", 0}}));
  record.member("prove").merge(Json::object({{"skipped", true}, {"why", by_ai_thread ? kWhySkipped : kWhyNotAsked}}));
  std::string hint = fill(kSkippedHint, {by_ai_thread ? "an AI thread asked" : "prove was false"});
  // With 2 of 5 parts unbound, the hint ends with "2 of 5 parts got NO 3D package".
  if (const std::size_t left_out = record["partsNotBound"].size(); left_out > 0)
    hint += fill(kPartlyBound, {std::to_string(left_out), json_text(record["partsTotal"])});
  record.set("_hint", hint);
}

/// Four for each part, but two for one whose footprints an earlier part has shown.
std::size_t frames_expected(std::size_t parts, const lbr::LbrListing& library) {
  std::set<Names> different;
  for (const auto& [part, packages] : library.device_packages) different.insert(packages);
  // Five parts with two different lists of footprints give 4 * 2 + 2 * 3 = 14 frames. The listing
  // covers the whole library, so it can have more lists than there are parts to prove, as when one
  // part was named: without min the subtraction below would wrap. The result is an estimate,
  // because parts with equal footprints but different 3D packages don't share frames.
  const std::size_t in_full = different.empty() ? parts : std::min(different.size(), parts);
  return 4 * in_full + 2 * (parts - in_full);
}

std::size_t count_proven(const Json& proofs) {
  return static_cast<std::size_t>(
      std::ranges::count_if(proofs.items(), [](const Json& proof) { return proof["proven"].is_true(); }));
}

// Proves the parts in order and appends one entry for each, so provedParts[i] belongs to parts[i];
// the later passes rely on that. Returns false when the run was stopped or cancelled, which has
// then been reported already.
bool prove_each_part(ChainRunContext& run, ProvePartContext& context, const Names& parts) {
  const std::string total = std::to_string(parts.size());
  double last_proof_at = now_secs();
  for (std::size_t done = 0; done < parts.size(); ++done) {
    const std::string proven = std::to_string(count_proven(run.record["provedParts"]));
    // The gap runs from the end of one proof to the start of the next, so a long proof doesn't
    // count as sleep. A gap of 1500 seconds is told as 25 minutes.
    if (const double gap = now_secs() - last_proof_at; gap > kAsleepSeconds) {
      const std::string minutes = std::to_string(static_cast<long long>(gap / 60));
      chain_run_stop_after_sleep(run, "proving", fill(kSlept, {minutes, proven, total}));
      return false;
    }
    // A cancel is looked for between parts: a proof that has begun is finished and recorded first.
    if (chain_cancel_requested(run)) {
      chain_run_cancel(run, "proving", fill(kCancelled, {proven, total}));
      return false;
    }
    const std::string& part = parts[done];
    // Counts from 1, and has to be set before the proof, whose labels and banners read it.
    run.record.set("partIndex", done + 1);
    chain_label(run,
                fill("proving {} (part {} of {})", {part.empty() ? "library" : part, std::to_string(done + 1), total}));
    // The share is that of the parts already finished: the third of four begins at 0.5.
    chain_proving_toast(run, part, "Opening its symbol, footprint, 3D package and ganged view",
                        static_cast<double>(done) / static_cast<double>(parts.size()));
    Json proof = chain_prove_part(run, context, part, false);
    run.record.member("provedParts").push_back(std::move(proof));
    last_proof_at = now_secs();
    // Saved after each part, so that the saved record has every proof finished so far.
    chain_save(run);
  }
  return true;
}

// The error is searched for these phrases as parts of its text, since the codes themselves may be
// missing from it.
bool missed_for_timing(const Json& proof) {
  return !proof["proven"].is_true() && std::ranges::any_of(kTimingMisses, [&](std::string_view miss) {
    return contains(proof["error"].as_text(), miss);
  });
}

/// Every part has had its proof by now: a cancel only saves the second tries, and the verdict is given all the same.
void retry_timing_misses(ChainRunContext& run, ProvePartContext& context, const Names& parts) {
  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (!missed_for_timing(run.record["provedParts"][i])) continue;
    // The remaining parts keep the result of their first proof.
    if (chain_cancel_requested(run)) return;
    chain_label(run, fill("re-proving {} (its first pass hit a timing miss, not a part fault)", {parts[i]}));
    const Json second = chain_prove_part(run, context, parts[i], true);
    // Fetched only after the second proof, because that call adds frames to the same record, and a
    // reference taken earlier might no longer hold.
    Json& proof = run.record.member("provedParts").mutable_items()[i];
    // The second result replaces the first even if it failed again; there is no third try.
    for (const char* key : {"proven", "error", "scratchClosed"}) proof.set(key, second[key]);
    proof.set("retried", true);
    chain_save(run);
  }
}

/// What somebody has broken in a part since it was proven: the verdict is on the library as it ends.
void withdraw_broken_proofs(ChainRunContext& run, const Names& parts) {
  for (std::size_t i = 0; i < parts.size(); ++i) {
    Json& proof = run.record.member("provedParts").mutable_items()[i];
    // This pass can only take a proof away. A part that failed keeps its own error, even if it has
    // been mended since.
    if (!proof["proven"].is_true()) continue;
    const Names faults = faults_in_file(run.host.settings_folder(), run.library_path, parts[i]);
    if (faults.empty()) continue;
    proof.set("proven", false);
    proof.set("error", fill(kChangedSince, {join(faults, ", ")}));
  }
}

void give_verdict(Json& record) {
  // A copy, because the record is changed below while the proofs are still needed.
  const Json proofs = record["provedParts"];
  const std::size_t proven = count_proven(proofs);
  const bool all_proven = proven == proofs.size();
  const std::size_t frames = record["evidence"].size();
  // An empty list of proofs would count as all proven, so at least one frame is required as well.
  const bool good = all_proven && frames > 0;
  // The stage tells whether there is anything to look at, the verdict whether it was enough: three
  // of four parts proven with 14 frames is "done" but "not_proven".
  record.set("stage", frames > 0 ? "done" : "failed");
  record.set("success", good);
  record.set("verdict", good ? "proven" : "not_proven");
  record.set("evidenceCount", frames);
  record.set("prove",
             Json::object(
                 {{"proven", all_proven}, {"parts", proofs}, {"partsProven", proven}, {"partsTotal", proofs.size()}}));
  if (!good) record.set("_hint", kNotProvenHint);
  // Comes last so that its hint takes the place of the general one.
  if (frames == 0)
    record.merge(
        Json::object({{"errorCode", "no_evidence_captured"}, {"error", kNoEvidence}, {"_hint", kNoEvidenceHint}}));
}

}  // namespace

// The named part, or else every component of the library. A library without components gives one
// empty name, so the list is never empty and chain_prove_stage can divide by its size.
Names parts_to_prove(const Json& args, const lbr::LbrListing& library) {
  const std::string named(trim(text_arg(args, "name")));
  return named.empty() && !library.devicesets.empty() ? library.devicesets : Names{named};
}

// Returns true once the record has a verdict, and false where the run was stopped before one could
// be given.
bool chain_prove_stage(ChainRunContext& run) {
  if (!run.prove) {
    give_verdict_without_proof(run.record, run.host.called_by_ai_thread());
    return true;
  }
  chain_stage_set(run, "proving (four evidence frames)", kOpening);
  // Read before the library is listed, so that a change made at any time from here on shows in the
  // comparison after the proofs.
  const std::string before = read_file(run.library_path).text;
  const lbr::LbrListing library = list_library_file(run.library_path);
  const Names parts = parts_to_prove(run.args, library);
  run.record.set("partsToProve", parts.size());
  run.record.set("provedParts", Json::array());
  run.record.set("framesExpected", frames_expected(parts.size(), library));

  const double began_at = now_secs();
  // The tree is read once for all parts. What they may share is judged by the library as it was at
  // this point.
  ProvePartContext context{read_library_tree(run.library_path), library.device_packages};
  if (!prove_each_part(run, context, parts)) return false;
  retry_timing_misses(run, context, parts);
  // Follows the second tries, so that parts proven only then are checked too. An unchanged file
  // needs no check.
  if (read_file(run.library_path).text != before) withdraw_broken_proofs(run, parts);
  chain_stage_done(run, "prove");
  // The time includes the second tries: 600 seconds for four parts are recorded as 150.
  timing_record(run.host.settings_folder(), "stage:prove_per_part",
                (now_secs() - began_at) / static_cast<double>(parts.size()));
  give_verdict(run.record);
  return true;
}
