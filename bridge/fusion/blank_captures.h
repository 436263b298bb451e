// A window drawn by the graphics processor can come out blank in a capture.
#pragma once

#include <optional>

struct Picture;

/// Which part of the picture is its most frequent colour, from about 20,000 pixels.
/// Shades that hardly differ count as one. Nothing for an empty picture.
std::optional<double> dominant_color_fraction(const Picture& picture);
