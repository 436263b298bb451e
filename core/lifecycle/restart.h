// Restarting Fusion so that it loads the add-in, which it only does when it
// starts. Documents are saved first, and nobody's unsaved work is given up
// unless the restart policy says so. One restart runs at a time.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Answers fusion_restart_for_addin. By default it answers at once and restarts
/// in the background; `wait` true answers when the restart is done, `decline`
/// true notes that the user will restart Fusion. The outcome also goes into the
/// preference "lastRestartResult".
Json handle_restart_for_addin(const Json& args, HandlerContext& context);

/// For the user who has just asked for it: what can't be saved in his place, Fusion asks him about as it closes.
/// Answers as with `wait`.
Json restart_for_user(HandlerContext& context);

struct OpenDocuments {
  std::vector<std::string> names = {};
  bool are_saved = false;  // it is certain that no change was lost
};
/// After a restart: Fusion has come back without these documents.
void tell_user_what_was_open(HandlerContext& context, const OpenDocuments& open);

/// The refusal of whatever would come in the way of a restart; nothing when none is under way.
std::optional<Json> refuse_while_restarting(HandlerContext& context);

/// The program's own decision to restart, in the background; false when a restart is under way already.
bool start_auto_addin_restart(HandlerContext& context);
