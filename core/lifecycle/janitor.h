// Keeps the user's Fusion tidy without being asked: every 20 seconds it looks for
// what this program, or a crash, left lying about. Each step waits until nobody is
// disturbed by it, and touches only what is Fusion's and the program's own.
#pragma once

#include <memory>
#include <set>
#include <string>

class HandlerContext;
struct Program;

/// What the janitor remembers between sweeps.
struct JanitorState {
  double last_auto_update_at = 0;
  /// The documents in which the user may have worked, as `document_name_key` names them.
  std::set<std::string> used_by_user;
};

void janitor_sweep(HandlerContext& context, JanitorState& state);

/// Sweeps for as long as the program runs, the first time after 20 seconds. Never returns.
void janitor_loop(const std::shared_ptr<Program>& program);
