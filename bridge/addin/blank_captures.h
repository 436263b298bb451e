// A window drawn by the graphics processor can come out blank in a capture.
#pragma once

#include <cstddef>
#include <optional>

struct Picture;

/// Which part of the picture is its most frequent colour, from about 20,000 pixels.
/// Shades that hardly differ count as one. Nothing for an empty picture.
std::optional<double> dominant_color_fraction(const Picture& picture);

/// Distinct colours, 32 shades to a channel, in the middle of a picture, where the canvas is. Looks
/// at every `step`th pixel of every `step`th row.
std::size_t count_canvas_colours(const Picture& picture, std::size_t step);
