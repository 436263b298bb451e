// The desktop agent as a show calls it: every outcome is one JSON object, so a
// failed call can be recorded and the show goes on.
#pragma once

#include <string_view>

#include "core/base/json.h"

struct CallerContext;

/// The agent's answer, or {"success": false, "_zdCallError": what went wrong}. Never tries again.
Json kelo_call(const CallerContext& caller, std::string_view tool, const Json& args, double timeout_seconds);
/// What went wrong with such a call: the agent's own words, else why there was no answer, else null.
Json kelo_problem(const Json& answer);

/// The array under the first `key` anywhere in an answer; empty when there is none.
Json::Array listed_in(const Json& answer, std::string_view key);
