#include "eda-checks/routing/polyline.h"

namespace eda {

double polyline_length(const Polyline& line) {
  double length = 0;
  for (std::size_t i = 1; i < line.size(); ++i) length += distance(line[i - 1], line[i]);
  return length;
}

Point unit_vector(Point direction) {
  const double length = std::sqrt(direction.x * direction.x + direction.y * direction.y);
  if (!(length > 0)) return {0, 0};
  return {direction.x / length, direction.y / length};
}

Polyline offset_polyline(const Polyline& line, double distance) {
  const auto direction = [&](std::size_t i) {
    return unit_vector({line[i].x - line[i - 1].x, line[i].y - line[i - 1].y});
  };
  Polyline beside;
  for (std::size_t i = 0; i < line.size(); ++i) {
    const Point in = direction(i == 0 ? 1 : i), out = i + 1 < line.size() ? direction(i + 1) : in;
    const Point normal = unit_vector({-(in.y + out.y), in.x + out.x});
    const double half_turn_cosine = max_number(in.x * normal.y - in.y * normal.x, 0.2);
    const double mitre = distance / half_turn_cosine;
    beside.push_back({line[i].x + normal.x * mitre, line[i].y + normal.y * mitre});
  }
  return beside;
}

}  // namespace eda
