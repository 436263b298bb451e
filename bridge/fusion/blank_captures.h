// A window drawn by the graphics processor can come out blank in a capture.
#pragma once

#include <optional>

struct Picture;

/// A capture with that much of one colour shows nothing.
inline constexpr double kBlankFraction = 0.97;

/// Which part of the picture is its most frequent colour, from about 20,000 pixels.
/// Shades that hardly differ count as one. Nothing for an empty picture.
std::optional<double> dominant_color_fraction(const Picture& picture);
