// assembly_check: whether JLCPCB can assemble the board, in its Economic or its Standard service.

#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <set>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/copper/stackup.h"
#include "eda-checks/fabrication/bom_records.h"
#include "eda-checks/fabrication/panel_faults.h"

namespace eda {
namespace {

constexpr const char* kFabSource = "https://jlcpcb.com/capabilities/pcb-assembly-capabilities";
constexpr const char* kFabRead = "2026-10-26";
constexpr const char* kHint =
    "service is the cheapest JLCPCB assembly tier every rule allows (null: fix what the rules mark false). Rotation: "
    "JLCPCB's part orientation can differ from the tool's for some packages; check every part in JLCPCB's placement "
    "preview after uploading the BOM and pick-and-place.";

constexpr double kSamePlace = 0.01;  // mm; pads closer than this are one pad drawn twice
constexpr double kTolerance = 1e-6;
// Takes the place of a tier's own limits once the board ships in a panel, and is also the longest
// side for which a panel is suggested.
constexpr double kMostPanel = 250;  // mm, each way
constexpr std::size_t kFiducials = 2;
constexpr double kSmallestFiducial = 0.5;  // mm

/// What a service can do; lengths in mm.
struct Tier {
  const char* name;
  // Picks the rules: thickness, layers, one side and V-cuts are looked at only for this tier,
  // fiducials only for the other. It also makes a footprint named under 0402 fail.
  bool economic;
  double least_side;
  double most_x, most_y;  // of a board that ships alone
  const char* smallest_package;
  double chip_centres;  // between the pads of the smallest two-pad part
  double pitch, bga_pitch;
};

constexpr Tier kEconomic{"economic", true, 10, 470, 500, "0402", 0.8, 0.4, 0.5};
constexpr Tier kStandard{"standard", false, 70, 460, 500, "01005", 0.3, 0.35, 0.3};

std::string mm_text(double mm) { return plain_number_text(round_mm(mm)); }

// ---- the board

struct FinestPitch {
  // Stays at kFarAway until two pads have been measured, which is how found() tells "none" from a
  // real distance.
  double mm = kFarAway;
  std::string ref;

  bool found() const { return mm < kFarAway; }
};

// Read once from the board, then shared by the rules of both tiers and by the trial in
// panel_helps.
struct BoardFacts {
  std::size_t parts = 0, fiducials = 0;
  Json bottom_parts = Json::array(), tiny_footprints = Json::array();
  // A set, so that the answer lists each name once and in sorted order.
  std::set<std::string> through_hole_parts;
  FinestPitch chip;   // among parts of two pads
  FinestPitch pitch;  // among parts of more
};

/// The smallest distance between the centres of two pads of different nets on one side: the two sides of a card edge
/// have nothing to do with each other, and a pin may have two pads. Pads that touch are one place to solder, as those
/// of a socket's shield.
double smallest_pitch(std::vector<const Pad*> pads) {
  // Sorting by x lets the inner loop stop early: once a pad is farther to the right than the least
  // distance so far, so are those after it. With 0.5 mm found, a pad 0.6 mm to the right ends the
  // search for that i.
  std::ranges::sort(pads, [](const Pad* a, const Pad* b) { return a->at.x < b->at.x; });
  double least = kFarAway;
  for (std::size_t i = 0; i < pads.size(); ++i) {
    for (std::size_t k = i + 1; k < pads.size() && pads[k]->at.x - pads[i]->at.x < least; ++k) {
      const double mm = distance(pads[i]->at, pads[k]->at);
      // Pads without a net don't count as one pin, or the unconnected neighbours of an IC would
      // never be measured against each other.
      const bool one_pin = pads[i]->net > 0 && pads[i]->net == pads[k]->net;
      if (one_pin || pads[i]->layer != pads[k]->layer || mm <= kSamePlace || mm >= least) continue;
      // Comes last, as it has to build both shapes. Two square pads 0.5 mm wide with centres 0.5
      // mm apart leave a gap of 0 and are passed over.
      if (shape_gap(pad_copper_shape(*pads[i]), pad_copper_shape(*pads[k])) > 0) least = mm;
    }
  }
  return least;
}

/// How fine the lands of the fitted parts are, and which parts have pins.
void find_pitches(const BoardModel& board, BoardFacts& facts) {
  // Collected first because the loop below goes by part id and not by component; parts that aren't
  // placed must not decide the pitch.
  std::set<NameId> unfitted;
  for (const Component& component : board.components)
    if (!component.placed) unfitted.insert(component.ref);
  const auto by_ref = pads_by_ref(board);
  std::map<std::string_view, std::vector<const Pad*>> smd_parts;
  // Starts at 1, since an id of 0 marks a pad that belongs to no part.
  for (NameId part = 1; part < board.refs.size(); ++part) {
    if (unfitted.contains(part)) continue;
    const std::string& ref = board.refs.text(part);
    if (has_pins(by_ref[part])) facts.through_hole_parts.insert(ref);
    for (const Pad* pad : by_ref[part])
      if (pad->drill == 0) smd_parts[ref].push_back(pad);
  }
  for (const auto& [ref, pads] : smd_parts) {
    // Only undrilled pads were collected, so a part with two lands and a drilled pin counts as a
    // two-pad part. A part with a single land goes to the other group, where it yields kFarAway
    // and changes nothing.
    FinestPitch& finest = pads.size() == 2 ? facts.chip : facts.pitch;
    const double mm = smallest_pitch(pads);
    // The tolerance keeps rounding noise from choosing the part: among equal pitches the first
    // name in sorted order stays.
    if (mm < finest.mm - kTolerance) finest = {mm, std::string(ref)};
  }
}

/// _0603MP is no metric size, but an imperial 0603.
bool is_tiny(std::string_view pattern) {
  // The match is case-sensitive and may lie anywhere, so callers pass the pattern in capitals.
  // "R_0402_1005METRIC" isn't tiny, "R_0201_0603METRIC" is by its 0201, and "C0402M" is because
  // nothing follows the M. Being static, the expression is compiled once.
  static const RE2 tiny("0201|01005|(?:0603|0402)M(?:[^A-Z]|$)");
  return RE2::PartialMatch(pattern, tiny);
}

// Pads of a part are left out because read_board_facts counts a fiducial that is a component by
// its ref or pattern; otherwise it would count twice.
bool is_fiducial(const Pad& pad) { return pad.ref <= 0 && ascii_upper(pad.name()).starts_with("FID"); }

/// A dot of copper that belongs to nothing, as on a panel's rails.
bool is_drawn_fiducial(const Track& track) {
  return distance(track.start, track.end) == 0 && track.net == 0 && track.ref == 0 && track.width >= kSmallestFiducial;
}

BoardFacts read_board_facts(const BoardModel& board) {
  const auto pads = pads_by_ref(board);
  BoardFacts facts;
  facts.fiducials = static_cast<std::size_t>(std::ranges::count_if(board.tracks, is_drawn_fiducial) +
                                             std::ranges::count_if(board.pads, is_fiducial));
  for (const Component& component : board.components) {
    const Json& record = *component.json;
    const std::string pattern = ascii_upper(component.text("pattern"));
    // The condition adds 1 at most, even if both the ref and the pattern match. It stands before
    // the test for placed parts, so a fiducial counts even when it isn't one of them.
    facts.fiducials += ascii_upper(board.ref(component)).starts_with("FID") || contains(pattern, "FIDUCIAL");
    if (!component.placed) continue;
    // A component without pads has nothing to solder, so it is neither a part to count nor one
    // that makes the bottom side used.
    if (!pads[component.ref].empty()) {
      ++facts.parts;
      if (component.bottom) facts.bottom_parts.push_back(record["ref"]);
    }
    if (is_tiny(pattern)) {
      facts.tiny_footprints.push_back(Json::object({{"ref", record["ref"]}, {"footprint", record["pattern"]}}));
    }
  }
  find_pitches(board, facts);
  for (Json* parts : {&facts.bottom_parts, &facts.tiny_footprints})
    *parts = said_once(std::move(*parts), (*board.json)["panel"]["copies"]);
  return facts;
}

Json pitch_json(const FinestPitch& finest, const char* key) {
  // The null shows in the answer that nothing was measured, rather than a pitch of 0.
  if (!finest.found()) return {};
  return Json::object({{key, round_mm(finest.mm)}, {"ref", finest.ref}});
}

Json facts_json(const BoardFacts& facts) {
  const auto& through_hole = facts.through_hole_parts;
  return Json::object({{"parts", facts.parts},
                       {"bottomSideParts", facts.bottom_parts},
                       {"finestPitch", pitch_json(facts.pitch, "mm")},
                       {"smallestChip", pitch_json(facts.chip, "padCentresMm")},
                       {"tinyFootprints", facts.tiny_footprints},
                       {"fiducials", facts.fiducials},
                       {"throughHoleParts", std::vector<std::string>(through_hole.begin(), through_hole.end())}});
}

// ---- the rules

struct Shipment {
  // Size and other traits of what is sent to the fab, be it the bare board or a panel. An empty
  // optional makes its rule come out as null instead of false.
  double width, height;
  bool panel;
  bool on_new_rails;  // those of a panel that is still to be made; a made one's are measured
  bool v_cut;
  std::optional<double> thickness;
  std::optional<std::int64_t> layers = {};
  std::optional<std::size_t> lines_without_lcsc = {};
  std::string bill_problem = {};  // why it isn't known which lines these are
};

Shipment read_shipment(const CheckInput& input, const Box& board_box) {
  const Json &stack = engine_stack(input), &missing = input.args()["lcscMissing"];
  const Json& panel = input.args()["panelMm"];
  const auto width = number_in_list(input.args(), "panelMm", 0), height = number_in_list(input.args(), "panelMm", 1);
  // Takes exactly two numbers. Anything else but null is reported as ignored, and the board's own
  // box is measured instead.
  const bool in_panel = panel.size() == 2 && width && height;
  if (!in_panel && !panel.is_null()) ignore_argument("panelMm", panel);
  const Json& made_panel = engine_companion(input, "board")["panel"];
  Shipment shipment{.width = in_panel ? *width : board_box.width(),
                    .height = in_panel ? *height : board_box.height(),
                    .panel = in_panel || !made_panel.is_null(),
                    .on_new_rails = in_panel,
                    .v_cut = made_panel["separation"] == Json("vscore"),
                    .thickness = board_thickness(stack),
                    .bill_problem = input.args()["billProblem"].as_text()};
  if (stack["copperLayers"].is_integer()) shipment.layers = stack["copperLayers"].as_int();
  // Accepts either the list of lines or just their count. When it is null the optional stays
  // empty, so that "not checked" differs from "none missing".
  if (missing.is_array())
    shipment.lines_without_lcsc = missing.size();
  else if (!missing.is_null())
    shipment.lines_without_lcsc = static_cast<std::size_t>(count_arg(input.args(), "lcscMissing", 0));
  return shipment;
}

/// `ok` null: not evaluated, which never fails a service.
Json rule(std::string_view name, const Json& ok, std::string_view detail) {
  return Json::object({{"rule", name}, {"ok", ok}, {"detail", detail}});
}

/// Whether the service takes the board in a panel alone, since it is too small.
bool needs_panel(const Tier& tier, const Shipment& shipment) {
  const auto [shorter, longer] = std::minmax({shipment.width, shipment.height});
  // For the Standard tier a board of 50 x 60 mm gives true, since 50 is under 70. One of 50 x 300
  // mm gives false, as it would not fit in a panel of 250 mm.
  return !shipment.panel && shorter < tier.least_side && longer <= kMostPanel;
}

Json size_rule(const Tier& tier, const Shipment& shipment) {
  const double most_x = shipment.panel ? kMostPanel : tier.most_x, most_y = shipment.panel ? kMostPanel : tier.most_y;
  const auto [shorter, longer] = std::minmax({shipment.width, shipment.height});
  // The board may be turned, so the shorter side is held against the smaller limit and the longer
  // side against the larger one. A board of 480 x 300 mm fits Economic: 300 lies between 10 and
  // 470, and 480 is within 500.
  const bool ok =
      tier.least_side <= shorter && shorter <= std::min(most_x, most_y) && longer <= std::max(most_x, most_y);
  std::string detail = fill("{} x {} mm", {mm_text(shipment.width), mm_text(shipment.height)});
  // The text names 70 x 70 itself, so it has to change along with the least side of kStandard.
  if (!tier.economic && needs_panel(tier, shipment)) detail += ": a panel (panelize) can bring it to 70 x 70";
  return rule(fill("{} {} x {} to {} x {} mm", {shipment.panel ? "panel" : "board", mm_text(tier.least_side),
                                                mm_text(tier.least_side), mm_text(most_x), mm_text(most_y)}),
              ok, detail);
}

Json thickness_rule(const Shipment& shipment) {
  constexpr const char* kName = "board 0.8 to 1.6 mm thick";
  constexpr double kNominal = 0.1;  // a stack of 1.6 mm measures some hundredths more or less, by its copper and resin
  if (!shipment.thickness) return rule(kName, nullptr, "thickness not read: pass the stack");
  const double mm = *shipment.thickness;
  // With the allowance of a tenth, the limits are 0.72 and 1.76 mm.
  return rule(kName, mm >= 0.8 * (1 - kNominal) && mm <= 1.6 * (1 + kNominal), mm_text(mm) + " mm");
}

Json layers_rule(const Shipment& shipment) {
  constexpr const char* kName = "2, 4 or 6 layers";
  if (!shipment.layers) return rule(kName, nullptr, "layers not read: pass the stack");
  const std::int64_t layers = *shipment.layers;
  return rule(kName, layers == 2 || layers == 4 || layers == 6, std::to_string(layers) + " layers");
}

Json one_side_rule(const BoardFacts& facts) {
  constexpr const char* kName = "parts on one side only";
  if (facts.bottom_parts.empty()) return rule(kName, true, "all on top");
  return rule(
      kName, false,
      fill("{} part(s) on the bottom: {}", {std::to_string(facts.bottom_parts.size()), json_text(facts.bottom_parts)}));
}

Json package_rule(const Tier& tier, const BoardFacts& facts) {
  const FinestPitch& chip = facts.chip;
  const bool no_tiny = facts.tiny_footprints.empty();
  std::string detail = fill("smallest two-pad part {} (pad centres {} mm)",
                            {chip.found() ? chip.ref : "-", chip.found() ? mm_text(chip.mm) : "0"});
  if (!no_tiny) detail += "; footprints named under 0402: " + json_text(facts.tiny_footprints);
  // Names and measured lands are judged apart. Pad centres of 0.7 mm fail Economic, which wants
  // 0.8, and pass Standard, which wants 0.3. A tiny name alone fails Economic, while Standard only
  // mentions it in the detail. A board without a measured two-pad part passes the second half.
  return rule(fill("smallest package {}", {tier.smallest_package}),
              (no_tiny || !tier.economic) && (!chip.found() || round_mm(chip.mm) >= tier.chip_centres), detail);
}

Json pitch_rule(const Tier& tier, const BoardFacts& facts) {
  const FinestPitch& finest = facts.pitch;
  // A board with no measured pitch passes. A finest pitch of 0.35 mm passes Standard but not
  // Economic; the tolerance keeps a value stored a hair under the limit from failing.
  return rule(
      fill("IC pin pitch {} mm or more (BGA {} mm)", {mm_text(tier.pitch), mm_text(tier.bga_pitch)}),
      !finest.found() || round_mm(finest.mm) + kTolerance >= tier.pitch,
      fill("finest {} mm on {}", {finest.found() ? mm_text(finest.mm) : "0", finest.found() ? finest.ref : "-"}));
}

Json fiducials_rule(const Shipment& shipment, const BoardFacts& facts) {
  constexpr const char* kName = "fiducials and edge rails";
  // Returns before the count is looked at: rails still to be made can't have left fiducials on the
  // measured board.
  if (shipment.on_new_rails) return rule(kName, true, "on the panel rails (panelize adds three)");
  const bool enough = facts.fiducials >= kFiducials;
  return rule(kName, enough,
              fill("{} fiducial(s) on the board{}",
                   {std::to_string(facts.fiducials), enough ? "" : ": add 3 or ship it in a panel with rails"}));
}

Json lcsc_rule(const Shipment& shipment) {
  constexpr const char* kName = "every purchased part has an LCSC number";
  // Goes first, since a count says nothing when the bill behind it couldn't be read. It gives
  // false and not null, so it keeps both services from being offered.
  if (!shipment.bill_problem.empty()) return rule(kName, false, "the bill can't be read: " + shipment.bill_problem);
  if (!shipment.lines_without_lcsc) return rule(kName, nullptr, "not checked: pass lcscMissing from the bridge's bom");
  if (*shipment.lines_without_lcsc == 0) return rule(kName, true, "all lines");
  return rule(kName, false,
              fill("{} line(s) without one: find them (zurn-parts-search, zurn-jlcpcb) or consign them",
                   {std::to_string(*shipment.lines_without_lcsc)}));
}

Json check_tier(const Tier& tier, const Shipment& shipment, const BoardFacts& facts) {
  Json rules = Json::array({size_rule(tier, shipment)});
  if (tier.economic) {
    rules.push_back(thickness_rule(shipment));
    rules.push_back(layers_rule(shipment));
    rules.push_back(one_side_rule(facts));
    // Added only when it fails, so its absence from the list means that no V-cut was seen.
    if (shipment.v_cut) rules.push_back(rule("no V-cuts", false, "JLCPCB offers them with Standard assembly only"));
  }
  rules.push_back(package_rule(tier, facts));
  rules.push_back(pitch_rule(tier, facts));
  if (!tier.economic) rules.push_back(fiducials_rule(shipment, facts));
  rules.push_back(lcsc_rule(shipment));
  // Looks for false and not for a missing true, so rules that are null don't count against the
  // tier. Without a stack, Economic can be ok though thickness and layers were not read.
  const bool ok = std::ranges::none_of(rules.items(), [](const Json& r) { return r["ok"].is_false(); });
  return Json::object({{"tier", tier.name}, {"ok", ok}, {"rules", rules}});
}

/// Whether a service takes the board in a panel, though none takes it as it is since it is too small.
bool panel_helps(const Shipment& shipment, const BoardFacts& facts) {
  Shipment alone = shipment;
  alone.lines_without_lcsc = 0;  // order numbers are another matter, which no panel helps
  alone.bill_problem.clear();
  Shipment as_panel = alone;
  as_panel.panel = as_panel.on_new_rails = true;
  // Tries the smallest panel that Standard takes, so the size rule passes and the outcome rests on
  // the package and pitch rules.
  as_panel.width = as_panel.height = kStandard.least_side;
  const bool is_ready = check_tier(kEconomic, alone, facts)["ok"].is_true();
  // A 50 x 60 mm board 2.4 mm thick gives true if its parts are coarse enough: Economic fails on
  // thickness, and Standard would take it in a panel. Standard alone needs no test, because
  // needs_panel already implies that its size rule fails. What is a panel already gives false.
  return !is_ready && needs_panel(kStandard, alone) && check_tier(kStandard, as_panel, facts)["ok"].is_true();
}

}  // namespace

Json engine_assembly_check(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  // Has to come before read_shipment, which is given the box itself and measures the board by it.
  if (!board.outline_box) return engine_fail("no_outline", "the board has no outline");

  const Shipment shipment = read_shipment(input, *board.outline_box);
  const BoardFacts facts = read_board_facts(board);
  const Json economic = check_tier(kEconomic, shipment, facts), standard = check_tier(kStandard, shipment, facts);
  const Json& lines_without_lcsc = input.args()["lcscMissing"];
  // Economic is asked first, so it wins when both tiers are ok.
  const Json service = economic["ok"].is_true()   ? economic["tier"]
                       : standard["ok"].is_true() ? standard["tier"]
                                                  : Json();
  return Json::object({{"success", true},
                       {"fab", Json::object({{"name", "JLCPCB"}, {"source", kFabSource}, {"read", kFabRead}})},
                       {"service", service},
                       {"panelHelps", panel_helps(shipment, facts)},
                       {"economic", economic},
                       {"standard", standard},
                       {"board", facts_json(facts)},
                       {"linesWithoutLcsc", lines_without_lcsc.is_array() ? lines_without_lcsc : Json()},
                       {"faults", input.args()["billFaults"].is_array() ? input.args()["billFaults"] : Json::array()},
                       {"_hint", kHint}});
}

}  // namespace eda
