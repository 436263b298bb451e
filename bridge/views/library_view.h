// Showing one symbol, footprint or component of a library in Fusion's editor.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// `view` is the ending that EDIT takes: "sym", "pac" (a footprint) or "dev" (a component).
/// Without a path the part is one of the library in front. The reply of
/// fusion_show_symbol; nothing is typed into the editor unless the library is in front
/// and has the part.
Json show_library_view(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path);
/// The same without its picture and the library's names, for who looks at it in his own way.
Json open_library_view(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path);

/// args.name, else the name of the XML element under `fragment_key`, or the first one in it; empty without any.
std::string xml_name_attr(const Json& args, std::string_view fragment_key);

/// Opens the library when it isn't, and shows its tab. The answer of ensure_library_in_front.
Json bring_library_to_front(HandlerContext& context, const std::string& library_path);

/// The refusal for a library that can't be brought to the front; `in_front` is the
/// answer of ensure_library_in_front.
Json library_not_active(const std::string& library_path, const Json& in_front);
