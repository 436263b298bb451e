// check_orientation: quarter turns of two-pad parts that would shorten their connections.

#include <algorithm>

#include "core/base/arguments.h"
#include "eda-checks/base/airlines.h"
#include "eda-checks/base/designators.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "Advisory only: each two-pad part's quarter turns scored by airline length (MST of a routable net with the pad "
    "there; distance to the nearest pad of a plane-like net such as GND). Turn with move_parts {parts:[{ref, "
    "rotation}]} (position kept), then reroute those nets. Routed copper is not considered: on a routed board, treat "
    "these as hints.";

// Every turn of every part costs a spanning tree, whose time grows with the square of its pads.
constexpr std::size_t kMostTreePads = 200;

// degrees is a turn added to the part's present rotation, not an absolute angle; airline is the
// length in mm that the part's connections would have after it.
struct Turn {
  double degrees, airline;
};

/// On equal lengths the smaller turn.
Turn best_turn(const Turn& unturned, const auto& airline_at) {
  Turn best = unturned;
  for (const double degrees : {90.0, 180.0, 270.0}) {
    const double airline = airline_at(degrees);
    // A later turn must win by more than 1e-9 mm, so rounding noise can't prefer a larger turn.
    // With lengths 12 unturned, then 9, 12 and 9, the turn of 90 wins and 270 does not replace it.
    if (airline < best.airline - 1e-9) best = {degrees, airline};
  }
  return best;
}

}  // namespace

// Scores each part on its own: by_net is built once and no suggested turn is applied to it, so a
// saving holds only while the other parts stay as they are. Two suggestions on a shared net need
// not add up.
Json engine_check_orientation(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const double least = number_arg(input.args(), "minImprovementMm", 0.6);
  // A caller may lower the limit but not raise it past 200: asking for 5000 gives 200, which
  // bounds the time of the spanning trees.
  const std::size_t plane_net_pads = std::min<std::size_t>(count_arg(input.args(), "planeNetPads", 12), kMostTreePads);
  std::optional<std::vector<std::string>> filter = arg_texts(input.args(), "parts");
  // Without the reset an empty list would end in no_such_parts below, as 0 missing equals 0 named.
  if (filter && filter->empty()) filter.reset();  // every part is examined
  const std::vector<std::string> missing = missing_parts(board, filter.value_or(std::vector<std::string>()));
  // Fails only when none of the named parts exists. If some do, the check goes on with them and
  // the others are given back in notFound.
  if (filter && missing.size() == filter->size()) return no_such_parts(missing);
  const auto by_ref = pads_by_ref(board), by_net = pads_by_net(board);

  std::size_t checked = 0;
  Json::Array suggestions;
  for (const Component& component : board.components) {
    if (component.ref <= 0) continue;
    const std::vector<const Pad*>& pads = by_ref[component.ref];
    if (pads.size() != 2 || !refs_filter_hits(filter, board.ref(component))) continue;
    ++checked;
    // The sign is turned for scoring only. For a part on the bottom a turn of 90 is measured as
    // -90 on the board, yet the answer still adds +90 to its rotation.
    const auto airline_at = [&](double degrees) {
      const double on_board = component.bottom ? -degrees : degrees;  // parts on the bottom turn clockwise
      return turn_airline_length(by_net, pads, component.at, plane_net_pads, on_board);
    };
    const Turn now{0, airline_at(0)};
    const Turn best = best_turn(now, airline_at);
    // Written as a negated >= so that a length that is not a number drops the part as well. With
    // the default of 0.6, going from 12.0 to 11.5 mm saves too little to be listed.
    if (!(now.airline - best.airline >= least)) continue;
    suggestions.push_back(Json::object({{"ref", board.ref(component)},
                                        {"rotation", component.rotation},
                                        {"suggested", within_turn(component.rotation + best.degrees)},
                                        {"airlineNowMm", round_mm(now.airline)},
                                        {"airlineThenMm", round_mm(best.airline)},
                                        {"savesMm", round_mm(now.airline - best.airline)}}));
  }
  // Compares the rounded savings, so parts that show the same savesMm stay in the board's order.
  std::ranges::stable_sort(
      suggestions, [](const Json& a, const Json& b) { return a["savesMm"].as_double() > b["savesMm"].as_double(); });
  return Json::object({{"success", true},
                       {"checked", checked},
                       {"suggestions", std::move(suggestions)},
                       {"notFound", missing},
                       {"_hint", kHint}});
}

}  // namespace eda
