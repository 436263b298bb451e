/*
 * Takes a design from the files that Fusion writes, through the conversion service, to a GLB on
 * disk, in one call or several. convert exports the sources, records them, submits them and polls
 * for as long as the caller allows; out comes a complete reply, a pending one with the jobId, or a
 * failure. The fetch handler starts from such a jobId and has no sources at hand, so it builds its
 * reply from the job's own stats and side files. A Refusal thrown during the export becomes its
 * reply.
 */
#include "bridge/exports/glb/optimized_glb.h"

#include "bridge/common/design_files.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/glb/export_record.h"
#include "bridge/exports/glb/glb_service.h"
#include "bridge/exports/glb/publish_gates.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/text.h"

namespace {

// Stands in for a missing `wait` in both handlers. It bounds one call, not the conversion: a job
// that takes longer is fetched by its jobId.
constexpr std::int64_t kWaitSeconds = 15;

constexpr const char* kExportUsage =
    R"(Usage: fusion_export_optimized_glb {"outputPath":"C:/tmp/board.glb", "silkscreen":true, "pin":"medium"})";
constexpr const char* kFetchUsage =
    R"(Usage: fusion_fetch_optimized_glb {"jobId":"...","outputPath":"C:/tmp/board.glb"})";
constexpr const char* kCompressHint =
    "compress:\"none\" gives a plain GLB that wiki README and widget frames can load (they cannot reach a Draco "
    "decoder).";
// The last two places lie inside a JSON object, so they take values already written as JSON, with
// quotes and escapes; the first takes the bare id.
constexpr const char* kSubmitted =
    "Optimize job {} submitted; still processing after {}s. Finish it with fusion_fetch_optimized_glb "
    "{\"jobId\":{},\"outputPath\":{}} (re-call until complete).";
constexpr const char* kPendingHint =
    "Big boards tessellate for a few minutes. Either re-call fusion_fetch_optimized_glb with this jobId (writes the "
    "GLB on the box when ready), or GET the resultUrl directly.";
constexpr const char* kWritten =
    "Optimized GLB written ({} KB, meshes {}->{}, anchored={}, silk={}, footprint={}) to {}";
constexpr const char* kPublishHint =
    "Pull the GLB and its _footprint.json / _symbol.json with pull_file, then publish through molecule-publish. Same "
    "optimizer as the molecule GLBs (Oddrin's pipeline).";

// Rounded down to whole kilobytes: 2047 bytes read as 1.
std::string kilobytes(const PolledJob& job) { return std::to_string(job.glb_bytes / 1024); }

// The common start of both handlers' unfinished answers. It is a success, because a conversion
// that still runs has not failed.
Json pending(const PolledJob& job, const std::string& job_id) {
  return success({{"status", job.status}, {"pending", true}, {"jobId", job_id}});
}

/// An export that has a job at the service.
struct Export {
  // Both references are borrowed, and `sources` is a local of convert, so an Export must not
  // outlive that call.
  const GlbPath& glb;
  const GlbSources& sources;
  Json record;  // the answer of write_export_record
  std::string job_id;

  /// What became of the files that the GLB can do without.
  Json companions() const {
    Json reply = Json::object({{"boardNote", sources.board_note},
                               {"fabZipPath", sources.fab_zip ? Json(sources.fab_zip->path) : Json()},
                               {"gerbersNote", sources.gerbers_note}});
    return reply.merge(record).merge(sources.design);
  }

  // The source files exist by now, but `glbPath` only names where the GLB is to go: this job has
  // not written it yet.
  Json pending_reply(const PolledJob& job, const Json& links, std::int64_t wait) const {
    Json reply = pending(job, job_id);
    reply.merge(Json::object({{"stepPath", sources.step}, {"boardPath", sources.board}})).merge(companions());
    reply.merge(Json::object({{"glbPath", glb.text()},
                              {"silkTop", sources.silk_top},
                              {"silkBottom", sources.silk_bottom},
                              {"note", sources.silk_note}}));
    add_copies(sources.copies, reply);
    reply.merge(links);
    reply.set("message", fill(kSubmitted, {job_id, std::to_string(wait), json_text(job_id), json_text(glb.text())}));
    reply.set("_hint", kPendingHint);
    return reply;
  }

  Json complete_reply(const PolledJob& job, bool wanted_gerbers) const {
    const PublishGates gates = publish_gates(job.stats, sources.board.has_value());
    Json reply = success({{"status", "complete"},
                          {"glbPath", glb.text()},
                          {"stepPath", sources.step},
                          {"boardPath", sources.board},
                          {"jobId", job_id},
                          {"silkTop", sources.silk_top},
                          {"silkBottom", sources.silk_bottom},
                          {"meshesBefore", job.stats["meshes_before"]},
                          {"meshesAfter", job.stats["meshes_after"]},
                          {"sizeBytes", job.glb_bytes},
                          {"moleculeAnchored", job.stats["molecule_anchored"]},
                          {"silkscreenApplied", job.stats["silkscreen_applied"]},
                          {"gates", gates.gates},
                          {"note", sources.silk_note}});
    reply.merge(companions()).merge(job.side_files);
    // An edited file can have been kept at two moments, when the sources were exported and when
    // the job's files were written, so both lists go into the reply.
    add_copies(sources.copies, reply);
    add_copies(job.copies, reply);
    const auto told = [&](std::string_view key) { return py_literal(job.stats[key]); };
    reply.set("message",
              fill(kWritten, {kilobytes(job), told("meshes_before"), told("meshes_after"), told("molecule_anchored"),
                              told("silkscreen_applied"), told("footprint_applied"), glb.text()}));
    std::string hint = kPublishHint;
    // The hint grows from its end: each later step puts its sentence in front. With gates unmet
    // and no fab zip the reader meets the Gerbers first, then the gates, then how to publish.
    if (!gates.hint.empty()) hint = fill("{} Fix that before publishing. {}", {gates.hint, hint});
    if (sources.gerbers_note && wanted_gerbers)
      hint = fill("No fab zip ({}); every export should carry the Gerbers. {}", {*sources.gerbers_note, hint});
    reply.set("_hint", hint);
    return reply;
  }
};

Json convert(HandlerContext& context, const GlbPath& glb, const GlbOptions& options, const Json& args) {
  const GlbSources sources = export_glb_sources(context, glb, args);
  const Json record = write_export_record(context, glb, sources);
  const GlbService service(context);
  const SubmittedJob submitted = service.submit(glb, sources, options);
  // An empty id is the sign of a failed submit. The STEP file is on disk all the same, so the
  // failure tells its path.
  if (submitted.id.empty())
    return plain_failure(
        submitted.error,
        {{"_hint", submitted.hint}, {"stepPath", sources.step}, {"note", "STEP exported OK; optimize submit failed."}});

  const std::int64_t wait = count_arg(args, "wait", kWaitSeconds);
  // With a `wait` of 0 the service isn't polled at all; the untouched PolledJob counts as neither
  // written nor failed, which leads to the pending reply below.
  const PolledJob job = wait > 0 ? service.poll(submitted.id, glb, static_cast<double>(wait)) : PolledJob();
  const Export exported{glb, sources, record, submitted.id};
  const Json links = service.links(submitted.id);
  // Only a literal false means that the caller did without Gerbers; when the argument is left out,
  // a missing zip is still brought up in the hint.
  if (job.is_written) return exported.complete_reply(job, !args["gerbers"].is_false());
  if (job.error.is_null()) return exported.pending_reply(job, links, wait);
  return plain_failure(job.error, {{"jobId", submitted.id}, {"stepPath", sources.step}}).merge(links);
}

Json fetched_reply(const PolledJob& job, const std::string& job_id, const GlbPath& glb, const Json& args) {
  // Nothing here remembers whether a board was sent, so the stats must show it unless the caller
  // passes `boardSent`. Even a false `footprint_applied` counts as a sign of one: the gate then
  // says that the .brd could not be used, not that no board was sent.
  const bool shows_a_board = job.side_files["footprintPath"].is_text() || job.stats["footprint_applied"].is_bool();
  const PublishGates gates = publish_gates(job.stats, flag_arg(args, "boardSent", shows_a_board));
  Json reply = success({{"status", "complete"},
                        {"glbPath", glb.text()},
                        {"jobId", job_id},
                        {"sizeBytes", job.glb_bytes},
                        {"meshesAfter", job.stats["meshes_after"]},
                        {"moleculeAnchored", job.stats["molecule_anchored"]},
                        {"silkscreenApplied", job.stats["silkscreen_applied"]},
                        {"gates", gates.gates}});
  reply.merge(job.side_files);
  add_copies(job.copies, reply);
  reply.set("message", fill("Optimized GLB written ({} KB) to {}", {kilobytes(job), glb.text()}));
  if (!gates.hint.empty()) reply.set("_hint", gates.hint + " Fix that before publishing.");
  return reply;
}

}  // namespace

Json handle_export_optimized_glb(const Json& args, HandlerContext& context) {
  const std::optional<GlbPath> glb = GlbPath::from(args);
  if (!glb) return plain_failure("No outputPath specified.", {{"_hint", kExportUsage}});
  const GlbOptions options{text_arg(args, "pin", "medium"), text_arg(args, "compress")};
  const std::string& compress = options.compress;
  // A missing `compress` is empty and passes. The check stands before convert, so that a misspelt
  // word is refused before Fusion has to export anything.
  if (!compress.empty() && compress != "draco" && compress != "quantize" && compress != "none")
    return failure("bad_args", "compress is draco, quantize or none, not " + compress, kCompressHint);
  try {
    return convert(context, *glb, options, args);
  } catch (Refusal& refusal) {
    return std::move(refusal.reply);
  }
}

Json handle_fetch_optimized_glb(const Json& args, HandlerContext& context) {
  const std::string job_id = text_arg(args, "jobId");
  if (job_id.empty()) return plain_failure("No jobId.", {{"_hint", kFetchUsage}});
  const std::optional<GlbPath> glb = GlbPath::from(args);
  const GlbService service(context);
  // Polls whatever `wait` is, and also without an outputPath. In that case there is nowhere to
  // write to, and a finished job ends in the pending reply below with the status "complete".
  const PolledJob job = service.poll(job_id, glb, static_cast<double>(count_arg(args, "wait", kWaitSeconds)));
  // Dereferencing `glb` rests on poll reporting is_written only when it was given a path.
  if (job.is_written) return fetched_reply(job, job_id, *glb, args);
  if (!job.error.is_null()) return plain_failure(job.error, {{"jobId", job_id}}).merge(service.links(job_id));

  Json reply = pending(job, job_id).merge(service.links(job_id));
  reply.set("message", fill("Job {} still {}; re-call fusion_fetch_optimized_glb to finish.", {job_id, job.status}));
  // Two ways in which asking again in the same way may never end.
  if (job.status == "complete")
    reply.set("_hint", "The GLB is ready: pass outputPath to have it written.");
  else if (!job.status_problem.empty())
    reply.set("_hint", fill("The service told nothing about this job ({}). Check the jobId.", {job.status_problem}));
  return reply;
}
