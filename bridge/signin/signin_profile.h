// The browser profiles of the user: which one carries the Autodesk account, and
// what the last sign-in remembered about it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The desktop agent's name of the profile of the last sign-in, such as "chrome:alex@example.com".
std::optional<std::string> load_signin_profile(const HandlerContext& context);
void save_signin_profile(const HandlerContext& context, const std::string& profile);

/// How the account signs in: "google", "apple", "microsoft", "facebook" or "password".
std::optional<std::string> load_signin_method(const HandlerContext& context);
void save_signin_method(const HandlerContext& context, const std::string& method,
                        const std::optional<std::string>& account);

// Profiles as the agent lists them: browser, displayName, email, profile, profileDir, live.

/// "Chrome - Work (ann@example.com)"
std::string browser_profile_label(const Json& profile);
/// Of the profiles that `_ad` calls "signed-in", the one of which the agent is surest
/// (`_conf`), then the one with the most cookies (`_cookies`).
std::optional<Json> best_signed_in_profile(const std::vector<Json>& profiles);
