// Texts from outside as names of files and libraries.
#pragma once

#include <string>
#include <string_view>

/// Every character but A-Z, a-z, 0-9, "-" and "_" becomes "_": "my parts.rev" gives "my_parts_rev".
std::string file_word(std::string_view text);
/// The same, but "." stays: "my parts.rev" gives "my_parts.rev". Nothing but dots gets a "_" in front, since ".." is a
/// folder.
std::string safe_file_stem(std::string_view text);
/// A file's name as people write it, spaces and accents included: only what leads to another folder, or no file system
/// takes, becomes "_".
std::string local_file_name(std::string_view text);
