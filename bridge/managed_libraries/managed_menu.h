// The dropdown with Fusion's managed-library commands, and the prompt that some of them raise.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/managed_libraries/front_library.h"
#include "core/base/json.h"

/// The service that keeps managed libraries, as answers call it.
inline constexpr std::string_view kManagedServiceName = "the library service";
/// What Fusion's ribbon shows for it.
inline constexpr std::string_view kManagedServiceLabel = "LIBRARY SERVICE";

enum class ManagedCommand { push, pull, link, unlink };

/// Opens the dropdown and clicks the command. Each click goes into `steps`. Throws the
/// verb's Refusal when the dropdown doesn't open; false when the agent didn't click the command.
bool managed_library_action(HandlerContext& context, const FusionMainWindow& window, ManagedCommand command,
                            Json& steps);

/// A command that was clicked for the library in front.
struct ManagedRun {
  HandlerContext& context;
  FrontLibrary library;
  std::string last_alert;        // when Fusion raised it, before the first click
  WindowHandles dialogs_before;  // which are no answer to the command
  Json steps = Json::array();
  bool clicked = false;

  std::vector<Json> alerts() const { return managed_alerts_after(context, last_alert); }
};
/// Brings the library forward that the verb's arguments mean, checks it and clicks the command. Throws the verb's
/// Refusal.
ManagedRun run_managed_command(const Json& args, HandlerContext& context, ManagedCommand command, bool check_hub);

/// Answers Fusion's question whether the managed library may change the one in front:
/// "merge", "replace", or anything else for Cancel. Nothing when Fusion doesn't ask.
std::optional<Json> answer_library_update_prompt(const ManagedRun& run, std::string_view choice);
