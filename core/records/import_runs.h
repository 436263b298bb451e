// Background runs that bring EAGLE files into Fusion. Each has a record of its own,
// a JSON file in "eagle-imports" in the settings folder, which stays.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// An id that no run has had.
std::string new_import_run_id();

/// Replaces the run's record. One that can't be written changes nothing for the run.
void eagle_import_record_write(const std::filesystem::path& settings_dir, std::string_view run_id, const Json& record);
/// Nothing for an id without a readable record.
std::optional<Json> eagle_import_record(const std::filesystem::path& settings_dir, std::string_view run_id);
/// The run whose record was written last; empty when there is none.
std::string latest_import_run(const std::filesystem::path& settings_dir);
