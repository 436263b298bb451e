// Verbs about whole documents. Most of their work is done by Python inside Fusion.

#include <algorithm>

#include "bridge/common/board_edge.h"
#include "bridge/common/design_look.h"
#include "bridge/common/design_views.h"
#include "bridge/common/open_designs.h"
#include "bridge/documents/project_rename.h"
#include "bridge/schematic/schematic.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"

namespace {

// The arguments go to the Python function as they came, and its answer is the reply.
// handle_electronics_query works the same way.
Json handle_save_document(const Json& args, HandlerContext& context) {
  return run_module(context, "documents/save_document.py", "save_document", args);
}

Json handle_electronics_query(const Json& args, HandlerContext& context) {
  return run_module(context, "documents/electronics_query.py", "electronics_query", args);
}

constexpr const char* kScratchStays = "scratch (never saved): pass includeScratch to close it";
constexpr const char* kWorkStays =
    "never saved and changed: Fusion would ask where to save it; save it with fusion_save_to_cloud first";
constexpr const char* kUsersStays = "the user is at work in it: only its documentId closes it";
constexpr const char* kSomeStayHint =
    "keptOpen lists what still needs a decision. Fusion keeps one blank design open when the last document closes. "
    "fusion_close_document {documentId, save: false} gives the changes of one up.";
constexpr const char* kAllClosedHint =
    "Everything asked was closed. Fusion keeps one blank design open when the last document closes.";
constexpr double kCloseSeconds = 60;

// The row keeps name and documentId so that the caller can close the document by itself, and so
// that close_all_documents can look it up again among the documents left open.
Json listed_as_kept(const Json& row, const Json& why) {
  return Json::object({{"name", row["name"]}, {"documentId", row["documentId"]}, {"why", why}});
}

/// Somebody has drawn in it, under a name that he gave it, and never saved it. Without such a name it may go.
bool waits_for_a_place(const Json& row) {
  // The name decides once something is drawn: "Untitled 3" may go, "Bracket" stays. Letter case
  // doesn't matter, as the name is lowered first.
  return row["isSaved"].is_false() && holds_work(row) && !lower(row["name"].as_text()).starts_with("untitled");
}

/// The add-in's answer to closing one document, or an `error` that says why it isn't even asked.
Json close_listed(HandlerContext& context, const Json& row, const Json& args) {
  const bool is_saved = row["isSaved"].is_true();
  // Both arguments mean the same here; either one lets documents go that were never saved.
  const bool with_scratch = args["includeScratch"].is_true() || args["closeUntitled"].is_true();
  // A document never saved stays unless scratch is included, and even then if it waits for a
  // place. The reason depends on its content: an empty one is called scratch, one with work in it
  // gets kWorkStays, even if it is untitled.
  if (!is_saved && (!with_scratch || waits_for_a_place(row)))
    return Json::object({{"error", holds_work(row) ? kWorkStays : kScratchStays}});
  Json request = Json::object({{"documentId", row["documentId"]}, {"fromCaller", true}});
  // Saving needs all three: a document that has a place already, changes in it, and save: true
  // from the caller.
  const bool saves = is_saved && has_changes(row) && args["save"].is_true();
  // If both save and discardUnsaved are given, a saved document with changes is saved, since the
  // value sent is `saves`. With discardUnsaved alone it is false. With neither, the key is left
  // out, so the add-in isn't told to drop changes.
  if (saves || args["discardUnsaved"].is_true()) request.set("save", saves);
  return ungated_addin(context, kCloseSeconds)("close_document", request);
}

// Works in two passes: it tries each document and sorts it into closed or kept, then lists what is
// open once more and corrects the kept ones. A document that can't be closed doesn't stop the
// others.
Json close_all_documents(const Json& args, HandlerContext& context) {
  const Json asks = Json::object({{"compare", true}, {"usersTab", user_is_at_his_tab(context)}});
  const Json listed = context.addin("document_info", asks);
  // Without the list nothing has been touched yet, so the add-in's failure is returned as it is.
  if (!listed["success"].is_true()) return listed;
  const Json::Array& users = listed["data"]["usersTab"].items();
  Json::Array documents = listed["data"]["openDocuments"].items(), closed, saved, kept;
  // Projects come last: closing one can close its schematic and its board with it.
  std::ranges::stable_partition(documents,
                                [](const Json& row) { return row["productType"] != Json("EcadDesignProductType"); });
  for (const Json& row : documents) {
    // usersTab holds document ids. A document in it is spared whatever the arguments say, and the
    // add-in isn't asked about it.
    if (std::ranges::count(users, row["documentId"]) > 0) {
      kept.push_back(listed_as_kept(row, kUsersStays));
      continue;
    }
    const Json answer = close_listed(context, row, args);
    // document_not_open counts as closed: the list was taken before the loop, and closing an
    // earlier document may have taken this one along.
    if (answer["success"].is_true() || answer["errorCode"] == Json("document_not_open")) {
      closed.push_back(row["name"]);
      for (const Json& name : answer["data"]["saved"].items()) saved.push_back(name);
    } else {
      kept.push_back(listed_as_kept(row, answer["error"]));
    }
  }
  // Asked afresh, because the first list is out of date by now. If this fails, the kept rows stay
  // as they are and remaining is null, not 0.
  const auto left = list_open_documents(ungated_addin(context, kCloseSeconds));
  if (left) {
    bridge_docs_follow(context.settings_dir(), *left);
    // A board kept for its changes may have gone when its project was closed after it. Such a row
    // moves from kept to closed, which can also change the hint below.
    std::erase_if(kept, [&](const Json& row) {  // its project has taken it along since
      const bool is_closed = !is_among(*left, row);
      if (is_closed) closed.push_back(row["name"]);
      return is_closed;
    });
  }
  return success({{"closed", closed},
                  {"saved", saved},
                  {"keptOpen", kept},
                  {"remaining", left ? Json(left->size()) : Json()},
                  {"_hint", kept.empty() ? kAllClosedHint : kSomeStayHint}});
}

/// The add-in's list of what is open, with more about the document in front.
Json document_info(const Json& args, HandlerContext& context) {
  Json reply = context.addin("document_info", args);
  if (!reply["success"].is_true()) return reply;
  // An addition only: if this second question fails, the reply is still the add-in's list, without
  // the details of the front document.
  const Json front = docs_script_call(context, "document_info", args);
  if (front["success"].is_true())
    for (const char* key : {"name", "kind", "saved", "modified", "path", "version", "project"})
      reply.set(key, front[key]);
  return reply;
}

// Draws at once if it can. Only no_3d_board leads to showing the board and trying once more; other
// errors go straight back to the caller.
Json draw_board_3d(const Json& args, HandlerContext& context) {
  Json picture = docs_script_call(context, "render_board_3d", args);
  if (picture["errorCode"].as_text() != "no_3d_board") return picture;
  // Fusion makes the 3D board when it is shown for the first time.
  const Json shown =
      activate_electronics_design(context, "show_3d_board", Json::object({{"documentName", args["expectDocument"]}}));
  // Tried again even if showing the board failed, so the caller gets the renderer's own error,
  // with shown3d beside it.
  picture = docs_script_call(context, "render_board_3d", args);
  picture.set("shown3d", shown["success"].is_true());
  // Views opened for the picture are closed again, except after a timeout.
  if (picture["errorCode"] != Json("render_timeout")) close_new_views(context, shown);  // there Fusion still draws it
  return picture;
}

Json render_board_3d(const Json& args, HandlerContext& context) {
  // These two words only build the suggested file name: side "Top" without a format gives
  // zurn-render/board-top.png. The drawing itself gets its arguments from write_single_file.
  const std::string side = file_word(ascii_lower(text_arg(args, "side", "top")));
  const std::string format = file_word(ascii_lower(text_arg(args, "format", "png")));
  return write_single_file(context, args, fill("zurn-render/board-{}.{}", {side, format}),
                           [&](const Json& whole) { return draw_board_3d(whole, context); });
}

// Null says that there was no list to count, which is different from a list with 0 entries.
Json count_of(const Json& list) { return list.is_array() ? Json(list.size()) : Json(); }

Json board_summary(const Json& board) {
  return Json::object({
      {"layers", board["copperLayers"]},
      {"parts", count_of(board["components"])},
      {"nets", count_of(board["nets"])},
      {"sizeMm", outline_size(board["outline"], 3)},
  });
}

Json class_names(const Json& classes) {
  Json names = Json::array();
  for (const Json& net_class : classes.items()) names.push_back(net_class["name"]);
  return names;
}

// In the error case net_classes keeps its empty array, so project_info can put both fields into
// its reply without asking which case it has.
struct BoardFacts {
  Json summary;  // or an `error`
  Json net_classes = Json::array();
};

// Gives the sheet tree or an object with an error, which project_info places under sheets. A
// closed schematic is noticed before the verb runs, and the documentId ties the question to this
// design, not to whatever is in front.
Json read_sheets(HandlerContext& context, const Json& design) {
  if (open_document_of_kind(design, "schematic").is_null())
    return Json::object({{"error", "The design has no schematic open"}});
  const Json sheets = run_sch_verb(context, "sch_hierarchy", Json::object({{"expectDocument", design["documentId"]}}));
  return sheets["success"].is_true() ? sheets["tree"] : Json::object({{"error", sheets["error"]}});
}

// Follows the same rule as read_sheets: a board that is closed or can't be read becomes an error
// inside the summary, not a failure of the verb.
BoardFacts read_board(HandlerContext& context, const Json& design) {
  const Json board = open_document_of_kind(design, "board");
  if (board.is_null()) return {Json::object({{"error", "The design has no board open"}})};
  const Json read = look_at_board(context, design["documentId"]).board;
  if (!read["success"].is_true()) return {Json::object({{"error", read["error"]}})};
  return {board_summary(read["board"]), class_names(read["rules"]["classes"])};
}

Json project_info(const Json& args, HandlerContext& context) {
  Json asked = args;
  // Set on a copy, so the caller's arguments stay as they were.
  asked.set("orOther", true);
  Json design = open_design_files(context, asked);
  if (!design["success"].is_true()) {
    // Only this error can be mended by opening the design, so only it gets the hint; others are
    // returned as they came.
    if (design["errorCode"].as_text() == "not_open")
      design.set(
          "_hint",
          "Open the design first (fusion_open_cloud_file {fileName, projectName}); project_info reads what Fusion "
          "has open and the cloud files beside it.");
    return design;
  }
  const Json sheets = read_sheets(context, design);
  const BoardFacts board = read_board(context, design);
  // A success even if the sheets or the board couldn't be read: each carries its own error. "open"
  // is a constant, because a design that isn't open has returned above.
  return success({
      {"name", design["name"]},
      {"documentId", design["documentId"]},
      {"project", design["project"]},
      {"files", design["files"]},
      {"open", true},
      {"modifiedAt", design["modifiedAt"]},
      {"sheets", sheets},
      {"board", board.summary},
      {"netClasses", board.net_classes},
      {"textVariables", Json::object()},
      {"_hint",
       "Fusion keeps a design as cloud files (project, schematic, board, 3D PCB) of one name; versions are cloud "
       "versions and dates are epoch seconds. Fusion has no text variables."},
  });
}

}  // namespace

// Entries that name no turn or only_reads take the defaults of the table's entry type.
VerbTable document_verbs() {
  return {
      {.name = "close_all_documents", .handler = close_all_documents},
      {.name = "document_info", .handler = document_info},
      {.name = "electronics_query", .handler = handle_electronics_query, .turn = Turn::reads},
      {.name = "project_info", .handler = project_info, .turn = Turn::keeps, .only_reads = true},
      {.name = "project_rename", .handler = project_rename},
      {.name = "render_board_3d", .handler = render_board_3d, .turn = Turn::keeps},
      {.name = "save_document", .handler = handle_save_document, .turn = Turn::changes},
  };
}
