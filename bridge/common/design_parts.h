// The parts of a design as the check engine reads them, and the bill that it makes of them
// (eda-checks/fabrication/bom.cpp says which are one line). Those of a panel are its board's, each as often as the
// board is copied.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"
#include "eda-checks/fabrication/bom_records.h"

struct DesignLook;

/// One row for each part that has pads, made of what the schematic module's
/// "schematic_data" answered. A pin that is joined to several pads gives a row for each.
Json components_to_bom_rows(const Json& schematic);

/// `board_only` lists the board's designators for which there is no row. Takes those out of it that the schematic has
/// all the same: parts without pads, such as a logo, and parts inside a module.
void forget_drawn_parts(const Json& schematic, Json& board_only);

/// In the assembly variant of that name, else in the design's current one. Throws Refusal for an unknown name.
eda::BomRecords parts_of(const DesignLook& look, const std::optional<std::string>& variant = {});
/// The same of the two answers of which a look is made. `schematic` may be null.
eda::BomRecords parts_of(const Json& schematic, const Json& board, const std::optional<std::string>& variant = {});

/// {part: what its schematic says of it now}, which a panel notes for when its board is closed.
Json told_by_schematic(const DesignLook& look);

/// The check engine's answer, with the texts of its `files` [{name, text}], which bridge/exports/bill_of_materials.h
/// writes. `args`: `variant`, the current one without it, and `boards`. Throws Refusal for an unknown variant.
Json design_bill(const DesignLook& look, const Json& args);
/// The bill of what is on the board, also when no schematic is open beside it.
Json board_bill(const DesignLook& look);
