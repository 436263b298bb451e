// The browser profiles of the user: which one carries the Autodesk account, and
// what the last sign-in remembered about it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Where the user signs in to their Autodesk account.
inline constexpr const char* kAccountSite = "https://accounts.autodesk.com";

/// The desktop agent's name of the profile of the last sign-in, such as "chrome:alex@example.com".
std::optional<std::string> load_signin_profile(const HandlerContext& context);
void save_signin_profile(const HandlerContext& context, const std::string& profile);

inline constexpr const char* kSigninMethods[] = {"google", "apple", "microsoft", "facebook", "password"};

/// By which of them the account signs in.
std::optional<std::string> load_signin_method(const HandlerContext& context);
void save_signin_method(const HandlerContext& context, const std::string& method,
                        const std::optional<std::string>& account);

// Profiles as the agent lists them: browser, displayName, email, profile, profileDir, live.

/// "Chrome - Work (ann@example.com)"
std::string browser_profile_label(const Json& profile);
/// Empty, or at one of the big webmail services: not the address that an employer gives.
bool is_personal_email(std::string_view email);
/// How much speaks for a login that the agent found; greater is surer.
std::pair<int, std::int64_t> login_evidence_rank(const Json& confidence, const Json& cookie_count);
/// Of the profiles that `_ad` calls "signed-in", the one of which the agent is surest
/// (`_conf`), then the one with the most cookies (`_cookies`).
std::optional<Json> best_signed_in_profile(const std::vector<Json>& profiles);
