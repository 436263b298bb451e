#include "bridge/exports/ipc_gencad_dxf.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "bridge/common/design_files.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/common/run_engine.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "core/system/paths.h"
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

std::string document_name(const Json& board) { return text_member(board, "documentName", "board"); }

Json args_with(const Json& args, std::initializer_list<Json::Member> more) {
  Json copy = args;
  for (const auto& [key, value] : more) copy.set(key, value);
  return copy;
}

/// Writes the text in the engine's result to a file called after the board, and sets the result's `path`. A result
/// without a text is a failure, and stays as it is.
Json write_text(HandlerContext& context, const Json& args, const Json& board, const std::string& default_folder,
                std::string_view extension, Json result) {
  if (!result["text"].is_text()) return result;
  DesignFiles files(context, board);
  const std::string path =
      fill("{}/{}{}", {files.folder(args, default_folder), safe_file_stem(document_name(board)), extension});
  files.write(path, result["text"].as_text());
  files.tell(result);
  result.set("path", path);
  return result;
}

/// The pours as they would be made now: stored ones are shorted by the vias placed since.
Json fresh_pours(HandlerContext& context, const Json& args) {
  const Json poured = live_module_call(context, "pour_for_export", args);
  return poured["success"].is_true() ? live_module_call(context, "pour_state", args) : poured;
}

Json export_ipc2581(HandlerContext& context, const Json& args, const Json& board) {
  const std::string document = document_name(board);
  const Json title = args["title"].is_null() ? Json(document) : args["title"];
  const Json input = Json::object({{"board", board},
                                   {"stack", live_module_call(context, "layer_stack", args)},
                                   {"pours", fresh_pours(context, args)},
                                   {"args", args_with(args, {{"title", title}})}});
  // The writer would go on without them: a board without its planes, of the usual thickness.
  for (const std::string_view reading : {"stack", "pours"})
    if (input[reading]["success"].is_false()) return input[reading];
  const Json result = write_text(context, args, board, "zurn-ipc2581", ".xml", run_engine("export_ipc2581", input));
  if (result["path"].is_null()) return result;
  Json reply = success(
      {{"mutated", false}, {"documentName", document}, {"documentId", board["documentId"]}, {"path", result["path"]}});
  for (const std::string_view key : {"format", "mode", "units", "counts", "writtenFrom", "engine", "_hint"})
    reply.set(key, result[key]);
  copy_known(result, {"keptCopies"}, reply);
  reply.merge(result["counts"]);
  const auto unfilled = std::ranges::count_if(input["pours"]["zones"].items(),
                                              [](const Json& zone) { return zone["filled"].is_false(); });
  std::vector<std::string> warnings;
  if (unfilled > 0) warnings.push_back(fill(kUnfilledPours, {std::to_string(unfilled)}));
  if (result["warning"].is_text()) warnings.push_back(result["warning"].as_text());
  if (!warnings.empty()) reply.set("warning", join(warnings, " "));
  return reply;
}

Json export_gencad(HandlerContext& context, const Json& args, const Json& board) {
  const std::string document = document_name(board);
  const Json result = write_text(context, args, board, "zurn-gencad", ".cad",
                                 run_engine("export_gencad", Json::object({{"board", board}, {"args", args}})));
  if (result["path"].is_null()) return result;
  const Json& counts = result["counts"];
  Json reply = success({{"mutated", false},
                        {"documentName", document},
                        {"documentId", board["documentId"]},
                        {"path", result["path"]},
                        {"format", "GenCAD 1.4"},
                        {"units", result["units"]},
                        {"counts", counts},
                        {"components", counts["components"]},
                        {"signals", counts["signals"]},
                        {"shapes", counts["shapes"]},
                        {"pads", counts["pads"]},
                        {"writtenFrom", result["writtenFrom"]},
                        {"engine", result["engine"]},
                        {"_hint", kGencadHint}});
  copy_known(result, {"keptCopies"}, reply);
  return reply;
}

/// Copper and the outline come from the engine, what is printed and drawn besides from the board module.
struct DxfLayers {
  Json engine = Json::array(), module = Json::array();

  DxfLayers(const Json& args, const Json& stack) {
    for (const Json& word : list_arg(args, "layers")) {
      const std::string layer = eda::board_layer_of(stack, word.is_text() ? word.as_text() : json_text(word));
      (layer == "Edge.Cuts" || layer.ends_with(".Cu") ? engine : module).push_back(layer);
    }
  }
};

/// Writes the engine's files into `folder`.
void write_dxf_files(DesignFiles& design_files, const std::string& folder, const std::string& document,
                     const Json& result, Json& files) {
  for (const Json& file : result["files"].items()) {
    const std::string path = folder + "/" + safe_file_stem(document + "-" + text_member(file, "name", "layer.dxf"));
    design_files.write(path, file["text"].as_text());
    files.push_back(Json::object(
        {{"layer", file["layer"]}, {"path", path}, {"entities", file["entities"]}, {"writer", "zurn-eda-checks"}}));
  }
}

Json board_dxf(HandlerContext& context, const Json& args, const Json& board) {
  if (texts_arg(args, "layers").empty())
    throw BadArgument("layers", "is required: names of board layers, such as Edge.Cuts, F.Cu and F.SilkS");
  const std::string document = document_name(board);
  DesignFiles design_files(context, board);
  const std::string folder = design_files.folder(args, "zurn-board-dxf");
  const DxfLayers layers(args, live_module_call(context, "layer_stack", args));
  Json files = Json::array(), notes = Json::array(), engine_result;
  if (!layers.engine.empty()) {
    const Json pours = fresh_pours(context, args);
    if (pours["success"].is_false()) return pours;  // the writer would go on: copper without its planes
    engine_result = run_engine(
        "export_dxf",
        Json::object({{"board", board}, {"pours", pours}, {"args", args_with(args, {{"layers", layers.engine}})}}));
    if (engine_result["errorCode"].is_text()) return engine_result;  // layers that it doesn't know are a note only
    write_dxf_files(design_files, folder, document, engine_result, files);
    if (!engine_result["unknownLayers"].empty())
      notes.push_back(Json::object({{"unknownLayers", engine_result["unknownLayers"]}}));
  }
  if (!layers.module.empty()) {
    // The module would write over what the user has changed.
    const std::string own = path_text(free_path(export_output_dir(context, Json::object(), "zurn-board-dxf-new")));
    const Json answer =
        live_module_call(context, "board_dxf", args_with(args, {{"layers", layers.module}, {"outputDir", own}}));
    if (answer["success"].is_false()) return answer;
    for (const Json& file : answer["files"].items()) {
      const std::filesystem::path written = file["path"].as_text();
      const std::string path = folder + "/" + path_text(written.filename());
      design_files.write(path, read_file(written).text);
      files.push_back(args_with(file, {{"path", path}, {"writer", "velquin"}}));
    }
    remove_tree(own);
    for (const Json& note : answer["notes"].items()) notes.push_back(note);
  }
  Json reply = Json::object({{"success", true},
                             {"mutated", false},
                             {"documentName", document},
                             {"documentId", board["documentId"]},
                             {"files", files},
                             {"poursAsDrawn", engine_result["poursAsDrawn"]},
                             {"notes", notes},
                             {"units", exact_word(args, "units", {"mm", "in"}, "mm")},
                             {"engine", engine_result["engine"]},
                             {"_hint", kDxfHint}});
  design_files.tell(reply);
  if (files.empty())
    reply.merge(failure("invalid_layer", "The board has none of the layers " + join(texts_arg(args, "layers"), ", ")));
  return reply;
}

Json writer_export(std::string_view verb, const Json& args, HandlerContext& context) {
  const Json board = live_module_call(context, "routing_state", args);
  if (!board["success"].is_true()) return board;
  Json reply = verb == "export_ipc2581"  ? export_ipc2581(context, args, board)
               : verb == "export_gencad" ? export_gencad(context, args, board)
                                         : board_dxf(context, args, board);
  if (board.contains("copperWarning")) reply.set("copperWarning", board["copperWarning"]);
  if (board["outlineClosed"].is_false() && reply["success"].is_true()) {
    const std::string open = fill("Check the board's edge in the file: {}.", {board["outlineProblem"].as_text()});
    reply.set("warning", reply["warning"].is_text() ? reply["warning"].as_text() + " " + open : open);
  }
  return reply;
}

}  // namespace

Json handle_board_writer_export(std::string_view verb, const Json& args, HandlerContext& context) {
  try {
    return writer_export(verb, args, context);
  } catch (Refusal& refusal) {
    return std::move(refusal.reply);
  }
}
