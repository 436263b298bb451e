// Background runs that outlive their request: imports, library builds. Each has
// a record in "fusion-prove-runs.json" in the temporary folder; the latest one
// also stands in "fusion-prove-last.json". The pictures in a run's `evidence` lie
// in a file of that run's own, so that nobody else has to read them.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "core/base/json.h"

class OsHost;

std::filesystem::path prove_runs_path(OsHost& host);
std::filesystem::path prove_last_path(OsHost& host);

/// Run id to record, oldest first, without the pictures; {} when there is none.
Json prove_runs_load(OsHost& host);
/// One run's whole record; null for an unknown run.
Json prove_run_record(OsHost& host, const std::string& run_id);
/// Loads, changes and saves the registry, with nobody else in between. Empty on success, else what went wrong.
std::string prove_runs_change(OsHost& host, const std::function<void(Json& runs)>& change);

/// What a run's record says of the program that works on it, under "program".
Json own_program_mark(OsHost& host);
/// For a run that starts now: 12 hexadecimal digits.
std::string prove_run_id();

/// Stores a run's record, also as the latest one, unless it was over when another one started; only the 20 youngest
/// runs stay. A cancel request that was made meanwhile is kept, though `record` doesn't know of it, and "savedAt" tells
/// the time. Empty on success, else what went wrong: a run that is under way goes on all the same.
std::string prove_runs_upsert(OsHost& host, const std::string& run_id, const Json& record);
/// Replaces the latest record by one that is no run's, such as a part's proof.
void prove_last_write(OsHost& host, const Json& record);

/// Who asked the run to stop, "user" when nobody is named; nothing when nobody asked.
std::optional<std::string> prove_run_cancel(OsHost& host, const std::string& run_id);

/// Whether a run has ended: "done", "failed" or "cancelled".
bool run_is_over(const Json& run);
/// Whether a program still works on it, this one or another on the same machine.
bool run_is_at_work(OsHost& host, const Json& run);

/// For start-up: marks the runs as failed whose program has ended before them. How many there were.
int mark_orphaned_runs(OsHost& host);
