// height_check: whether the assembled board fits its enclosure, and bodies that collide.

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <unordered_set>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/bodies.h"
#include "eda-checks/base/leads.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "Heights are each part's tallest body above the surface it sits on (bottom-side parts below the bottom). "
    "collisions and tooClose compare body boxes; the tool's component clearance DRC (run_drc) checks the real shapes. "
    "ok covers the parts that have bodies; complete is false while noBody lists parts with no 3D body and so no "
    "height: give them one (add_body) before trusting the check. The limits and regions also hold for leads that come "
    "out on the other side; onLeads has what stands on such leads.";

const char* side_name(bool bottom) { return bottom ? "bottom" : "top"; }

// ---- heights

/// How far a part, or what comes out of the board of its leads, reaches on one side.
struct PartHeight {
  std::string ref;
  bool bottom;
  double mm = 0;  // rounded, as answered
  Box box = kNoBox;

  Json record() const {
    return Json::object({{"ref", ref}, {"side", side_name(bottom)}, {"heightMm", mm}, {"rect", box_json(box)}});
  }
};

/// The tallest first.
std::vector<PartHeight> part_heights(const std::vector<PartBody>& bodies) {
  // Keyed by side as well as name, so a part that has bodies on both sides gets one entry for
  // each.
  std::map<std::pair<std::string, bool>, PartHeight> parts;
  for (const PartBody& body : bodies) {
    PartHeight& part = parts.try_emplace({body.ref, body.bottom}, PartHeight{body.ref, body.bottom}).first->second;
    // Starts from 0, so a part whose bodies all end below its surface is given as 0, not as a
    // negative height.
    part.mm = max_number(part.mm, round_mm(body.z1));
    part.box = joined(part.box, body.box);
  }
  std::vector<PartHeight> heights;
  for (const auto& [key, part] : parts) heights.push_back(part);
  // The sort is stable, so equal heights keep the map's order: by name, and top before bottom.
  std::ranges::stable_sort(heights, std::greater<>(), &PartHeight::mm);
  return heights;
}

// Compares the rounded height, so the answer never shows a part over a limit that its own printed
// height meets. A part exactly at the limit passes. Without a limit nothing is added.
void add_over_limit(const std::vector<PartHeight>& heights, bool bottom, const std::optional<double>& limit,
                    Json& over) {
  if (!limit) return;
  for (const PartHeight& part : heights) {
    if (part.bottom != bottom || !(part.mm > *limit)) continue;
    over.push_back(Json::object({{"ref", part.ref},
                                 {"side", side_name(bottom)},
                                 {"heightMm", part.mm},
                                 {"limitMm", *limit},
                                 {"overByMm", round_mm(part.mm - *limit)}}));
  }
}

// ---- regions under a lid

struct Region {
  std::string name;
  Box box;
  double most;  // height in mm
  bool bottom;
};

std::vector<Region> read_regions(const Json& args) {
  std::vector<Region> regions;
  for (const Json& record : list_arg(args, "regions")) {
    // Counts from 1 for the default name, while the place used for arguments counts from 0 like
    // the list itself.
    const std::string number = std::to_string(regions.size() + 1);
    const ArgumentPlace place(fill("regions[{}]", {std::to_string(regions.size())}));
    check_members(record, {"rect", "maxMm", "side", "name"});
    const auto most = arg_number(record, "maxMm");
    if (!most) refuse("bad_args", "each region is {rect:[x1,y1,x2,y2], maxMm, side?, name?}");
    Json rect = Json::array();
    for (std::size_t i = 0; i < list_arg(record, "rect").size(); ++i)
      if (const auto corner = number_in_list(record, "rect", i)) rect.push_back(*corner);
    // Counts the corners that gave a number, so a rectangle of the wrong length is refused before
    // a box is made from it.
    if (rect.size() != 4) refuse("bad_args", "region.rect is [x1, y1, x2, y2] in mm");
    regions.push_back({text_arg(record, "name", "region " + number), *silk_box(rect), *most,
                       word_arg(record, "side", {"top", "bottom"}) == "bottom"});
  }
  return regions;
}

// Reports each part once for a region, with the tallest of those of its bodies that overlap it. A
// tall body elsewhere on the same part does not count.
void add_region_hits(const std::vector<PartBody>& bodies, const Region& region, Json& hits) {
  std::map<std::string_view, double> heights;
  for (const PartBody& body : bodies) {
    // The height is compared unrounded here, unlike in add_over_limit. A body exactly as high as
    // the region allows passes.
    if (body.bottom != region.bottom || !rects_overlap(body.box, region.box) || !(body.z1 > region.most)) continue;
    double& height = heights.try_emplace(body.ref, body.z1).first->second;
    height = max_number(height, body.z1);
  }
  for (const auto& [ref, height] : heights) {
    hits.push_back(Json::object({{"region", region.name},
                                 {"ref", ref},
                                 {"heightMm", round_mm(height)},
                                 {"maxMm", region.most},
                                 {"overByMm", round_mm(height - region.most)}}));
  }
}

// ---- collisions

struct Meeting {
  // Its mm is the depth of an overlap or the width of a gap, depending on its overlap flag.
  PlanRelation plan;
  Point at;

  /// The deepest overlap is the worst, else the smallest gap.
  bool is_worse_than(const Meeting& other) const {
    // Any overlap is worse than any gap, so their two mm values are never compared with each
    // other.
    if (plan.overlap != other.plan.overlap) return plan.overlap;
    return plan.overlap ? plan.mm > other.plan.mm : plan.mm < other.plan.mm;
  }
};

using Meetings = std::map<std::pair<std::string_view, std::string_view>, Meeting>;

/// Keeps the worst meeting of each pair of parts.
void compare(const PartBody& a, const PartBody& b, double least_gap, Meetings& meetings) {
  // Bodies of one part may touch, and bodies on opposite sides or at separate heights cannot meet,
  // so the plan is not worked out for them.
  if (a.ref == b.ref || a.bottom != b.bottom || !heights_overlap(a, b)) return;
  const PlanRelation plan = body_plan_relation(a, b);
  // With a least gap of 0 only overlaps get through, and a gap exactly as wide as asked for is
  // accepted.
  if (!plan.overlap && !(plan.mm < least_gap)) return;
  // For an overlap this is the area that the boxes share. For a gap its edges are crossed, yet its
  // centre still lies midway: with a ending at x = 10 and b starting at 12, it is 11.
  const Box between{max_number(a.box.x0, b.box.x0), max_number(a.box.y0, b.box.y0), min_number(a.box.x1, b.box.x1),
                    min_number(a.box.y1, b.box.y1)};
  const Meeting meeting{plan, between.center()};
  // The names are put in order, so a pair found as (a, b) and as (b, a) shares one entry. The keys
  // only view the bodies' names, so the bodies must outlive the meetings.
  const auto [kept, first] = meetings.try_emplace(std::minmax<std::string_view>(a.ref, b.ref), meeting);
  if (!first && meeting.is_worse_than(kept->second)) kept->second = meeting;
}

/// Sweeps along x, so that far bodies are never compared.
Meetings find_meetings(const std::vector<PartBody>& bodies, double least_gap) {
  std::vector<const PartBody*> sorted;
  for (const PartBody& body : bodies) sorted.push_back(&body);
  // The early stop in the loop below depends on this order by left edge.
  std::ranges::stable_sort(sorted, [](const PartBody* a, const PartBody* b) { return a->box.x0 < b->box.x0; });
  Meetings meetings;
  for (std::size_t i = 0; i < sorted.size(); ++i) {
    const PartBody& a = *sorted[i];
    // Once a body starts too far right, so do all after it. With a ending at 10 and a gap of 0.5,
    // the loop ends at the first one that starts beyond 10.5.
    for (std::size_t k = i + 1; k < sorted.size() && !(sorted[k]->box.x0 > a.box.x1 + least_gap); ++k) {
      compare(a, *sorted[k], least_gap, meetings);
    }
  }
  return meetings;
}

// The name of the member tells the two cases apart: overlapMm for a collision, gapMm for a pair
// that is too close.
Json meeting_json(const Meetings::value_type& found) {
  const auto& [refs, meeting] = found;
  return Json::object({{"parts", Json::array({refs.first, refs.second})},
                       {meeting.plan.overlap ? "overlapMm" : "gapMm", round_mm(meeting.plan.mm)},
                       {"at", point_pair(meeting.at)}});
}

// ---- parts without a body

Json parts_without_body(const CheckInput& input, const std::vector<PartBody>& bodies) {
  Json refs = Json::array();
  std::unordered_set<std::string> known;
  // Names with a body go in first, so the board's components are listed below only if they have
  // none.
  for (const PartBody& body : bodies) known.insert(body.ref);
  for (const Json& ref : engine_companion(input, "bodies")["noBody"].items()) {
    if (!ref.is_text()) continue;
    refs.push_back(ref);
    known.insert(ref.as_text());
  }
  const BoardModel* board = find_board(input);
  if (!board) return refs;
  for (const Component& component : board->components) {
    // The insert succeeds only for a name not seen yet, which drops parts that have a body, those
    // that the companion has already named and repeated names.
    if (component.ref >= 0 && known.insert(board->ref(component)).second) refs.push_back(board->ref(component));
  }
  return refs;
}

// Counts distinct names, since a part may have several bodies.
std::size_t part_count(const std::vector<PartBody>& bodies) {
  std::set<std::string_view> refs;
  for (const PartBody& body : bodies) refs.insert(body.ref);
  return refs.size();
}

}  // namespace

Json engine_height_check(const CheckInput& input) {
  const std::optional<std::vector<PartBody>> bodies = read_bodies(input);
  // Missing bodies are a failure, but an empty list goes on and shows up in noBody and complete.
  if (!bodies) {
    return engine_fail("no_bodies", "the input has no bodies: pass the bodies companion (<prefix>_bodies) as bodies");
  }
  const Json& args = input.args();
  const BoardModel* board = find_board(input);
  // Where leads come out can only be told with the board; without it the checks cover the bodies
  // alone.
  const std::vector<PartBody> leads = board ? leads_past_board(*board, *bodies, 0) : std::vector<PartBody>();
  // Kept apart from the bodies' heights, so that leads count against the limits but appear neither
  // in heights nor in tallest.
  const std::vector<PartHeight> heights = part_heights(*bodies), lead_heights = part_heights(leads);
  const std::optional<double> most_on_top = arg_number(args, "maxTopMm"), most_below = arg_number(args, "maxBottomMm");
  Json over_limit = Json::array();
  add_over_limit(heights, false, most_on_top, over_limit);
  add_over_limit(lead_heights, false, most_on_top, over_limit);
  add_over_limit(heights, true, most_below, over_limit);
  add_over_limit(lead_heights, true, most_below, over_limit);

  const std::vector<Region> regions = read_regions(args);
  // Bodies and leads together, for the regions and for what stands on leads. The meetings below
  // view names in this list and in `leads`, so both must stay alive and unchanged until the answer
  // is written.
  std::vector<PartBody> all = *bodies;
  all.insert(all.end(), leads.begin(), leads.end());
  Json region_hits = Json::array();
  for (const Region& region : regions) add_region_hits(all, region, region_hits);

  const double least_gap = number_arg(args, "minGapMm", 0);
  Json collisions = Json::array(), too_close = Json::array(), on_leads = Json::array();
  for (const auto& found : find_meetings(*bodies, least_gap))
    (found.second.plan.overlap ? collisions : too_close).push_back(meeting_json(found));
  Meetings with_leads;
  // Leads are compared with bodies and with other leads, at a least gap of 0, so only overlaps are
  // found. Two leads that meet are seen from both ends, but share one entry.
  for (const PartBody& lead : leads)
    for (const PartBody& body : all) compare(lead, body, 0, with_leads);
  for (const auto& found : with_leads) on_leads.push_back(meeting_json(found));

  const Json no_body = parts_without_body(input, *bodies);
  Json::Array records;
  for (const PartHeight& part : heights) records.push_back(part.record());
  // Must be taken before the list is cut: the records are sorted by height, and with a low limit
  // the first one of a side could already be gone.
  const Json tallest =
      Json::object({{"top", first_of_side(records, "top")}, {"bottom", first_of_side(records, "bottom")}});
  // The limit can only shorten the list; one above its length changes nothing.
  records.resize(std::min<std::size_t>(count_arg(args, "limit", 25), records.size()));
  // What stands on leads is reported but does not change ok, and missing bodies change only
  // complete.
  return Json::object({{"success", true},
                       {"ok", over_limit.empty() && region_hits.empty() && collisions.empty() && too_close.empty()},
                       {"complete", no_body.empty()},
                       {"bodies", bodies->size()},
                       {"parts", part_count(*bodies)},
                       {"tallest", tallest},
                       {"overLimit", over_limit},
                       {"regionHits", region_hits},
                       {"collisions", collisions},
                       {"tooClose", too_close},
                       {"minGapMm", least_gap},
                       {"noBody", no_body},
                       {"heights", std::move(records)},
                       {"onLeads", on_leads},
                       {"_hint", kHint}});
}

}  // namespace eda
