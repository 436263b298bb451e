// The land patterns of parts, as libraries and boards have them.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// "0603" in the name of a footprint; "" without such a size.
std::string chip_size(std::string_view footprint);

/// A footprint as far as it tells which parts fit it: what it is called, and where its pads lie, in millimetres.
struct Land {
  std::string_view name;
  std::vector<std::pair<double, double>> pads;
};

/// Whether one part fits both, which may come from two libraries and be turned. Sizes in their names, as in R0603 and
/// C_0805, count before the pads, which some libraries draw alike for both. True where too little is known.
bool fit_one_part(const Land& one, const Land& other);
