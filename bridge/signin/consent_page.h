// Puts the cloud's consent page before the user, through the desktop agent.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// In the browser profile that the caller names, else in the one of the last sign-in:
/// {launched, agentOwned, surfaced, where, profile, hwnd, extensionInstalled, error}.
Json open_consent_page(HandlerContext& context, const std::string& auth_url, const Json& profile);
