#include "core/base/lands.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <string>

namespace {

/// Land patterns of one part differ by less from library to library.
constexpr double kSameShare = 0.25;
/// What a pad in the middle may be off it: a share of nothing is nothing.
constexpr double kSameMm = 0.05;

/// The pads' distances from their middle, which stay when the part is turned.
std::vector<double> pad_spread(const Land& land) {
  const auto count = static_cast<double>(land.pads.size());
  double x = 0, y = 0;
  for (const auto& pad : land.pads) x += pad.first / count, y += pad.second / count;
  std::vector<double> distances;
  for (const auto& pad : land.pads) distances.push_back(std::hypot(pad.first - x, pad.second - y));
  std::ranges::sort(distances);
  return distances;
}

}  // namespace

std::string chip_size(std::string_view footprint) {
  // RESC0603X30 and 0603M are 0.6 by 0.3 mm, a 0201: where a name is metric, the pads tell.
  static const re2::RE2 metric(R"((?i)^[A-Z]{3}C\d{4}X|\d{4}M(?:[^A-Z]|$))");
  const re2::StringPiece name(footprint.data(), footprint.size());
  if (re2::RE2::PartialMatch(name, metric)) return {};
  static const re2::RE2 size(R"((?:^|\D)(01005|0201|0402|0603|0805|1206|1210|1812|2010|2512)(?:\D|$))");
  std::string found;
  re2::RE2::PartialMatch(name, size, &found);
  return found;
}

bool fit_one_part(const Land& one, const Land& other) {
  const std::string size = chip_size(one.name), other_size = chip_size(other.name);
  if (!size.empty() && !other_size.empty()) return size == other_size;
  if (one.pads.empty() || other.pads.empty()) return true;
  return std::ranges::equal(pad_spread(one), pad_spread(other), [](double a, double b) {
    return std::abs(a - b) <= std::max(kSameShare * std::max(a, b), kSameMm);
  });
}
