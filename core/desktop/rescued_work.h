// Unsaved work that left Fusion without being saved: what Fusion would have offered after a crash, moved out of its
// reach, and copies of what was discarded. Nobody finds it unless he is told: the user by a notice when Fusion has
// ended, the caller by the answer to his verb, and whoever asks for readiness on the next day by that answer.
#pragma once

#include <filesystem>

#include "core/base/json.h"

class HandlerContext;
class OsHost;
struct RecoveryRelocation;

inline constexpr double kRescuedWorkToldFor = 24 * 3600;

/// Where it lies, each rescue in a folder of its own. The ledger there lists them.
std::filesystem::path rescued_work_folder(OsHost& host);

/// Remembers what was moved, and tells the user.
void note_rescued_work(HandlerContext& context, const RecoveryRelocation& relocation);

/// Tells the user of copies that were made since then: somebody else has ended his Fusion.
void tell_user_of_copies(HandlerContext& context, double since);

/// Puts what was rescued since then on an answer, as `rescuedWork` [{"at", "files", "folder", and "from" after a crash
/// or "documents" that were closed, with "copies" [{"file", "from"}] of them}].
void tell_of_rescued_work(const HandlerContext& context, double since, Json& reply);
