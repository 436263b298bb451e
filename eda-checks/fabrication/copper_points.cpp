/*
 * Reduces the copper of a board to points, each with its kind, the JSON record it comes from and,
 * for most kinds, a reach around it. Tracks, arcs, vias, pads and pours are added to one list in
 * that order. The points hold pointers to records of the board model and of the pours, so both
 * must outlive the list. copper_point_json follows such a pointer to describe a point in an
 * answer.
 */
#include "eda-checks/fabrication/copper_points.h"

#include <algorithm>
#include <string_view>

#include "eda-checks/base/answers.h"
#include "eda-checks/base/check_input.h"
#include "eda-checks/base/records.h"

namespace eda {
namespace {

// Eight steps give nine points, as both ends of the arc count.
constexpr int kArcSteps = 8;

bool is_copper(const std::string& layer) { return layer.ends_with(".Cu"); }

/// "U1.2", or the bare name of a pad that belongs to no part.
std::string pad_text(const Json& pad) {
  const std::string& ref = pad["ref"].as_text();
  return ref.empty() ? pad["name"].as_text() : ref + "." + pad["name"].as_text();
}

void add_tracks(const BoardModel& board, std::vector<CopperPoint>& points) {
  for (const Track& track : board.tracks) {
    if (!is_copper(board.layer(track))) continue;
    // Only the ends stand for a track, each reaching half its width.
    for (const Point end : {track.start, track.end}) points.push_back({end, "track", track.json, track.width / 2});
  }
}

void add_arcs(const BoardModel& board, std::vector<CopperPoint>& points) {
  for (const Arc& arc : board.arcs) {
    if (!is_copper(board.layer(arc))) continue;
    for (int k = 0; k <= kArcSteps; ++k) {
      // A sweep of 90 goes on by 11.25 with each step.
      const double angle = arc.start_angle + k * arc_sweep(arc) / kArcSteps;
      points.push_back({circle_point(arc.center, arc.radius, angle), "arc", arc.json, arc.width / 2});
    }
  }
}

void add_vias_and_pads(const BoardModel& board, std::vector<CopperPoint>& points) {
  for (const Via& via : board.vias) points.push_back({via.at, "via", via.json, via.size / 2});
  for (const Pad& pad : board.pads) {
    // Half the longer side: a pad of 1 by 2 reaches 1. The box of its real shape goes along with
    // it.
    const double reach = max_number(pad.size_x, pad.size_y) / 2;
    points.push_back({pad.at, "pad", pad.json, reach, shape_bbox(pad_copper_shape(pad))});
  }
}

/// Until anything is poured, a pour counts as drawn. Then one without copper has none.
void add_pours(const BoardModel& board, const Json::Array& pours, std::vector<CopperPoint>& points) {
  const bool are_poured = std::ranges::any_of(pours, [](const Json& pour) { return !pour["fills"].empty(); });
  for (const Polygon& polygon : board.polygons) {
    // An outline is dropped if its own fills stand for it below, or if others are poured and it
    // has none. Polygons that are no pours stay.
    const bool is_none = is_poured(polygon, pours) || (are_poured && is_pour(polygon));
    if (!is_copper(board.layer(polygon)) || is_none) continue;
    for (const Point corner : polygon.points) points.push_back({corner, "pour", polygon.json});
  }
  for (const Json& pour : pours) {
    if (!is_copper(pour["layer"].as_text())) continue;
    for (const Json& region : pour["fills"].items()) {
      // Corners of the fills, not of the outline that was drawn.
      for (const Point corner : json_point_list(region["outline"])) points.push_back({corner, "pour", &pour});
    }
  }
}

}  // namespace

std::vector<CopperPoint> copper_points(const BoardModel& board, const Json::Array& pours) {
  std::vector<CopperPoint> points;
  add_tracks(board, points);
  add_arcs(board, points);
  add_vias_and_pads(board, points);
  add_pours(board, pours, points);
  return points;
}

Json copper_point_json(const CopperPoint& point) {
  const std::string_view kind = point.kind;
  const Json& record = *point.record;
  Json json = Json::object();
  // A pad is named by its part and pin, everything else by its net.
  json.set(kind, kind == "pad" ? Json(pad_text(record)) : record["net"]);
  if (kind != "pad" && kind != "via") json.set("layer", record["layer"]);
  json.set("at", point_pair(point.at));
  return json;
}

}  // namespace eda
