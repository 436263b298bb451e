// Commands typed into Fusion's editor act on whatever document is in front. This
// makes sure that it is the library they are meant for.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Whether a library came to the front, and if not, why.
struct LibraryInFront {
  Json document_id = {};            // of the library; null when it didn't come
  std::string other_document = {};  // what was in front instead
  Json refusal = {};                // the add-in's, when there is no use in waiting

  explicit operator bool() const { return !document_id.is_null(); }
};

/// Brings the library to the front within `limit_seconds`, and opens it anew when Fusion shows it in the wrong place.
/// `library` is the id of its document; without it, one that the program has opened from that file is taken.
LibraryInFront ensure_library_in_front(HandlerContext& context, const std::string& library_path, int limit_seconds,
                                       Json library = {});

/// Opens Fusion's generator of 3D packages on the library, whose document has that id; the answer of that command,
/// or "library_not_active". The generator's design is the program's scratch; see `document_opened_by`.
Json require_library_active(HandlerContext& context, const std::string& library_path, const Json& library);

/// Closes the copies of that file that the program opened and nobody has changed; whether there was one.
bool close_library_copies(HandlerContext& context, const std::string& library_path);
