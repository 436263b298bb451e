// What every answer may have, whatever its verb.
#pragma once

#include <string_view>

#include "core/base/ignored_arguments.h"
#include "core/base/json.h"

/// The router's last step on an answer: `ignoredArguments`, `aliasOf` when another verb ran than was posted,
/// `_contribute` on failures.
void finish_reply(Json& reply, const IgnoredArguments& ignored, std::string_view posted_name,
                  std::string_view effective_verb);
