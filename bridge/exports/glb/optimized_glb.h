// The board design in front as an optimised GLB model, for publishing.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Has Fusion write the design's files and hands them to the conversion service. The answer is
/// the GLB, or `pending` with the `jobId` when the conversion takes longer than args.wait.
Json handle_export_optimized_glb(const Json& args, HandlerContext& context);

/// Waits for the conversion args.jobId and writes its files. Needs no Fusion.
Json handle_fetch_optimized_glb(const Json& args, HandlerContext& context);
