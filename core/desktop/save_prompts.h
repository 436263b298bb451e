// Fusion asks before it closes a document with unsaved changes, and waits. The
// sentinel answers "Don't Save" for scratch that is known to hold no work, and leaves
// every other prompt to the user, unless Fusion's main thread is stuck behind it: then
// it is cancelled, which loses nothing. Behind a prompt the add-in can't look at a
// document, so only what was compared just before the prompt came up is known.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct SavePrompt {
  std::int64_t hwnd = 0;
  /// The name of "Don't Save" as it stands there; none for a prompt that is only known by its title.
  std::optional<std::string> button;
  std::string text;
  std::int64_t pid = 0;  // of the Fusion that asks; 0 when the agent doesn't tell
};

/// The first save prompt among Fusion's windows, or among these of them.
std::optional<SavePrompt> save_prompt_find(HandlerContext& context);
std::optional<SavePrompt> save_prompt_find(HandlerContext& context, const std::vector<Json>& windows);

struct SentinelAnswer {
  bool handled = false;
  std::string why;
  std::optional<std::int64_t> hwnd;  // a prompt that stayed open
};

/// Whether a window of that process belongs to the Fusion whose documents the add-in knows. A second Fusion may have
/// documents of the same names.
bool is_addins_fusion(HandlerContext& context, std::int64_t pid, const Json& addin_status);

/// Answers "Don't Save" when the prompt is about one of `discardable` (see `discardable_names`), or about the
/// document that the add-in is closing. Nothing when it isn't.
std::optional<SentinelAnswer> discard_own_scratch(HandlerContext& context, const SavePrompt& prompt,
                                                  std::vector<std::string> discardable,
                                                  std::string_view main_window_title = {});

/// `main_window_title` tells the document of a prompt that names none itself.
SentinelAnswer save_prompt_sentinel(HandlerContext& context, std::string_view main_window_title = {});
