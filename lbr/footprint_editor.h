// Editing one footprint, with the devices that use it following.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Changes, deletes, adds and renumbers the pads of the footprint `name`, draws on its
/// layers and sets its description, as `request` says ("pads", "addPads", "renumber",
/// "graphics", "metadata"). Answers {"changed", "connectsDropped", "renamed"}, and "warnings"
/// when pads touch each other that didn't before. Throws LbrError when a part of the request
/// can't be done; `root` is then half edited and no longer of use.
Json lbr_edit_footprint(LbrElement& root, std::string_view name, const Json& request);

using LbrRenames = std::vector<std::pair<std::string, std::string>>;
/// In every device that uses `footprint`: takes the deleted pads off their pins, appending {"pin", "pad"} to `dropped`,
/// and renames the others. A pin that is left without a pad loses its connect.
void lbr_follow_pad_renames(LbrElement& root, std::string_view footprint, const LbrRenames& renames,
                            const std::vector<std::string>& deleted, Json& dropped);

}  // namespace lbr
