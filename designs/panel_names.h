// What the copies in a panel print of their parts' names. Two parts of one board can't have one name, but all copies
// are to look like the first.
#pragma once

#include <string_view>

#include "lbr/element.h"

namespace designs {

/// An attribute that isn't printed, as boards have them: without a place and `display` it might be.
lbr::LbrElement hidden_attribute(const lbr::LbrElement& part, std::string_view name);

/// Hides the part's name, and returns the plain texts that print the same in its place. `package` may be null.
lbr::LbrElements take_printed_name(lbr::LbrElement& part, const lbr::LbrElement* package);

}  // namespace designs
