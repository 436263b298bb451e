// Moves what Fusion shows as a presenter would: the camera of a 3D design, or
// the window of an electronics editor.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The verb `view`. Camera moves, fits and zooms go through `context.addin`;
/// the frames of a 2D pan go straight to the add-in.
Json handle_view(const Json& args, HandlerContext& context);

/// Runs lines of Python among the camera functions of fusion/scripts/view_script.py;
/// the add-in's answer, with the fragment's `out` as the result.
Json view_script_run(HandlerContext& context, std::string_view fragment);

/// Turns to the top-right isometric view and fits.
std::string view_iso_fragment();
/// The same, shaded with visible edges.
std::string view_iso_shaded_fragment();
