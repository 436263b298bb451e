// Closing one of Fusion's documents at the right moment.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

/// Closes the open document of that name and waits up to `limit_seconds` until it
/// has gone: {"closed": true}, or {"closed": false, "why"}. While Fusion still
/// uploads, closing would lose what is on its way: after two minutes of that it
/// stays open, with "deferred" true. Changes that aren't the program's own keep
/// it open too.
Json close_documents_when_idle(HandlerContext& context, std::string_view document_name, int limit_seconds,
                               const AddinCall& addin);
