// What progress banners call a library and its parts.
#pragma once

#include <map>
#include <string>
#include <string_view>

/// The file's name without its extension; "library" when nothing is left.
std::string library_display_name(std::string_view path);

/// By the lower-case name of a component or of one of its footprints.
using PartDescriptions = std::map<std::string, std::string>;

/// Empty for a file that can't be read as a library.
PartDescriptions read_part_descriptions(const std::string& library_path);

/// "LM358: Dual op-amp", with 70 characters of the description at most; "library" for no name.
std::string part_caption(const std::string& part, const PartDescriptions& descriptions);
