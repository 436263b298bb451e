// Texts from outside as names of files and libraries.
#pragma once

#include <string>
#include <string_view>

/// Only ASCII letters and digits, "-" and "_" stay: "my parts.rev" gives "my_parts_rev", and "Größe" "Gr__e". A name
/// without any of those letters and digits keeps its own, or designs named in other scripts would have one file.
std::string file_word(std::string_view text);
/// The same, but "." stays: "my parts.rev" gives "my_parts.rev". Nothing but dots gets a "_" in front, since ".." is a
/// folder, and so does a device's name.
std::string safe_file_stem(std::string_view text);
/// A file's name as people write it, spaces and accents included: only what leads to another folder, or no file system
/// takes, becomes "_". A device's name gets one in front.
std::string local_file_name(std::string_view text);

/// With a "_" in front where Windows would take the name for a device: CON, nul, Aux.lbr, COM1 and their like.
std::string not_a_device(std::string_view name);
/// Whether Windows makes a plain file of just that name. It drops dots and blanks at the end, takes ":" for the start
/// of a second stream of data, and has devices in every folder.
bool is_plain_file_name(std::string_view name);
