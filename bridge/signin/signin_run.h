// One call of fusion_signin: what it has found out, handed from its first half
// (Fusion and its sign-in request) to its second (the browser).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/signin/signin_history.h"
#include "core/base/json.h"

class HandlerContext;

struct SigninRun {
  std::vector<std::string> steps;  // what was done, for the answer
  std::optional<std::string> method, account;
  std::optional<std::string> profile;  // given or remembered
  std::vector<Json> profiles;          // the browser profiles that the agent knows
  OAuthVisit visit;                    // Fusion's sign-in request, still valid
};

/// Chooses the browser profile, opens the request there and goes as far as it can without the user.
Json finish_with_visit(HandlerContext& context, const Json& args, SigninRun run);
