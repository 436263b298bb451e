// The tour's way into Fusion: it waits a busy Fusion out, and ends with a stop.
#pragma once

#include <memory>
#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

struct Tour;

/// Sends the command with `send`, again and again for 20 seconds while Fusion says that it
/// is busy. After a stop nothing is sent until the run tidies up.
Json tour_addin_call(Tour& tour, const AddinCall& send, std::string_view command, const Json& args);

/// A context of the tour's caller, whose add-in commands all go through `tour_addin_call`.
HandlerContext tour_context(const std::shared_ptr<Tour>& tour);
