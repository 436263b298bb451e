// Keeps Fusion's windows from taking the foreground from the user.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

/// Returns at once. For `seconds`, a Fusion window that comes to the front goes
/// behind the others, or is minimised without activation, unless the user
/// brought it there. Guards may overlap; the last one to end restores the
/// desktop's settings.
void start_focus_guard(double seconds, bool minimise, std::function<std::vector<std::uint32_t>()> fusion_processes);

/// Whether the user chose Fusion: it came to the front right after an input of theirs.
bool user_chose_fusion();
