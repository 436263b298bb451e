#include "eda-checks/routing/polyline.h"

#include <algorithm>

namespace eda {
namespace {

constexpr double kSamePlaceMm = 0.001;

bool meet(Point a, Point b) { return distance(a, b) < kSamePlaceMm; }

/// Puts `line` behind `chain` where they have an end in common. Either may come out turned round, also where they have
/// none: it doesn't matter at which end a line begins.
bool join(Polyline& chain, Polyline& line) {
  if (!meet(chain.back(), line.front()) && !meet(chain.back(), line.back())) std::ranges::reverse(chain);
  if (!meet(chain.back(), line.front())) std::ranges::reverse(line);
  if (!meet(chain.back(), line.front())) return false;
  chain.insert(chain.end(), line.begin() + 1, line.end());
  return true;
}

/// Puts the first of the lines that fits behind `chain`, and takes it out of the list.
bool join_one(Polyline& chain, std::vector<Polyline>& lines) {
  for (auto line = lines.begin(); line != lines.end(); ++line) {
    if (!join(chain, *line)) continue;
    lines.erase(line);
    return true;
  }
  return false;
}

}  // namespace

double polyline_length(const Polyline& line) {
  double length = 0;
  for (const auto& [a, b] : line_pieces(line)) length += distance(a, b);
  return length;
}

Point unit_vector(Point direction) {
  const double length = std::sqrt(direction.x * direction.x + direction.y * direction.y);
  if (!(length > 0)) return {0, 0};
  return {direction.x / length, direction.y / length};
}

std::vector<Polyline> joined_lines(std::vector<Polyline> lines) {
  std::vector<Polyline> chains;
  while (!lines.empty()) {
    Polyline chain = std::move(lines.front());
    lines.erase(lines.begin());
    while (join_one(chain, lines)) {
    }
    chains.push_back(std::move(chain));
  }
  return chains;
}

std::vector<Point> points_along(const Polyline& line, double step) {
  std::vector<Point> points;
  double along = 0;  // from the beginning of the piece
  for (std::size_t i = 1; i < line.size(); ++i) {
    const Point a = line[i - 1], u = unit_vector({line[i].x - a.x, line[i].y - a.y});
    const double length = distance(a, line[i]);
    for (; along < length; along += step) points.push_back({a.x + u.x * along, a.y + u.y * along});
    along -= length;
  }
  if (!line.empty()) points.push_back(line.back());
  return points;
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
