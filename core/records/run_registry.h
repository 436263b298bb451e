// Background runs that outlive their request: imports, library builds. Each has
// a record in "fusion-prove-runs.json" in the temporary folder; the latest one
// also stands in "fusion-prove-last.json".
#pragma once

#include <filesystem>
#include <functional>

#include "core/base/json.h"

class OsHost;

std::filesystem::path prove_runs_path(OsHost& host);
std::filesystem::path prove_last_path(OsHost& host);

/// Run id to record, oldest first; {} when there is none.
Json prove_runs_load(OsHost& host);
/// Loads, changes and saves the registry, with nobody else in between.
void prove_runs_change(OsHost& host, const std::function<void(Json& runs)>& change);

/// Whether a run has ended: "done", "failed" or "cancelled".
bool run_is_over(const Json& run);

/// For start-up: marks the runs that an earlier process left unfinished as
/// failed. How many there were.
int mark_orphaned_runs(OsHost& host);
