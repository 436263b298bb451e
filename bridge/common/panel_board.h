// A panel is so many copies of a board. It has no schematic: whoever needs one asks here for the board, and what that
// tells of a part holds for the part's copies.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// {documentName, documentId, drawing} of the open board that the panel with this `documentId` was made of; the drawing
/// only where it is asked for. Null while that isn't open, and for a board that is no panel. `of` is how the panel
/// knows it.
Json board_of_panel(HandlerContext& context, const Json& panel, Json of, bool with_drawing = false);

/// Says that the board was changed since; empty while nobody knows of that. `of` is the board as the panel was made of
/// it, and `board` what it is now, each with its `drawing`.
std::string why_panel_is_old(const Json& of, const Json& board);
inline constexpr std::string_view kPanelAnewHint = "fusion_panelize makes the panel anew.";
/// Has the verb's answer say it, as `panelWarning`.
void warn_of_old_panel(HandlerContext& context, const Json& of, const Json& board);
