// What kind of package a part is, from nothing but its pads.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "eda-checks/base/parts.h"

namespace eda {

struct PackageLayout {
  std::size_t surface_pads = 0;
  std::vector<const Pad*> balls;    // or leads
  std::vector<const Pad*> exposed;  // thermal pads
  double pitch = 0;                 // above 0
  bool is_bga = false;              // else the leads line the edges, as on a QFN or QFP
  Point center;
  double turn = 0;  // in degrees, of the package's directions from the board's
  Box extents;      // of the balls' centres, as `in_package` gives them
  std::optional<double> ball_size;
};

/// A given pitch above 0 is used as it is. The check ends where no fan-out can be planned.
PackageLayout read_package_layout(const PlacedPart& part, const std::string& ref, double given_pitch);

/// A place of the board as seen from the package's centre, in its own directions.
Point in_package(const PackageLayout& layout, Point p);

/// On the board, from a ball or lead through the package's nearest side.
Escape way_out(const PackageLayout& layout, Point ball);

/// 0 for the outermost ring of a ball grid.
std::int64_t ball_ring(const PackageLayout& layout, Point ball);

}  // namespace eda
