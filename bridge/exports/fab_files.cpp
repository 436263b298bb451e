/*
 * Writes the manufacturing files of one board and sorts what went wrong into faults of the board
 * and steps that failed. `content_of` splits a folder's entries by whether their names match a
 * pattern. The steps of `FabFiles` share the caller's two fault lists through references and
 * gather kept copies in `copies`; a failing answer is recorded and the next step can go on.
 * `check_for_changes` compares the board with the earlier look, so it has to run after the last
 * file is written.
 */
#include "bridge/exports/fab_files.h"

#include <re2/re2.h>

#include <algorithm>

#include "bridge/common/design_files.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/refusal.h"
#include "bridge/exports/order_faults.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/system/files.h"

namespace fs = std::filesystem;

FolderContent content_of(const std::string& folder, std::string_view own) {
  // A folder that can't be made isn't reported here: the iterator below then fails on it, and that
  // error becomes the Refusal.
  std::error_code error, ignored;
  fs::create_directories(folder, ignored);
  fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
  if (error) throw Refusal{write_failed(folder, error.message())};
  const RE2 own_names{std::string(own)};
  const bool has_folders = contains(own, "/");
  FolderContent content;
  for (; !error && entry != end(entry); entry.increment(error)) {
    // Without "/" in the pattern a subfolder is one entry by its own name, and as it is no regular
    // file it can't land in `own`. With "/" the walk goes down and lists files by relative path,
    // not the folders themselves.
    if (!has_folders) entry.disable_recursion_pending();
    if (has_folders && entry->is_directory(ignored)) continue;
    const std::string name = path_text(entry->path().lexically_relative(folder));
    content.files.push_back(name);
    if (entry->is_regular_file(ignored) && RE2::FullMatch(name, own_names))
      content.own.push_back(entry->path());
    else if (!name.ends_with(".bak"))
      content.others.push_back(name);
  }
  // Directory order is unspecified, so the names are sorted to give the same list for the same
  // content.
  std::ranges::sort(content.files);
  std::ranges::sort(content.others);
  return content;
}

Json FabFiles::request_for(const std::string& folder) const {
  return Json::object({{"expectDocument", document}, {"outputDir", folder}});
}

Json FabFiles::run(std::string_view step, const std::function<Json()>& write) {
  Json answer = answer_of(write);
  add_copies(answer, copies);
  failed.add_if_failed(step, answer);
  return answer;
}

Json FabFiles::gerbers(const std::string& folder) {
  const auto write = [&](const Json& whole) { return context.addin("export_gerbers", whole); };
  const Json answer = write_design_file(context, request_for(folder), "-gerbers.zip", write, look.board);
  add_copies(answer, copies);
  // The add-in's fields may sit under "data" or at the top level of the answer.
  const Json& data = answer["data"].is_object() ? answer["data"] : answer;
  // The missing zip decides here, not "success", which is why this step doesn't go through `run`.
  // The reason is looked for in the data first, then in the answer, then the fixed text serves.
  if (data["zipPath"].is_null()) {
    const std::string error = text_member(answer, "error", "the CAM job wrote no zip");
    failed.add_issue("export_gerbers", text_member(data, "error", error), answer["_hint"]);
  }
  return Json::object({{"path", data["zipPath"]}, {"files", data["fileCount"]}});
}

Json FabFiles::bill(std::string_view step, DesignWriter write, const std::string& folder) {
  Json bill = run(step, [&] { return write(look, request_for(folder), context); });
  found.add_bill(bill);
  if (bill["warning"].is_text() && !look.lacks_its_board()) found.notes.push_back(bill["warning"]);
  return bill;
}

void FabFiles::check_for_changes() {
  if (const std::string& newer = context.on_its_way.version_warning; !newer.empty()) found.add_issue("cloud", newer);
  // Without a successful look there is no earlier drawing to compare with.
  if (!look.board["success"].is_true()) return;
  const Json last =
      context.addin("board_info", Json::object({{"expectDocument", look.board["documentId"]}, {"withDrawing", true}}));
  const Json& now = last["data"]["drawing"];
  // A failed question counts as told: its missing drawing then differs from the one seen before
  // and is reported as unknown. A successful answer without a drawing ends the check quietly.
  const bool is_told = now.is_text() || !last["success"].is_true();  // an older add-in may not tell it
  if (!is_told || now == look.board["drawing"]) return;
  const std::string unknown = "Nobody knows whether the board was changed while its files were written: ";
  found.add_issue("routing_state",
                  last["success"].is_true()
                      ? "The board was changed while its files were written, so they don't belong together."
                      : unknown + last["error"].as_text(),
                  "Run it again once nobody works on the board.");
}

Json write_odb(HandlerContext& context, const Json& args, const Json& board) {
  const auto write = [&](const Json& whole) { return live_module_call(context, "export_odb", whole); };
  return write_design_file(context, args, ".odb.tgz", write, board);
}
