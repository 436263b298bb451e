// Unsaved work that Fusion would have offered at its next start, and that the program has moved out of its reach.
// Nobody finds it unless he is told: the user by a notice, the caller by the answer to his verb, and whoever asks
// for readiness on the next day by that answer.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct RecoveryRelocation;

inline constexpr double kRescuedWorkToldFor = 24 * 3600;

/// Remembers what was moved, and tells the user.
void note_rescued_work(HandlerContext& context, const RecoveryRelocation& relocation);

/// Puts what was moved since then on an answer, as `rescuedWork` [{"at", "files", "folder", "from"}].
void tell_of_rescued_work(const HandlerContext& context, double since, Json& reply);
