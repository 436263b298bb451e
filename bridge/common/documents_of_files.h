// Which open document shows what is in a file, a library's mostly. A `document` is a row of the add-in's list.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// The name under which Fusion opens a library's file: the file's name without its
/// extension, in lower case.
std::string library_document_name(std::string_view path);

/// Whether a document shows that library, by the name that Fusion lists or puts in
/// its title. Fusion adds marks: "parts*", "parts v3", "parts (1)"; a name that only
/// contains the library's ("spare parts") is another document's.
bool document_shows_library(std::string_view document_name, std::string_view library_name);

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

/// The open documents that a library's name may mean, a schematic of that name included.
std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view library_name);
