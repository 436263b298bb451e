// Solids with flat faces, of which package bodies are made.
//
// Millimetres; x to the right, y to the top of the footprint, z up from the board.
#pragma once

#include <vector>

#include "eda-checks/base/geometry.h"

namespace eda {

struct SolidPoint {
  double x = 0, y = 0, z = 0;
};

/// Runs counter-clockwise as seen from outside.
using BodyFace = std::vector<SolidPoint>;

enum class BodyMaterial { plastic, metal, marking };

struct BodySolid {
  std::vector<BodyFace> faces;
  BodyMaterial material = BodyMaterial::plastic;
};

struct BodyBox {
  double x0 = kFarAway, y0 = kFarAway, z0 = kFarAway, x1 = -kFarAway, y1 = -kFarAway, z1 = -kFarAway;
};
/// The bounds of all points; the marking only counts when nothing else is there.
BodyBox body_bbox(const std::vector<BodySolid>& solids);
BodyBox body_bbox(const BodySolid& solid);

double body_signed_volume(const BodySolid& solid);

/// Spans a polygon from one level to another. `place(point, level)` says where its points are.
template <typename Place>
BodySolid body_prism(const Ring& polygon, double first_level, double second_level, BodyMaterial material, Place place) {
  BodySolid solid{{}, material};
  BodyFace first, second;
  for (auto p = polygon.rbegin(); p != polygon.rend(); ++p) first.push_back(place(*p, first_level));
  for (const Point p : polygon) second.push_back(place(p, second_level));
  solid.faces = {first, second};
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
    solid.faces.push_back(
        {place(a, first_level), place(b, first_level), place(b, second_level), place(a, second_level)});
  }
  if (body_signed_volume(solid) < 0)
    for (BodyFace& face : solid.faces) face = BodyFace(face.rbegin(), face.rend());
  return solid;
}

/// A polygon that stands upright between two heights.
BodySolid body_column(const Ring& polygon, double z0, double z1, BodyMaterial material);
BodySolid body_box(double x0, double y0, double z0, double x1, double y1, double z1, BodyMaterial material);

}  // namespace eda
