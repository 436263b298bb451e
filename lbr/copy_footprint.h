// Copying footprints within a library or from another one.
#pragma once

#include <optional>
#include <string_view>

#include "lbr/edit.h"

namespace lbr {

/// Puts a copy of `footprint` into the library `text` under `new_name`; it comes from
/// the library `source_text`, or from `text` itself when there is none. The copy has no
/// tie to the original's place in the cloud. Throws LbrError when the footprint isn't
/// there or the new name is taken, both whatever the letter case.
LbrEdit lbr_copy_footprint(std::string_view text, std::optional<std::string_view> source_text,
                           std::string_view footprint, std::string_view new_name);

}  // namespace lbr
