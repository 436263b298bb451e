// Verbs that the program posts to itself, since their work outlives the request that began it.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// Posts a verb that opens a design, from a thread of its own, and hands the answer on; nothing
/// when none came. `args` hold the run's _runId. While it runs, a change without a name from the
/// same caller is refused: it would end in what the user has in front.
void post_to_self(HandlerContext& context, std::string_view verb, const Json& args,
                  std::function<void(const std::optional<Json>& answer)> when_done);

/// Tells the add-in of the designs that such verbs are opening for the caller, unless it has heard of them: Fusion may
/// have been busy. Each of his commands comes after this.
void note_callers_openings(HandlerContext& context);
