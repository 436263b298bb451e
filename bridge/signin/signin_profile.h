// The browser profile that carries the user's Autodesk account, as the last sign-in found it.
#pragma once

#include <optional>
#include <string>

class HandlerContext;

/// The desktop agent's name of the profile, such as "chrome:alex@example.com".
std::optional<std::string> load_signin_profile(const HandlerContext& context);
