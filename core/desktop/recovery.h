// Fusion's crash-recovery files, and the prompts that offer them at its next
// start and hold up the add-in. Nobody but the user knows whether that work
// matters, so nothing is deleted: the files move to a dated folder below
// ~/.zurn/recovery/fusion, and the prompts are answered in the way that keeps all.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <vector>

#include "core/base/json.h"

class HandlerContext;
class OsHost;

struct RecoveryRelocation {
  int moved = 0;  // files and folders
  std::optional<std::filesystem::path> dest;
  std::vector<std::filesystem::path> sources;

  Json to_json() const;
};

/// Moves the recovery files out of Fusion's reach. Those that the running Fusion
/// has written stay: they are its user's safety net.
RecoveryRelocation handle_relocate_recovery(OsHost& host);

struct RecoveryDismissal {
  bool dismissed = false;  // a prompt was answered, and went
  bool left_open = false;  // it took no notice, or is the user's
  RecoveryRelocation relocated;
};

/// Moves the files, then answers recovery prompts for that many seconds, or until none is left. Does neither while the
/// user is at such a prompt.
RecoveryDismissal handle_dismiss_recovery(HandlerContext& context, double wait_seconds);

/// Small windows titled just "Fusion360", as which some of these prompts appear.
std::vector<std::int64_t> untitled_fusion_popups(const std::vector<Json>& fusion_windows);
