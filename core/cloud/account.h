// What the program keeps about the user's account in Autodesk's cloud: the files
// in ~/.zurn/fusion-aps.
//
//   config.json             "client_id": the organisation's application, no secret
//   tokens.json             what the sign-in gave, readable by this user only
//   usage.json              requests in this calendar month, against the cap (core/cloud/usage.h)
//   userinfo-cache.json     whose token it is
//   signin-browser.json     the browser for the sign-in
//   topfolders/             top folders of projects, for six hours
//   last_refresh_error.json why a token could not be renewed, for people
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

std::filesystem::path aps_dir(const HandlerContext& context);

/// {} when the file is missing, unreadable or no JSON.
Json aps_read_json(const std::filesystem::path& folder, std::string_view name);
/// Empty on success, else what went wrong.
std::string aps_write_json(const std::filesystem::path& folder, std::string_view name, const Json& value);

/// Empty when none was set.
std::string aps_client_id(const std::filesystem::path& folder);

/// Where the browser may come back to after the sign-in; the organisation's
/// application must list them all.
std::vector<std::string> aps_redirect_uris(const HandlerContext& context);

/// How long ago the file changed; nothing when it is missing or changed in the future.
std::optional<double> seconds_since_change(const std::filesystem::path& path);
