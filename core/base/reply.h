// The shape of every answer: `success` first; on failure a code for programs, a
// sentence with the real values and a next step for the calling agent.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// {"success": true, …}
Json success(std::initializer_list<Json::Member> members = {});
/// {"success": false, "errorCode", "error", "_hint", …}; an empty hint is left out.
Json failure(std::string_view code, std::string_view error, std::string_view hint = {},
             std::initializer_list<Json::Member> more = {});
/// {"success": false, "error", …}, for the answers that have no code, or have it behind the sentence.
Json plain_failure(const Json& error, std::initializer_list<Json::Member> more = {});
