// The parts of the open board as 3D boxes, read from the board's 3D model.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// Shows the design's 3D board for the reading, and the 2D board again afterwards.
Json read_bodies(HandlerContext& context, const DesignLook& look);
Json handle_bodies(const Json& args, HandlerContext& context);

/// The answer made of what fusion/packages3d/board_bodies.py read and of the board
/// model, which knows each part's side, place and pads.
Json bodies_reply(const Json& model_3d, const Json& board);
