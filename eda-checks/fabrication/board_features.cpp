/*
 * Scans the board's tracks, arcs, vias and pads and writes extreme widths, drills, rings and hole
 * gaps into one Json object that is handed from step to step. Smallest keeps the running minimum
 * of the simple sizes, while the holes of vias, pads and parts are first gathered into one list,
 * from which the largest drill and the gaps are taken. Arcs have to follow the straight tracks, as
 * they are compared with the entry these have left. The silkscreen is measured by a call of its
 * own, into an object that the caller supplies.
 */
#include "eda-checks/fabrication/board_features.h"

#include <algorithm>

#include "eda-checks/base/design_rules.h"
#include "eda-checks/base/part_places.h"
#include "eda-checks/base/vias_in_pads.h"
#include "eda-checks/fabrication/board_edge.h"
#include "eda-checks/fabrication/cut_copper.h"

namespace eda {
namespace {

constexpr double kHoleWindow = 10;   // mm along x; holes farther apart are no neighbours
constexpr double kSamePlace = 1e-6;  // mm; a via in a pad is one hole

// ---- places, with the board's own numbers

Json xy(const Json& point) { return Json::array({point["x"], point["y"]}); }

Json track_place(const Json& track) {
  return Json::object({{"net", track["net"]}, {"layer", track["layer"]}, {"from", xy(track["start"])}});
}

Json arc_place(const Json& arc) {
  return Json::object({{"net", arc["net"]}, {"layer", arc["layer"]}, {"center", xy(arc["center"])}});
}

Json via_place(const Json& via) { return Json::object({{"net", via["net"]}, {"at", xy(via["position"])}}); }

Json pad_place(const Json& pad) {
  return Json::object({{"pad", pad["ref"].as_text() + "." + pad["name"].as_text()}, {"at", xy(pad)}});
}

// ---- smallest things

/// The smallest size above 0, the first on equal ones.
class Smallest {
 public:
  // `place` is a callable, so that the Json of a place is built only for a size that becomes the
  // new least.
  template <typename Place>
  void offer(double mm, Place place) {
    // Written as !(mm > 0) so that NaN is turned away along with 0 and negative sizes. Callers
    // rely on this: they offer 0 for what shall not count.
    if (!(mm > 0) || (least_ && !(mm < *least_))) return;
    least_ = mm;
    at_ = place();
  }
  // Rounds only here, so that offers are compared by their full values. Without an accepted offer
  // the member stays absent.
  void add_to(Json& measured, std::string_view member) const {
    if (least_) measured.set(member, Json::object({{"mm", round_mm(*least_)}, {"at", at_}}));
  }

 private:
  std::optional<double> least_;
  Json at_;
};

// `value` gives the size of a record, or 0 to pass it over. Each record's `json` must be set, as
// the place is read from it.
template <typename Record, typename Value>
void add_smallest(std::string_view member, const std::vector<Record>& records, Value value, Json (*place)(const Json&),
                  Json& measured) {
  Smallest smallest;
  for (const Record& record : records) smallest.offer(value(record), [&] { return place(*record.json); });
  smallest.add_to(measured, member);
}

double smaller_side(const Pad& pad) { return min_number(pad.size_x, pad.size_y); }

/// 0 for a pad that is no wider than its hole: that is a bare hole.
double pad_ring(const Pad& pad) {
  // A pad of 1.6 x 1.2 mm with a 0.8 mm hole has a ring of (1.2 - 0.8) / 2 = 0.2 mm: the shorter
  // side decides.
  return pad.drill > 0 && pad.size_x > pad.drill ? (smaller_side(pad) - pad.drill) / 2 : 0;
}

void add_smallest_features(const BoardModel& board, Json& measured) {
  add_smallest(
      "track", board.tracks, [&](const Track& t) { return is_copper_layer(board.layer(t)) ? t.width : 0; }, track_place,
      measured);
  add_smallest(
      "viaDrill", board.vias, [](const Via& via) { return via.drill; }, via_place, measured);
  add_smallest(
      "viaDiameter", board.vias, [](const Via& via) { return via.size; }, via_place, measured);
  add_smallest(
      "viaAnnularRing", board.vias, [](const Via& via) { return (via.size - via.drill) / 2; }, via_place, measured);
  add_smallest(
      "padHole", board.pads, [](const Pad& pad) { return pad.drill; }, pad_place, measured);
  add_smallest("padAnnularRing", board.pads, pad_ring, pad_place, measured);
  add_smallest(
      "smdPad", board.pads, [](const Pad& pad) { return pad.drill == 0 ? smaller_side(pad) : 0; }, pad_place, measured);
}

/// Arcs are tracks too; one only counts when it is narrower than every straight one.
void add_narrowest_arc(const BoardModel& board, Json& measured) {
  // Collected apart, since writing straight into `measured` would replace a narrower straight
  // track.
  Json arcs = Json::object();
  add_smallest(
      "track", board.arcs, [&](const Arc& arc) { return is_copper_layer(board.layer(arc)) ? arc.width : 0; }, arc_place,
      arcs);
  // A missing entry counts as kFarAway, so a board with arcs alone gets the arc's, and one with
  // neither gets none. On equal rounded widths the straight track stays.
  if (arcs["track"]["mm"].as_double(kFarAway) < measured["track"]["mm"].as_double(kFarAway))
    measured.set("track", arcs["track"]);
}

// A record without a side counts as being on the board's.
bool is_on_board_side(const Json& record) { return record["side"].as_text() != "other"; }

// ---- holes

struct DrillHole {
  Point at;
  double drill;
  bool is_pad;
  // The board's own record of the via or pad; `is_pad` tells hole_place which members to read from
  // it.
  const Json* record;
};

Json hole_place(const DrillHole& hole) {
  if (hole.is_pad) return pad_place(*hole.record);
  return Json::object({{"via", (*hole.record)["net"]}, {"at", xy((*hole.record)["position"])}});
}

// Takes every via, whatever its drill. The `drilledPads` count depends on that, as it subtracts
// all vias and part holes from the size of this list.
std::vector<DrillHole> drill_holes(const BoardModel& board) {
  std::vector<DrillHole> holes;
  for (const Via& via : board.vias) holes.push_back({via.at, via.drill, false, via.json});
  for (const Pad& pad : board.pads) {
    if (pad.drill > 0) holes.push_back({hole_center(pad), pad.drill, true, pad.json});
  }
  for (const Pad& hole : board.part_holes) holes.push_back({hole.at, hole.drill, true, hole.json});
  return holes;
}

/// The last of equally large ones.
void add_largest_drill(const std::vector<DrillHole>& holes, Json& measured) {
  if (holes.empty()) return;
  const DrillHole* largest = &holes.front();
  for (const DrillHole& hole : holes) {
    if (hole.drill >= largest->drill) largest = &hole;
  }
  measured.set("largestDrill", Json::object({{"mm", round_mm(largest->drill)}, {"at", hole_place(*largest)}}));
}

struct HoleGap {
  double mm = kFarAway;
  // Both point into the list that is being searched, so it must neither change nor go away before
  // the gap is written. Null means that no pair was found.
  const DrillHole *a = nullptr, *b = nullptr;
};

void add_hole_gap(std::string_view member, const HoleGap& gap, Json& measured) {
  if (!gap.a) return;
  measured.set(member,
               Json::object({{"mm", round_mm(gap.mm)}, {"at", Json::array({hole_place(*gap.a), hole_place(*gap.b)})}}));
}

/// Between the edges of neighbouring holes; below 0 where they overlap.
void add_hole_gaps(std::vector<DrillHole> holes, Json& measured) {
  // Sorting by x keeps `dx` from being negative and lets the inner loop stop at the first hole
  // beyond the window. It works on a copy, so the caller's order stays.
  std::ranges::stable_sort(holes, [](const DrillHole& a, const DrillHole& b) { return a.at.x < b.at.x; });
  HoleGap vias, pads;
  for (std::size_t i = 0; i < holes.size(); ++i) {
    for (std::size_t k = i + 1; k < holes.size(); ++k) {
      const DrillHole &a = holes[i], &b = holes[k];
      const double dx = b.at.x - a.at.x, dy = std::abs(b.at.y - a.at.y);
      if (dx > kHoleWindow) break;
      // Both distances must be tiny: holes in one column share their x and are still measured.
      if (dx < kSamePlace && dy < kSamePlace) continue;
      // One pad in the pair is enough to make it a pad gap; only two vias make a via gap.
      HoleGap& least = a.is_pad || b.is_pad ? pads : vias;
      // Drills of 0.3 and 0.5 mm with centres 0.6 and 0.8 mm apart in x and y: 1.0 - 0.4 leaves
      // 0.6 mm.
      const double mm = std::hypot(dx, dy) - (a.drill + b.drill) / 2;
      if (mm < least.mm) least = {mm, &a, &b};
    }
  }
  add_hole_gap("holeToHoleVia", vias, measured);
  add_hole_gap("holeToHolePad", pads, measured);
}

}  // namespace

Json measure_board_features(const BoardModel& board, const Json::Array& pours) {
  Json measured = Json::object();
  add_smallest_features(board, measured);
  add_narrowest_arc(board, measured);
  // Without an outline there is neither a size nor an edge to measure from, so those members are
  // left out.
  if (board.outline_box) {
    const Json size = Json::array({round_mm(board.outline_box->width()), round_mm(board.outline_box->height())});
    measured.set("boardSize", Json::object({{"mm", size}}));
    measure_edge(board, pours, measured);
  }
  measured.set("partsThatMeet", parts_on_one_place(board));
  const std::vector<DrillHole> holes = drill_holes(board);
  add_largest_drill(holes, measured);
  measured.set("copperAtHoles", copper_at_holes(board));
  measured.set("leadsWithOpenVias", leads_with_open_vias(board));
  measured.set("copperAtMilling", copper_at_milling(board));
  add_hole_gaps(holes, measured);

  // Read from the board's Json rather than the model: where it has no list of tracks, the count is
  // null and not 0.
  const Json& tracks = (*board.json)["tracks"];
  measured.set("counts", Json::object({{"tracks", tracks.is_array() ? Json(tracks.size()) : Json()},
                                       {"vias", board.vias.size()},
                                       {"pads", board.pads.size()},
                                       {"drilledPads", holes.size() - board.vias.size() - board.part_holes.size()}}));
  return measured;
}

void measure_silk(const Json& silk, Json& measured) {
  // Free texts and the labels of components compete for the same `text`, so one smallest is
  // reported for both.
  Smallest text, line;
  for (const Json& item : silk["texts"].items()) {
    if (!is_on_board_side(item)) continue;
    text.offer(item["size"].as_double(), [&] { return Json::object({{"text", item["text"]}, {"at", xy(item)}}); });
  }
  for (const Json& part : silk["components"].items()) {
    for (const char* key : {"name", "comment"}) {
      const Json& label = part[key];
      if (!label["shown"].is_true()) continue;
      text.offer(label["size"].as_double(), [&] {
        return Json::object({{"ref", part["ref"]}, {"text", label["text"]}, {"at", xy(label)}});
      });
    }
  }
  for (const Json& item : silk["lines"].items()) {
    if (is_on_board_side(item))
      line.offer(item["width"].as_double(), [&] { return Json::array({item["x1"], item["y1"]}); });
  }
  text.add_to(measured, "silkText");
  line.add_to(measured, "silkLine");
}

std::optional<double> smallest_clearance_rule(const Json::Array& rules) {
  const std::vector<RuleClearance> clearances = rules_clearances(rules);
  // The minimum of an empty range is undefined, so this has to come first.
  if (clearances.empty()) return std::nullopt;
  return round_mm(std::ranges::min(clearances, {}, &RuleClearance::mm).mm);
}

}  // namespace eda
