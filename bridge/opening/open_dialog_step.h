// One of the two Open dialogs of an import of EAGLE files: waiting for it, giving it the
// file, and seeing it go.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// What the steps of one import share.
struct ImportRun {
  HandlerContext& context;
  unsigned number;  // see import_dialogs.h
  bool keyboard_only = false;
  Json::Array documents_before = {};  // the open ones, before Fusion was asked to import

  std::vector<std::string> imported = {};  // names of the files that their dialogs took
  std::optional<std::int64_t> last_dialog = {};
  std::optional<std::string> listing_problem = {};  // why the agent could not list the windows
};

inline constexpr double kSecondsBetweenLooks = 1.5;

struct OpenDialogStep {
  std::string kind;  // "sch", "brd"
  std::string path;
  int looks;  // how often the dialog is looked for
  /// Without the dialog, the import goes on all the same.
  bool may_be_missing = false;
};

/// Ends the import with its reply (see bridge/common/refusal.h) when the dialog doesn't appear or
/// doesn't take the file. None of the import's dialogs is left on the screen then.
void drive_open_dialog_step(ImportRun& run, const OpenDialogStep& step);
