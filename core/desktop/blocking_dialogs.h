// The dialogs that hold up Fusion's main thread, and with it every add-in
// command: what they say, and getting rid of those that need no decision.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// A dialog as answers carry it: {"hwnd", "title", "category", "resolution",
/// "text", "buttons", "whose", "closable"?, "notClosableWhy"?}; `whose` as in dialog_owner.h.
/// Only reads. When the agent gives no list there are no dialogs, and `problem` says why.
std::vector<Json> detect_blocking_dialogs(HandlerContext& context, std::optional<std::string>* problem = nullptr);

/// Those of them that surely are dialogs: others may show a document. For whoever is about to call Fusion busy.
std::vector<Json> certain_dialogs(HandlerContext& context);

/// 'Save' (save_changes), 'Fusion' (unknown)
std::string dialog_names(const std::vector<Json>& dialogs);

/// The refusal of a command that Fusion can't carry out because the user has a dialog open; nothing when none of the
/// dialogs is the user's.
std::optional<Json> refuse_behind_users_dialog(std::string_view command, const std::vector<Json>& dialogs);

/// Closes them all as Cancel does, the user's too: for whoever was asked to end Fusion, which copies nothing behind a
/// dialog. Some may not close.
void cancel_blocking_dialogs(HandlerContext& context);

struct DialogExpiry {
  std::vector<Json> tried;  // one object for each step
  std::vector<Json> left;   // the dialogs that are open afterwards
};

/// Answers the dialogs that a rule knows and closes the others where that is
/// safe, never with an answer that saves or discards, and none of the user's.
DialogExpiry expire_blocking_dialogs(HandlerContext& context, const std::vector<Json>& dialogs);
