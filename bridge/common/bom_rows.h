// The schematic's parts as the check engine and bills of materials read them.
#pragma once

#include "core/base/json.h"

/// One row for each part that has pads, made of what the schematic module's
/// "schematic_data" answered. A pin that is joined to several pads gives a row for each.
Json components_to_bom_rows(const Json& schematic);

/// `board_only` lists the board's designators for which there is no row. Takes those out of it that the schematic has
/// all the same: parts without pads, such as a logo, and parts inside a module.
void forget_drawn_parts(const Json& schematic, Json& board_only);
