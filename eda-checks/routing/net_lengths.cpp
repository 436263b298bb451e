// net_lengths: the length of each net, the skew of pairs and the spread of groups.

#include "eda-checks/routing/net_lengths.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

constexpr const char* kHint =
    "Lengths are the routed copper of each net (tracks and arcs; vias counted, not added). A net with branches sums "
    "all of them, so read a multi-pin net as total copper, not pin to pin. Lengthen the short nets of a group "
    "(length_tune, or route_net with a detour) until spreadMm is within toleranceMm; add a matched-length rule with "
    "add_rule.";
// Sent as pairsFrom, so that the caller can tell guessed pairs from its own.
constexpr const char* kPairsFromNames = "net names (_P/_N, +/-): pass pairs for the board's own differential pairs";
constexpr double kDefaultTolerance = 0.5;  // mm

struct PairSuffixes {
  std::string_view positive, negative;
};
// In upper case, because pairs_by_name upper-cases the net names before it compares endings.
constexpr PairSuffixes kPairSuffixes[] = {{"_P", "_N"}, {"+", "-"}, {"_DP", "_DM"}, {"_D+", "_D-"}};

// The sweep is in degrees: 90 of them at a radius of 2 mm give about 3.142 mm.
double arc_length(const Arc& arc) { return radians(arc_sweep(arc)) * arc.radius; }

// Total and layers are rounded each on its own, so the layers need not add up to the total: two of
// 1.0004 mm show as 1.000 each and 2.001 together.
NetLength rounded(NetLength net) {
  net.length_mm = round_mm(net.length_mm);
  for (auto& [layer, length] : net.by_layer) length = round_mm(length);
  return net;
}

/// Of the nets that are named, or of all routed ones.
Json net_rows(const NetLengths& lengths, const std::vector<std::string>& names) {
  Json rows = Json::array();
  if (names.empty()) {
    for (const NetLength& net : lengths) rows.push_back(net.record());
  }
  // Rows follow the caller's order and repeat a name given twice. The lookup ignores case, so a
  // found row shows the board's spelling, an unrouted one the caller's.
  for (const std::string& name : names) {
    const NetLength* net = lengths.find(name);
    rows.push_back(net ? net->record() : Json::object({{"net", name}, {"lengthMm", 0.0}, {"unrouted", true}}));
  }
  return rows;
}

/// The pairs that the nets' names spell.
Json pairs_by_name(const NetLengths& lengths) {
  std::unordered_map<std::string, const std::string*> by_upper_name;
  // The map points into lengths, which outlives it. Of names that differ only in case, emplace
  // keeps the first.
  for (const NetLength& net : lengths) by_upper_name.emplace(upper(net.net), &net.net);
  Json pairs = Json::array();
  for (const NetLength& net : lengths) {
    const std::string name = upper(net.net);
    for (const auto& [positive, negative] : kPairSuffixes) {
      if (!name.ends_with(positive)) continue;
      // For usb_p the key is USB plus _N, and a net called Usb_n is found by it. A positive net
      // without its partner makes no pair.
      const auto other = by_upper_name.find(name.substr(0, name.size() - positive.size()) + std::string(negative));
      if (other == by_upper_name.end()) continue;
      pairs.push_back(Json::object(
          {{"name", net.net.substr(0, net.net.size() - positive.size())}, {"pos", net.net}, {"neg", *other->second}}));
    }
  }
  return pairs;
}

/// Of the pairs and groups that the caller names.
std::vector<std::string> compared_nets(const Json& args) {
  // engine_net_lengths checks these names against the board before it measures. Names given only
  // in the nets argument are left out, as those get an unrouted row instead.
  std::vector<std::string> names;
  for (const Json& pair : list_arg(args, "pairs")) {
    check_members(pair, {"name", "pos", "neg"});
    for (const char* side : {"pos", "neg"}) names.push_back(required_text_arg(pair, {side}));
  }
  for (const Json& group : list_arg(args, "groups"))
    for (std::string& name : texts_arg(group, "nets")) names.push_back(std::move(name));
  return names;
}

Json pair_row(const NetLengths& lengths, const Json& pair) {
  const std::string &pos = pair["pos"].as_text(), &neg = pair["neg"].as_text();
  // A net without copper counts as 0 mm. The skew keeps its sign: 10.2 against 10.5 gives -0.3, so
  // a negative value means that the positive side is shorter.
  const double pos_mm = find_net_length(lengths, pos).value_or(0), neg_mm = find_net_length(lengths, neg).value_or(0);
  return Json::object({{"name", pair.contains("name") ? pair["name"] : Json(pos + "/" + neg)},
                       {"pos", pos},
                       {"neg", neg},
                       {"posMm", pos_mm},
                       {"negMm", neg_mm},
                       {"skewMm", round_mm(pos_mm - neg_mm)}});
}

Json group_row(const NetLengths& lengths, const Json& group) {
  check_members(group, {"name", "nets", "toleranceMm"});  // callers name them as they name pairs
  const std::vector<std::string> names = texts_arg(group, "nets");
  std::vector<double> mm;
  for (const std::string& name : names) mm.push_back(find_net_length(lengths, name).value_or(0));
  // An empty group has no smallest element to dereference; it reports 0 for both ends and a null
  // longest net.
  const double shortest = names.empty() ? 0 : *std::ranges::min_element(mm);
  const double longest = names.empty() ? 0 : *std::ranges::max_element(mm);
  const double tolerance = number_arg(group, "toleranceMm", kDefaultTolerance);
  Json members = Json::array(), longest_net;
  for (std::size_t i = 0; i < names.size(); ++i) {
    members.push_back(Json::object({{"net", names[i]}, {"lengthMm", mm[i]}, {"shortByMm", round_mm(longest - mm[i])}}));
    // Exact comparison holds here, as longest is a copy of one of these values.
    if (mm[i] == longest) longest_net = names[i];  // the last one of equals
  }
  // Lengths of 10, 9.7 and 9.2 give a spread of 0.8, out of the default tolerance. The verdict
  // uses the unrounded difference, and 1e-9 absorbs floating-point error when the spread equals
  // the tolerance.
  return Json::object({{"nets", members},
                       {"minMm", shortest},
                       {"maxMm", longest},
                       {"spreadMm", round_mm(longest - shortest)},
                       {"toleranceMm", tolerance},
                       {"withinTolerance", longest - shortest <= tolerance + 1e-9},
                       {"longest", longest_net}});
}

}  // namespace

Json NetLength::record() const {
  Json layers = Json::object();
  for (const auto& [layer, length] : by_layer) layers.set(layer, length);
  return Json::object(
      {{"net", net}, {"lengthMm", length_mm}, {"byLayer", layers}, {"vias", vias}, {"segments", segments}});
}

NetLengths::NetLengths(std::vector<NetLength> nets) : nets_(std::move(nets)) {
  // Sorting comes first, since the index below stores positions. emplace keeps the earliest entry,
  // so find() prefers NET to net.
  std::ranges::sort(nets_, [](const NetLength& a, const NetLength& b) { return a.net < b.net; });
  for (std::size_t i = 0; i < nets_.size(); ++i) by_lower_name_.emplace(ascii_lower(nets_[i].net), i);
}

// The pointer leads into nets_ and is good only while this object lives.
const NetLength* NetLengths::find(std::string_view net) const {
  const auto found = by_lower_name_.find(ascii_lower(net));
  return found == by_lower_name_.end() ? nullptr : &nets_[found->second];
}

NetLengths measure_net_lengths(const BoardModel& board) {
  // One slot for each name on the board, filled at full precision and rounded only after the sums
  // are complete: a thousand tracks of 0.0004 mm make 0.4 mm, not 0.
  ByName<NetLength> by_id(board.nets);
  const auto add_segment = [&](const auto& copper, double length) {
    NetLength& net = by_id[copper.net];
    net.length_mm += length;
    net.by_layer[copper.layer < 0 ? "?" : board.layer(copper)] += length;
    ++net.segments;
  };
  for (const Track& track : board.tracks) add_segment(track, distance(track.start, track.end));
  for (const Arc& arc : board.arcs) add_segment(arc, arc_length(arc));
  for (const Via& via : board.vias) ++by_id[via.net].vias;

  std::vector<NetLength> nets;
  for (NameId id = 1; id < board.nets.size(); ++id) {  // 0 is copper without a net
    NetLength& net = by_id[id];
    // A net with vias alone stays in, with a length of 0.
    if (net.segments == 0 && net.vias == 0) continue;
    net.net = board.nets.text(id);
    nets.push_back(rounded(std::move(net)));
  }
  return NetLengths(std::move(nets));
}

// Empty for a net without routed copper, whereas a net with only vias gives 0.
std::optional<double> find_net_length(const NetLengths& lengths, std::string_view net) {
  const NetLength* found = lengths.find(net);
  if (!found) return std::nullopt;
  return found->length_mm;
}

Json engine_net_lengths(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  // A net that the board lacks would be compared as one of 0 mm.
  require_nets(board, compared_nets(input.args()));
  const NetLengths lengths = measure_net_lengths(board);
  // An array from the caller, even an empty one, turns off the guessing from names.
  const Json& given_pairs = input.args()["pairs"];
  const Json pairs = given_pairs.is_array() ? given_pairs : pairs_by_name(lengths);
  Json pair_rows = Json::array(), group_rows = Json::array();
  // compared_nets has already asked for pos and neg in given pairs, so pair_row can read them
  // directly.
  for (const Json& pair : pairs.items()) pair_rows.push_back(pair_row(lengths, pair));
  for (const Json& group : list_arg(input.args(), "groups")) group_rows.push_back(group_row(lengths, group));
  const auto out_of_tolerance =
      std::ranges::count_if(group_rows.items(), [](const Json& group) { return group["withinTolerance"].is_false(); });
  return Json::object({{"success", true},
                       {"units", "mm"},
                       {"nets", net_rows(lengths, texts_arg(input.args(), "nets"))},
                       {"pairs", pair_rows},
                       {"pairsFrom", given_pairs.is_array() ? "args" : kPairsFromNames},
                       {"groups", group_rows},
                       {"groupsOutOfTolerance", out_of_tolerance},
                       {"_hint", kHint}});
}

}  // namespace eda
