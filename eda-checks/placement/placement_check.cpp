/*
 * Checks where parts stand against each other, the board's edge, its mounting holes and leads that
 * come through the board. engine_placement_check reads limits and bodies from the request and
 * passes them to placement_check, which needs an outline of at least three points. One list of
 * part boxes then feeds the overlap, edge, hole and lead tests as well as the score. The score
 * takes the numbers of overlaps and of parts at the edge, so those tests must run first, and their
 * lists are moved into the answer only afterwards.
 */
#include "eda-checks/placement/placement_check.h"

#include <set>
#include <utility>

#include "core/base/arguments.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/leads.h"
#include "eda-checks/base/outline.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/parts.h"
#include "eda-checks/checks.h"
#include "eda-checks/placement/placement_score.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "courtyardOverlaps: parts closer than twice marginMm (their pads and bodies): move them apart (move_parts, "
    "find_space). offOrOverEdge parts must come onto the board; nearEdge pads risk the router or the V-cut (JLCPCB: "
    "0.4 mm from a V-cut, 0.2 from a routed edge). onMountingHoles: a screw head lands on the part. Without bodies "
    "(bodiesUsed false) a part's box is its pads only: pass the bodies companion to count overhanging bodies. score "
    "(0-100, grade A-F) weighs these with connectorsOffEdge (a connector deep inside the board), decouplingFar (a "
    "capacitor far from its IC's supply pin: place_decoupling) and the ratsnest's length; ok counts only overlaps, "
    "off-board parts and parts on holes. collisions are parts whose pads or bodies meet, also drawn bodies, so that "
    "both can't be soldered; onLeads: leads of leadOf come out of the board where the other part is.";

// A pair can be in both courtyards and collisions. A stacked pair is kept out of both, and only
// the number of courtyards goes into the score.
struct Overlaps {
  Json courtyards = Json::array();
  Json collisions = Json::array();  // parts that really meet, be it only with their drawn bodies
  Json stacked = Json::array();     // one part above the other, on purpose
};

/// Below 0 when they are apart.
double overlap_of(const Box& a, const Box& b) {
  // The smaller of the shared lengths along x and y, which is the shortest move along one axis
  // that separates the boxes. Boxes sharing 1 mm in x and 0.5 in y give 0.5; when they are apart
  // in either direction, that one is negative and wins.
  return min_number(min_number(a.x1, b.x1) - max_number(a.x0, b.x0), min_number(a.y1, b.y1) - max_number(a.y0, b.y0));
}

Overlaps courtyard_overlaps(const BoardModel& board, const std::vector<PartBox>& parts,
                            const std::optional<std::vector<PartBody>>& bodies, double margin) {
  const std::vector<PartBody> known_bodies = bodies.value_or(std::vector<PartBody>());
  const PartPlaces places(board, known_bodies);
  // Without bodies no pair is taken as stacked, so each close pair counts as a courtyard overlap.
  std::optional<StackedParts> stacked;
  if (bodies) stacked.emplace(board, *bodies);
  Overlaps overlaps;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    for (std::size_t k = i + 1; k < parts.size(); ++k) {
      const PartBox &a = parts[i], &b = parts[k];
      if (a.bottom != b.bottom) continue;
      // Rounded first: parts placed exactly twice the margin apart do not overlap by a hair.
      double overlap = round_mm(overlap_of(a.box, b.box) + 2 * margin);
      // With a margin of 0.1, boxes 0.15 mm apart give -0.15 + 0.2 = 0.05 and are close. Parts can
      // also meet when these boxes are clear of each other, so both tests are needed.
      const bool is_close = overlap > 0, meet = places.meet(a.ref, b.ref);
      if (!is_close && !meet) continue;
      // The pair is here only because the parts meet, so the figure above is 0 or less. It is
      // replaced by the overlap of their boxes in places, with no margin added.
      if (!is_close) overlap = round_mm(overlap_of(places.box(a.ref), places.box(b.ref)));
      const Json pair = Json::object({{"parts", Json::array({board.refs.text(a.ref), board.refs.text(b.ref)})},
                                      {"side", a.bottom ? "bottom" : "top"},
                                      {"overlapMm", overlap}});
      const bool is_stacked = stacked && stacked->is_stacked_pair(a.ref, b.ref, margin);
      if (is_close) (is_stacked ? overlaps.stacked : overlaps.courtyards).push_back(pair);
      if (!is_stacked && meet) overlaps.collisions.push_back(pair);
    }
  }
  return overlaps;
}

constexpr double kUsualLead = 1;  // what is left of a lead when it is soldered

/// Tells whether a part stands where a lead from the other side comes out.
class PartsOnLeads {
 public:
  // Keeps references to both arguments, so the board and the bodies must outlive this object.
  PartsOnLeads(const BoardModel& board, const std::vector<PartBody>& bodies)
      : board_(board), bodies_(bodies), pads_(pads_by_ref(board)) {}

  // Runs from cheap to exact: side and box first, then the part's pads, then its bodies. A pad
  // over the lead is enough by itself, whereas a body must overlap the lead both in height and in
  // plan.
  bool stands_on(const PartBox& part, const PartBody& lead) const {
    if (part.bottom != lead.bottom || !rects_overlap(part.box, lead.box)) return false;
    const std::string& ref = board_.refs.text(part.ref);
    // A part isn't held against its own leads.
    if (ref == lead.ref) return false;
    for (const Pad* pad : pads_[part.ref])
      if (rects_overlap(pad_rect_bounds(*pad), lead.box)) return true;
    bool has_body = false;
    for (const PartBody& body : bodies_) {
      if (body.ref != ref) continue;
      if (heights_overlap(body, lead) && body_plan_relation(body, lead).overlap) return true;
      has_body = true;
    }
    // A part with no body in the list is judged by its box, which already overlaps the lead. One
    // whose bodies all clear the lead isn't standing on it.
    return !has_body;
  }

 private:
  const BoardModel& board_;
  const std::vector<PartBody>& bodies_;
  ByName<std::vector<const Pad*>> pads_;
};

/// The pairs of which one stands on the other's leads, once each.
Json parts_on_leads(const BoardModel& board, const std::vector<PartBox>& parts, const std::vector<PartBody>& bodies) {
  const PartsOnLeads on_leads(board, bodies);
  Json pairs = Json::array();
  // Keyed by the lead's owner and the other part, in that order. If four leads of J1 come out
  // under R5, the pair is listed once, with at taken from the first of them; R5's leads under J1
  // would be a separate entry.
  std::set<std::pair<std::string, NameId>> known;
  for (const PartBody& lead : leads_past_board(board, bodies, kUsualLead)) {
    for (const PartBox& part : parts) {
      if (known.contains({lead.ref, part.ref}) || !on_leads.stands_on(part, lead)) continue;
      known.emplace(lead.ref, part.ref);
      pairs.push_back(Json::object({{"parts", Json::array({board.refs.text(part.ref), lead.ref})},
                                    {"side", part.bottom ? "bottom" : "top"},
                                    {"leadOf", lead.ref},
                                    {"at", point_pair(lead.box.center())}}));
    }
  }
  return pairs;
}

/// How the pads of a part lie to the board's edge.
struct PadsAtEdge {
  int pads = 0, inside = 0;    // by their centres
  double distance = kFarAway;  // of the corner that is nearest to the edge or farthest outside it

  // A part with no pads is neither off the board nor over its edge. With two pads, one centre
  // inside means over the edge and none means off the board.
  bool is_off_board() const { return pads > 0 && inside == 0; }
  // Also true for a part that is wholly off the board, so callers test this first and then ask
  // is_off_board for the wording.
  bool is_over_edge() const { return inside < pads; }
};

/// The corners of the pad's rectangle, whatever its shape, and of the copper that is drawn for it.
Ring corners_of(const Pad& pad) {
  Ring corners = pad.copper_points;
  std::ranges::copy(turned_rect(pad.at, pad.size_x, pad.size_y, pad.rotation), std::back_inserter(corners));
  return corners;
}

// Positive inside the outline and negative outside, so the minimum picks the worst corner: corners
// 0.3 mm inside and 0.1 mm outside give -0.1.
double distance_to_edge(const Pad& pad, const Ring& outline) {
  double least = kFarAway;
  for (const Point corner : corners_of(pad)) {
    const double distance = ring_distance(corner, outline);
    least = min_number(least, point_in_polygon(corner, outline) ? distance : -distance);
  }
  return least;
}

ByName<PadsAtEdge> pads_at_edge(const BoardModel& board) {
  ByName<PadsAtEdge> parts(board.refs);
  for (const Pad& pad : board.pads) {
    if (pad.ref <= 0) continue;
    PadsAtEdge& part = parts[pad.ref];
    ++part.pads;
    if (is_within_outline(pad.at, board.outline)) ++part.inside;
    part.distance = min_number(part.distance, distance_to_edge(pad, board.outline));
  }
  return parts;
}

// A drilled pad that belongs to no part.
bool is_mounting_hole(const Pad& pad) { return pad.drill > 0 && pad.ref <= 0; }

struct EdgeFindings {
  Json off_or_over = Json::array(), on_holes = Json::array(), near = Json::array();
};

EdgeFindings edge_findings(const BoardModel& board, const std::vector<PartBox>& parts, double edge_limit) {
  const ByName<PadsAtEdge> at_edge = pads_at_edge(board);
  std::vector<const Pad*> holes;
  for (const Pad& pad : board.pads)
    if (is_mounting_hole(pad)) holes.push_back(&pad);
  EdgeFindings findings;
  for (const PartBox& part : parts) {
    const std::string& ref = board.refs.text(part.ref);
    const PadsAtEdge& pads = at_edge[part.ref];
    if (pads.is_over_edge()) {
      const char* where = pads.is_off_board() ? "off the board" : "over the board edge";
      findings.off_or_over.push_back(Json::object({{"ref", ref}, {"where", where}}));
      // A part over the edge gets this one finding; its holes and edge distance are not looked at.
      continue;
    }
    for (const Pad* hole : holes) {
      // The wider of pad and drill counts. The test uses the square around that circle: a 3 mm
      // drill in a 6 mm pad reaches 3 mm to each side of its centre. A part over two holes gets
      // two entries.
      const double radius = max_number(hole->size_x, hole->drill) / 2;
      if (!rects_overlap(part.box, segment_box(hole->at, hole->at).grown(radius))) continue;
      findings.on_holes.push_back(Json::object({{"ref", ref}, {"hole", point_pair(hole->at)}}));
    }
    if (pads.distance < edge_limit) {
      findings.near.push_back(Json::object({{"ref", ref}, {"padToEdgeMm", round_mm(pads.distance)}}));
    }
  }
  return findings;
}

}  // namespace

Json placement_check(const BoardModel& board, const std::optional<std::vector<PartBody>>& bodies,
                     const PlacementLimits& limits) {
  if (board.outline.size() < 3) return engine_fail("no_outline", "the board has no outline");
  const std::vector<PartBox> parts = part_boxes(board, bodies.value_or(std::vector<PartBody>()));
  Overlaps overlaps = courtyard_overlaps(board, parts, bodies, limits.margin);
  EdgeFindings edge = edge_findings(board, parts, limits.edge);
  // Must come before the answer below, which moves the lists whose sizes are passed here.
  const Json score = placement_score(board, parts, overlaps.courtyards.size(), edge.off_or_over.size(),
                                     limits.connector_edge, limits.decoupling);

  // Entries in braces are evaluated from left to right, so ok must stay ahead of the lists: once
  // they are moved out, their empty() no longer tells what was found. nearEdge and collisions
  // don't affect ok.
  Json answer = Json::object({{"parts", parts.size()},
                              {"ok", overlaps.courtyards.empty() && edge.off_or_over.empty() && edge.on_holes.empty()},
                              {"courtyardOverlaps", std::move(overlaps.courtyards)},
                              {"offOrOverEdge", std::move(edge.off_or_over)},
                              {"onMountingHoles", std::move(edge.on_holes)},
                              {"nearEdge", std::move(edge.near)},
                              {"marginMm", limits.margin},
                              {"edgeMm", limits.edge}});
  // Set only when bodies were given, so a missing key means that stacking wasn't examined and an
  // empty list that none was found.
  if (bodies) answer.set("stacked", std::move(overlaps.stacked));
  answer.merge(score);
  answer.merge(Json::object({{"success", true},
                             {"bodiesUsed", bodies.has_value()},
                             {"collisions", std::move(overlaps.collisions)},
                             {"onLeads", parts_on_leads(board, parts, bodies.value_or(std::vector<PartBody>()))},
                             {"_hint", kHint}}));
  return answer;
}

Json engine_placement_check(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  // Starts with the defaults of PlacementLimits, and each one is also the fallback for its own
  // argument, so the defaults are kept in one place.
  PlacementLimits limits;
  limits.margin = number_arg(input.args(), "marginMm", limits.margin);
  limits.edge = number_arg(input.args(), "edgeMm", limits.edge);
  limits.connector_edge = number_arg(input.args(), "connectorEdgeMm", limits.connector_edge);
  limits.decoupling = number_arg(input.args(), "decouplingMm", limits.decoupling);
  return placement_check(board, read_bodies(input), limits);
}

}  // namespace eda
