// Steps of a sign-in that only the user can take: credentials, a password, an
// e-mailed code, the browser's question whether it may open another program.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

// The kinds of walls, as answers call them.
inline constexpr const char* kCodeWall = "twofactor_email_code";
inline constexpr const char* kHandoffWall = "protocol_handoff";  // may the browser open another program?
inline constexpr const char* kCredentialsWall = "credentials";
inline constexpr const char* kPasswordWall = "password";

struct SigninWall {
  std::string kind;       // empty for none
  Json hwnd;              // of the browser window that shows it
  std::string report;     // what was typed and pressed there, or why nothing was
  bool advanced = false;  // a button there has led on to the next page

  explicit operator bool() const { return !kind.empty(); }
};

/// What stands on the screen, apart from the excluded windows. A code comes first, then the browser's question. Pages
/// in other languages than English aren't known: none is found there, and the user finishes the sign-in by himself.
SigninWall signin_wall(HandlerContext& context, const std::vector<std::int64_t>& excluded = {});
/// Types the account's e-mail into a credentials page and goes on to the next one; never a password.
SigninWall drive_credentials_wall(HandlerContext& context, SigninWall wall, const std::optional<std::string>& email);

/// Calls the user; whether the notice was delivered.
bool notify_wall_owner(HandlerContext& context, const std::string& wall);
/// What the calling agent should do about it.
std::string wall_hint(const std::string& wall, bool delivered);
