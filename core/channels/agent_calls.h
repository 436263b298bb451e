// The desktop agent for flows that go on whatever it says, such as a show or a sign-in:
// every outcome is one JSON object, and a failed call reads as "not done".
#pragma once

#include <initializer_list>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct CallerContext;

/// The agent's answer, or {"success": false, "_zdCallError": what went wrong}, in a form
/// for records that keeps the error's parts apart. Never tries again.
Json kelo_call(const CallerContext& caller, std::string_view tool, const Json& args, double timeout_seconds);
/// The same for calls whose failure people get to read: {"_zdCallError": a sentence}.
Json signin_agent_call(const HandlerContext& context, std::string_view tool, const Json& args, double seconds);
/// What went wrong with such a call: the agent's own words, else why there was no answer, else null.
Json kelo_problem(const Json& answer);

/// The array under the first `key` anywhere in an answer; empty when there is none.
Json::Array listed_in(const Json& answer, std::string_view key);
/// The answer's `data` when there is something in it, else the answer.
Json agent_data(const Json& answer);
/// true or "ok"
bool agent_ok(const Json& value);
/// Whether one of those members of the answer's data is so.
bool agent_did(const Json& answer, std::initializer_list<std::string_view> keys);
/// The agent didn't do it, or could not be asked. An answer without a verdict is no refusal.
bool agent_refused(const Json& answer);
