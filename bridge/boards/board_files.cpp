/*
 * Checks the arguments of verbs that write boards, saves the board and brings it up in Fusion.
 * Each check throws a Refusal, so a verb that runs them first stops before the disk is touched.
 * write_board_file then gives the backup's path, which the caller passes to open_and_read_back,
 * because a board that fails to open has been saved already. The OpenedBoard that comes back holds
 * the state that part_on_board searches, so that needs no further call to Fusion.
 */
#include "bridge/boards/board_files.h"

#include <algorithm>

#include "bridge/common/refusal.h"
#include "bridge/opening/local_designs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "designs/templates.h"

namespace {

constexpr int kPolls = 12;

constexpr std::string_view kOwnPathHint =
    "Another caller uses this file too: post this again with a pcbPath of your own.";

/// The board is on disk all the same, and `backup` has the one before it.
[[noreturn]] void refuse_opening(std::string_view code, const Json& error, const std::string& board_path,
                                 const Json& backup, const std::string& document = {}) {
  Json reply = Json::object({{"success", false}, {"errorCode", code}, {"error", error}});
  // Only a failed readback has a name to give; when the opening itself failed, no document came
  // up.
  if (!document.empty()) reply.set("documentName", document);
  reply.set("pcbPath", board_path);
  reply.set("saved", true);
  reply.set("backup", backup);
  throw Refusal{std::move(reply)};
}

}  // namespace

LibraryFile library_path_check(const Json& args) {
  const std::optional<std::string> path = arg_path(args, "libraryPath");
  if (!path)
    refuse("bad_args", "libraryPath (.lbr on the Fusion machine) is required",
           "A Fusion or EAGLE library: fusion_create_footprint and fusion_footprint_from_land_pattern write one.");
  const FileText file = read_file(*path);
  if (!file) refuse("library_unreadable", fill("{}: {}", {*path, file.problem}));
  return {*path, to_utf8(file.text)};
}

std::string library_name_from_path(std::string_view path) {
  // Without a "/", rfind gives npos, and npos + 1 wraps to 0, so the whole path counts as the file
  // name.
  const std::string_view file = path.substr(path.rfind('/') + 1);
  // For "a/my.parts.lbr" this takes "my"; project_library_name below takes "my.parts".
  return contains(file, ".") ? file_word(file.substr(0, file.find('.'))) : "lib";
}

std::string project_library_name(std::string_view path) {
  const std::string_view file = path.substr(path.rfind('/') + 1);
  return contains(file, ".") ? file_word(file.substr(0, file.rfind('.'))) : std::string();
}

long long copper_layers_arg(const Json& args) {
  const std::int64_t layers = count_arg(args, "layers", 2);
  if (!designs::layer_setup(layers)) refuse("bad_args", "layers is 2, 4, 6 or 8 in Fusion");
  return layers;
}

// The dereference needs no check: copper_layers_arg has refused any number for which layer_setup
// has nothing.
std::string layer_setup_arg(const Json& args) { return std::string(*designs::layer_setup(copper_layers_arg(args))); }

std::string board_path_arg(const Json& args) {
  const std::string path = arg_path(args, "pcbPath").value_or("");
  // Lower case serves only the comparison, so "A.BRD" passes and keeps its spelling. A missing or
  // other path gives an empty text, not a refusal, and the caller decides what that means.
  return lower(path).ends_with(".brd") ? path : std::string();
}

std::optional<std::string> write_board_file(const std::string& path, std::string_view text) {
  KeptFile written = write_file_keeping_old(path, text);
  // The refusal ends the verb here, so a board that wasn't saved is never opened.
  if (!written.problem.empty()) refuse("not_saved", fill("{}: {}", {path, written.problem}));
  return std::move(written.backup);
}

std::vector<std::pair<std::string, std::string>> pad_entries(const Json& args, std::string_view key) {
  std::vector<std::pair<std::string, std::string>> entries;
  for (const std::string& entry : names_arg(args, key, ";")) {
    const std::size_t sign = entry.find('=');
    // "1=GND, 2=VCC" is one entry with two signs and would wire pad 1 to a net called "GND,
    // 2=VCC". An entry without a sign gives npos from both searches, passes here and is ignored
    // below.
    if (sign != entry.rfind('=')) refuse("bad_args", fill("{} has \"{}\": a \";\" parts its entries.", {key, entry}));
    if (sign == std::string::npos)
      ignore_argument(key, entry);
    else
      entries.emplace_back(trim(entry.substr(0, sign)), trim(entry.substr(sign + 1)));
  }
  return entries;
}

OpenedBoard open_and_read_back(HandlerContext& context, const std::string& board_path, const Json& backup,
                               std::string_view written) {
  // An empty `written` stands for a board that was there before and was only changed. It also
  // turns off the comparison with the file below.
  const LocalDesign design =
      open_local_design(context, board_path, kPolls, written.empty() ? FileIs::earlier : FileIs::made_anew);
  if (design.id.is_null())
    refuse_opening(
        "open_failed",
        fill("Fusion did not open {}: {}", {board_path, design.error.empty() ? "no document came up" : design.error}),
        board_path, backup);
  fit_window(context, design.id);
  Json state = when_free(context, [&] {
    // The id ties the question to the document just opened, not to whatever is in front by then.
    return live_module_call(context, "routing_state", Json::object({{"expectDocument", design.id}}));
  });
  // Compared after the opening, so that a board written while Fusion was busy is noticed too. It
  // comes before the readback check, because the state of somebody else's board would say nothing
  // about this one.
  if (!written.empty() && read_file(board_path).text != written)
    refuse("board_replaced",
           fill("Another board was written to {} meanwhile, and Fusion may have opened that one.", {board_path}),
           kOwnPathHint);
  // Only an explicit false is refused; an answer without `success` goes on as the state.
  if (state["success"].is_false()) refuse_opening("readback_failed", state["error"], board_path, backup, design.name);
  return {design.name, design.id, std::move(state), design.earlier_copies, design.warnings};
}

void OpenedBoard::tell(Json& reply) const {
  reply.set("documentName", document);
  reply.set("documentId", id);
  tell_earlier_copies(earlier_copies, warnings, fill("this board is documentId {}", {id.as_text()}), reply);
}

PartOnBoard part_on_board(const OpenedBoard& board, std::string_view name) {
  const auto is_part = [&](const Json& row) {
    return row["ref"].is_text() && ascii_iequals(row["ref"].as_text(), name);
  };
  const Json::Array& components = board.state["components"].items();
  const auto component = std::ranges::find_if(components, is_part);
  // A part without a row in `components` has no body, but its pads are counted all the same.
  return {std::ranges::count_if(board.state["pads"].items(), is_part),
          component != components.end() && (*component)["has3d"].is_true()};
}
