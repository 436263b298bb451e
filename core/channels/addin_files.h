// The add-in's files: kept beside the program in addin/ZurnBridge, copied into
// every folder in which Fusion looks for add-ins.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class OsHost;

struct AddinSync {
  std::vector<std::filesystem::path> updated;  // folders that got new files
  std::vector<std::string> problems;
};

/// Makes every copy equal to the program's own: changed files are replaced,
/// files that the add-in no longer has are removed, and so is what Python has compiled.
AddinSync sync_addin(OsHost& host);
/// The same, with the outcome in the log. Fusion loads the copies when it starts.
void deploy_addin(OsHost& host);

/// Where the add-in's files should be beside the program, when they aren't: somebody has moved the program alone.
std::optional<std::filesystem::path> missing_addin_files();
/// The version in the manifest beside the program; "unknown" when unreadable.
std::string expected_addin_version();
/// Compares the version that the running add-in reported with the program's:
/// {addinVersion, expectedAddinVersion, addinStale, _staleHint?}.
Json addin_status(const std::optional<std::string>& reported_version);
Json addin_status(const std::string& reported, const std::string& expected);
/// What the add-in left behind when it failed to start, with `markerPath` and `_hint`.
std::optional<Json> addin_start_failure(OsHost& host);
