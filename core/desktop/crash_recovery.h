// Fusion's crash-recovery files, and the prompts that offer them at its next
// start and hold up the add-in. Nobody but the user knows whether that work
// matters, so nothing is deleted: the files move to a dated folder below
// ~/.zurn/recovery/fusion, and the prompts are answered in the way that keeps all.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;
class OsHost;

struct RecoveryRelocation {
  int moved = 0;  // files and folders
  int left = 0;   // those that couldn't be moved
  std::optional<std::filesystem::path> dest;
  std::vector<std::filesystem::path> sources;

  Json to_json() const;
};

/// Moves the recovery files out of Fusion's reach, and tells of it (see rescued_work.h).
/// Those that the running Fusion has written stay: they are its user's safety net. So do those that somebody has moved
/// back, for Fusion to offer them to him, until its prompt has been left alone for long.
RecoveryRelocation handle_relocate_recovery(HandlerContext& context);

/// Whether the running Fusion has written a recovery file of that document.
bool has_recovery_file(OsHost& host, std::string_view document_name);

/// For whoever closes dialogs by other rules: moves the files when a recovery prompt is open. The prompts that
/// must stay open, since a file couldn't be moved and would be gone with its prompt.
std::vector<std::int64_t> recovery_prompts_to_keep(HandlerContext& context);

/// Those of these windows that offer what the user has moved back for that.
std::vector<std::int64_t> prompts_for_user(HandlerContext& context, const std::vector<Json>& fusion_windows);

/// Whether a Fusion that ran until then may be closed for that: the notice about the work that a crash left asks the
/// user to close it, move the files back, and start it.
bool user_may_bring_work_back(HandlerContext& context, double fusion_ran_at);

struct RecoveryDismissal {
  bool dismissed = false;  // a prompt was answered, and went
  bool left_open = false;  // it took no notice, is the user's, or offers a file that couldn't be moved
  RecoveryRelocation relocated;
};

/// Moves the files, then answers recovery prompts for that many seconds, or until none is left. Does neither while the
/// user is at such a prompt.
RecoveryDismissal handle_dismiss_recovery(HandlerContext& context, double wait_seconds);

/// Small windows titled just "Fusion360", as which some of these prompts appear.
std::vector<std::int64_t> untitled_fusion_popups(const std::vector<Json>& fusion_windows);
