#include "bridge/common/open_designs.h"

#include "bridge/common/design_files.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/panel_board.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"

Json docs_script_call(HandlerContext& context, std::string_view action, const Json& args) {
  return run_module(context, "documents/document_reads.py", action, args, "document");
}

Json handing_out(Json args) {
  args.set("fromCaller", true);
  return args;
}

std::string asked_design_folder(HandlerContext& context, const Json& args, std::string_view folder) {
  return DesignFiles(context, docs_script_call(context, "asked_design", args))
      .folder(Json::object(), std::string(folder));
}

Json write_design_file(HandlerContext& context, const Json& args, std::string_view ending,
                       const std::function<Json(const Json& args)>& write, const Json& board) {
  const Json whole = with_whole_paths(args);
  if (!arg_path(whole, "outputDir")) return write(whole);
  const Json design = board["success"].is_true() ? board : docs_script_call(context, "asked_design", args);
  if (!design["success"].is_true()) return design;
  DesignFiles files(context, design);
  const std::string folder = whole["outputDir"].as_text(), name = safe_file_stem(design["documentName"].as_text());
  Json answer = files.let_write({fill("{}/{}{}", {folder, name, ending})}, [&] { return write(whole); });
  if (board["success"].is_true()) return answer;  // whoever has looked at the board tells the rest
  const Json& of = (answer["data"].is_object() ? answer["data"] : answer)["panelOf"];
  warn_of_old_panel(context, of, board_of_panel(context, design["documentId"], of, true));
  if (const std::vector<std::string> others = files.others_in(folder); !others.empty())
    answer.set("folderWarning", "The folder also holds files of another design: " + join(others, ", "));
  return answer;
}

Json write_single_file(HandlerContext& context, const Json& args, std::string_view wanted,
                       const std::function<Json(const Json& args)>& write) {
  Json whole = with_whole_paths(args);
  if (const auto path = arg_path(whole, "outputPath"))
    return keeping_changes(context, {*path}, [&] { return write(whole); });
  const Json design = docs_script_call(context, "asked_design", args);
  DesignFiles files(context, design);
  const std::string name = safe_file_stem(text_member(design, "name", "design"));
  const std::string path = files.path(export_output_dir(context, Json::object(), fill(wanted, {name})));
  whole.set("outputPath", path);
  return files.let_write({path}, [&] { return write(whole); });
}

Json saving_design(HandlerContext& context, const Json& args, const std::function<Json()>& save) {
  const Json before = docs_script_call(context, "design_to_save", args);
  Json answer = save();
  if (!answer["success"].is_true() || !before["design"].is_text()) return answer;
  const Json now = docs_script_call(context, "asked_design", Json::object({{"documentId", before["documentId"]}}));
  if (now["design"].is_text()) note_saved_as(context, before["design"].as_text(), now["design"].as_text());
  return answer;
}

Json open_design_files(HandlerContext& context, const Json& args) {
  return docs_script_call(context, "project_files", args);
}

Json open_document_of_kind(const Json& design, std::string_view kind) {
  for (const Json& row : design["files"].items())
    if (row["kind"].as_text() == kind && row["open"].is_true()) return row;
  return {};
}
