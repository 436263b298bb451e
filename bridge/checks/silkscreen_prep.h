// The silkscreen as a fab wants it: designators off the copper.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// Moves the designators that lie on pads (not with `moveText` false or `dryRun`
/// true), and lists loose silkscreen that lies off the board.
Json handle_silkscreen_prep(const Json& args, HandlerContext& context);

/// The first of both, on a board that was just read; and how the silkscreen is on one that was read since.
Json move_designators_off_pads(HandlerContext& context, const DesignLook& look, const Json& args);
void add_silkscreen_now(HandlerContext& context, const DesignLook& look, const Json& args, Json& summary);
