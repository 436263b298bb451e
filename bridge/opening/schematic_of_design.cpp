/*
 * Answers the three actions of one verb: opening a design at its schematic, creating a blank
 * design, and switching an open design to its schematic view. open() picks the source in a fixed
 * order, namely a local .sch or .fsch, then urn, fileName and query, and uses the first that is
 * given. Local files go to the add-in or to the EAGLE import. The cloud sources each produce a
 * CloudOpen, which open_cloud_schematic takes on: it finds the opened document, tries again by
 * name if that is a mechanical one, and then shows the schematic or fails with candidates. The
 * text in `via` grows along the way and tells the caller which route was taken.
 */
#include "bridge/opening/schematic_of_design.h"

#include <algorithm>
#include <filesystem>

#include "bridge/cloud/cloud.h"
#include "bridge/common/design_views.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/cloud_designs.h"
#include "bridge/opening/eagle_import.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace fs = std::filesystem;

namespace {

constexpr double kBecomesReady = 2;  // Fusion answers before it has read the new document
// The limit given to the search, and so the size of the list that a caller has to pick from.
constexpr int kCandidates = 8;
constexpr const char* kMechanical = "DesignProductType";

constexpr const char* kUsage =
    "action \"open\" takes ONE of: fileName (+projectName) for a cloud design, urn for a cloud design by lineage, "
    "query to find-and-open by name, schPath for a local EAGLE .sch (its sibling .brd is imported too unless "
    "withBoard:false), or filePath for a Fusion-native .fsch. action \"create\" takes an optional name for a new blank "
    "schematic (dialog-free). action \"show\" switches the open design to its schematic view. A schematic is a VIEW of "
    "an electronics design, never a file on its own.";
constexpr const char* kDesignHint =
    "Open the electronics DESIGN document (EcadDesignProductType): pick it from candidates (it usually carries the "
    "plain name; its 3D PCB and drawings are siblings), then call fusion_schematic {action:\"open\", urn:<its "
    "lineage>} or {action:\"open\", fileName, projectName} with its exact name.";
// The first {} takes the route by which the design opened, the second the error of the switch.
constexpr const char* kSwitchFailedHint =
    "The design opened ({}) but the switch to its schematic view failed: {}. If the open landed on a mechanical design "
    "(DesignProductType) it has no schematic; check fusion_get_app_state and open the electronics DESIGN document "
    "instead.";

/// The name or path, without the blanks around it; empty when nothing else is there.
std::string source_arg(const Json& args, std::string_view key) {
  // An argument of blanks only counts as not given, so open() passes on to the next source.
  return std::string(trim(arg_path(args, key).value_or("")));
}

Json with_via(Json reply, std::string_view via) {
  reply.set("via", via);
  return reply;
}

// A design on this machine's disk

Json open_local_file(HandlerContext& context, std::string_view command, const std::string& path) {
  // The staged path may differ from the caller's, so the name is passed along as calledAs, taken
  // from the caller's path: "C:/my boards/amp v2.sch" gives "amp v2".
  const StagedPath staged = stage_for_fusion(context.settings_dir(), path);
  if (!staged) return failure("stage_failed", staged.problem);
  return context.addin(command, Json::object({{"filePath", staged.path},
                                              {"copyOf", staged.own},
                                              {"calledAs", path_text(fs::path(path).stem())}}));
}

/// The one that the caller names, else the file beside the schematic; empty when there is none.
std::string board_of(const std::string& schematic, const Json& args) {
  // A board that the caller names is returned without a look at the disk; only the one beside the
  // schematic must exist.
  if (std::string board = source_arg(args, "brdPath"); !board.empty()) return board;
  // Cuts four characters, so the path must end in ".sch", in whatever case; open() has checked
  // that. "C:/w/amp.sch" gives "C:/w/amp.brd".
  std::string beside = schematic.substr(0, schematic.size() - 4) + ".brd";
  // With an error code, is_regular_file doesn't throw; a path that can't be examined counts as no
  // board.
  std::error_code error;
  return fs::is_regular_file(beside, error) ? beside : "";
}

Json open_eagle_schematic(const std::string& path, const Json& args, HandlerContext& context) {
  const std::string board = board_of(path, args);
  // Only a literal false leaves the board out, and it does so even when brdPath is given. Without
  // the argument, a board that is found is imported.
  if (args["withBoard"].is_false() || board.empty())
    return with_via(open_local_file(context, "open_schematic", path),
                    "open_schematic (Document.newDesignFromLocal, dialog-free, schematic only)");
  return with_via(
      handle_new_electronics_from_eagle(Json::object({{"schPath", path}, {"brdPath", board}}), context),
      "new_electronics_from_eagle (schematic + board, parts instantiated; this one drives Fusion's own Open dialogs in "
      "the background because Autodesk offers no API for it)");
}

// A design in the cloud

/// The attempt to open a design from the cloud.
struct CloudOpen {
  std::string via;  // for the caller
  Json answer;
  // True when the design was opened by fileName. Trying again by name would then repeat the same
  // lookup.
  bool by_exact_name = false;
};

// Empty when the caller gave only a urn; open_cloud_schematic has no name to try again with then.
std::string design_name_arg(const Json& args) {
  std::string query = source_arg(args, "query");
  return query.empty() ? source_arg(args, "fileName") : query;
}

/// The row of the document that was opened, wherever the user is by now. An unknown one may be a design.
Json opened_document(const Json& answer, HandlerContext& context) {
  sleep_secs(kBecomesReady);
  const FrontDocument front = front_document(context);
  const Json& id = answer["data"]["documentId"];
  const auto row = std::ranges::find(front.documents, id, [](const Json& document) { return document["documentId"]; });
  // A row with the id alone has no productType, so it doesn't compare equal to kMechanical, and
  // the switch to the schematic is still tried.
  return row == front.documents.end() ? Json::object({{"documentId", id}}) : *row;
}

Json no_schematic(const CloudOpen& opened, const Json& document, const Json& args, HandlerContext& context) {
  // Searches by the caller's name for the design, because the electronics document is usually a
  // sibling of the 3D one that opened.
  const Json wanted =
      Json::object({{"query", design_name_arg(args)}, {"limit", kCandidates}, {"projectId", args["projectId"]}});
  const Json search = handle_aps_search(wanted, context);
  Json candidates = Json::array();
  for (const Json& hit : search["data"]["results"].items())
    candidates.push_back(Json::object({{"name", hit["name"]}, {"projectName", hit["projectName"]}, {"id", hit["id"]}}));
  const Json& name = document["name"];
  return failure(
      "not_an_electronics_design",
      fill("'{}' opened, but it is a 3D or mechanical document (DesignProductType), which has no schematic.",
           {text_member(document, "name", "?")}),
      kDesignHint,
      {{"via", opened.via}, {"activeDocument", name}, {"productType", kMechanical}, {"candidates", candidates}});
}

Json show_schematic_of(const CloudOpen& opened, const Json& document, const Json& args, HandlerContext& context) {
  // The id goes in as documentName, so the switch is aimed at the document just opened, even if
  // the user has moved to another.
  Json reply = context.addin("show_schematic",
                             Json::object({{"capture", args["capture"]}, {"documentName", document["documentId"]}}));
  // What the opening answered is nested under "opened", so that its output and hint don't mix with
  // those of the switch.
  Json how = Json::object({{"via", opened.via}, {"output", opened.answer["output"]}, {"hint", opened.answer["_hint"]}});
  if (const Json& others = opened.answer["data"]["alsoFound"]; !others.is_null()) how.set("alsoFound", others);
  reply.set("opened", std::move(how));
  reply.set("via", opened.via + " + show_schematic");
  // The design is open although the switch failed, and the hint has to tell the caller both.
  if (!reply["success"].is_true())
    reply.set("_hint", fill(kSwitchFailedHint, {opened.via, text_member(reply, "error", "unknown")}));
  return reply;
}

// Takes its own copy of the attempt, as `via` is extended when a second opening is needed.
Json open_cloud_schematic(CloudOpen opened, const Json& args, HandlerContext& context) {
  if (!opened.answer["success"].is_true()) return with_via(opened.answer, opened.via);
  Json document = opened_document(opened.answer, context);

  // A design's 3D model bears the same name, and an address or a search may lead there.
  const std::string name = design_name_arg(args);
  // A second try makes sense only for a mechanical document that wasn't opened by its exact name,
  // and only if there is a name to use.
  if (document["productType"] == Json(kMechanical) && !opened.by_exact_name && !name.empty()) {
    const Json by_name = Json::object({{"fileName", name}, {"projectName", args["projectName"]}});
    // If this fails too, `document` stays the mechanical one, and the check below answers with
    // candidates.
    if (const Json again = handle_open_cloud_file(by_name, context); again["success"].is_true()) {
      opened.via += " landed on a 3D/mechanical document, then open_cloud_file by exact name";
      document = opened_document(again, context);
    }
  }
  // Covers both cases: no second try was made or it failed, or it led to a mechanical document
  // again.
  if (document["productType"] == Json(kMechanical)) return no_schematic(opened, document, args, context);
  return show_schematic_of(opened, document, args, context);
}

// The actions

Json open(const Json& args, HandlerContext& context) {
  // The ending decides, not the argument: a .fsch in schPath or a .sch in filePath works as well.
  // A path with another ending is passed over, and the cloud sources are tried.
  std::string schematic = source_arg(args, "schPath");
  if (schematic.empty()) schematic = source_arg(args, "filePath");
  if (lower(schematic).ends_with(".sch")) return open_eagle_schematic(schematic, args, context);
  if (lower(schematic).ends_with(".fsch"))
    return with_via(open_local_file(context, "import_electronics", schematic),
                    "import_electronics (Fusion-native .fsch)");

  if (const std::string urn = source_arg(args, "urn"); !urn.empty()) {
    const Json design = Json::object({{"urn", urn}, {"intent", "electronics"}});
    return open_cloud_schematic({"open_by_urn", context.addin("open_by_urn", design)}, args, context);
  }
  if (const std::string name = source_arg(args, "fileName"); !name.empty()) {
    const Json design =
        Json::object({{"fileName", name}, {"projectName", args["projectName"]}, {"folderPath", args["folderPath"]}});
    // The true sets by_exact_name, which rules out the second try in open_cloud_schematic.
    const CloudOpen opened{"open_cloud_file", handle_open_cloud_file(design, context), true};
    return open_cloud_schematic(opened, args, context);
  }
  if (const std::string query = source_arg(args, "query"); !query.empty()) {
    const Json design = Json::object({{"query", query}, {"projectId", args["projectId"]}, {"wait", true}});
    return open_cloud_schematic({"aps_open", handle_aps_open(design, context)}, args, context);
  }
  return failure("schematic_source_required", "Nothing names the design to open.", kUsage);
}

Json show(const Json& args, HandlerContext& context) {
  const Json view =
      Json::object({{"capture", args["capture"]}, {"documentName", args["documentName"]}, {"name", args["name"]}});
  return with_via(activate_electronics_design(context, "show_schematic", view), "show_schematic");
}

}  // namespace

Json handle_schematic(const Json& args, HandlerContext& context) {
  // " Open " counts as "open". An action that isn't given is empty and ends in the failure below,
  // which shows it as ''.
  const std::string action = lower(trim(text_arg(args, "action")));
  if (action == "open") return open(args, context);
  if (action == "create") return create_blank_design(args, context);
  if (action == "show") return show(args, context);
  return failure("schematic_action_required", fill("action must be open, create or show (got '{}').", {action}),
                 kUsage);
}
