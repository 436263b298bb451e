// Closing Fusion the way a person does: documents first, then its windows, and neither
// while it is known that something would have to stay open. Fusion is never ended by
// force here, and a save prompt for anybody's unsaved work is cancelled, so nothing is
// saved, discarded or lost.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

enum class StopOutcome {
  stopped,  // its processes may still be ending
  not_running,
  unsaved_work,  // Fusion asked about changes that aren't the program's own, or about an upload
  stuck,         // a window didn't close
  no_window,     // there are processes, but nothing that could be asked to close
  unseen,        // the desktop agent doesn't list windows
};

struct Stop {
  StopOutcome outcome;
  Json reply;
  /// It is known that ending Fusion now loses nothing but the program's own scratch.
  bool nothing_at_risk = false;
};

/// What becomes of the questions that Fusion asks as it closes.
enum class Questions {
  cancelled,     // those about the program's own scratch aside
  left_to_user,  // he has asked for it, and answers them himself: as long as one is open, it is waited for
};

/// Arguments: closeTimeoutSec (for each window), skipCleanClose.
Stop stop_fusion(HandlerContext& context, const Json& args = Json::object(),
                 Questions questions = Questions::cancelled);
/// Whoever restarts Fusion asks first: of two that run, each with a window, nobody knows which one is meant, and the
/// other one is at work. Nothing with only one there.
std::optional<Json> refuse_beside_second_fusion(HandlerContext& context);
/// For whoever was asked to close Fusion: the refusal while the user is in one of the open `dialogs`. But an offer of
/// an update is nobody's work, and is made again: it is closed.
std::optional<Json> refuse_to_close_behind(std::string_view verb, const std::vector<Json>& dialogs,
                                           HandlerContext& context);
/// Answers fusion_stop.
Json handle_stop(const Json& args, HandlerContext& context);
