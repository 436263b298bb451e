#pragma once

#include <string_view>

#include "core/base/json.h"

/// The router's last step on an answer: `aliasOf` when another verb ran than was posted, `_contribute` on failures.
void finish_reply(Json& reply, std::string_view posted_name, std::string_view effective_verb);
