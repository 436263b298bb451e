// Closing what a long run has left open in Fusion.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Waits up to four minutes for Fusion's uploads, then closes the open documents that `is_leftover`, but none that
/// holds anybody's work, and never the last one. Answers the names that it closed; never fails.
std::vector<std::string> close_leftovers(HandlerContext& context,
                                         const std::function<bool(const Json& document)>& is_leftover);
/// The same for what the context's work has opened.
std::vector<std::string> close_leftovers(HandlerContext& context);

/// Closes the empty designs that Fusion has shown in place of what this work opened. Answers how many.
std::size_t close_blank_documents(HandlerContext& context);
