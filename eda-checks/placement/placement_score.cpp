/*
 * Turns the findings on a placement into a score from 0 to 100 and a letter. Points come off 100
 * under five rules: overlaps and parts outside the board arrive as counts from the caller, while
 * connectors, decoupling capacitors and the ratsnest are worked out from the board. Every rule has
 * a cap, so no single kind of finding can use up the whole score. The caps add up to 120, which is
 * why the sum is held at 0. The connectors and capacitors found are returned with the score, since
 * the caller has no lists of its own for them.
 */
#include "eda-checks/placement/placement_score.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/airlines.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/placement/decoupling_caps.h"

namespace eda {
namespace {

constexpr std::array<std::string_view, 5> kConnectorPrefixes{"J", "P", "CN", "USB", "CON"};
constexpr std::array<std::string_view, 8> kConnectorPatterns{"connector",     "usb", "pinheader", "pin_header",
                                                             "terminalblock", "jst", "molex",     "barrel"};

// The prefix must match as a whole, so a prefix of JP is neither J nor P. Pattern words may stand
// anywhere in the name and in any case: "Conn_USB_C" matches by usb.
bool is_connector(std::string_view ref, std::string_view pattern) {
  const std::string prefix = designator_prefix(ref);
  if (std::ranges::find(kConnectorPrefixes, prefix) != kConnectorPrefixes.end()) return true;
  const std::string name = ascii_lower(pattern);
  return std::ranges::any_of(kConnectorPatterns, [&](std::string_view word) { return contains(name, word); });
}

/// The distance is that to the box round the board, which is rough on a round one: this is only a score.
Json connectors_off_edge(const BoardModel& board, const std::vector<PartBox>& parts, const Box& outline, double limit) {
  // Points at texts held by the board's components, so nothing is copied. A part with no component
  // here gets an empty pattern and is judged by its designator alone.
  std::unordered_map<NameId, const std::string*> patterns;
  for (const Component& component : board.components) patterns[component.ref] = &component.text("pattern");
  Json found = Json::array();
  for (const PartBox& part : parts) {
    const std::string& ref = board.refs.text(part.ref);
    const auto pattern = patterns.find(part.ref);
    if (!is_connector(ref, pattern == patterns.end() ? std::string_view() : *pattern->second)) continue;
    // The smallest of the four gaps to the sides of the outline's box. In a board box of 100 by
    // 80, a part from 10 to 20 in x and 30 to 40 in y has gaps of 10, 80, 30 and 40, so its
    // distance is 10.
    const double distance = std::min(
        {part.box.x0 - outline.x0, outline.x1 - part.box.x1, part.box.y0 - outline.y0, outline.y1 - part.box.y1});
    // Below 0 it reaches past the edge, as a plug-in connector should.
    if (distance < 0 || distance <= limit) continue;
    found.push_back(Json::object({{"ref", ref}, {"edgeDistanceMm", round_mm(distance)}}));
  }
  return found;
}

struct Ratsnest {
  double total = 0;
  std::size_t edges = 0;
  double diagonal = 0;  // of the board

  // This and share return 0 instead of dividing by zero, so a board without connections loses no
  // points.
  double mean() const { return edges > 0 ? total / static_cast<double>(edges) : 0; }
  double share() const { return diagonal > 0 ? mean() / diagonal : 0; }
  /// None up to 10 % of the diagonal, 20 from 40 %.
  double points() const { return std::round(min_number(max_number((share() - 0.1) / 0.3, 0), 1) * 200) / 10; }

  std::string detail() const {
    return fill("mean ratsnest edge {} mm is {} % of the {} mm board diagonal (0 points at 10 %, 20 at 40 %)",
                {fixed_text(mean(), 2), fixed_text(100 * share(), 1), fixed_text(diagonal, 1)});
  }
  Json json() const {
    return Json::object({{"totalMm", round_mm(total)},
                         {"edges", edges},
                         {"meanMm", round_mm(mean())},
                         {"boardDiagonalMm", round_mm(diagonal)},
                         {"share", round_mm(share())}});
  }
};

Ratsnest measure_ratsnest(const BoardModel& board, const Box& outline) {
  Ratsnest ratsnest;
  ratsnest.diagonal = distance({outline.x0, outline.y0}, {outline.x1, outline.y1});
  for (const std::vector<const Pad*>& pads : pads_by_net(board)) {
    // A net with a single pad has nothing to connect. Skipping empty nets also keeps the size() -
    // 1 below from wrapping round.
    if (pads.size() < 2) continue;
    std::vector<Point> points;
    for (const Pad* pad : pads) points.push_back(pad->at);
    ratsnest.total += spanning_tree_length(points);
    // A spanning tree over n pads has n - 1 edges, so a net of three pads adds 2 and mean is the
    // length per connection, not per net.
    ratsnest.edges += points.size() - 1;
  }
  return ratsnest;
}

// Each item costs per_item points until cap is reached. At 10 each and a cap of 40, three overlaps
// cost 30 and six cost 40.
struct Rule {
  const char* name;
  double per_item, cap;
  const char* detail;
};

constexpr Rule kOverlap{"courtyard_overlap", 10, 40, "same-side parts that overlap (courtyardOverlaps)"};
constexpr Rule kOutside{"outside_board", 10, 30, "parts off or over the board edge (offOrOverEdge)"};
constexpr Rule kConnector{"connector_off_edge", 5, 15, "connectors farther than connectorEdgeMm from the board edge"};
constexpr Rule kDecoupling{
    "decoupling_far", 3, 15,
    "decoupling capacitors farther than decouplingMm from their IC's nearest pin on the same supply"};

// items may be empty while count is not: for overlaps and parts outside the board only the number
// is known here, and detail names the key of the answer that lists them.
Json deduction(const Rule& rule, std::size_t count, const Json& items = Json::array()) {
  return Json::object({{"rule", rule.name},
                       {"count", count},
                       {"points", std::min(static_cast<double>(count) * rule.per_item, rule.cap)},
                       {"perItem", rule.per_item},
                       {"cap", rule.cap},
                       {"items", items},
                       {"detail", rule.detail}});
}

// Has no perItem, because the points follow from the mean length relative to the board and not
// from the count.
Json ratsnest_deduction(const Ratsnest& ratsnest) {
  return Json::object({{"rule", "ratsnest_length"},
                       {"count", ratsnest.edges},
                       {"points", ratsnest.points()},
                       {"cap", 20.0},
                       {"items", Json::array()},
                       {"detail", ratsnest.detail()}});
}

// Gets the score after rounding, so 89.6 has become 90 and earns an A. Everything from 50 up to 70
// is a D.
const char* grade(double score) {
  if (score >= 90) return "A";
  if (score >= 80) return "B";
  if (score >= 70) return "C";
  return score >= 50 ? "D" : "F";
}

}  // namespace

Json placement_score(const BoardModel& board, const std::vector<PartBox>& parts, std::size_t overlaps,
                     std::size_t off_edge, double connector_limit, double decoupling_limit) {
  const Box outline = ring_bounds(board.outline);
  const Json connectors = connectors_off_edge(board, parts, outline, connector_limit);
  const Json decoupling = far_decoupling(board, parts, decoupling_limit);
  const Ratsnest ratsnest = measure_ratsnest(board, outline);

  // The order here decides how rules with equal points are listed, since the sort below is stable.
  Json::Array deductions{deduction(kOverlap, overlaps), deduction(kOutside, off_edge),
                         deduction(kConnector, connectors.size(), connectors),
                         deduction(kDecoupling, decoupling.size(), decoupling), ratsnest_deduction(ratsnest)};
  double score = 100;
  for (const Json& entry : deductions) score -= entry["points"].as_double();
  // Rounded to a whole number after the clamp; the ratsnest rule can leave a decimal.
  score = std::round(max_number(score, 0));
  std::ranges::stable_sort(
      deductions, [](const Json& a, const Json& b) { return a["points"].as_double() > b["points"].as_double(); });
  return Json::object({{"score", score},
                       {"grade", grade(score)},
                       {"deductions", std::move(deductions)},
                       {"connectorsOffEdge", connectors},
                       {"decouplingFar", decoupling},
                       {"ratsnest", ratsnest.json()}});
}

}  // namespace eda
