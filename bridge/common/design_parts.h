// The parts of a design as the check engine and bills of materials read them. Those of a panel are its board's, each as
// often as the board is copied.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

struct DesignLook;

/// One row for each part that has pads, made of what the schematic module's
/// "schematic_data" answered. A pin that is joined to several pads gives a row for each.
Json components_to_bom_rows(const Json& schematic);

/// `board_only` lists the board's designators for which there is no row. Takes those out of it that the schematic has
/// all the same: parts without pads, such as a logo, and parts inside a module.
void forget_drawn_parts(const Json& schematic, Json& board_only);

struct DesignParts {
  Json schematic, board;
};
DesignParts parts_of(const DesignLook& look);

/// As the check engine's "bom" takes them: the sheets' parts, then the board's. The engine joins those of one
/// designator, and takes the name that comes first.
Json part_rows(const DesignParts& parts);

/// The same for the variant of that name, else the design's current one. Throws Refusal for an unknown name.
Json variant_input(const std::optional<std::string>& name, const DesignParts& parts);

/// What the bill says of the board's parts, where that isn't what the board says by itself:
/// {designator: as eda::said_of_parts() has it}.
Json unlike_its_board(const DesignLook& look);

/// Writes into a board model who is bought and who is placed in the current variant (see
/// eda-checks/fabrication/bom_records.h). All lists of parts read it there.
void mark_parts(const DesignParts& parts, Json& board);
