// Optimised GLB exports in the background, for callers who can't wait minutes for an
// answer. They are known until the program ends.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Starts the export and answers at once with its `exportId`.
Json start_glb_job(HandlerContext& context, const Json& args);

/// How far it has come; once it is done, what it made.
Json glb_job_status(const std::string& export_id);
