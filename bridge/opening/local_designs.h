// Having Fusion open a schematic or board that lies on this disk, as a new local
// design. It goes through a text command, so no dialog is involved.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// What a file lacks of its design in the cloud was left out on purpose only if it was made anew.
enum class FileIs { made_anew, earlier };

struct LocalDesign {
  Json id;              // its documentId; null when it didn't open
  std::string name;     // that of its file
  std::string error;    // what the add-in said when it refused the command
  Json earlier_copies;  // of a file that was written anew: [{documentId, name}], what somebody has changed there
  Json warnings;        // of other open designs of that name
};

/// Looks at most `polls` times, every 3 seconds, for a design that didn't open at once. What was opened from the file
/// before closes, unless somebody has changed it: then it stays as one of the `earlier_copies`.
LocalDesign open_local_design(HandlerContext& context, const std::string& path, int polls, FileIs file_is);

/// Into the answer of who has made that file, with its `_hint`: what is still open of it, and other namesakes. `now`
/// says how the new design is named.
void tell_earlier_copies(const Json& earlier_copies, const Json& warnings, std::string_view now, Json& reply);

/// What a step in Fusion answers once that takes it up: the steps of other verbs may keep it busy for a while.
Json when_free(HandlerContext& context, const std::function<Json()>& step);

/// Shows the whole of that document.
void fit_window(HandlerContext& context, const Json& document_id);
