// The sign-in's calls of the desktop agent. They never fail: without an answer
// there is an object whose `_zdCallError` says why, which reads as "not done".
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

Json signin_agent_call(const HandlerContext& context, std::string_view tool, const Json& args, double seconds);

/// The answer's `data` when there is something in it, else the answer.
Json agent_data(const Json& answer);
/// true or "ok"
bool agent_ok(const Json& value);
/// Whether one of those members of the answer's data is so.
bool agent_did(const Json& answer, std::initializer_list<std::string_view> keys);
/// The agent didn't do it, or could not be asked. An answer without a verdict is no refusal.
bool agent_refused(const Json& answer);

/// Whether a window of the agent's list is a web browser's.
bool is_browser_window(const Json& window);

// Fields of a window, as UI Automation sees them

/// Without the browser's own address bar.
std::vector<Json> edit_fields(const HandlerContext& context, std::int64_t hwnd);
/// Name and automation id in lower case, to look for a word in.
std::string uia_element_key(const Json& element);
/// What answers and steps call the field.
std::string field_label(const Json& field);
/// In the background; the agent's answer.
Json fill_field(const HandlerContext& context, std::int64_t hwnd, const Json& field, std::string_view text,
                double seconds);
