// Whether a 3D design holds anything: an empty canvas is easily taken for a picture.
#pragma once

#include <cstdint>

class HandlerContext;

struct BodyCount {
  std::int64_t bodies = -1;  // -1: they could not be counted
  double volume_mm3 = 0;     // of the boxes around them
};

/// The solid bodies of the design in front.
BodyCount prove_count_f3d_bodies(HandlerContext& context);
