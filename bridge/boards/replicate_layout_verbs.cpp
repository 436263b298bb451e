// replicate_layout: a channel whose parts are placed serves as the model for others of
// the same kind.

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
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

struct Channels {
  Names source;
  std::vector<Names> targets;  // each in the source's order
  std::size_t anchor = 0;      // the part around which a channel is laid out
};

/// A part as the board has it, found by its name in any letter case.
class PartsByName {
 public:
  explicit PartsByName(const Json& components) {
    for (const Json& part : components.items()) parts_.emplace(ascii_upper(part["ref"].as_text()), &part);
  }
  const Json* find(const std::string& name) const {
    const auto found = parts_.find(ascii_upper(name));
    return found == parts_.end() ? nullptr : found->second;
  }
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

std::size_t anchor_index(const Json& args, const Names& source) {
  if (!arg_str(args, "anchor")) return 0;
  const std::string anchor = text_arg(args, "anchor");
  const auto found = std::ranges::find_if(source, [&](const std::string& name) { return ascii_iequals(name, anchor); });
  if (found == source.end()) refuse("bad_args", fill("anchor {} is not in source", {anchor}));
  return static_cast<std::size_t>(found - source.begin());
}

void check_channels(const Channels& channels, const PartsByName& parts) {
  Names missing;
  const auto look_for = [&](const Names& names) {
    std::ranges::copy_if(names, std::back_inserter(missing),
                         [&](const std::string& name) { return !parts.find(name); });
  };
  look_for(channels.source);
  std::ranges::for_each(channels.targets, look_for);
  if (!missing.empty()) refuse("bad_args", "not on the board: " + join(missing, ", "));

  for (const Names& target : channels.targets) {
    if (target.size() == channels.source.size()) continue;
    Names quoted;
    for (const std::string& name : target) quoted.push_back(json_text(name));
    refuse("bad_args",
           fill("target [{}] has {} parts; source has {} (same order as source)",
                {join(quoted, ", "), std::to_string(target.size()), std::to_string(channels.source.size())}));
  }
}

/// The same angle from 0 to below 360.
double positive_angle(double degrees) {
  const double turned = std::fmod(degrees, 360);
  // 359.9996 is 0 once it is rounded.
  return std::fmod(round_to(turned < 0 ? turned + 360 : turned, 3), 360);
}

bool at_bottom(const Json& part) { return part["side"] == Json("bottom"); }

/// How far a channel is turned against its source, seen from above. The angle of a part
/// at the bottom counts as seen from below.
double turn_of_channel(const Json& source_anchor, const Json& target_anchor) {
  const double turn = target_anchor["rotation"].as_double() - source_anchor["rotation"].as_double();
  return at_bottom(source_anchor) && at_bottom(target_anchor) ? -turn : turn;
}

/// Lays `target` out around its anchor as the source is around its own. Every part stays
/// on its side of the board.
void lay_out(const Names& target, const Channels& channels, const PartsByName& parts, Json& moves, Json& mismatches) {
  const Json &source_anchor = parts[channels.source[channels.anchor]], &target_anchor = parts[target[channels.anchor]];
  const double turn = turn_of_channel(source_anchor, target_anchor);
  const LbrPoint anchor{target_anchor["x"].as_double(), target_anchor["y"].as_double()};
  for (std::size_t i = 0; i < target.size(); ++i) {
    const Json &model = parts[channels.source[i]], &part = parts[target[i]];
    if (model["pattern"] != part["pattern"])
      mismatches.push_back(Json::object({{"ref", target[i]},
                                         {"footprint", part["pattern"]},
                                         {"source", channels.source[i]},
                                         {"sourceFootprint", model["pattern"]}}));
    if (i == channels.anchor) continue;
    const LbrPoint offset{model["x"].as_double() - source_anchor["x"].as_double(),
                          model["y"].as_double() - source_anchor["y"].as_double()};
    const LbrPoint at = designs::on_board(offset, anchor, turn);
    const bool both_at_bottom = at_bottom(model) && at_bottom(part);
    const double rotation = positive_angle(model["rotation"].as_double() + (both_at_bottom ? -turn : turn));
    moves.push_back(
        Json::object({{"ref", target[i]},
                      {"x", round_to(at.x, 3)},
                      {"y", round_to(at.y, 3)},
                      {"rotation", at_bottom(part) ? Json("MR" + plain_number_text(rotation)) : Json(rotation)}}));
  }
}

/// The moves under the names that the board has for the parts.
Json with_own_names(Json moves, const PartsByName& parts) {
  for (Json& move : moves.mutable_items()) move.set("ref", parts[move["ref"].as_text()]["ref"]);
  return moves;
}

Json replicate_layout(const Json& args, HandlerContext& context) {
  Channels channels{texts_arg(args, "source"), target_channels(args)};
  const Json board = live_module_call(context, "routing_state", args);
  if (!board["success"].is_true()) return board;
  if (channels.source.size() < 2) refuse("bad_args", "source is the placed channel's parts, two or more");
  channels.anchor = anchor_index(args, channels.source);
  const PartsByName parts(board["components"]);
  check_channels(channels, parts);

  Json moves = Json::array(), mismatches = Json::array();
  for (const Names& target : channels.targets) lay_out(target, channels, parts, moves, mismatches);
  if (args["dryRun"].is_true())
    return success({{"mutated", false},
                    {"moved", 0},
                    {"moves", moves},
                    {"footprintMismatches", mismatches},
                    {"revision", board["revision"]},
                    {"boardId", board["boardId"]}});

  Json moved = live_module_call(context, "move_parts",
                                Json::object({{"boardId", board["boardId"]},
                                              {"expectDocument", args["expectDocument"]},
                                              {"expectedRevision", board["revision"]},
                                              {"parts", with_own_names(moves, parts)}}));
  if (!moved["success"].is_true()) {
    moved.set("moves", moves);
    return moved;
  }
  Json answer =
      success({{"mutated", true},
               {"moved", moves.size()},
               {"moves", moves},
               {"footprintMismatches", mismatches},
               {"revision", moved["revision"]},
               {"boardId", moved["boardId"]},
               {"documentName", moved["documentName"]},
               {"documentId", moved["documentId"]},
               {"_hint", mismatches.empty()
                             ? "Each target channel now sits like the source around its anchor. Route it the same "
                               "way with fusion_copy_routing."
                             : "Moved, but footprintMismatches lists parts whose footprint differs from their "
                               "source part: their pads will not line up with the source's routing."}});
  copy_known(moved, {"conflicts", "warning"}, answer);
  return answer;
}

}  // namespace

VerbTable replicate_layout_verbs() {
  return {{.name = "replicate_layout", .handler = replicate_layout, .turn = Turn::keeps}};
}
