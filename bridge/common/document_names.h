// How a library's file and its document in Fusion are named after each other.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

/// The name under which Fusion opens a library's file: the file's name without its
/// extension, in lower case.
std::string library_document_name(std::string_view path);

/// Whether a document shows that library, by the name that Fusion lists or puts in
/// its title. Fusion adds marks: "parts*", "parts v3", "parts (1)"; a name that only
/// contains the library's ("spare parts") is another document's.
bool document_shows_library(std::string_view document_name, std::string_view library_name);

/// Whether a document, as the add-in lists it, was opened from another file than `path`, under whatever name: by
/// another caller, if it came up while that file was opened.
bool is_of_another_file(const Json& document, const std::string& path);
