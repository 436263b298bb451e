// Tidies Fusion up without being asked: every 20 seconds it closes scratch documents, stray prompts and crash reports
// that this program or a crash has left open, takes an offered update, and grows a window that is too small. Each step
// waits until nobody is disturbed by it, and touches only what is Fusion's and the program's own.
#pragma once

#include <memory>
#include <set>
#include <string>

class HandlerContext;
struct Program;

/// What the janitor remembers between sweeps.
struct JanitorState {
  double last_auto_update_at = 0;
  /// The documents in which the user may have worked, as `document_title_key` names them.
  std::set<std::string> used_by_user;
  double looked_after_input_at = 0;
};

void janitor_sweep(HandlerContext& context, JanitorState& state);

/// Sweeps for as long as the program runs, the first time after 20 seconds. Never returns.
void janitor_loop(const std::shared_ptr<Program>& program);
