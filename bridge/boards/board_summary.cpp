// fusion_board_summary: the open board on one screen.

#include <algorithm>
#include <string_view>

#include "bridge/common/design_look.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/channels/scripts.h"
#include "core/system/clock.h"

namespace {

// Boils one read_board answer down to a flat summary: counts, layer names and a limited list of
// parts. board_summary asks the live board module for the whole board, summary_of picks the fields
// out of the answer's `data`, and the small helpers above it filter, count or reshape rows. With
// raw:true the module's answer goes back as it came, and so does an answer without success.
constexpr std::int64_t kPartsListed = 2000;

// The size is compared before a row is added, so a limit of 0 gives an empty array. Only this list
// is cut: with 2500 parts and a limit of 2000, the counts for top and bottom still cover all 2500.
Json part_rows(const Json& components, std::int64_t limit) {
  Json rows = Json::array();
  for (const Json& part : components.items()) {
    if (std::ssize(rows.items()) >= limit) break;
    rows.push_back(Json::object({{"designator", part["ref"]},
                                 {"footprint", part["pattern"]},
                                 {"comment", part["value"]},
                                 {"x", part["x"]},
                                 {"y", part["y"]},
                                 {"rotation", part["rotation"]},
                                 {"side", part["side"]},
                                 {"locked", part["locked"]}}));
  }
  return rows;
}

// The side must match exactly. A part with no side, or with another word there, counts for
// neither, so top and bottom together can be fewer than the parts.
Json parts_on(const Json& components, std::string_view side) {
  return std::ranges::count_if(components.items(), [&](const Json& part) { return part["side"] == Json(side); });
}

// Rows without a text name are skipped, so this list can be shorter than the count of the same
// rows.
Json names_of(const Json& rows) {
  Json names = Json::array();
  for (const Json& row : rows.items())
    if (row["name"].is_text()) names.push_back(row["name"]);
  return names;
}

// A rule counts as enabled unless one of two places denies it: `enabled` is false, or the
// attribute `enabled` is the text "no". A rule that says nothing in either place is enabled.
bool is_enabled(const Json& rule) { return !rule["enabled"].is_false() && rule["attrs"]["enabled"] != Json("no"); }

Json summary_of(const Json& board, std::int64_t limit) {
  const Json& data = board["data"];
  const Json& outline = data["outline"];
  const Json& components = data["components"]["components"];
  const Json& layers_in_use = data["occupancy"]["copperLayersInUse"];
  const Json& rules = data["rules"]["rules"];
  return Json::object({{"board", Json::object({{"name", board["documentName"]},
                                               {"boardId", board["boardId"]},
                                               {"outline", outline["outline"]},
                                               {"outlineClosed", outline["outlineClosed"]},
                                               {"revision", board["revision"]}})},
                       {"components", part_rows(components, limit)},
                       {"componentsTop", parts_on(components, "top")},
                       {"componentsBottom", parts_on(components, "bottom")},
                       {"nets", data["nets"]["nets"].items().size()},
                       {"copperLayersInUse", layers_in_use.items().size()},
                       {"copperLayersInUseNames", names_of(layers_in_use)},
                       {"layersWithPrimitives", data["occupancy"]["layersWithPrimitives"]},
                       {"copperLayersAddressable", data["layers"]["copperLayers"]},
                       {"rules", rules.items().size()},
                       {"rulesEnabled", std::ranges::count_if(rules.items(), is_enabled)}});
}

Json board_summary(const Json& args, HandlerContext& context) {
  // The clock starts before the module is asked, so roundtripMs covers the call and the making of
  // the summary.
  const double start = now_secs();
  if (args["raw"].is_true()) return ask_board(context, "read_board", args);
  Json whole_board = args;
  whole_board.erase("limit");  // it is for the rows below; the module would leave parts out of the counts, too
  const Json board = live_module_call(context, "read_board", whole_board);
  if (!board["success"].is_true()) return board;
  const Json summary = summary_of(board, count_arg(args, "limit", kPartsListed));
  Json reply = success({{"mutated", false},
                        {"summary", summary},
                        {"documentName", board["documentName"]},
                        {"documentId", board["documentId"]},
                        {"revision", board["revision"]},
                        {"roundtripMs", static_cast<std::int64_t>((now_secs() - start) * 1000)}});
  // Copied only when the module sent one, so a reply without the member means that the board's
  // answer had none.
  if (board.contains("copperWarning")) reply.set("copperWarning", board["copperWarning"]);
  return reply;
}

}  // namespace

VerbTable board_summary_verbs() { return {{.name = "board_summary", .handler = board_summary, .turn = Turn::reads}}; }
