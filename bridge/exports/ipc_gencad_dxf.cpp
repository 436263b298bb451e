/*
 * Writes a board design as IPC-2581, GenCAD or DXF. export_board looks at the design and picks the
 * writer by the verb; write_board turns away a look that failed, runs the writer and adds the
 * doubts about the board to its reply. The first two formats come from the engine as one text,
 * which write_text puts on disk. DXF layers are split between the engine and the board module, and
 * each drawing that either returns becomes a file of its own.
 */
#include "bridge/exports/ipc_gencad_dxf.h"

#include <algorithm>
#include <string>
#include <utility>

#include "bridge/common/design_files.h"
#include "bridge/common/design_look.h"
#include "bridge/common/refusal.h"
#include "bridge/common/run_engine.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "eda-checks/copper/stackup.h"

namespace {

constexpr std::string_view kGencadHint =
    "Written by the Orvane Standard's shared writer (zurn-eda-checks) from Fusion's board model, in inches; a bottom "
    "part is MIRRORX FLIP, as KiCad writes it.";
constexpr std::string_view kDxfHint =
    "Copper and Edge.Cuts are written by the standard's shared writer from the board model with Fusion's poured "
    "copper; silkscreen, fab and documentation layers by this bridge's writer, which also draws their texts.";

constexpr std::string_view kUnfilledPours =
    "{} pour(s) have no poured copper and are not in the file: fusion_repour, then export again.";

// Names the files as well as the design in the replies, so a look without a documentName gives
// files called after "board".
std::string document_name(const DesignLook& look) { return text_member(look.board, "documentName", "board"); }

// Works on a copy, since dxf_files needs the same args twice, each time with other `layers`.
Json args_with(const Json& args, std::initializer_list<Json::Member> more) {
  Json copy = args;
  for (const auto& [key, value] : more) copy.set(key, value);
  return copy;
}

/// Writes the text in the engine's result to a file called after the board, and tells the members `told` of the result.
/// One without a text is a failure, and the answer as it is.
Json write_text(HandlerContext& context, const Json& args, const DesignLook& look, const std::string& default_folder,
                std::string_view extension, const Json& result, std::initializer_list<std::string_view> told) {
  // Comes before the path is worked out, so a failed run of the engine leaves no file behind.
  if (!result["text"].is_text()) return result;
  DesignFiles files(context, look.board);
  const std::string path =
      fill("{}/{}{}", {files.folder(args, default_folder), safe_file_stem(document_name(look)), extension});
  files.write(path, result["text"].as_text());
  Json reply = success({{"mutated", false},
                        {"documentName", document_name(look)},
                        {"documentId", look.board["documentId"]},
                        {"path", path}});
  for (const std::string_view key : told) reply.set(key, result[key]);
  files.tell(reply);
  copy_known(result, {"warning"}, reply);
  return reply;
}

/// A writer would go on without its planes.
void require_board(const DesignLook& look) {
  if (!look.board["success"].is_true()) throw Refusal{look.board};
  // Only a `drc` part that reports failure stops the export; a look that has no such part passes.
  if (look.board["drc"]["success"].is_false()) throw Refusal{look.board["drc"]};
}

Json ipc2581_file(const DesignLook& look, const Json& args, HandlerContext& context) {
  // The document's name is the title only when the caller gives none.
  const Json title = args["title"].is_null() ? Json(document_name(look)) : args["title"];
  const Json& pours = look.board["pours"];
  Json result = run_engine("export_ipc2581", Json::object({{"board", look.board["board"]},
                                                           {"stack", look.board["stack"]},
                                                           {"pours", pours},
                                                           {"args", args_with(args, {{"title", title}})}}));
  // Counts just the zones that say `filled` is false; one that doesn't tell is not held against
  // the board.
  const auto unfilled =
      std::ranges::count_if(pours["zones"].items(), [](const Json& zone) { return zone["filled"].is_false(); });
  // Has to be set before write_text, which carries `warning` over from the result. The sentence
  // about pours goes in front of the engine's own warning, and trim takes off the space that is
  // left when the engine gave none.
  if (unfilled > 0)
    result.set("warning",
               trim(fill("{} {}", {fill(kUnfilledPours, {std::to_string(unfilled)}), result["warning"].as_text()})));
  Json reply = write_text(context, args, look, "zurn-ipc2581", ".xml", result,
                          {"format", "mode", "units", "counts", "writtenFrom", "engine", "_hint"});
  // The counts are in the reply twice, under `counts` and as members of its top level.
  reply.merge(result["counts"]);
  return reply;
}

Json gencad_file(const DesignLook& look, const Json& args, HandlerContext& context) {
  Json result = run_engine("export_gencad", Json::object({{"board", look.board["board"]}, {"args", args}}));
  // Lifts the counts to the top level of the result, so that write_text can tell `components`,
  // `signals` and the like by their names.
  result.merge(result["counts"]);
  result.set("format", "GenCAD 1.4");
  result.set("_hint", kGencadHint);
  return write_text(
      context, args, look, "zurn-gencad", ".cad", result,
      {"format", "units", "counts", "components", "signals", "shapes", "pads", "writtenFrom", "engine", "_hint"});
}

/// Copper and the outline come from the engine, what is printed and drawn besides from the board module.
struct DxfLayers {
  // For example F.Cu, B.Cu and Edge.Cuts go to `engine`, F.SilkS to `module`. Either list may stay
  // empty, and dxf_files then skips that writer.
  Json engine = Json::array(), module = Json::array();

  DxfLayers(const Json& args, const Json& stack) {
    for (const Json& word : list_arg(args, "layers")) {
      // A word that isn't text is looked up as its JSON text, so a number in the list is treated
      // as a layer name too.
      const std::string layer = eda::board_layer_of(stack, word.is_text() ? word.as_text() : json_text(word));
      (layer == "Edge.Cuts" || layer.ends_with(".Cu") ? engine : module).push_back(layer);
    }
  }
};

Json dxf_files(const DesignLook& look, const Json& args, HandlerContext& context) {
  if (texts_arg(args, "layers").empty())
    throw BadArgument("layers", "is required: names of board layers, such as Edge.Cuts, F.Cu and F.SilkS");
  const std::string units = exact_word(args, "units", {"mm", "in"}, "mm");
  const std::string document = document_name(look);
  DesignFiles design_files(context, look.board);
  const std::string folder = design_files.folder(args, "zurn-board-dxf");
  const DxfLayers layers(args, look.board["stack"]);
  Json files = Json::array(), notes = Json::array(), engine_result;
  // Serves both writers, whose answers have the same shape; `writer` keeps apart in the reply who
  // drew which file.
  const auto write = [&](const Json& drawn, std::string_view writer) {
    for (const Json& file : drawn["files"].items()) {
      const std::string path = folder + "/" + safe_file_stem(document + "-" + file["name"].as_text());
      design_files.write(path, file["text"].as_text());
      files.push_back(
          Json::object({{"layer", file["layer"]}, {"path", path}, {"entities", file["entities"]}, {"writer", writer}}));
    }
  };
  if (!layers.engine.empty()) {
    // The look handed in was made without asking for poured copper, so the board is looked at
    // again for the engine. write_board has checked only the first look, hence the check of this
    // one. It is skipped when no copper or outline is wanted.
    const DesignLook poured = look_at_board(context, args["expectDocument"], true);
    require_board(poured);
    engine_result = run_engine("export_dxf", Json::object({{"board", poured.board["board"]},
                                                           {"pours", poured.board["pours"]},
                                                           {"args", args_with(args, {{"layers", layers.engine}})}}));
    if (engine_result["errorCode"].is_text()) return engine_result;  // layers that it doesn't know are a note only
    write(engine_result, "zurn-eda-checks");
    if (!engine_result["unknownLayers"].empty())
      notes.push_back(Json::object({{"unknownLayers", engine_result["unknownLayers"]}}));
  }
  if (!layers.module.empty()) {
    const Json answer = live_module_call(context, "board_dxf", args_with(args, {{"layers", layers.module}}));
    if (answer["success"].is_false()) return answer;
    write(answer, "velquin");
    for (const Json& note : answer["notes"].items()) notes.push_back(note);
  }
  // When no layer went to the engine, `engine_result` is still null, and so are `poursAsDrawn` and
  // `engine` in the reply.
  Json reply = Json::object({{"success", true},
                             {"mutated", false},
                             {"documentName", document},
                             {"documentId", look.board["documentId"]},
                             {"files", files},
                             {"poursAsDrawn", engine_result["poursAsDrawn"]},
                             {"notes", notes},
                             {"units", units},
                             {"engine", engine_result["engine"]},
                             {"_hint", kDxfHint}});
  design_files.tell(reply);
  // The failure is merged over the finished reply, so `notes` with the unknown layers still reach
  // the caller.
  if (files.empty())
    reply.merge(failure("invalid_layer", "The board has none of the layers " + join(texts_arg(args, "layers"), ", ")));
  return reply;
}

/// Tells also what is doubtful about any file of this board.
Json write_board(DesignWriter write, const DesignLook& look, const Json& args, HandlerContext& context) {
  // Must come before the writer runs, since the writers read the look without checking it.
  require_board(look);
  Json reply = write(look, args, context);
  copy_known(look.board, {"copperWarning"}, reply);
  const Json& board = look.board["board"];
  // Goes behind a warning that the writer has set, such as the one about unfilled pours. A failed
  // reply gets none, as there is no file whose edge could be checked.
  if (board["outlineClosed"].is_false() && reply["success"].is_true())
    reply.set("warning", trim(fill("{} Check the board's edge in the file: {}.",
                                   {reply["warning"].as_text(), board["outlineProblem"].as_text()})));
  return reply;
}

}  // namespace

// For callers that already have a look; it must hold the `stack` and `pours` that ipc2581_file
// hands to the engine.
Json write_ipc2581(const DesignLook& look, const Json& args, HandlerContext& context) {
  return write_board(ipc2581_file, look, args, context);
}

Json export_board(const Json& args, HandlerContext& context) {
  const Json& document = args["expectDocument"];
  if (context.verb == "export_ipc2581")
    return write_ipc2581(look_at_design(context, document, Json::object({{"after", "pour"}})), args, context);
  // Whatever verb isn't named here gets the DXF writer, so another format under this handler needs
  // a case of its own.
  return write_board(context.verb == "export_gencad" ? gencad_file : dxf_files, look_at_board(context, document), args,
                     context);
}
