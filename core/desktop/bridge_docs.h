// The preference "bridgeDocs": a list of the program's own scratch that is open, for others to read. This program
// decides nothing by it.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The name under which a document is listed there: the last part of a path,
/// without the extension of a design file, in lower case.
std::string bridge_doc_key(std::string_view name_or_path);

/// Makes the list say what the add-in's list of all open documents says: scratch joins it, and
/// what is gone, saved or worked in leaves it. Only the last 24 names stay.
void bridge_docs_follow(const std::filesystem::path& settings_dir, const Json::Array& open_documents);

/// The same by what is open now.
void refresh_bridge_docs(HandlerContext& context);
