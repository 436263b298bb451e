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

/// The dispatcher's last step on an answer: `aliasOf` when another verb ran than
/// was posted, `_contribute` on failures.
void finish_reply(Json& reply, std::string_view posted_name, std::string_view effective_verb);
