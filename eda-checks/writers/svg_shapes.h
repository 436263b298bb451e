// The filled shapes of an SVG document as closed lines without curves.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "eda-checks/base/geometry.h"

namespace eda {

struct SvgElement {
  std::string name;  // without its namespace, like those of the attributes
  std::vector<std::pair<std::string, std::string>> attributes;
  std::vector<SvgElement> children;

  const std::string* attribute(std::string_view name) const;
};

/// Artwork beyond this many points is refused: no board needs it.
inline constexpr std::size_t kMostSvgPoints = 500'000;

/// The rings of a path, rect, circle, ellipse, polygon or polyline in its own
/// units; `tolerance` is how far they may be off the curves. Nothing, and the
/// fault in `problem`, when path data can't be read.
std::optional<std::vector<Ring>> svg_shape_rings(const SvgElement& element, double tolerance, std::string& problem);

/// What `svg_collect_shapes` finds.
struct SvgReading {
  std::optional<double> mm_per_unit;  // when the document states its size
  std::vector<Ring> rings;            // of at least three points, y downwards
  Json skipped = Json::array();       // {element, why} for whoever drew it
};
/// `tolerance` is in units of the document. The check ends when the text can't be read.
SvgReading svg_collect_shapes(std::string_view text, double tolerance);

}  // namespace eda
