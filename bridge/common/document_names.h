// How a library's file and its document in Fusion are named after each other.
#pragma once

#include <string>
#include <string_view>

/// The name under which Fusion opens a library's file: the file's name without its
/// extension, in lower case.
std::string library_document_name(std::string_view path);

/// Whether a document shows that library, by the name that Fusion lists or puts in
/// its title. Fusion adds marks: "parts*", "parts v3", "parts (1)"; a name that only
/// contains the library's ("spare parts") is another document's.
bool document_shows_library(std::string_view document_name, std::string_view library_name);
