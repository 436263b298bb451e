// A design's schematic, 2D board and 3D board, each of which Fusion shows in a tab of its own.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// Shows the view that `verb` names ("show_schematic", "show_2d_board", "show_3d_board")
/// of the design that args.documentName names, else of the one in front. The add-in's answer.
Json activate_electronics_design(HandlerContext& context, const std::string& verb, const Json& args);

/// The same with pictures of Fusion's windows under data.postOpenScreenshot.
Json show_electronics_with_screenshot(HandlerContext& context, const std::string& verb, const Json& args);

/// Closes what Fusion had to open or make for such an answer, unless somebody has worked in it: for verbs that have
/// only looked there.
void close_new_views(HandlerContext& context, const Json& shown);
