/*
 * Decides which capacitors decouple an IC and finds those that stand too far from one. The
 * selection starts from capacitors between ground and another net, keeps those on the IC's
 * supplies, and sorts the others on its nets into left_out with a reason. Capacitors named by the
 * caller skip that sorting. The distance check goes its own way: it judges supplies by net name
 * alone and measures to the nearest IC pin, whichever side of the board that is on.
 */
#include "eda-checks/placement/decoupling_caps.h"

#include <algorithm>
#include <map>

#include "core/base/text.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/net_names.h"

namespace eda {
namespace {

using PartRef = PartMap::const_iterator;

/// A capacitor between ground and `power->net`.
struct Candidate {
  // Points to the key in the part map, so a candidate lasts no longer than the map.
  const std::string* ref;
  const Pad* power;
};

std::vector<Candidate> decoupling_candidates(const BoardModel& board, const PartMap& parts) {
  std::vector<Candidate> candidates;
  for (const auto& [ref, part] : parts) {
    if (part.pads.size() != 2 || designator_prefix(ref) != "C") continue;
    const Pad *first = part.pads[0], *second = part.pads[1];
    const bool first_on_ground = is_ground_name(board.net(*first));
    // Skips capacitors with both pads on ground or neither: exactly one has to be, so that the
    // other is the power pad.
    if (first_on_ground == is_ground_name(board.net(*second))) continue;
    const Pad* power = first_on_ground ? second : first;
    // Net 0 or below means that the pad is unconnected, so there is nothing to decouple.
    if (power->net > 0) candidates.push_back({&ref, power});
  }
  return candidates;
}

/// Without ground; by name.
std::vector<NameId> ic_nets(const BoardModel& board, const PlacedPart& ic) {
  // Keyed by name, which sorts the nets and keeps each once, however many pins the IC has on it.
  std::map<std::string_view, NameId> nets;
  for (const Pad* pad : ic.pads) {
    if (pad->net > 0 && !is_ground_name(board.net(*pad))) nets.emplace(board.net(*pad), pad->net);
  }
  std::vector<NameId> sorted;
  for (const auto& [name, net] : nets) sorted.push_back(net);
  return sorted;
}

/// Very large when the part has no pad on the net.
double net_pad_distance(const Pad& pad, const PlacedPart& part) {
  double least = kFarAway;
  for (const Pad* other : part.pads) {
    if (other->net == pad.net) least = min_number(least, distance(pad.at, other->at));
  }
  return least;
}

bool is_ic(const std::string& ref, const PlacedPart& part) {
  const std::string prefix = designator_prefix(ref);
  // The pad count keeps two-pad parts out, even if their designator starts with U.
  return (prefix == "U" || prefix == "IC") && part.pads.size() > 2;
}

/// The IC on the same side whose pin on the net is nearest, if it is nearer than that of `ic`.
PartRef nearer_ic(const PartMap& parts, PartRef ic, const Pad& power) {
  PartRef nearest = parts.end();
  // Starts from the IC's own distance and asks for strictly less, so at 2 mm from both the
  // capacitor stays with `ic`. If `ic` has no pad on the net, any other IC on it wins.
  double least = net_pad_distance(power, ic->second);
  for (PartRef other = parts.begin(); other != parts.end(); ++other) {
    if (other == ic || other->second.bottom != ic->second.bottom || !is_ic(other->first, other->second)) continue;
    const double gap = net_pad_distance(power, other->second);
    if (gap < least) {
      least = gap;
      nearest = other;
    }
  }
  return nearest;
}

Json left_out(const Candidate& candidate, const std::string& net, const char* why, const std::string& detail) {
  return Json::object({{"cap", *candidate.ref}, {"net", net}, {"why", why}, {"detail", detail}});
}

/// Looks for the supply pin that each decoupling capacitor belongs to.
class SupplyPins {
 public:
  explicit SupplyPins(const BoardModel& board)
      : board_(board), by_ref_(pads_by_ref(board)), by_net_(pads_by_net(board)) {}

  /// The pad on the supply when the part is a capacitor between a supply and ground, else null.
  const Pad* supply_pad(NameId ref) const {
    // Indexed by the part's id; the capacitor needs exactly two pads, one of them on ground and
    // the other on a net named like a supply.
    const std::vector<const Pad*>& pads = by_ref_[ref];
    if (pads.size() != 2 || designator_prefix(board_.refs.text(ref)) != "C") return nullptr;
    const Pad &first = *pads[0], &second = *pads[1];
    const bool first_on_ground = is_ground_net(board_.net(first));
    if (first_on_ground == is_ground_net(board_.net(second))) return nullptr;
    const Pad& other = first_on_ground ? second : first;
    return is_power_net(board_.net(other)) ? &other : nullptr;
  }

  const Pad* nearest_ic_pin(const Pad& supply) const {
    const Pad* nearest = nullptr;
    for (const Pad* pin : by_net_[supply.net]) {
      // Passes over the capacitor's own pad, which is on the net too and would be nearest at
      // distance 0.
      if (pin->ref == supply.ref || !is_ic(pin->ref)) continue;
      if (!nearest || distance(pin->at, supply.at) < distance(nearest->at, supply.at)) nearest = pin;
    }
    return nearest;
  }

 private:
  bool is_ic(NameId ref) const {
    // The id is tested first, as a pad without a part has none to look up by.
    if (ref <= 0 || by_ref_[ref].size() < 3) return false;
    const std::string prefix = designator_prefix(board_.refs.text(ref));
    return prefix == "U" || prefix == "IC";
  }

  const BoardModel& board_;
  ByName<std::vector<const Pad*>> by_ref_, by_net_;
};

}  // namespace

DecouplingCaps select_decoupling_caps(const BoardModel& board, const PartMap& parts, PartRef ic,
                                      const std::optional<std::vector<std::string>>& caps) {
  const std::vector<NameId> nets = ic_nets(board, ic->second);
  const std::vector<Candidate> candidates = decoupling_candidates(board, parts);
  std::map<NameId, int> cap_counts;
  // How many capacitors to ground a net has helps to tell a supply from a signal whose name
  // doesn't say, so all are counted before is_supply is asked.
  for (const Candidate& candidate : candidates) ++cap_counts[candidate.power->net];
  const auto is_supply = [&](NameId net) { return is_supply_name(board.nets.text(net), cap_counts[net]); };

  DecouplingCaps selection;
  std::copy_if(nets.begin(), nets.end(), std::back_inserter(selection.supply_nets), is_supply);
  // Named capacitors are taken as they are, and all the IC's nets except ground are allowed, so
  // one on a signal net can be placed too. Without names, only supplies count.
  if (caps) {
    selection.caps = *caps;
    selection.nets = nets;
  } else {
    for (const Candidate& candidate : candidates) {
      const std::string& net = board.net(*candidate.power);
      // Capacitors on nets the IC doesn't have are dropped without a word; left_out is for those
      // that might have been meant.
      if (std::ranges::find(nets, candidate.power->net) == nets.end()) continue;
      if (!is_supply(candidate.power->net)) {
        selection.left_out.push_back(left_out(candidate, net, "signal_net",
                                              fill("{} has one cap to ground and is not named like a supply: a "
                                                   "crystal's load or a filter. Pass caps to place it anyway",
                                                   {net})));
      } else if (const PartRef other = nearer_ic(parts, ic, *candidate.power); other != parts.end()) {
        selection.left_out.push_back(
            left_out(candidate, net, "nearer_another_ic",
                     fill("{} is nearer {}'s {} pin; it decouples that IC. Pass caps to place it here anyway",
                          {*candidate.ref, other->first, net})));
      } else {
        selection.caps.push_back(*candidate.ref);
      }
    }
    selection.nets = selection.supply_nets;
  }
  // Sorted first, since std::unique only removes equal neighbours. Case is ignored there, so C1
  // and c1 count as one.
  std::ranges::stable_sort(selection.caps, designator_less);
  // A caller may name one twice; it can only go to one place.
  selection.caps.erase(std::unique(selection.caps.begin(), selection.caps.end(), ascii_iequals), selection.caps.end());
  return selection;
}

Json far_decoupling(const BoardModel& board, const std::vector<PartBox>& parts, double limit) {
  const SupplyPins pins(board);
  Json found = Json::array();
  for (const PartBox& part : parts) {
    const Pad* supply = pins.supply_pad(part.ref);
    const Pad* pin = supply ? pins.nearest_ic_pin(*supply) : nullptr;
    // The limit itself is still fine: at 3 mm, a pin 3 mm away isn't reported and one at 3.1 is.
    // Capacitors without an IC pin on their net are passed over.
    if (!pin || !(distance(pin->at, supply->at) > limit)) continue;
    found.push_back(Json::object({{"ref", board.refs.text(part.ref)},
                                  {"net", board.net(*supply)},
                                  {"nearestPin", pad_label(board, *pin)},
                                  {"distanceMm", round_mm(distance(pin->at, supply->at))}}));
  }
  return found;
}

}  // namespace eda
