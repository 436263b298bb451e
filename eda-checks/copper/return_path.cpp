// return_path: signal tracks without reference copper on the layers beside them, and
// a plan of pours that closes the gaps.

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/copper.h"
#include "eda-checks/base/given_names.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/copper_maps.h"
#include "eda-checks/copper/gap_runs.h"
#include "eda-checks/copper/patch_copper.h"

namespace eda {
namespace {

constexpr double kEdgeMm = 0.3;  // planned pours keep this away from the board's edge
constexpr double kRoundingMm = 0.01;
constexpr double kCrossingMm = 1;  // a shorter way past a via or across a track of the next layer is no gap

constexpr const char* kNoReferenceNote =
    "No net owns a pour or a plane on this board: there is no reference copper, so every signal is reported. Pour GND "
    "(apply_pours) or name referenceNets.";
constexpr const char* kFixNote =
    "A plan only: nothing changed. Each patch is a pour of the reference net round one gap run, on the neighbouring "
    "layer with the most reference copper. Read it (a patch can cut through other routing's space: the tool pours "
    "round it, keeping clearance), then run the verb with args, repour, and run return_path again. floating patches "
    "overlap no copper of their net yet: tie each to it with a via (place_vias) or it is an island. Gaps within a pour "
    "that is drawn there already have no patch: move what keeps it away, or tie the piece that was left out to its net "
    "with a via.";
constexpr const char* kGapsHint =
    "Each row is a net whose tracks on that layer run over no pour or plane on either neighbouring layer for "
    "unreferencedMm (from firstGapAt). Its return current detours around the gap: more loop area, more emission and "
    "crosstalk. Close the gap (extend the pour: apply_pours), route the net over solid copper, or add stitching "
    "capacitors or vias where it changes reference. Supplies come last, and get a patch only when nets names them.";
constexpr const char* kCoveredHint =
    "Every signal track runs over pour or plane copper on a neighbouring layer. The openings round vias don't count.";

/// The nets that own a pour or a plane, sorted.
std::vector<std::string> default_reference_nets(const CopperInputs& inputs) {
  const BoardModel& board = inputs.board;
  std::set<std::string> nets;
  for (const Polygon& polygon : board.polygons) {
    if (is_pour(polygon) && !(*polygon.json)["teardrop"].is_true()) nets.insert(board.net(polygon));
  }
  for (const Json& pour : inputs.pours) {
    if (!pour["teardrop"].is_true()) nets.insert(record_net(pour));
  }
  for (const StackLayer& layer : inputs.layers) nets.insert(layer.plane_net);
  nets.erase("");
  return {nets.begin(), nets.end()};
}

/// The board's layers with their reference copper.
struct References {
  const CopperInputs& inputs;
  std::vector<std::string> nets;
  NameSet named;  // the same in the board's numbers
  CopperMaps maps;
  CopperIndex signals;                         // what pours keep away from
  std::vector<std::size_t> copper_cells = {};  // by layer
  std::vector<std::vector<Ring>> closed = {};  // by layer: where no patch would get farther than what is there

  /// The layers above and below, by position.
  std::vector<std::size_t> neighbours(std::size_t position) const {
    std::vector<std::size_t> beside;
    if (position > 0) beside.push_back(position - 1);
    if (position + 1 < maps.by_layer.size()) beside.push_back(position + 1);
    return beside;
  }
  /// Whether no other copper keeps a pour of that layer away from `p`.
  bool has_room_for_pour(std::size_t position, Point p) const {
    constexpr NameId kNoNet = 0;
    const NameId layer = inputs.board.layers.find(inputs.layers[position].board_layer);
    return signals.has_room({CopperKind::wire, kNoNet, 2 * maps.step()}, layer, p, p);
  }
};

References find_references(const CopperInputs& inputs, const CheckInput& input, std::vector<std::string> nets) {
  if (nets.empty()) nets = default_reference_nets(inputs);
  const NameSet named(inputs.board.nets, nets);
  References references{
      inputs, nets, named, build_copper_maps(inputs, read_resolution_mm(input.args()), &named),
      CopperIndex(inputs.board, copper_beside(inputs.board, named), pour_clearances(input, inputs.board))};
  for (const CopperRaster& layer : references.maps.by_layer) references.copper_cells.push_back(layer.copper_cells());
  for (const StackLayer& layer : inputs.layers) {
    std::vector<Ring>& closed = references.closed.emplace_back(pour_cutouts(inputs.board, layer.board_layer));
    for (const Polygon& pour : inputs.board.polygons) {
      const bool is_on_layer = inputs.board.layer(pour) == layer.board_layer;
      if (is_on_layer && named.contains(pour.net) && is_poured(pour, inputs.pours)) closed.push_back(pour.points);
    }
  }
  return references;
}

/// The neighbouring signal layer with the most reference copper, the lower one on equal copper.
std::optional<std::size_t> patch_layer(const References& references, std::size_t position) {
  std::optional<std::size_t> best;
  for (const std::size_t neighbour : references.neighbours(position)) {
    if (references.inputs.layers[neighbour].is_plane) continue;
    if (!best || references.copper_cells[neighbour] >= references.copper_cells[*best]) best = neighbour;
  }
  return best;
}

/// Whether a new pour beside the track's layer would have copper at `p`. It has none round the signal's own vias, where
/// the track crosses another one, in a cutout, nor where a pour is drawn already that other copper has kept away.
bool patch_could_reach(const References& references, std::size_t position, Point p) {
  const std::optional<std::size_t> patch = patch_layer(references, position);
  const auto holds = [&](const Ring& ring) { return point_in_polygon(p, ring); };
  return patch && std::ranges::none_of(references.closed[*patch], holds) && references.has_room_for_pour(*patch, p);
}

// ---- gaps

/// Whether a layer beside it has reference copper at `p`.
bool has_reference(const References& references, std::size_t position, Point p) {
  return std::ranges::any_of(references.neighbours(position),
                             [&](std::size_t neighbour) { return references.maps.by_layer[neighbour].copper_at(p); });
}

/// Whether other copper keeps pours away from `p` on all layers beside it, as round a via.
bool is_kept_free(const References& references, std::size_t position, Point p) {
  return std::ranges::none_of(references.neighbours(position),
                              [&](std::size_t neighbour) { return references.has_room_for_pour(neighbour, p); });
}

/// What one net has on one layer.
struct NetLayerGaps {
  explicit NetLayerGaps(double step) : runs(step), closable(step) {}

  std::optional<Point> first_gap;
  double length_mm = 0, unreferenced_mm = 0;
  GapRuns runs;
  GapRuns closable;  // by a pour
};

/// By net and layer position. The order of answers is by their texts.
using Gaps = std::map<std::pair<NameId, std::size_t>, NetLayerGaps>;

/// A stretch of a track without reference copper, by points on it.
void add_stretch(const std::vector<Point>& stretch, double length, const References& references, std::size_t position,
                 NetLayerGaps& gaps) {
  if (stretch.empty()) return;
  if (length < kCrossingMm && is_kept_free(references, position, stretch[stretch.size() / 2])) return;
  if (!gaps.first_gap) gaps.first_gap = stretch.front();
  gaps.unreferenced_mm += length;
  for (const Point p : stretch) {
    gaps.runs.add(p);
    if (patch_could_reach(references, position, p)) gaps.closable.add(p);
  }
}

void sample_track(const Track& track, const References& references, std::size_t position, NetLayerGaps& gaps) {
  const double length = distance(track.start, track.end);
  const double steps = max_number(std::ceil(length / references.maps.step()), 1);
  // A longer track than the board can hold comes from broken data and isn't worth a closer look.
  const int samples = steps > references.maps.outline_mask.cells_across() ? 1 : static_cast<int>(steps);
  gaps.length_mm += length;
  std::vector<Point> stretch;
  const auto end_stretch = [&] {
    add_stretch(stretch, length * static_cast<double>(stretch.size()) / samples, references, position, gaps);
    stretch.clear();
  };
  for (int k = 0; k < samples; ++k) {
    const double t = (k + 0.5) / samples;
    const Point p{track.start.x + t * (track.end.x - track.start.x), track.start.y + t * (track.end.y - track.start.y)};
    if (has_reference(references, position, p))
      end_stretch();
    else
      stretch.push_back(p);
  }
  end_stretch();
}

Gaps find_gaps(const References& references) {
  const BoardModel& board = references.inputs.board;
  std::map<NameId, std::size_t> positions;
  for (std::size_t i = 0; i < references.inputs.layers.size(); ++i) {
    positions[board.layers.find(references.inputs.layers[i].board_layer)] = i;
  }
  Gaps gaps;
  for (const Track& track : board.tracks) {
    const auto position = positions.find(track.layer);
    if (track.net == 0 || references.named.contains(track.net) || position == positions.end()) continue;
    const auto [found, is_new] = gaps.try_emplace({track.net, position->second}, references.maps.step());
    sample_track(track, references, position->second, found->second);
  }
  return gaps;
}

struct Finding {
  std::string net;
  std::size_t position;  // of the layer
  bool is_supply;
  double unreferenced;  // rounded, as answered
  std::vector<Box> runs, closable;
  Json json;
};

Finding make_finding(const References& references, const std::string& net, std::size_t position,
                     const NetLayerGaps& gaps) {
  Finding finding{net, position, is_power_net(net), round_mm(gaps.unreferenced_mm), {}, gaps.closable.merged(), {}};
  Json runs = Json::array();
  for (const Box& run : gaps.runs.merged()) {
    finding.runs.push_back({round_mm(run.x0), round_mm(run.y0), round_mm(run.x1), round_mm(run.y1)});
    runs.push_back(box_json(finding.runs.back()));
  }
  finding.json = Json::object({{"net", net},
                               {"layer", references.inputs.layers[position].board_layer},
                               {"lengthMm", round_mm(gaps.length_mm)},
                               {"unreferencedMm", finding.unreferenced},
                               {"percent", round_to(gaps.unreferenced_mm * 100 / max_number(gaps.length_mm, 1e-9), 1)},
                               {"firstGapAt", gaps.first_gap ? point_pair(*gaps.first_gap) : Json()},
                               {"gapRuns", runs}});
  return finding;
}

/// The longest gaps first, those of supplies last: their current returns by way of capacitors, not below their tracks.
/// `only` may be null.
std::vector<Finding> findings_from_gaps(const References& references, const std::vector<std::string>* only) {
  const BoardModel& board = references.inputs.board;
  std::vector<Finding> findings;
  for (const auto& [key, gaps] : find_gaps(references)) {
    const std::string& net = board.nets.text(key.first);
    const auto is_net = [&](const std::string& name) { return ascii_iequals(name, net); };
    if (only && std::none_of(only->begin(), only->end(), is_net)) continue;
    if (gaps.unreferenced_mm > 0) findings.push_back(make_finding(references, net, key.second, gaps));
  }
  const auto rank = [&](const Finding& finding) {
    return std::tuple(finding.is_supply, -finding.unreferenced, std::string_view(finding.net),
                      std::string_view(references.inputs.layers[finding.position].board_layer));
  };
  std::ranges::sort(findings, [&](const Finding& a, const Finding& b) { return rank(a) < rank(b); });
  return findings;
}

// ---- the plan

/// The first that is poured on the layer already, else the first of all; "" for none.
std::string patch_net(const References& references, const std::string& layer) {
  for (const Json& pour : references.inputs.pours) {
    const std::string& net = record_net(pour);
    const auto is_net = [&](const std::string& reference) { return ascii_iequals(reference, net); };
    if (pour["layer"] == Json(layer) && !pour["teardrop"].is_true() && std::ranges::any_of(references.nets, is_net))
      return net;
  }
  return references.nets.empty() ? std::string() : references.nets.front();
}

Box within(const Box& box, const Box& limits) {
  return {max_number(box.x0, limits.x0), max_number(box.y0, limits.y0), min_number(box.x1, limits.x1),
          min_number(box.y1, limits.y1)};
}

struct Plan {
  Json pours = Json::array(), closes = Json::array(), floating = Json::array();
};

void add_patches(const CheckInput& input, const References& references, const Finding& finding, double margin,
                 Plan& plan) {
  const std::optional<Box>& board_box = references.inputs.board.outline_box;
  const std::optional<std::size_t> position = patch_layer(references, finding.position);
  if (!position || !board_box) return;
  const std::string& layer = references.inputs.layers[*position].board_layer;
  const std::string net = patch_net(references, layer);
  if (net.empty()) return;
  const PatchCopper copper(input, references.inputs.board, net, layer);

  for (std::size_t i = 0; i < finding.runs.size(); ++i) {
    std::vector<Box> gaps = finding.closable;
    std::erase_if(gaps, [&](const Box& gap) { return rect_gap(gap, finding.runs[i]) >= kRoundingMm; });
    if (gaps.empty()) continue;
    const Box patch = within(finding.runs[i].grown(margin), board_box->grown(-kEdgeMm));
    if (!(patch.x0 < patch.x1 && patch.y0 < patch.y1)) continue;
    const std::string name = fill("Return {} {}", {finding.net, std::to_string(i + 1)});
    Json points = Json::array();
    for (const Point corner : box_ring(patch)) points.push_back(point_pair(corner));
    const PatchCopper::Joint joint = copper.joint(patch, gaps);
    // Who pours looks only at what is fixed, and would take away what hangs on another pour.
    plan.pours.push_back(Json::object({{"net", net},
                                       {"layer", layer},
                                       {"name", name},
                                       {"removeDead", joint != PatchCopper::Joint::by_pour},
                                       {"points", points}}));
    plan.closes.push_back(Json::object({{"net", finding.json["net"]}, {"layer", finding.json["layer"]}}));
    if (joint == PatchCopper::Joint::none) plan.floating.push_back(Json::object({{"name", name}, {"layer", layer}}));
  }
}

/// Null when no pour would close a gap.
Json plan_fix(const CheckInput& input, const References& references, const std::vector<Finding>& findings,
              bool with_supplies) {
  const double margin = number_arg(input.args(), "fixMarginMm", 1);
  Plan plan;
  for (const Finding& finding : findings)
    if (with_supplies || !finding.is_supply) add_patches(input, references, finding, margin, plan);
  if (plan.pours.empty()) return {};
  return Json::object({{"verb", "apply_pours"},
                       {"args", Json::object({{"pours", plan.pours}})},
                       {"patches", plan.pours.size()},
                       {"closes", plan.closes},
                       {"floating", plan.floating},
                       {"note", kFixNote}});
}

}  // namespace

Json engine_return_path(const CheckInput& input) {
  const CopperInputs inputs = load_copper_inputs(input);
  const Json& args = input.args();
  const auto is_net = [&](const std::string& name) { return has_net(inputs.board, name); };
  const std::vector<std::string> only = known_names(args, "nets", is_net),
                                 reference_nets = known_names(args, "referenceNets", is_net);
  if (names_only_unknown(args, "nets", only)) require_nets(inputs.board, texts_arg(args, "nets"));
  if (names_only_unknown(args, "referenceNets", reference_nets))
    require_nets(inputs.board, texts_arg(args, "referenceNets"));

  const References references = find_references(inputs, input, reference_nets);
  const bool are_named = args["nets"].is_array();
  const std::vector<Finding> findings = findings_from_gaps(references, are_named ? &only : nullptr);
  Json nets = Json::array(), bare_layers = Json::array();
  for (const Finding& finding : findings) nets.push_back(finding.json);
  for (std::size_t i = 0; i < inputs.layers.size(); ++i) {
    if (references.copper_cells[i] == 0) bare_layers.push_back(inputs.layers[i].board_layer);
  }
  Json answer = Json::object({{"success", true},
                              {"referenceNets", references.nets},
                              {"note", references.nets.empty() ? Json(kNoReferenceNote) : Json()},
                              {"layersWithNoReferenceCopper", bare_layers},
                              {"nets", nets},
                              {"ok", findings.empty()},
                              {"resolutionMm", references.maps.step()},
                              {"fix", plan_fix(input, references, findings, are_named)},
                              {"_hint", findings.empty() ? kCoveredHint : kGapsHint}});
  // Pouring them may close the gaps without any new pour.
  const Json not_poured = pours_without_regions(inputs);
  if (!findings.empty() && !not_poured.empty()) {
    answer.set("poursWithoutRegions", not_poured);
    answer.set("_hint", kUnpouredHint);
  }
  return answer;
}

}  // namespace eda
