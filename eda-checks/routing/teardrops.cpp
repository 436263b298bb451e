// teardrops: copper that widens a track where it ends on a via or a pad.

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/routing/route_obstacles.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan: draw each teardrop as a filled copper polygon on its layer and net (the tool's own teardrop command where "
    "it has one), with expectedRevision: revision, then repour. Each keeps clearanceMm from other nets' copper; "
    "skipped names the joints with no room.";

constexpr double kJointReach = 0.01;  // mm from a track's end to the centre of its joint

/// A via or pad that a track can end on.
struct TeardropJoint {
  std::string label;
  NameId net, layer;
  Point at;
  double size;  // mm
};

/// How much wider and longer than its joint a teardrop is.
struct Ratios {
  double length, width;
};

struct Teardrop {
  const TeardropJoint* joint;
  NameId layer;
  CopperShape shape;
};

std::vector<TeardropJoint> joints_of(const BoardModel& board, const std::vector<std::string>& targets) {
  std::vector<TeardropJoint> joints;
  if (is_one_of("via", targets)) {
    for (const Via& via : board.vias) joints.push_back({"via", via.net, kEveryLayer, via.at, via.size});
  }
  for (const Pad& pad : board.pads) {
    const bool through = is_through_pad(pad);
    if (!is_one_of(through ? "tht" : "smd", targets)) continue;
    const double size = min_number(pad.size_x, pad.size_y);
    joints.push_back({pad_label(board, pad), pad.net, through ? kEveryLayer : pad.layer, pad.at, size});
  }
  return joints;
}

/// A point `along` the track from the joint's centre and `aside` to its left.
Point teardrop_point(Point center, Point u, double along, double aside) {
  return {center.x + along * u.x - aside * u.y, center.y + along * u.y + aside * u.x};
}

/// From the joint's centre along the track towards `far_end`. Nothing where the
/// track is as wide as the joint, or too short to be widened outside of it.
std::optional<Ring> teardrop_ring(const TeardropJoint& joint, const Track& track, Point far_end, Ratios ratios) {
  const double length = distance(joint.at, far_end), radius = joint.size / 2;
  const double half_width = min_number(radius * ratios.width, radius);
  const double reach = min_number(joint.size * ratios.length + radius, 0.8 * length);
  if (length < 1e-6 || track.width >= 0.9 * 2 * half_width || radius >= reach) return std::nullopt;
  const Point u{(far_end.x - joint.at.x) / length, (far_end.y - joint.at.y) / length};
  return Ring{teardrop_point(joint.at, u, 0, half_width), teardrop_point(joint.at, u, reach, track.width / 2),
              teardrop_point(joint.at, u, reach, -track.width / 2), teardrop_point(joint.at, u, 0, -half_width)};
}

bool is_copper_track(const BoardModel& board, const Track& track) {
  return track.net > 0 && board.layer(track).ends_with(".Cu");
}

/// Both ends of every track, in board order, whatever else is there.
std::vector<Teardrop> shape_teardrops(const BoardModel& board, const std::vector<TeardropJoint>& joints,
                                      Ratios ratios) {
  std::vector<Box> places;
  for (const TeardropJoint& joint : joints) places.push_back(segment_box(joint.at, joint.at).grown(kJointReach));
  const BoxIndex index(std::move(places));
  const auto joint_of = [&](const Track& track, Point end) -> const TeardropJoint* {
    for (const int i : index.near(segment_box(end, end))) {
      const TeardropJoint& joint = joints[static_cast<std::size_t>(i)];
      const bool same_layer = joint.layer == kEveryLayer || joint.layer == track.layer;
      if (joint.net == track.net && same_layer && distance(joint.at, end) < kJointReach) return &joint;
    }
    return nullptr;
  };
  std::vector<Teardrop> teardrops;
  for (const Track& track : board.tracks) {
    if (!is_copper_track(board, track)) continue;
    for (const auto& [end, far_end] : {std::pair(track.start, track.end), std::pair(track.end, track.start)}) {
      const TeardropJoint* joint = joint_of(track, end);
      if (!joint) continue;
      if (auto ring = teardrop_ring(*joint, track, far_end, ratios)) {
        teardrops.push_back({joint, track.layer, CopperShape::polygon(std::move(*ring))});
      }
    }
  }
  return teardrops;
}

std::vector<RouteObstacle> copper_of(const BoardModel& board) {
  using Kind = RouteObstacle::Kind;
  return board_copper(board, {Kind::kTrack, Kind::kVia, Kind::kPad, Kind::kArc, Kind::kDrawn});
}

/// The first copper of another net that the teardrop comes too close to, or null.
/// Teardrops needn't be compared with each other: the corners of each lie on
/// copper that the other keeps clear of.
const RouteObstacle* copper_in_the_way(const RouteObstacles& copper, const Teardrop& teardrop, double clearance) {
  const Box area = shape_bbox(teardrop.shape).grown(max_number(clearance, 0));
  for (const RouteObstacle* other : copper.near(teardrop.layer, area)) {
    if (other->net == teardrop.joint->net) continue;
    if (shape_gap(teardrop.shape, other->shape) < clearance - kGapTolerance) return other;
  }
  return nullptr;
}

}  // namespace

Json engine_teardrops(const CheckInput& input) {
  const BoardModel* board = engine_board(input);
  if (!board) return no_board(input);
  const Json& args = input.args();
  const std::vector<std::string> targets = text_list(args["targets"]).value_or(std::vector<std::string>{"via", "tht"});
  const Ratios ratios{number_arg(args, "lengthRatio", 0.5), number_arg(args, "widthRatio", 1.0)};
  const double clearance = planned_clearance(input, 0.2);

  const std::vector<TeardropJoint> joints = joints_of(*board, targets);
  const RouteObstacles copper(copper_of(*board));
  Json planned = Json::array(), skipped = Json::array();
  for (const Teardrop& teardrop : shape_teardrops(*board, joints, ratios)) {
    Json entry = Json::object(
        {{"at", teardrop.joint->label}, {"net", board->net(*teardrop.joint)}, {"layer", board->layer(teardrop)}});
    if (const RouteObstacle* other = copper_in_the_way(copper, teardrop, clearance)) {
      entry.set("why",
                fill("no room: it would come within {} mm of {}", {plain_number_text(clearance), board->net(*other)}));
      skipped.push_back(std::move(entry));
      continue;
    }
    Json points = Json::array();
    for (const Point p : teardrop.shape.ring) points.push_back(point_pair(p));
    entry.set("points", std::move(points));
    planned.push_back(std::move(entry));
  }
  return Json::object({{"success", true},
                       {"teardrops", planned},
                       {"count", planned.size()},
                       {"skipped", skipped},
                       {"clearanceMm", clearance},
                       {"targets", targets},
                       {"lengthRatio", ratios.length},
                       {"widthRatio", ratios.width},
                       {"revision", board->revision()},
                       {"_hint", kHint}});
}

}  // namespace eda
