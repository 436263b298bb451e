/*
 * Measures solids made of flat faces and makes the plain upright ones. A box is a column over a
 * rectangle, and a column is a prism whose points stay above each other. Both end in body_prism,
 * which calls back into body_signed_volume to tell whether its faces have to be turned outward.
 */
#include "eda-checks/writers/body_solids.h"

#include <cmath>

namespace eda {
namespace {

void grow(BodyBox& box, const BodySolid& solid) {
  for (const BodyFace& face : solid.faces) {
    for (const SolidPoint& p : face) {
      box.x0 = min_number(box.x0, p.x);
      box.y0 = min_number(box.y0, p.y);
      box.z0 = min_number(box.z0, p.z);
      box.x1 = max_number(box.x1, p.x);
      box.y1 = max_number(box.y1, p.y);
      box.z1 = max_number(box.z1, p.z);
    }
  }
}

}  // namespace

BodyBox body_bbox(const BodySolid& solid) {
  BodyBox box;
  grow(box, solid);
  return box;
}

BodyBox body_bbox(const std::vector<BodySolid>& solids) {
  BodyBox box;
  for (const BodySolid& solid : solids)
    if (solid.material != BodyMaterial::marking) grow(box, solid);
  return box;
}

// Sums the tetrahedra between the origin and each face, cut into triangles as a fan from its first
// point. Faces that run clockwise from outside give a negative sum.
double body_signed_volume(const BodySolid& solid) {
  double sum = 0;
  for (const BodyFace& face : solid.faces) {
    const SolidPoint& a = face.front();
    for (std::size_t i = 2; i < face.size(); ++i) {
      const SolidPoint &b = face[i - 1], &c = face[i];
      sum += a.x * (b.y * c.z - b.z * c.y) + a.y * (b.z * c.x - b.x * c.z) + a.z * (b.x * c.y - b.y * c.x);
    }
  }
  return sum / 6;
}

BodySolid body_column(const Ring& polygon, double z0, double z1, BodyMaterial material) {
  return body_prism(polygon, z0, z1, material, [](Point p, double z) { return SolidPoint{p.x, p.y, z}; });
}

BodySolid body_box(double x0, double y0, double z0, double x1, double y1, double z1, BodyMaterial material) {
  // Corners may come in either order: x from 3 to 1 gives centre 2 and half width 1.
  const double cx = (x0 + x1) / 2, cy = (y0 + y1) / 2, w = std::abs(x1 - x0) / 2, d = std::abs(y1 - y0) / 2;
  return body_column({{cx - w, cy - d}, {cx + w, cy - d}, {cx + w, cy + d}, {cx - w, cy + d}}, z0, z1, material);
}

}  // namespace eda
