// A finished tour's record on disk, so that it can be polled after a restart too.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "core/base/json.h"

/// The folder "tours" of the settings folder, made when it is missing.
std::filesystem::path tours_dir(const std::filesystem::path& settings_dir);

/// Keeps the record, without `started`, under its `demoId`. Of the step-list tours
/// ("tour-…") the eight newest stay. A full disk changes nothing for the caller.
void tour_snapshot_write(const std::filesystem::path& settings_dir, Json record);

/// Nothing when there is none, when it is damaged, or when the id can't be a tour's.
std::optional<Json> tour_snapshot_read(const std::filesystem::path& settings_dir, std::string_view demo_id);
