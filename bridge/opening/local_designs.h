// Having Fusion open a schematic or board that lies on this disk, as a new local
// design. It goes through a text command, so no dialog is involved.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

struct LocalDesign {
  Json id;              // its documentId; null when it didn't open
  std::string name;     // as Fusion has it
  std::string error;    // what the add-in said when it refused the command
  Json earlier_copies;  // of a file that was written anew: [{documentId, name}], what somebody has changed there
  Json warnings;        // of corrections that were saved to the cloud, and that the file lacks
};

/// Looks at most `polls` times, every 3 seconds, for a design that didn't open at once. One that is open from that
/// file, with changes that it lacks, is brought forward instead.
LocalDesign open_local_design(HandlerContext& context, const std::string& path, int polls);

/// The same for a file that the program has written anew. What was opened from it before closes, unless somebody has
/// changed it: then it stays as one of the `earlier_copies`, under another name where Fusion allows that.
LocalDesign open_remade_design(HandlerContext& context, const std::string& path, int polls);

/// Into the answer of who has made that file, with its `_hint`: what is still open of it, and what was saved. `now`
/// says how the new design is named.
void tell_earlier_copies(const Json& earlier_copies, const Json& warnings, std::string_view now, Json& reply);

/// What a step in Fusion answers once that takes it up: the steps of other verbs may keep it busy for a while.
Json when_free(HandlerContext& context, const std::function<Json()>& step);

/// Shows the whole of that document.
void fit_window(HandlerContext& context, const Json& document_id);
