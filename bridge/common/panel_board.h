// A panel is so many copies of a board. It has no schematic: whoever needs one asks here for the board, and what that
// tells of a part holds for the part's copies.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// {documentName, documentId, design} of the open board that the panel was made of. Null while that isn't open, and for
/// a board that is no panel. `panel` is what the board module answered for it, with its `documentId` and `panel`.
Json board_of_panel(HandlerContext& context, const Json& panel);
/// Why a board has no schematic to read: a panel's is its board's, which isn't open. `refusal` says it of others.
std::string why_no_schematic(const Json& panel, const Json& refusal);
