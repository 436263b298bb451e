// A question to the person at the desk: a notice with buttons, whose answer is waited for in the background, also by
// the program that is started after this one.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct UserQuestion {
  struct Button {
    std::string id, label;
  };
  std::string
      record;  // a file in the settings folder; the same isn't asked again within 15 minutes, or while it stands
  std::string title, text;
  std::vector<Button> buttons;
  double since = 0;  // what was asked before that was about something else
  Json about = {};   // comes back with the answer
};

struct UserAnswer {
  std::string notice;  // its id
  Json choice = {};    // the pressed button as the agent names it, by its id or its label; null when it was only closed
  Json about = {};
  double asked_at = 0;
};
using UserAnswered = void (*)(HandlerContext& context, const UserAnswer& answer);

/// Asks, unless the user was asked a short while ago, or still is. What became of the notice: {"delivered", "id",
/// "error", "choices"}, or {"delivered": false, "suppressed"}.
Json ask_user(HandlerContext& context, const UserQuestion& question, UserAnswered answered);

/// When the program starts: waits again for the answers to the notices of that record that still stand.
void await_standing_questions(HandlerContext& context, const std::string& record, UserAnswered answered);

/// Whether a notice of that record about the Fusion which now runs still waits for his answer.
bool question_stands(HandlerContext& context, const std::string& record);

/// The button that he pressed last on such a notice: {"at", "choice"}; null if none.
Json last_answer(HandlerContext& context, const std::string& record);
