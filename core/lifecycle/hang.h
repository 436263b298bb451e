// Is Fusion hung, or only working? A long operation stops its window for
// minutes and looks just like a hang, so Fusion counts as hung only when it
// stays silent and idle for three minutes, not counting time asleep.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// {"hung", "phase", "pids", ...}. `hung` is true only in the phase "confirmed"; the
/// others are "long-op-in-flight", "pumping", "busy-not-hung" and "suspect".
/// May take 20 seconds while Fusion doesn't answer.
Json hang_verdict(HandlerContext& context);

/// Whether Fusion most likely works, or nobody can tell yet.
bool hang_may_be_work(const Json& verdict);

/// Whether the Fusion that `hang_verdict` found hung has answered since then, or does so now, which may take 20 seconds
/// to see; or has ended, and another one runs.
bool hung_fusion_came_back(HandlerContext& context, const Json& verdict, double since);

/// Ends the processes that `hang_verdict` found hung, and starts Fusion again unless another one runs. Their unsaved
/// changes go with them: hung_fusion.h decides about that. A notice tells the user what was open. Empty on success,
/// else what went wrong.
std::string restart_hung_fusion(HandlerContext& context, const Json& verdict);

/// Windows' stand-ins for windows of Fusion that stopped answering. A stand-in
/// belongs to the system, so it is known by the title of the window behind it.
std::vector<std::int64_t> ghost_window_hwnds(const std::vector<Json>& desktop,
                                             const std::vector<std::string>& fusion_titles);
