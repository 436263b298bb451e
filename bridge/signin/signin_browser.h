// The browser and profile in which the user signs in to the cloud, remembered in
// signin-browser.json: the system's default browser often has another account.
#pragma once

#include <filesystem>
#include <optional>

#include "core/base/json.h"

class HandlerContext;

/// {name, exe, profileDir, newWindow, how, updatedAt}; nothing when none is remembered.
std::optional<Json> signin_browser_read(const std::filesystem::path& folder);
/// Keeps those members of `browser`, with the time; false when the file could not be written.
bool signin_browser_write(const std::filesystem::path& folder, const Json& browser);

/// Any other word than a plain no counts as yes.
bool opens_new_window(const Json& args);

Json handle_aps_set_browser(const Json& args, HandlerContext& context);
Json handle_aps_get_browser(const Json& args, HandlerContext& context);
Json handle_aps_forget_browser(const Json& args, HandlerContext& context);
