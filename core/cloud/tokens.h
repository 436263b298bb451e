// The user's access token: stored by the sign-in, renewed when it has expired.
//
// Tokens are written to tokens.json and sent to the cloud. They appear in no log,
// no answer and no error.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// A live token, or nothing when the user has to sign in. May renew it first, which
/// takes a minute at most; at the same time only one thread of one program does.
std::optional<std::string> aps_access_token(const HandlerContext& context);

/// After the cloud has refused a token before its time: another one, or nothing when the user has to sign in.
std::optional<std::string> aps_token_in_place_of(const HandlerContext& context, const std::string& refused);

/// Completes what the token service answered with its expiry and stores it. `renews`
/// is the refresh token that it was got for: when another sign-in has replaced that
/// one, its tokens stay. Empty on success, else what went wrong.
std::string aps_store_tokens(const std::filesystem::path& folder, Json tokens, const std::string& renews = {});

/// Whether tokens.json holds a token that hasn't expired at `now`.
bool aps_token_is_live(const Json& tokens, long long now);
