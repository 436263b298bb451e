// Which open document shows what is in a file, a library's mostly. A `document` is a row of the add-in's list.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// The name under which Fusion opens a library's file: the file's name without its
/// extension, in lower case.
std::string library_document_name(std::string_view path);

/// Whether the document may have been opened from a file of that name (without its extension), or is called so.
bool is_named_after(const Json& document, std::string_view file_name);

/// Whether the document was opened from another file than `path`, whatever its name. If it came up while that file was
/// being opened, another caller has opened it.
bool is_of_another_file(const Json& document, const std::string& path);

/// False only for what is known to be something else, such as a schematic.
bool may_be_library(std::string_view product_type);

/// Whether the program itself has opened the document from that very file, and it is still only a copy of it.
bool is_copy_of(const Json& document, const std::string& library_path);

/// The open document that shows what is in the library's file. Null without one: a copy from before the file was
/// written last isn't it, nor is a library that only bears its name.
Json document_of_library(const Json::Array& documents, const std::string& library_path);

std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view file_name);
