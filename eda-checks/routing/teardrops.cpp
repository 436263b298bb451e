// teardrops: copper that widens a track where it ends on a via or a pad.

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "A plan: draw each teardrop as a filled copper polygon on its layer and net (the tool's own teardrop command where "
    "it has one), with expectedRevision: revision, then repour. Each keeps clearanceMm from other nets' copper; "
    "skipped names the joints with no room.";

constexpr double kJointReach = 0.01;                             // mm from a track's end to the centre of its joint
constexpr double kThinnestLine = 0.05, kLeastHalfWidth = 0.001;  // mm

/// A via or pad that a track can end on.
struct TeardropJoint {
  std::string label;
  NameId net, layer;
  Point at;
  double size;  // mm
};

struct Style {
  double length_ratio, width_ratio;  // against the joint
  double line;                       // mm: the width of the line that a polygon is drawn with
};

/// Its copper reaches half its line's width beyond its corners.
struct Teardrop {
  NameId net, layer;
  CopperShape corners;
  double line;
  const TeardropJoint* joint = nullptr;  // null for one that the board has already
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

/// From the joint's centre along the track towards `far_end`. Nothing where the track is as wide as
/// the joint, or too short to be widened outside of it, or where one of `present` widens it already.
std::optional<Teardrop> teardrop_at(const TeardropJoint& joint, const Track& track, Point far_end, const Style& style,
                                    const std::vector<Teardrop>& present) {
  const double length = distance(joint.at, far_end), radius = joint.size / 2;
  const double half_width = min_number(radius * style.width_ratio, radius);
  const double reach = min_number(joint.size * style.length_ratio + radius, 0.8 * length);
  if (length < 1e-6 || track.width >= 0.9 * 2 * half_width || radius >= reach) return std::nullopt;
  const Point u{(far_end.x - joint.at.x) / length, (far_end.y - joint.at.y) / length};
  const Point rim = teardrop_point(joint.at, u, radius, 0);
  const auto is_there = [&](const Teardrop& other) {
    return other.net == track.net && other.layer == track.layer &&
           probe_segment_distance(other.corners, rim, rim) < kJointReach;
  };
  if (std::ranges::any_of(present, is_there)) return std::nullopt;

  // The corners stand back, so that the copper is as wide as the joint at one end and as the track at the other.
  const double line = min_number(style.line, track.width);
  const double wide = half_width - line / 2, narrow = max_number((track.width - line) / 2, kLeastHalfWidth);
  Ring ring{teardrop_point(joint.at, u, 0, wide), teardrop_point(joint.at, u, reach, narrow),
            teardrop_point(joint.at, u, reach, -narrow), teardrop_point(joint.at, u, 0, -wide)};
  for (Point& corner : ring) corner = {round_mm(corner.x), round_mm(corner.y)};  // as they will be drawn
  return Teardrop{track.net, track.layer, CopperShape::polygon(std::move(ring)), line, &joint};
}

/// Those drawn from an earlier plan, and the tool's own.
std::vector<Teardrop> teardrops_of(const BoardModel& board) {
  std::vector<Teardrop> teardrops;
  for (const Polygon& polygon : board.polygons) {
    if (!(*polygon.json)["teardrop"].is_true()) continue;
    teardrops.push_back({polygon.net, polygon.layer, CopperShape::polygon(polygon.points), polygon.number("width")});
  }
  return teardrops;
}

/// The least that the rules allow. Without rules nobody knows the tool, and the corners are the copper's own.
double line_width(const Json::Array& rules) {
  return rules.empty() ? 0 : max_number(rules_width_mm(rules).value_or(0), kThinnestLine);
}

bool is_copper_track(const BoardModel& board, const Track& track) {
  return track.net > 0 && board.layer(track).ends_with(".Cu");
}

/// Both ends of every track, in board order, whatever else is there.
std::vector<Teardrop> shape_teardrops(const BoardModel& board, const std::vector<TeardropJoint>& joints,
                                      const Style& style, const std::vector<Teardrop>& present) {
  const BoxIndex index(joints,
                       [](const TeardropJoint& joint) { return segment_box(joint.at, joint.at).grown(kJointReach); });
  const auto joint_of = [&](const Track& track, Point end) -> const TeardropJoint* {
    for (const std::size_t i : index.near(segment_box(end, end))) {
      const TeardropJoint& joint = joints[i];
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
      if (auto teardrop = teardrop_at(*joint, track, far_end, style, present))
        teardrops.push_back(std::move(*teardrop));
    }
  }
  return teardrops;
}

/// A teardrop is poured, and a cutout would take its copper away.
bool meets_a_cutout(const BoardModel& board, const Teardrop& teardrop) {
  return std::ranges::any_of(pour_cutouts(board, board.layer(teardrop)), [&](const Ring& cutout) {
    return shape_gap(teardrop.corners, CopperShape::polygon(cutout)) <= 0;
  });
}

/// The net of the first copper, or else teardrop, of another net that this teardrop comes too close to.
std::optional<NameId> net_in_the_way(const CopperIndex& copper, const std::vector<Teardrop>& others,
                                     const Teardrop& teardrop) {
  const NewCopper drawn{CopperKind::wire, teardrop.net, teardrop.line};
  const Box bounds = shape_bbox(teardrop.corners);
  const double farthest = max_number(copper.clearances().widest() + teardrop.line / 2, 0);
  for (const CopperPiece* other : copper.near(teardrop.layer, bounds.grown(farthest))) {
    const double distance = copper.apart(drawn, *other) + teardrop.line / 2 - kGapTolerance;
    if (other->net != teardrop.net && shape_gap(teardrop.corners, other->shape) < distance) return other->net;
  }
  for (const Teardrop& other : others) {
    if (other.net == teardrop.net || other.layer != teardrop.layer) continue;
    // Pours of one rank don't give way to each other, and some tools draw their corners pointed: whole widths count.
    const double clearance = copper.clearances().between(CopperKind::wire, teardrop.net, CopperKind::wire, other.net);
    const double apart = clearance + teardrop.line + other.line - kGapTolerance;
    if (rect_gap(bounds, shape_bbox(other.corners)) < apart && shape_gap(teardrop.corners, other.corners) < apart)
      return other.net;
  }
  return std::nullopt;
}

/// Why there can be none; empty when it has room.
std::string why_skipped(const BoardModel& board, const CopperIndex& copper, const std::vector<Teardrop>& others,
                        const Teardrop& teardrop) {
  if (const std::optional<NameId> net = net_in_the_way(copper, others, teardrop)) {
    const double clearance = copper.clearances().between(CopperKind::wire, CopperKind::wire);
    return fill("no room: it would come within {} mm of {}", {plain_number_text(clearance), board.nets.text(*net)});
  }
  return meets_a_cutout(board, teardrop) ? "a cutout keeps poured copper away there" : "";
}

Json drawing_of(const Teardrop& teardrop) {
  Json points = Json::array();
  for (const Point p : teardrop.corners.ring) points.push_back(point_pair(p));
  Json drawing = Json::object({{"points", std::move(points)}});
  if (teardrop.line > 0) drawing.set("width", round_to(teardrop.line, 4));
  return drawing;
}

}  // namespace

Json engine_teardrops(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const Json& args = input.args();
  std::vector<std::string> targets = known_names(args, "targets", [](const std::string& target) {
    return is_one_of(target, {"via", "tht", "smd"});
  });
  if (names_only_unknown(args, "targets", targets))
    throw BadArgument("targets", args["targets"], "of via, tht and smd");
  if (!args["targets"].is_array()) targets = {"via", "tht"};
  const Style style{exact_number(args, "lengthRatio", 0.5), exact_number(args, "widthRatio", 1.0),
                    line_width(engine_rules(input))};
  const std::vector<TeardropJoint> joints = joints_of(board, targets);
  const CopperIndex copper(board, board_copper(board), Clearances(input, board, 0.2));
  Json planned = Json::array(), skipped = Json::array();
  std::vector<Teardrop> present = teardrops_of(board);
  for (const Teardrop& teardrop : shape_teardrops(board, joints, style, present)) {
    Json entry =
        Json::object({{"at", teardrop.joint->label}, {"net", board.net(teardrop)}, {"layer", board.layer(teardrop)}});
    if (const std::string why = why_skipped(board, copper, present, teardrop); !why.empty()) {
      entry.set("why", why);
      skipped.push_back(std::move(entry));
    } else {
      entry.merge(drawing_of(teardrop));
      planned.push_back(std::move(entry));
      present.push_back(teardrop);
    }
  }
  return Json::object({{"success", true},
                       {"teardrops", planned},
                       {"count", planned.size()},
                       {"skipped", skipped},
                       {"clearanceMm", copper.clearances().between(CopperKind::wire, CopperKind::wire)},
                       {"targets", targets},
                       {"lengthRatio", style.length_ratio},
                       {"widthRatio", style.width_ratio},
                       {"revision", board.revision()},
                       {"_hint", kHint}});
}

}  // namespace eda
