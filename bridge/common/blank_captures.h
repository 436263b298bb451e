// Whether a picture of a window shows anything: one drawn by the graphics processor can come out blank.
//
// Colours that hardly differ count as one: each channel has 32 shades here.
#pragma once

#include <cstddef>
#include <optional>

struct Picture;

/// Which part of the picture is its most frequent colour, from about 20,000 pixels. Nothing for an empty picture.
std::optional<double> dominant_colour_fraction(const Picture& picture);

/// How many colours there are in the middle of the picture, where the canvas is. Looks at every `step`th pixel of every
/// `step`th row.
std::size_t count_canvas_colours(const Picture& picture, std::size_t step);
