// A picture of a board's silkscreen as the texture that is baked onto its model.
#pragma once

#include <string>

/// A PNG of silkscreen white that is opaque where the capture is bright, cut to the part of
/// the capture that isn't transparent; of a drawing on white paper the ink counts instead.
/// What is no PNG, or wholly transparent, stays as it is.
std::string silk_mask(const std::string& capture_png);
