// EAGLE XML as text: libraries, boards and schematics alike.
#pragma once

#include <string>
#include <string_view>

#include "lbr/element.h"

namespace lbr {

/// The root element of a whole file in UTF-8. Comments, processing instructions
/// and the DOCTYPE are dropped. Throws LbrError when the text isn't well-formed,
/// asks for other files, grows out of bounds or nests elements too deep.
LbrElement lbr_parse(std::string_view text);

/// The whole file; layout and white space are what the tree holds.
std::string lbr_to_xml(const LbrElement& root);
/// Appends one element with everything below it; the root's tail is left out.
void lbr_write_element(const LbrElement& element, std::string& out, bool is_root);

/// What `text` and `tail` become in a file.
std::string lbr_escape_text(std::string_view text);
std::string lbr_escape_attr(std::string_view value);

}  // namespace lbr
