// The client of the MCP server that Fusion itself can run.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Whether its port accepts a connection.
bool mcp_is_on(HandlerContext& context, double timeout_seconds = 0.4);
/// {"success", "tools": [{"name", …}]}, or a failure with a hint.
Json handle_mcp_tools(HandlerContext& context, bool aps_configured, bool aps_signed_in);
