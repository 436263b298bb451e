// current_capacity: whether the routed copper of a net carries its current, by the
// conductor formula of IPC-2221.

#include <algorithm>
#include <limits>
#include <map>
#include <numbers>
#include <optional>
#include <unordered_set>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr double kOuter = 0.048, kInner = 0.024;  // the formula's constants; via barrels count as inner
// The formula is amps = constant * rise^0.44 * area^0.725, with the area in square mils. via_amps
// uses it as it stands, needed_width solves it for the area.
constexpr double kRiseExponent = 0.44, kAreaExponent = 0.725;
constexpr double kMil = 0.0254;           // mm
// Stands in for a layer whose thickness the stack doesn't tell.
constexpr double kUsualCopper = 35;       // um
// Keeps rounding noise from failing a track that is exactly as wide as needed.
constexpr double kWidthTolerance = 1e-9;  // mm

constexpr const char* kNetsHelp = R"(nets is {net: amps}, e.g. {"VIN": 3, "GND": 3})";
constexpr const char* kOkHint =
    "Every routed layer of these nets carries its current within the temperature rise (IPC-2221). Vias: a layer change "
    "needs neededPerLayerChange of them side by side.";
constexpr const char* kShortHint =
    "shortOn names the layers whose narrowest copper is under neededMm: widen it (set_track_width, or a width rule "
    "with add_rule) or pour the net (apply_pours). A pour on the same layer (poursOn) may already carry the current; "
    "the check reads tracks only.";

constexpr const char* kFewViasHint =
    "Where vias has ok false, the net has fewer of them than a single layer change needs: add them side by side "
    "(place_vias).";

constexpr const char* kNoTracksHint =
    "A net without tracks has nothing to judge: routeWith tells the width that it needs on each layer. What a pour "
    "(poursOn) carries isn't measured.";

// Built once per call and shared by all nets. copper_um stays empty without a stack, and its
// positions matter: copper_of looks layers up by index.
struct Request {
  double rise, plating_mm;
  std::vector<double> copper_um;  // of each layer of the stack-up
};

/// The width in mm that carries the current on this copper.
double needed_width(double amps, double rise, double constant, double copper_um) {
  // The cross-section, which the next line divides by the thickness in mils. For 3 A, a rise of 10
  // and 35 um on an outer layer it is about 74 square mils; 35 um is 1.38 mil, so the width is
  // about 54 mil or 1.37 mm.
  const double square_mils = std::pow(amps / (constant * std::pow(rise, kRiseExponent)), 1 / kAreaExponent);
  return square_mils / (copper_um / 1000 / kMil) * kMil;
}

/// The current that the plating of one via carries.
double via_amps(double drill, double plating_mm, double rise) {
  // Cross-section of a tube whose inner diameter is the drill. A 0.3 mm drill with 0.025 mm of
  // plating has about 0.0255 mm2, or 39.6 square mils, which carries about 0.95 A at a rise of 10.
  const double ring = std::numbers::pi * (max_number(drill, 0) + plating_mm) * plating_mm;
  return kInner * std::pow(rise, kRiseExponent) * std::pow(ring / (kMil * kMil), kAreaExponent);
}

/// The narrowest copper of a net on one layer, and where it is.
struct Narrowest {
  double width;
  Json at;
};

Json xy_of(const Json& point) { return Json::array({point["x"], point["y"]}); }

/// By layer name. Copper on no copper layer is left out.
std::map<std::string, Narrowest> narrowest_by_layer(const BoardModel& board, const NameSet& nets) {
  std::map<std::string, Narrowest> narrowest;
  const auto add = [&](const auto& copper, const char* place) {
    if (!nets.contains(copper.net) || !board.layer(copper).ends_with(".Cu")) return;
    // A new entry starts without a place, so is_new makes the next line fill it in. Of equally
    // narrow pieces the first one found stays.
    const auto [found, is_new] = narrowest.try_emplace(board.layer(copper), Narrowest{copper.width, {}});
    if (is_new || copper.width < found->second.width) found->second = {copper.width, xy_of((*copper.json)[place])};
  };
  for (const Track& track : board.tracks) add(track, "start");
  // An arc is located by its centre, which doesn't lie on the copper itself.
  for (const Arc& arc : board.arcs) add(arc, "center");
  return narrowest;
}

/// How thick the layer's copper is, in um.
double copper_of(const std::string& layer, const std::vector<double>& copper_um) {
  // Counted as two layers at least, so that an empty list doesn't wrap around and B.Cu never
  // shares position 0 with F.Cu.
  const std::size_t last = std::max<std::size_t>(copper_um.size(), 2) - 1;
  // In a stack of four, In1.Cu is at 1 and B.Cu at 3. A name that is neither B.Cu nor an inner
  // layer falls to position 0, the top.
  const std::size_t position = layer == "B.Cu" ? last : inner_layer_number(layer).value_or(0);
  const bool known = position < copper_um.size() && copper_um[position] > 0;
  return known ? copper_um[position] : kUsualCopper;
}

/// The width that carries the current on that layer, whose copper is so many um thick.
double width_on(const std::string& layer, double copper, double amps, const Request& request) {
  // The inner constant is half the outer one, so the same current needs about 2.6 times the
  // cross-section inside the board.
  return needed_width(amps, request.rise, inner_layer_number(layer) ? kInner : kOuter, copper);
}

/// As it is told: rounded up, so that a track of that width passes.
double told_width(double needed) {
  // Rounding to nearest may fall short of the need, and a track drawn to that figure would fail.
  // When 1.3672 rounds to 1.367, the answer is 1.368.
  const double nearest = round_mm(needed);
  return needed <= nearest + kWidthTolerance ? nearest : round_mm(nearest + 0.001);
}

Json layer_entry(const std::string& layer, const Narrowest& narrowest, double amps, const Request& request) {
  // The verdict compares the exact need; only the reported widths are rounded.
  const double copper = copper_of(layer, request.copper_um), needed = width_on(layer, copper, amps, request);
  return Json::object({{"layer", layer},
                       {"copperUm", copper},
                       {"narrowestMm", round_mm(narrowest.width)},
                       {"at", narrowest.at},
                       {"neededMm", told_width(needed)},
                       {"ok", needed <= narrowest.width + kWidthTolerance}});
}

std::vector<std::string> copper_layers(const Request& request) {
  std::vector<std::string> layers{"F.Cu"};
  // Four layers give In1.Cu and In2.Cu between the outer two. Adding to i, rather than subtracting
  // from the size, keeps an empty list from wrapping around, so without a stack just F.Cu and B.Cu
  // are named.
  for (std::size_t i = 1; i + 1 < request.copper_um.size(); ++i) layers.push_back(fill("In{}.Cu", {std::to_string(i)}));
  layers.emplace_back("B.Cu");
  return layers;
}

/// For a net without tracks.
Json route_with(double amps, const Request& request) {
  Json layers = Json::array();
  for (const std::string& layer : copper_layers(request)) {
    const double copper = copper_of(layer, request.copper_um);
    layers.push_back(Json::object(
        {{"layer", layer}, {"copperUm", copper}, {"neededMm", told_width(width_on(layer, copper, amps, request))}}));
  }
  return layers;
}

std::int64_t vias_for(double amps, double amps_each) {
  // Vias come whole: 3 A at 0.95 A each takes 4. A tiny amps_each can push the count beyond what
  // the integer holds, where the cast would be undefined, so it is capped.
  const double count = std::ceil(amps / amps_each);
  constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();
  return count < static_cast<double>(kMost) ? static_cast<std::int64_t>(count) : kMost;
}

/// Null when the net has none.
Json via_entry(const BoardModel& board, const NameSet& nets, double amps, const Request& request) {
  int count = 0;
  double drill = kFarAway;
  for (const Via& via : board.vias) {
    if (!nets.contains(via.net)) continue;
    ++count;
    // The smallest drill stands for all of the net's vias, so the answer errs towards more of
    // them.
    drill = min_number(drill, via.drill);
  }
  // The null matters to net_entry: its ok isn't false, so a net without vias isn't failed for
  // that.
  if (count == 0) return {};
  const double amps_each = via_amps(drill, request.plating_mm, request.rise);
  const std::int64_t needed = vias_for(amps, amps_each);
  return Json::object({{"count", count},
                       {"smallestDrillMm", round_mm(drill)},
                       {"ampsEach", round_to(amps_each, 2)},
                       {"neededPerLayerChange", needed},
                       {"ok", count >= needed}});
}

Json pour_layers(const BoardModel& board, const NameSet& nets) {
  Json layers = Json::array();
  std::unordered_set<NameId> listed;
  for (const Polygon& polygon : board.polygons) {
    // The net is tested first, so a layer is marked as listed only by this net's own polygons.
    if (!nets.contains(polygon.net) || !listed.insert(polygon.layer).second) continue;
    layers.push_back((*polygon.json)["layer"]);
  }
  return layers;
}

Json net_entry(const BoardModel& board, const std::string& net, double amps, const Request& request) {
  const NameSet nets(board.nets, {net});
  const std::map<std::string, Narrowest> tracks = narrowest_by_layer(board, nets);
  Json layers = Json::array(), short_on = Json::array();
  // The map sorts by name, so B.Cu comes before F.Cu and the inner layers follow.
  for (const auto& [layer, narrowest] : tracks) {
    layers.push_back(layer_entry(layer, narrowest, amps, request));
    if (layers.items().back()["ok"].is_false()) short_on.push_back(layer);
  }
  const Json vias = via_entry(board, nets, amps, request);
  // Fails on a narrow layer or on too few vias. A net with neither tracks nor vias has nothing
  // that could fail and stays ok, which is why routeWith is added below.
  Json entry = Json::object({{"net", net},
                             {"amps", amps},
                             {"layers", layers},
                             {"shortOn", short_on},
                             {"ok", short_on.empty() && !vias["ok"].is_false()},
                             {"vias", vias},
                             {"poursOn", pour_layers(board, nets)}});
  if (tracks.empty()) entry.set("routeWith", route_with(amps, request));
  return entry;
}

bool are_currents(const Json& nets) {
  const Json::Members& members = nets.members();
  // all_of would accept an empty object, so that is refused separately.
  return !members.empty() &&
         std::ranges::all_of(members, [&](const Json::Member& net) { return number_arg(nets, net.first) > 0; });
}

}  // namespace

Json engine_current_capacity(const CheckInput& input) {
  const Json& args = input.args();
  const Json& nets = object_arg(args, "nets");
  if (!are_currents(nets)) return engine_fail("bad_args", kNetsHelp);
  // platingUm is divided down to mm, the unit of the drills. The layers' copper is filled in
  // further down, once the stack is read.
  Request request{number_arg(args, "riseC", 10), number_arg(args, "platingUm", 25) / 1000, {}};
  // Otherwise the formula gives no number, which would pass for copper that is wide enough.
  if (!(request.rise > 0 && request.plating_mm > 0)) {
    return engine_fail("bad_args", "riseC and platingUm are above 0");
  }
  const BoardModel& board = engine_board(input);
  std::vector<std::string> names;
  for (const auto& [name, amps] : nets.members()) names.push_back(name);
  // Runs before any entry is computed, over all names at once.
  require_nets(board, names);

  // The order is kept as it comes: copper_of expects the top layer first and the bottom one last.
  for (const Json& layer : engine_stack(input)["layers"].items()) {
    request.copper_um.push_back(layer["copperUm"].as_double());
  }
  Json entries = Json::array();
  bool ok = true, any_short = false, any_few = false, any_bare = false;
  for (const auto& [net, amps] : nets.members()) {
    entries.push_back(net_entry(board, net, number_arg(nets, net), request));
    // Points into entries, so it holds only until the next push_back.
    const Json& entry = entries.items().back();
    ok = ok && entry["ok"].is_true();
    any_short = any_short || !entry["shortOn"].empty();
    any_few = any_few || entry["vias"]["ok"].is_false();
    any_bare = any_bare || entry.contains("routeWith");
  }
  std::vector<std::string> hints;
  // Several hints may apply at once: a net without tracks can bring its own hint next to the ok
  // one.
  if (ok) hints.emplace_back(kOkHint);
  if (any_short) hints.emplace_back(kShortHint);
  if (any_few) hints.emplace_back(kFewViasHint);
  if (any_bare) hints.emplace_back(kNoTracksHint);
  // Tells only of a stack without layers. A single layer without a thickness also gets 35 um, but
  // shows that just in its copperUm.
  const bool assumed = request.copper_um.empty();
  return Json::object(
      {{"success", true},
       {"riseC", request.rise},
       {"platingUm", request.plating_mm * 1000},
       {"nets", entries},
       {"ok", ok},
       {"assumed", assumed ? Json("no stack in the input: every layer taken as 35 um (1 oz) copper") : Json()},
       {"_hint", join(hints, " ")}});
}

}  // namespace eda
