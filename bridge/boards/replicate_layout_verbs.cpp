// replicate_layout: a channel whose parts are placed serves as the model for others of
// the same kind.

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "designs/board_xml.h"

using lbr::LbrPoint;

namespace {

using Names = std::vector<std::string>;

// Names stand here as the caller wrote them. `anchor` is one index for the source and for the
// targets alike, so it holds only once check_channels has found the lists equally long.
struct Channels {
  Names source;
  std::vector<Names> targets;  // each in the source's order
  std::size_t anchor = 0;      // the part around which a channel is laid out
};

/// A part as the board has it, found by its name in any letter case.
class PartsByName {
 public:
  // The map points into `components`, which has to outlive it. Of two names that differ only in
  // letter case, the first part stays, as emplace doesn't replace.
  explicit PartsByName(const Json& components) {
    for (const Json& part : components.items()) parts_.emplace(ascii_upper(part["ref"].as_text()), &part);
  }
  const Json* find(const std::string& name) const {
    const auto found = parts_.find(ascii_upper(name));
    return found == parts_.end() ? nullptr : found->second;
  }
  // Without a check for null, so it is for names that check_channels has already found.
  const Json& operator[](const std::string& name) const { return *find(name); }

 private:
  std::unordered_map<std::string, const Json*> parts_;
};

std::vector<Names> target_channels(const Json& args) {
  std::vector<Names> targets;
  for (const Json& target : list_arg(args, "targets")) targets.push_back(text_items(target));
  if (targets.empty()) refuse("bad_args", "targets is [[refs], ...], each in the same order as source");
  return targets;
}

// An index and not a name, since the same position gives the anchor of a target too. With source
// [U1, R1, C1], the anchor "c1" gives 2; without an anchor the first part is it.
std::size_t anchor_index(const Json& args, const Names& source) {
  if (!arg_str(args, "anchor")) return 0;
  const std::string anchor = text_arg(args, "anchor");
  const auto found = std::ranges::find_if(source, [&](const std::string& name) { return ascii_iequals(name, anchor); });
  if (found == source.end()) refuse("bad_args", fill("anchor {} is not in source", {anchor}));
  return static_cast<std::size_t>(found - source.begin());
}

// The order of the three checks matters: names are looked up first, so that the later checks and
// lay_out never meet a null part. Unknown names are gathered over source and targets, and one
// refusal tells them together.
void check_channels(const Channels& channels, const PartsByName& parts) {
  Names missing;
  const auto look_for = [&](const Names& names) {
    std::ranges::copy_if(names, std::back_inserter(missing),
                         [&](const std::string& name) { return !parts.find(name); });
  };
  look_for(channels.source);
  std::ranges::for_each(channels.targets, look_for);
  if (!missing.empty()) refuse("bad_args", "not on the board: " + join(missing, ", "));

  // lay_out goes through source and target by the same index, so a shorter or longer list would
  // pair wrong parts or read past the end.
  for (const Names& target : channels.targets) {
    if (target.size() == channels.source.size()) continue;
    Names quoted;
    for (const std::string& name : target) quoted.push_back(json_text(name));
    refuse("bad_args",
           fill("target [{}] has {} parts; source has {} (same order as source)",
                {join(quoted, ", "), std::to_string(target.size()), std::to_string(channels.source.size())}));
  }

  // One set for source and targets, so a source part can't be a target as well. It holds the found
  // parts and not their names: "r1" and "R1" are the same part and are refused.
  std::unordered_set<const Json*> seen;
  const auto refuse_twice = [&](const Names& names) {
    for (const std::string& name : names)
      if (!seen.insert(parts.find(name)).second)
        refuse("bad_args", fill("{} is named twice: a part has one place, in one channel", {name}));
  };
  refuse_twice(channels.source);
  std::ranges::for_each(channels.targets, refuse_twice);
}

/// The same angle from 0 to below 360.
double positive_angle(double degrees) {
  // fmod keeps the sign, so a negative rest gets a full turn added: 450 gives 90, and -90 gives
  // 270.
  const double turned = std::fmod(degrees, 360);
  // 359.9996 is 0 once it is rounded.
  return std::fmod(round_to(turned < 0 ? turned + 360 : turned, 3), 360);
}

bool at_bottom(const Json& part) { return part["side"] == Json("bottom"); }

// Only x changes its sign: (3, 2) becomes (-3, 2). Mirroring twice gives the offset back.
LbrPoint mirrored_if(bool mirrored, LbrPoint offset) { return {mirrored ? -offset.x : offset.x, offset.y}; }

// One plan gathers what lay_out finds for the targets, one after the other. Mismatches are told
// beside the moves and don't hold them back.
struct Plan {
  Json moves = Json::array(), footprint_mismatches = Json::array(), side_mismatches = Json::array();
};

/// Lays `target` out around its anchor as the source is around its own, each seen from its anchor's side: at the other
/// side of the board, a channel is the source's mirror image. Every part stays on its side, so one that would have to
/// change it is told.
void lay_out(const Names& target, const Channels& channels, const PartsByName& parts, Plan& plan) {
  const Json &source_anchor = parts[channels.source[channels.anchor]], &target_anchor = parts[target[channels.anchor]];
  // May be negative or more than a full turn; positive_angle brings the sum into range later.
  const double turn = target_anchor["rotation"].as_double() - source_anchor["rotation"].as_double();
  const LbrPoint from{source_anchor["x"].as_double(), source_anchor["y"].as_double()};
  const LbrPoint to{target_anchor["x"].as_double(), target_anchor["y"].as_double()};
  for (std::size_t i = 0; i < target.size(); ++i) {
    const Json &model = parts[channels.source[i]], &part = parts[target[i]];
    // Stands before the anchor is skipped, so an anchor with another footprint is told too.
    if (model["pattern"] != part["pattern"])
      plan.footprint_mismatches.push_back(Json::object({{"ref", target[i]},
                                                        {"footprint", part["pattern"]},
                                                        {"source", channels.source[i]},
                                                        {"sourceFootprint", model["pattern"]}}));
    // The anchor stays where it is: the new places of the others are measured from it.
    if (i == channels.anchor) continue;

    // Sides are compared relative to the anchors, so a whole channel at the other side of the
    // board is no mismatch. One is found where just one of the two parts lies opposite its anchor;
    // the needed side is then the one where the part isn't.
    const bool model_is_behind = at_bottom(model) != at_bottom(source_anchor);
    const bool part_is_behind = at_bottom(part) != at_bottom(target_anchor);
    if (model_is_behind != part_is_behind)
      plan.side_mismatches.push_back(Json::object(
          {{"ref", target[i]}, {"side", part["side"]}, {"neededSide", at_bottom(part) ? "top" : "bottom"}}));

    const LbrPoint offset{model["x"].as_double() - from.x, model["y"].as_double() - from.y};
    // Mirrored before the turn for a source anchor at the bottom, and after it for a target anchor
    // there. With both at the bottom the two mirrorings leave a turn the other way round. With
    // only the target there and no turn, an offset of (3, 2) becomes (-3, 2), so a target anchor
    // at (50, 20) puts the part at (47, 22).
    const LbrPoint turned = designs::on_board(mirrored_if(at_bottom(source_anchor), offset), {}, turn);
    const LbrPoint seen_from_above = mirrored_if(at_bottom(target_anchor), turned);
    // A part's angle counts as seen from its own side. Behind the anchor, the same turn goes the other way.
    const double rotation =
        positive_angle(model["rotation"].as_double() + (model_is_behind && part_is_behind ? -turn : turn));
    // At the bottom the angle goes out as a text with "MR" before it, at the top as a number. A
    // model at 90 with a turn of -180 comes to -90, hence 270, or "MR270" at the bottom if neither
    // part is behind its anchor.
    plan.moves.push_back(
        Json::object({{"ref", target[i]},
                      {"x", round_to(to.x + seen_from_above.x, 3)},
                      {"y", round_to(to.y + seen_from_above.y, 3)},
                      {"rotation", at_bottom(part) ? Json("MR" + plain_number_text(rotation)) : Json(rotation)}}));
  }
}

/// The moves under the names that the board has for the parts.
Json with_own_names(Json moves, const PartsByName& parts) {
  // Works on its own copy, so the moves in the answer keep the caller's spelling while move_parts
  // gets the board's.
  for (Json& move : moves.mutable_items()) move.set("ref", parts[move["ref"].as_text()]["ref"]);
  return moves;
}

std::string next_step(const Plan& plan) {
  // Wrong sides come before wrong footprints, because they call for posting the verb again.
  if (!plan.side_mismatches.empty())
    return "Moved, but sideMismatches lists parts that stand on the other side of the board than the source's layout "
           "needs: move them over (fusion_move_parts with neededSide as side), then post this again.";
  if (!plan.footprint_mismatches.empty())
    return "Moved, but footprintMismatches lists parts whose footprint differs from their source part: their pads will "
           "not line up with the source's routing.";
  return "Each target channel now sits like the source around its anchor. Route it the same way with "
         "fusion_copy_routing.";
}

Json replicate_layout(const Json& args, HandlerContext& context) {
  // Reads both lists before the board is asked, so missing targets are refused without a call.
  Channels channels{texts_arg(args, "source"), target_channels(args)};
  const Json board = live_module_call(context, "routing_state", args);
  // A failed reading of the board is the answer as it stands; nothing below can work without its
  // components.
  if (!board["success"].is_true()) return board;
  if (channels.source.size() < 2) refuse("bad_args", "source is the placed channel's parts, two or more");
  channels.anchor = anchor_index(args, channels.source);
  const PartsByName parts(board["components"]);
  check_channels(channels, parts);

  Plan plan;
  for (const Names& target : channels.targets) lay_out(target, channels, parts, plan);
  // A dry run goes through the same checks and the same plan as a real one and stops just before
  // move_parts.
  if (args["dryRun"].is_true()) {
    Json answer = success({{"mutated", false},
                           {"moved", 0},
                           {"moves", plan.moves},
                           {"footprintMismatches", plan.footprint_mismatches},
                           {"revision", board["revision"]},
                           {"boardId", board["boardId"]}});
    if (!plan.side_mismatches.empty()) answer.set("sideMismatches", plan.side_mismatches);
    return answer;
  }

  // The moves of all targets go in one call, with the board and revision that routing_state
  // answered, as the plan was computed from that state. There is at least one move, since a target
  // has two or more parts and only its anchor is left out.
  Json moved = live_module_call(context, "move_parts",
                                Json::object({{"boardId", board["boardId"]},
                                              {"expectDocument", args["expectDocument"]},
                                              {"expectedRevision", board["revision"]},
                                              {"parts", with_own_names(plan.moves, parts)}}));
  // The failure is passed on with the planned moves added, so the caller sees what was tried.
  if (!moved["success"].is_true()) {
    moved.set("moves", plan.moves);
    return moved;
  }
  Json answer = success({{"mutated", true},
                         {"moved", plan.moves.size()},
                         {"moves", plan.moves},
                         {"footprintMismatches", plan.footprint_mismatches},
                         {"revision", moved["revision"]},
                         {"boardId", moved["boardId"]},
                         {"documentName", moved["documentName"]},
                         {"documentId", moved["documentId"]},
                         {"_hint", next_step(plan)}});
  // Set only when there is something to tell, while footprintMismatches is there even when empty.
  if (!plan.side_mismatches.empty()) answer.set("sideMismatches", plan.side_mismatches);
  copy_known(moved, {"conflicts", "warning"}, answer);
  return answer;
}

}  // namespace

VerbTable replicate_layout_verbs() {
  return {{.name = "replicate_layout", .handler = replicate_layout, .turn = Turn::keeps}};
}
