#include "bridge/checks/silkscreen_prep.h"

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>

#include "bridge/checks/engine_checks.h"
#include "bridge/common/design_look.h"
#include "core/base/json_copy.h"
#include "core/channels/scripts.h"
#include "lbr/xml.h"

namespace {

constexpr std::string_view kHint =
    "Designators are moved off copper where they fit (unplaced: no clear spot beside the part; "
    "fusion_apply_silkscreen moves one by hand). A footprint's own silk lines are its library package's: Fusion cannot "
    "clip them on one board, and the fab's CAM clips silkscreen at mask openings (JLCPCB does). silkOutsideBoard lists "
    "loose silk off the board for fusion_remove_graphics.";

/// Lengths along one axis.
struct Span {
  double low = std::numeric_limits<double>::infinity(), high = -low;

  void add(double value) {
    low = std::min(low, value);
    high = std::max(high, value);
  }
  bool empty() const { return low > high; }
  bool touches(const Span& other) const { return low <= other.high && other.low <= high; }
};

/// Where an element reaches along one axis. `keys` are its coordinates there.
Span reach(const lbr::LbrElement& element, std::initializer_list<std::string_view> keys) {
  const double radius = lbr::lbr_attr_f64(element.attributes, "radius");
  Span span;
  for (const std::string_view key : keys) {
    if (!lbr::lbr_attr(element.attributes, key)) continue;
    const double at = lbr::lbr_attr_f64(element.attributes, key);
    span.add(at - radius);
    span.add(at + radius);
  }
  return span;
}

double first_of(const lbr::LbrElement& element, std::string_view key, std::string_view other_key) {
  return lbr::lbr_attr_f64(element.attributes, lbr::lbr_attr(element.attributes, key) ? key : other_key);
}

bool is_loose_silk(const lbr::LbrElement& element) {
  constexpr std::string_view kKinds[] = {"wire", "text", "circle", "rectangle"};
  const std::string& layer = lbr::lbr_attr_text(element.attributes, "layer");
  return (layer == "21" || layer == "22") && std::ranges::find(kKinds, element.tag) != std::end(kKinds);
}

Json plan_only(Json args) {
  args.set("dryRun", true);
  return args;
}

/// The designators named by a plan's `onPadsBefore`, as the only ones to move: the
/// others stay where the designer put them.
Json only_those_on_pads(Json args, const Json& plan) {
  Json refs = Json::array();
  for (const Json& label : plan["onPadsBefore"].items()) refs.push_back(label["ref"]);
  args.set("refs", refs);
  return args;
}

Json designators_on_pads_count(const Json& plan) {
  return Json::object({{"designatorsOnPads", plan["onPadsBefore"].items().size()}});
}

/// How the silkscreen is now, as a fresh plan sees it.
void add_after(const Json& plan, Json& summary) {
  if (!plan["success"].is_true()) {
    summary.set("after", nullptr);
    summary.set("silkOffCopper", nullptr);
    summary.set("afterError", plan["error"]);
    return;
  }
  const Json& still = plan["onPadsBefore"];
  summary.set("after", designators_on_pads_count(plan));
  summary.set("stillOnPads", still);
  summary.set("unplaced", plan["unplaced"].items().size());
  summary.set("silkOffCopper", still.items().empty());
}

void add_silk_outside_board(HandlerContext& context, const DesignLook& look, const Json& args, Json& summary) {
  const Json& board = look.board["board"];
  if (board["outline"].items().empty()) return;
  const Json source = live_module_call(context, "board_source", args);
  if (!source["source"].is_text()) return;
  summary.set("silkOutsideBoard", silk_outside_board(board["outline"], source["source"].as_text()));
}

}  // namespace

Json silk_outside_board(const Json& outline, std::string_view board_source) {
  Span board_x, board_y;
  for (const Json& point : outline.items()) {
    board_x.add(point[0].as_double());
    board_y.add(point[1].as_double());
  }
  const lbr::LbrElement root = lbr::lbr_parse(board_source);
  const lbr::LbrElement* board = lbr::lbr_find_deep(root, "board");
  Json items = Json::array();
  if (!board) return items;
  for (const lbr::LbrElement& element : lbr::lbr_contents(*board, "plain")) {
    const Span x = reach(element, {"x", "x1", "x2"}), y = reach(element, {"y", "y1", "y2"});
    if (!is_loose_silk(element) || x.empty() || y.empty() || (x.touches(board_x) && y.touches(board_y))) continue;
    items.push_back(Json::object(
        {{"kind", element.tag}, {"x", first_of(element, "x", "x1")}, {"y", first_of(element, "y", "y1")}}));
  }
  return items;
}

Json move_designators_off_pads(HandlerContext& context, const DesignLook& look, const Json& args) {
  const Json before = run_native_check("silk_designators", plan_only(args), look, context);
  if (!before["success"].is_true()) return before;
  Json summary = Json::object({{"success", true},
                               {"mutated", false},
                               {"before", designators_on_pads_count(before)},
                               {"engine", before["engine"]}});
  copy_known(before, {"documentName", "documentId"}, summary);
  const Json request = only_those_on_pads(args, before);
  if (args["moveText"].is_false() || args["dryRun"].is_true() || request["refs"].empty()) return summary;
  Json moved = run_native_check("silk_designators", request, look, context);
  if (!moved["success"].is_true()) {
    moved.set("before", summary["before"]);
    return moved;
  }
  summary.set("mutated", moved["mutated"]);
  if (moved["mutated"].is_true()) summary.set("moved", moved["applied"]);
  return summary;
}

void add_silkscreen_now(HandlerContext& context, const DesignLook& look, const Json& args, Json& summary) {
  const Json all = run_native_check("silk_designators", plan_only(args), look, context);
  const Json now = run_native_check("silk_designators", plan_only(only_those_on_pads(args, all)), look, context);
  if (!summary.contains("moved")) summary.set("planned", now["planned"].items().size());
  add_after(now, summary);
}

Json handle_silkscreen_prep(const Json& args, HandlerContext& context) {
  const DesignLook look = look_at_board(context, args);
  Json summary = move_designators_off_pads(context, look, args);
  if (!summary["success"].is_true()) return summary;
  add_silkscreen_now(context, summary["mutated"].is_true() ? look_at_board(context, args) : look, args, summary);
  add_silk_outside_board(context, look, args, summary);
  summary.set("_hint", kHint);
  return summary;
}
