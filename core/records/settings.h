// prefs.json, the settings that stay. Reading never fails; writing changes one
// key under the file's lock and never replaces a file that can't be read.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// The key's value; nothing when the file or the key is missing or unreadable.
std::optional<Json> prefs_get(const std::filesystem::path& settings_dir, std::string_view key);
/// The whole object; {} when there is none.
Json prefs_all(const std::filesystem::path& settings_dir);
/// Null is stored as null. Empty on success, else what went wrong.
std::string prefs_set(const std::filesystem::path& settings_dir, std::string_view key, const Json& value);
/// Lets `change` edit the key's value, null when it is missing, while nobody else writes.
std::string prefs_change(const std::filesystem::path& settings_dir, std::string_view key,
                         const std::function<void(Json& value)>& change);
/// Sets all these keys in one step; no keys, no writing.
std::string prefs_merge(const std::filesystem::path& settings_dir, const Json& members);

// The user's switches, each with its default.

/// On unless its key holds the JSON value false, as the next two.
bool auto_update_is_on(const std::filesystem::path& settings_dir);
bool driving_badge_is_on(const std::filesystem::path& settings_dir);
bool window_sizing_is_on(const std::filesystem::path& settings_dir);
/// Off unless somebody turned it on.
bool notices_go_to_all_computers(const std::filesystem::path& settings_dir);

/// Whether an owner preference hands its verbs to the sidecar.
bool owned_by_sidecar(const std::filesystem::path& settings_dir, std::string_view owner_key);
