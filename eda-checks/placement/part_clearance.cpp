// check_clearance: pairs of parts, or of their pads, that come too close.

#include <algorithm>
#include <map>
#include <tuple>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/base/parts.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kCleanHint =
    "No pair is closer than thresholdMm. The tool's DRC (run_drc) is the authority on copper clearance.";
constexpr const char* kPairsHint =
    "pairs are closest first. Move parts apart with move_parts (find_space finds room); overlapping or touching pairs "
    "come first. The tool's DRC (run_drc) is the authority on copper clearance.";
// Starts with a space because it is appended to either of the two hints above, in pads mode only.
constexpr const char* kPadsHint = " It also knows tracks, vias and pours, which aren't compared here.";

// A wide threshold finds millions of pairs; nobody reads that many.
constexpr std::size_t kMostPairs = 10'000;

/// Two items of a list, by their numbers.
struct NearPair {
  double mm;          // rounded, as answered
  std::size_t found;  // how many were found before it
  std::size_t a, b;

  // The number in found differs for each pair, so no two are equal and the order is the same on
  // every run: of two pairs at 0.12 mm, the one found earlier comes first.
  friend bool operator<(const NearPair& p, const NearPair& q) {
    return std::tie(p.mm, p.found) < std::tie(q.mm, q.found);
  }
};

/// Counts all pairs and keeps the nearest; the earlier found on equal distances.
class NearestPairs {
 public:
  // A limit of 0 is allowed: add then drops each pair at once but still counts it.
  explicit NearestPairs(std::size_t most) : most_(std::min(most, kMostPairs)) {}

  // Pushes first and then drops the farthest, so the heap holds at most one pair more than its
  // limit. With a limit of 2 and distances 0.20, 0.05 and 0.10, the third push brings 0.20 to the
  // top and removes it, while count is 3.
  void add(double mm, std::size_t a, std::size_t b) {
    // count_ serves twice, as the pair's number and as the running total, so it must rise for
    // dropped pairs too.
    heap_.push_back({round_mm(mm), count_++, a, b});
    std::push_heap(heap_.begin(), heap_.end());
    if (heap_.size() <= most_) return;
    std::pop_heap(heap_.begin(), heap_.end());
    heap_.pop_back();
  }

  std::size_t count() const { return count_; }
  // Sorts a copy, because sorting heap_ itself would break the heap order that add relies on.
  std::vector<NearPair> nearest_first() const {
    std::vector<NearPair> pairs = heap_;
    std::sort_heap(pairs.begin(), pairs.end());
    return pairs;
  }

 private:
  std::size_t most_, count_ = 0;
  std::vector<NearPair> heap_;  // the farthest on top
};

// count can be larger than the length of pairs, which is cut to the caller's limit; the answer
// derives truncated from the two. Stacked pairs are in neither. checked counts the pairs that
// passed the filters, near or not.
struct Findings {
  const char* measured_on;
  std::size_t checked = 0, count = 0;
  Json pairs = Json::array();
  Json stacked = Json::array();
};

struct Request {
  double threshold;  // mm
  std::size_t most_pairs;
  std::optional<std::vector<std::string>> refs;
  bool same_net;
};

// Borrows the name and the part from the PartMap, which must outlive it and stay unchanged.
struct BoxedPart {
  const std::string* ref;
  const PlacedPart* part;
  Box box;
  bool listed;
};

// A part for which part_box gives nothing is left out here, so it takes part in no comparison.
std::vector<BoxedPart> boxed_parts(const PartMap& parts, const Request& request) {
  std::vector<BoxedPart> boxed;
  for (const auto& [ref, part] : parts) {
    if (const auto box = part_box(part)) boxed.push_back({&ref, &part, *box, refs_filter_hits(request.refs, ref)});
  }
  return boxed;
}

// Names are put in designator order, so the answer doesn't depend on which part was met first. mm
// must be the gap before rounding: a tiny gap that rounds to 0 is still not overlapping. The side
// is read from a alone, since the caller pairs only parts of one side.
Json courtyard_pair(const BoxedPart& a, const BoxedPart& b, double mm) {
  const bool in_order = designator_not_after(*a.ref, *b.ref);
  return Json::object({{"a", in_order ? *a.ref : *b.ref},
                       {"b", in_order ? *b.ref : *a.ref},
                       {"side", a.part->bottom ? "bottom" : "top"},
                       {"distanceMm", round_mm(mm)},
                       {"overlapping", mm == 0}});
}

Findings compare_courtyards(const BoardModel& board, const CheckInput& input, const PartMap& parts,
                            const Request& request) {
  const std::optional<std::vector<PartBody>> bodies = read_bodies(input);
  const std::vector<PartBody> known_bodies = bodies.value_or(std::vector<PartBody>());
  const StackedParts stacked(board, known_bodies);
  const std::vector<BoxedPart> boxed = boxed_parts(parts, request);
  Findings findings{bodies ? "part box: its pads and 3D body"
                           : "part box: its pads only (pass bodies to add the 3D bodies)"};
  NearestPairs nearest(request.most_pairs);
  // Starting k after i takes each pair once and no part with itself. The work grows with the
  // square of the parts: 200 boxes make 19,900 pairs.
  for (std::size_t i = 0; i < boxed.size(); ++i) {
    for (std::size_t k = i + 1; k < boxed.size(); ++k) {
      const BoxedPart &a = boxed[i], &b = boxed[k];
      // One listed part is enough, so a named part is also held against neighbours that the caller
      // didn't name.
      if (a.part->bottom != b.part->bottom || !(a.listed || b.listed)) continue;
      ++findings.checked;
      const double mm = rect_gap(a.box, b.box);
      // The limit itself passes: a gap of exactly 0.25 mm at a threshold of 0.25 is no violation.
      if (!(mm < request.threshold)) continue;
      // is_stacked_pair takes the margin around each single part, as in placement_check, where two
      // margins make up the distance. A threshold of 0.25 between parts is thus 0.125 around each.
      if (stacked.is_stacked_pair(a.part->ref, b.part->ref, request.threshold / 2)) {
        findings.stacked.push_back(courtyard_pair(a, b, mm));
      } else {
        nearest.add(mm, i, k);
      }
    }
  }
  findings.count = nearest.count();
  // The gap is measured again because NearPair keeps only the rounded one, and courtyard_pair
  // needs the exact value to tell overlapping from very close.
  for (const NearPair& pair : nearest.nearest_first()) {
    const BoxedPart &a = boxed[pair.a], &b = boxed[pair.b];
    findings.pairs.push_back(courtyard_pair(a, b, rect_gap(a.box, b.box)));
  }
  return findings;
}

/// A pad, or all that a footprint draws in copper on one net beside its pads.
struct PartCopper {
  std::string label;
  NameId ref, net;
  bool listed;
  // Point into the caller's list of pieces, which must stay alive and must not grow while these
  // are used.
  std::vector<const CopperPiece*> pieces = {};
  // Surrounds the pieces of all layers together, so it serves only as a quick first test before
  // the exact gap.
  Box bounds = kNoBox;
};

/// One part's copper. A pad may come in several pieces, one for each layer.
std::vector<PartCopper> copper_of_part(const BoardModel& board, const std::string& ref,
                                       const std::vector<const CopperPiece*>& pieces, bool listed) {
  std::vector<PartCopper> coppers;
  std::map<std::pair<const BoardRecord*, NameId>, std::size_t> numbers;  // by pad, or by net
  for (const CopperPiece* piece : pieces) {
    const bool is_pad = piece->kind == CopperPiece::kPad;
    // Pieces of one pad share its record and so fall together, even across layers. Other copper
    // has no record in its key and is joined by net: three drawn pieces of one part on the same
    // net become one entry, and a piece on another net starts a second.
    const std::pair key(is_pad ? piece->record : nullptr, piece->net);
    // coppers.size() is the index that the new entry will get, so this must run before the
    // push_back below.
    const auto [number, is_new] = numbers.try_emplace(key, coppers.size());
    if (is_new) {
      const std::string label = is_pad ? copper_label(board, *piece) : ref + " copper";
      coppers.push_back({label, piece->part, piece->net, listed});
    }
    // Taken only after the push_back, which may move the entries and would leave an earlier
    // reference dangling.
    PartCopper& copper = coppers[number->second];
    copper.pieces.push_back(piece);
    copper.bounds = joined(copper.bounds, shape_bbox(piece->shape));
  }
  return coppers;
}

std::vector<PartCopper> copper_of_parts(const BoardModel& board, const std::vector<CopperPiece>& pieces,
                                        const PartMap& parts, const Request& request) {
  ByName<std::vector<const CopperPiece*>> by_ref(board.refs);
  for (const CopperPiece& piece : pieces) {
    // Copper that belongs to no part, such as a routed track with no part id, is dropped here.
    if (piece.part > 0) by_ref[piece.part].push_back(&piece);
  }
  std::vector<PartCopper> coppers;
  for (const auto& [ref, part] : parts) {
    std::ranges::move(copper_of_part(board, ref, by_ref[part.ref], refs_filter_hits(request.refs, ref)),
                      std::back_inserter(coppers));
  }
  return coppers;
}

bool share_a_layer(const CopperPiece& a, const CopperPiece& b) {
  return a.layer == b.layer || a.layer == kEveryLayer || b.layer == kEveryLayer;
}

// Cheap tests come first: the same part, neither one listed, the same net. Net ids of 0 or below
// mean no net, so two pads without a net are still compared. Last, some piece of each must be on a
// common layer, without which copper_gap would return kFarAway.
bool can_meet(const PartCopper& a, const PartCopper& b, bool same_net) {
  if (a.ref == b.ref || !(a.listed || b.listed)) return false;
  if (a.net > 0 && a.net == b.net && !same_net) return false;
  return std::ranges::any_of(a.pieces, [&](const CopperPiece* one) {
    return std::ranges::any_of(b.pieces, [&](const CopperPiece* other) { return share_a_layer(*one, *other); });
  });
}

/// On the layers that both are on.
double copper_gap(const PartCopper& a, const PartCopper& b) {
  double least = kFarAway;
  for (const CopperPiece* one : a.pieces) {
    for (const CopperPiece* other : b.pieces) {
      // Pieces on different layers are passed over, so a track on the top that crosses above a pad
      // on the bottom adds no gap of 0.
      if (share_a_layer(*one, *other)) least = std::min(least, shape_gap(one->shape, other->shape));
    }
  }
  return least;
}

Json pads_pair(const BoardModel& board, const PartCopper& a, const PartCopper& b, double mm) {
  // Calls itself with both items swapped, rather than swapping the labels alone, so that each net
  // stays with its own label.
  if (!designator_not_after(a.label, b.label)) return pads_pair(board, b, a, mm);
  return Json::object({{"a", a.label},
                       {"b", b.label},
                       {"netA", board.net(a)},
                       {"netB", board.net(b)},
                       {"distanceMm", round_mm(mm)},
                       {"touching", mm == 0}});
}

Findings compare_pads(const BoardModel& board, const PartMap& parts, const Request& request) {
  using Kind = CopperPiece::Kind;
  // Must live until the end of the function, because coppers keeps pointers into it. Tracks and
  // arcs are asked for too, but copper_of_parts keeps only those that belong to a part.
  const std::vector<CopperPiece> pieces = board_copper(board, {Kind::kPad, Kind::kTrack, Kind::kArc, Kind::kDrawn});
  const std::vector<PartCopper> coppers = copper_of_parts(board, pieces, parts, request);
  Findings findings{
      "pads: their real copper (copperPoints when given, round pads as circles or stadiums, others as their turned "
      "rectangle)"};
  NearestPairs nearest(request.most_pairs);
  for (std::size_t i = 0; i < coppers.size(); ++i) {
    for (std::size_t k = i + 1; k < coppers.size(); ++k) {
      const PartCopper &a = coppers[i], &b = coppers[k];
      if (!can_meet(a, b, request.same_net)) continue;
      // Counted before the box test, so pairsChecked includes pairs that their boxes alone rule
      // out.
      ++findings.checked;
      // Copper can't be closer than the boxes around it, so a box gap at or above the threshold
      // settles the pair without measuring each piece against each other.
      if (!(rect_gap(a.bounds, b.bounds) < request.threshold)) continue;
      const double mm = copper_gap(a, b);
      if (mm < request.threshold) nearest.add(mm, i, k);
    }
  }
  findings.count = nearest.count();
  for (const NearPair& pair : nearest.nearest_first()) {
    const PartCopper &a = coppers[pair.a], &b = coppers[pair.b];
    findings.pairs.push_back(pads_pair(board, a, b, copper_gap(a, b)));
  }
  return findings;
}

/// Nothing when the caller names no parts.
std::optional<std::vector<std::string>> read_refs(const Json& args) {
  std::optional<std::vector<std::string>> refs = arg_texts(args, "refs");
  if (refs) {
    // Brings names to one form before the lookup: " r12 " becomes "R12". Missing names are given
    // back in this form as well.
    for (std::string& ref : *refs) ref = ascii_upper(trim(ref));
  }
  return refs;
}

std::vector<std::string> missing_parts(const PartMap& parts, const std::vector<std::string>& refs) {
  std::vector<std::string> missing;
  for (const std::string& ref : refs) {
    if (find_part(parts, ref) == parts.end()) missing.push_back(ref);
  }
  return missing;
}

// thresholdMm wins when both spellings are given. A negative threshold becomes 0. same_net is read
// in both modes, but only compare_pads uses it.
Request read_request(const Json& args, bool pads_mode) {
  const char* threshold = args.contains("thresholdMm") ? "thresholdMm" : "threshold";
  return {max_number(number_arg(args, threshold, pads_mode ? 0.2 : 0.25), 0),
          static_cast<std::size_t>(count_arg(args, "maxPairs", 200)), read_refs(args),
          args["includeSameNet"].is_true()};
}

}  // namespace

Json engine_check_clearance(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const std::string mode = text_arg(input.args(), "mode", "courtyard");
  if (mode != "courtyard" && mode != "pads") {
    return engine_fail("bad_args", fill("mode is courtyard or pads, not {}", {mode}));
  }
  const Request request = read_request(input.args(), mode == "pads");
  const PartMap parts = build_part_map(board, input);
  // One unknown name fails the whole request, unlike check_orientation, which goes on with the
  // parts it finds.
  if (const auto missing = missing_parts(parts, request.refs.value_or(std::vector<std::string>())); !missing.empty())
    return no_such_parts(missing);

  Findings findings =
      mode == "pads" ? compare_pads(board, parts, request) : compare_courtyards(board, input, parts, request);
  // With 350 violations and maxPairs at 200, pairs holds the 200 nearest, violationCount says 350
  // and truncated is true. Stacked pairs are listed apart and don't make clean false.
  return Json::object(
      {{"success", true},
       {"mode", mode},
       {"thresholdMm", request.threshold},
       {"measuredOn", findings.measured_on},
       {"pairsChecked", findings.checked},
       {"violationCount", findings.count},
       {"pairs", findings.pairs},
       {"truncated", findings.pairs.size() < findings.count},
       {"clean", findings.count == 0},
       {"stacked", findings.stacked},
       {"_hint", std::string(findings.count == 0 ? kCleanHint : kPairsHint) + (mode == "pads" ? kPadsHint : "")}});
}

}  // namespace eda
