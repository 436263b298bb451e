// A question to the person at the desk: a notice with buttons, whose answer is waited for in the background.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct UserQuestion {
  struct Button {
    std::string id, label;
  };
  std::string record;  // a file in the settings folder; the same isn't asked again within 15 minutes
  std::string title, text;
  std::vector<Button> buttons;
  double since = 0;  // what was asked before that was about something else
};

/// Gets the notice's id, and the pressed button as the agent names it, by its id or its label; null when the notice was
/// only closed.
using UserAnswered = std::function<void(HandlerContext& context, const std::string& notice, const Json& choice)>;

/// Asks, unless the user was asked a short while ago. What became of the notice: {"delivered", "id", "error",
/// "choices"}, or {"delivered": false, "suppressed"}.
Json ask_user(HandlerContext& context, const UserQuestion& question, const UserAnswered& answered);
