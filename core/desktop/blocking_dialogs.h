// The dialogs that hold up Fusion's main thread, and with it every add-in command: what they say, and whose they are.
// dialog_closing.h closes them.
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

std::vector<std::string> dialog_titles(const std::vector<Json>& dialogs);
/// 'Save' (save_changes), 'Fusion' (unknown)
std::string dialog_names(const std::vector<Json>& dialogs);

/// The refusal of a command that Fusion can't carry out because the user has a dialog open; nothing when none of the
/// dialogs is the user's.
std::optional<Json> refuse_behind_users_dialog(std::string_view command, const std::vector<Json>& dialogs);
