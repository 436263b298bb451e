// Verbs that export the board design in front as an optimised GLB model.

#include "bridge/common/open_designs.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/glb/glb_jobs.h"
#include "bridge/exports/glb/glb_sources.h"
#include "bridge/exports/glb/optimized_glb.h"
#include "bridge/verbs.h"

namespace {

Json export_optimized_glb(const Json& args, HandlerContext& context) {
  if (!GlbPath::from(args)) return handle_export_optimized_glb(args, context);  // which refuses it
  // Without `expectDocument` it may be open which design is meant, so a running Fusion is asked
  // first. An answer with `candidates` goes back to the caller as it is, and nothing is exported.
  if (args["expectDocument"].is_null() && !context.fusion_pids().empty()) {
    const Json design = docs_script_call(context, "asked_design", handing_out(args));
    if (design.contains("candidates")) return design;
  }
  return args["async"].is_true() ? start_glb_job(context, args) : handle_export_optimized_glb(args, context);
}

Json fetch_optimized_glb(const Json& args, HandlerContext& context) {
  const Json& export_id = args["exportId"];
  // A text `exportId` wins over a `jobId` given beside it; anything else in its place, a number
  // too, leads to the handler that polls by `jobId`.
  return export_id.is_text() ? glb_job_status(export_id.as_text()) : handle_fetch_optimized_glb(args, context);
}

}  // namespace

VerbTable glb_verbs() {
  return {
      {.name = "export_optimized_glb", .handler = export_optimized_glb, .turn = Turn::keeps},
      {.name = "fetch_optimized_glb", .handler = fetch_optimized_glb},
  };
}
