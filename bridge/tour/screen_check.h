// Whether the audience can see a beat: its document in front, painted and at rest.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct Tour;

/// The check of a beat: {hwnd, expected, front, title, painted, stable, …, ok}. What can't be
/// measured is null and doesn't fail it. An empty `expected_title` expects nothing.
Json check_on_screen(const Tour& tour, HandlerContext& context, std::int64_t hwnd, std::string_view beat_title,
                     std::string_view expected_title);

/// Moves the activity palette off the drawing, given where the tour placed Fusion:
/// {parked, x, y, w, h, and error or already}, or {parked: false, why}.
Json park_activity_palette(HandlerContext& context, const Json& placement);
