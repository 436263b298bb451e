// panelize: a manufacturing panel from the board that is open in Fusion. The check engine
// plans it; here it becomes a board of its own, and the open one stays as it is.

#include "bridge/boards/board_files.h"
#include "bridge/checks/engine_checks.h"
#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/design_parts.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/paths.h"
#include "designs/panel.h"
#include "lbr/xml.h"

namespace {

/// The panel stands in memory several times over while it is built.
constexpr std::size_t kLargestPanel = 100'000'000;

// The {} takes the name of the document that Fusion opened, in build_planned.
constexpr const char* kOpenedHint =
    "The panel is open as {}, a new local design; the board you panelized is untouched. Copy k's parts and nets carry "
    "_k. Export it with fusion_export_gerbers (the outline layer carries the rout path, V-cut lines and texts); "
    "jlcpcb.rules says what JLCPCB will make of it.";

constexpr const char* kOutlineLeftOut =
    "the board has no straight edge along the box around it, so its outline would cut the copies free, and the panel "
    "goes without it. Agree on the board's shape with the fab";

constexpr const char* kOnePlate =
    "nothing cuts the copies out: they come as one plate. Pass separation vscore or tabs, or cut them yourself";

// Ends in a colon because add_warnings puts the schematic's own error text behind it.
constexpr const char* kBillNotNoted =
    "once its board is closed, the panel is bought as the board alone has it: order it with the board open, or make it "
    "again when the schematic can be read: ";

constexpr const char* kBeyondBoard =
    "these reach beyond the board's edge, so in the panel they may lie on the neighbouring copies and the rails: draw "
    "them within the outline and panelize again";

// The {} takes the gap that the build found to be needed, the same number the warning carries as
// gapMm.
constexpr std::string_view kOnNextCopy =
    "these reach over the board's edge and lie on the next copy, on its parts, on a rail or a V-cut: panelize again "
    "with "
    "gapMm {} or more, and separation none or tabs";

// Asks for the document the plan was made for, by its id, so that a switch to another board
// between planning and building does not put the plan on the wrong one.
Json read_open_board(const Json& plan, HandlerContext& context) {
  Json board = live_module_call(context, "board_source", Json::object({{"expectDocument", plan["documentId"]}}));
  // The source may come at the top of the answer or within `data`. It is moved to the top, so
  // make_panel has one place to read it from.
  if (!board["source"].is_text() && board["data"]["source"].is_text()) board.set("source", board["data"]["source"]);
  if (board["source"].is_text()) return board;
  throw Refusal{Json::object({{"success", false}, {"errorCode", "board_unreadable"}, {"error", board["error"]}})};
}

// The extension is added before the comparison, so leaving it off doesn't hide that the path is
// the board's own file: "out/amp" is compared as "out/amp.brd". A path ending in ".BRD" is kept as
// it is.
std::string asked_path(std::string path, const Json& board) {
  if (!lower(path).ends_with(".brd")) path += ".brd";  // Fusion opens no other
  const std::string& source = board["design"].as_text();
  // Real paths are compared because one file can be spelled in several ways. A board that gives no
  // file of its own has nothing to compare with.
  if (!source.empty() && real_path(path) == real_path(source))
    refuse("bad_args",
           fill("outputPath is the file of the board itself, {}: the panel needs one of its own", {source}));
  return path;
}

// A path asked for comes first, after the checks of asked_path. Otherwise the name is made from
// the document's name and the grid, so 2 rows and 3 columns end in "-panel-2x3.brd" and other
// grids of the same board get files of their own.
std::string panel_path(const Json& args, const Json& board, const Json& plan, HandlerContext& context) {
  if (const auto path = arg_path(args, "outputPath")) return asked_path(*path, board);
  const std::string name = file_word(text_member(board, "documentName", "board"));
  const std::string folder = DesignFiles(context, board).folder(Json::object(), "zurn-panels");
  return fill("{}/{}-panel-{}x{}.brd", {folder, name, json_text(plan["rows"]), json_text(plan["cols"])});
}

/// Gives the copy of what was there, unless that was an earlier panel of this board which nobody has changed.
Json write_panel(const std::string& path, const std::string& text, const Json& board, HandlerContext& context) {
  DesignFiles files(context, board);
  try {
    files.write(path, text);
  } catch (const Refusal& refusal) {
    // Keeps the text of the failure but gives it the code not_saved, so the caller sees one code
    // for whatever stopped the writing.
    refuse("not_saved", refusal.reply["error"].as_text());
  }
  // tell() writes its report into an object, so an empty one is passed just to get at the kept
  // copies. One file was written through `files`, hence the first entry.
  Json kept = Json::object();
  files.tell(kept);
  return kept["keptCopies"][0];
}

// The panel's XML text together with the figures and findings of its build, which the reply and
// its warnings are made from.
struct Panel {
  designs::BuiltPanel built;
  std::string text;
};

// Works on a freshly parsed copy of the board's source: build_panel changes that document in
// place, and it is turned into text afterwards. The open board is not involved.
Panel make_panel(const Json& board, const Json& plan, const Json& bill) {
  const std::string& source = board["source"].as_text();
  // Estimates the size before anything is parsed: copies times the length of the source. A source
  // of 5,000,000 bytes may have 20 copies, which is just the limit; 21 are refused.
  if (plan["copyShift"].size() * source.size() > kLargestPanel)
    refuse("panel_refused", "so many copies of this board make too large a file");
  return or_refuse("panel_refused", [&] {
    lbr::LbrElement document = lbr::lbr_parse(source);
    Json of = Json::object();
    // Only what identifies the board goes along; the source text, which can be large, stays out.
    copy_known(board, {"documentName", "documentId", "design", "drawing"}, of);
    const designs::BuiltPanel built = designs::build_panel(document, plan, of, bill);
    return Panel{built, lbr::lbr_to_xml(document)};
  });
}

/// Adds to the plan's `warnings` what only turned out when the panel was built.
void add_warnings(const designs::BuiltPanel& built, const DesignLook& look, Json& reply) {
  const auto warn = [&](std::initializer_list<Json::Member> warning) {
    reply.member("warnings").push_back(Json::object(warning));
  };
  if (built.outline_left_out) warn({{"outlineLeftOut", true}, {"why", kOutlineLeftOut}});
  // Warns only when there is a schematic that could not be read. A board that has none at all is
  // no reason to warn.
  if (const Json& sheets = look.drawn().schematic; !sheets["success"].is_true() && !look.has_no_schematic())
    warn({{"schematicUnread", true}, {"why", kBillNotNoted + sheets["error"].as_text()}});
  if (built.one_plate) warn({{"onePlate", true}, {"why", kOnePlate}});
  if (!built.beyond_board.empty())
    warn({{"beyondBoard", Json::Array(built.beyond_board.begin(), built.beyond_board.end())}, {"why", kBeyondBoard}});
  if (!built.parts_on_next_copy.empty())
    warn({{"partsOnNextCopy", built.parts_on_next_copy},
          {"gapMm", built.gap_needed},
          {"why", fill(kOnNextCopy, {json_text(Json(built.gap_needed))})}});
}

// Reads the board, settles the path, builds, and only then writes, so a refusal in the first three
// steps leaves the disk as it was. Opening in Fusion comes last and can be left out.
Json build_planned(const Json& plan, const DesignLook& look, const Json& args, HandlerContext& context) {
  const Json board = read_open_board(plan, context);
  const std::string path = panel_path(args, board, plan, context);
  const auto [built, text] = make_panel(board, plan, told_by_schematic(look));
  const Json backup = write_panel(path, text, board, context);

  // The reply is the plan with the results added, so its own warnings stay and add_warnings
  // appends to them. `mutated` is false because the board that was panelized does not change.
  Json reply = plan;
  reply.set("mutated", false);
  reply.set("pcbPath", path);
  reply.set("backup", backup);
  reply.set(
      "built",
      Json::object(
          {{"copies", built.copies}, {"parts", built.parts}, {"holes", built.holes}, {"fiducials", built.fiducials}}));
  add_warnings(built, look, reply);
  // Comes after the warnings, so a panel that is only written still reports them; what follows
  // needs the board open in Fusion.
  if (args["open"].is_false()) {
    reply.set("_hint", "The panel is written (open:false); the board you panelized is untouched.");
    return reply;
  }
  const OpenedBoard opened = open_and_read_back(context, path, backup, text);
  const Json& components = opened.state["components"];
  // Puts the number of parts Fusion found beside the number the build placed, so a difference
  // shows. Without a list of components the number is null, not 0, which would mean an empty
  // panel.
  reply.set("readBack", Json::object({{"components", components.is_array() ? Json(components.size()) : Json()},
                                      {"expected", built.parts},
                                      {"unconnected", opened.state["unconnected"]},
                                      {"outlineClosed", opened.state["outlineClosed"]}}));
  reply.set("_hint", fill(kOpenedHint, {opened.document}));
  opened.tell(reply);
  copy_known(opened.state, {"boardId", "revision"}, reply);
  return reply;
}

Json handle_panelize(const Json& args, HandlerContext& context) {
  // A pour that has no copper yet counts as drawn, which may be up to the edge.
  const DesignLook look = look_at_design(context, args["expectDocument"], Json::object({{"after", "pour"}}));
  const Json plan = run_engine_check("panelize", args, look, context);
  // A plan that failed, or that was all the caller wanted, goes back as it is; no file is written
  // up to here.
  if (!plan["success"].is_true() || args["dryRun"].is_true()) return plan;
  try {
    return build_planned(plan, look, args, context);
  } catch (Refusal& refusal) {
    // The plan itself succeeded, so a refusal while building carries it along and the caller need
    // not ask for it again.
    refusal.reply.set("plan", plan);
    throw;
  }
}

}  // namespace

VerbTable panel_verbs() {
  return {{.name = "panelize", .handler = handle_panelize, .dialogs = DialogCheck::report, .turn = Turn::reads}};
}
