// Commands typed into Fusion's editor act on whatever document is in front. This
// makes sure that it is the library they are meant for.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Brings the library to the front, and opens it anew when Fusion shows it in the wrong
/// place: {"ok", "activeDocument", "documentId", "activeWorkspace", "frontWindow"?}. With `ok` false it
/// wasn't in front within `limit_seconds`. `library` is the id of its document; without it, a library of the file's
/// name that the user has opened may be shown.
Json ensure_library_in_front(HandlerContext& context, const std::string& library_path, int limit_seconds,
                             Json library = {});

/// Opens Fusion's generator of 3D packages on the library, whose document has that id; the answer of that command,
/// or "library_not_active". The generator's design is the program's scratch; see `document_opened_by`.
Json require_library_active(HandlerContext& context, const std::string& library_path, const Json& library);

/// The names of the documents that are open in Fusion.
std::vector<std::string> open_documents(HandlerContext& context);

/// Closes the copies of that file that the program opened and nobody has changed; whether there was one.
bool close_library_copies(HandlerContext& context, const std::string& library_path);
