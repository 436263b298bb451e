// Showing one symbol, footprint or component of a library in Fusion's editor.
#pragma once

#include <string>
#include <string_view>

#include "bridge/views/library_in_front.h"
#include "core/base/json.h"

class HandlerContext;

/// Shows a part in the editor, and answers as fusion_show_symbol does. `view` is the ending that EDIT takes: "sym",
/// "pac" (a footprint) or "dev" (a component). Nothing is typed into the editor unless the library at
/// `library_path` is in front and has the part. Without a path that is the library in front, if any is.
Json show_library_view(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path);
/// The same without a picture and without the library's names in the answer.
Json open_library_view(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path);

/// A part's name: args.name, else the first one in the XML under `fragment_key`. Empty without any.
std::string xml_name_attr(const Json& args, std::string_view fragment_key);

/// Tries for a minute and a half: Fusion may still be busy with another document.
LibraryInFront bring_library_to_front(HandlerContext& context, const std::string& library_path);

/// The refusal for a library that didn't come to the front.
Json library_not_active(const std::string& library_path, const LibraryInFront& in_front);
