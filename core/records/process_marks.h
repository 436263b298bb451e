// Telling a process from a later one that has got its id: ids are used again, soon on Windows.
#pragma once

#include <cstdint>

#include "core/base/json.h"

class OsHost;

/// {"pid", "startedAt"}, to be kept in a file.
Json process_mark(OsHost& host, std::uint32_t pid);
/// Whether the very process with that mark still runs.
bool still_runs(OsHost& host, const Json& mark);
