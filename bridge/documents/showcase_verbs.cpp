// make_showcase_project: the components of a library side by side on a sheet and a board.

#include <algorithm>

#include "bridge/boards/board_files.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/local_designs.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/own_verbs.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/records/import_runs.h"
#include "core/records/run_registry.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "designs/showcase.h"
#include "lbr/fusion_form.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;
using lbr::LbrElement;

namespace {

constexpr int kPolls = 10;
constexpr std::size_t kLongestName = 48;
constexpr std::string_view kNameCharacters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";

constexpr std::string_view kStartedHint =
    "Showcase generating and opening in the background (it outlives the relay window). Poll "
    "fusion_eagle_import_status {runId:\"{}\"} until stage is done: it carries boardDocument, schematicDocument, "
    "partsPlaced and the hints. Meanwhile fusion_get_app_state keeps answering.";

/// {0} is the board's name, {1} the schematic's.
constexpr std::string_view kShowcaseOpenedHint =
    "Showcase opened as two local documents, dialog-free: {0} (the board with the placed parts, ACTIVE now) and "
    "{1} (the sheet with the symbols). NEXT: fusion_show_3d_board {capture:true} then fusion_view "
    "{action:\"orbit\", degrees:45} / {action:\"iso\"} to turn the board (the bound 3D bodies render where the "
    "library carries package3d urns); fusion_show_2d_board for copper; fusion_activate_document {name:\"{1}\"} then "
    "fusion_schematic {action:\"show\", capture:true} for the sheet; fusion_save_to_cloud {name} to keep "
    "either. No nets were drawn: this is a display, not a circuit.";

/// How the names of both documents begin.
std::string document_base(const Json& args, const std::string& library_name) {
  std::string base = text_arg(args, "name");
  if (base.empty()) base = library_name + "-showcase";
  std::erase_if(base, [](char c) { return kNameCharacters.find(c) == std::string_view::npos; });
  return not_a_device(first_chars(base, kLongestName));
}

LbrElement read_library(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) refuse("library_unreadable", fill("could not read {}: {}", {path, file.problem}));
  LbrElement library = or_refuse("library_unreadable", [&] { return lbr::lbr_parse_to_read(to_utf8(file.text)); });
  if (!lbr::lbr_find_deep(library, "library")) refuse("library_unreadable", "no <library> block in the .lbr");
  return library;
}

std::vector<std::string> all_devicesets(const LbrElement& library) {
  return lbr::lbr_find_all_named(lbr::lbr_contents(lbr::lbr_library_elem(library), "devicesets"), "deviceset");
}

void check_devicesets(const std::vector<std::string>& wanted, const std::vector<std::string>& available) {
  if (wanted.empty()) refuse("no_devicesets", "the library has no devicesets to place.");
  std::vector<std::string> missing;
  for (const std::string& name : wanted)
    if (std::ranges::find(available, name) == available.end()) missing.push_back(name);
  if (missing.empty()) return;
  throw Refusal{Json::object({{"success", false},
                              {"errorCode", "deviceset_not_in_library"},
                              {"missing", missing},
                              {"available", available},
                              {"error", "some requested devicesets are not in the library."}})};
}

struct ShownParts {
  std::vector<designs::DevicesetParts> parts;
  Json skipped = Json::array();  // {deviceset, error}
};

/// The components that the caller names, in that order, else all that the library has. Among
/// those, a leftover without gates or footprint is left out.
ShownParts find_parts(const Json& args, const LbrElement& library) {
  const std::vector<std::string> available = all_devicesets(library);
  const bool shows_all = list_arg(args, "devicesets").empty();
  const std::vector<std::string> wanted = shows_all ? available : texts_arg(args, "devicesets");
  check_devicesets(wanted, available);
  ShownParts shown;
  for (const std::string& name : wanted) {
    try {
      shown.parts.push_back(designs::deviceset_parts(library, name));
    } catch (const lbr::LbrError& error) {
      shown.skipped.push_back(Json::object({{"deviceset", name}, {"error", error.what()}}));
    }
  }
  if (shown.skipped.empty() || (shows_all && !shown.parts.empty())) return shown;
  Json reply = Json::object({{"success", false}, {"errorCode", "deviceset_unusable"}});
  throw Refusal{std::move(reply.merge(shown.skipped[0]))};
}

Json parts_json(const std::vector<designs::DevicesetParts>& parts, const designs::Showcase& showcase) {
  Json rows = Json::array();
  for (std::size_t i = 0; i < parts.size(); ++i)
    rows.push_back(Json::object({{"ref", showcase.designators[i]},
                                 {"deviceset", parts[i].name()},
                                 {"package", lbr::lbr_name(*parts[i].package)},
                                 {"symbol", lbr::lbr_name(*parts[i].symbol)}}));
  return rows;
}

struct Document {
  const char* kind;
  std::string name;
  std::string path;
  Json id = {};  // once it is open
};

void write_document(const Document& document, const std::string& text) {
  if (const std::string problem = write_file(document.path, text); !problem.empty()) refuse("write_failed", problem);
}

Json open_documents(Document& schematic, Document& board, HandlerContext& context) {
  Json steps = Json::array();
  for (Document* document : {&schematic, &board}) {
    const LocalDesign design = open_local_design(context, document->path, kPolls, FileIs::made_anew);
    const std::string error = design.error.empty() ? "None" : design.error;
    document->id = design.id;
    const bool is_open = !design.id.is_null();
    steps.push_back(fill("{} open: {}", {document->kind, is_open ? "ok" : "FAILED: " + first_chars(error, 80)}));
    if (!is_open)
      throw Refusal{Json::object({{"success", false},
                                  {"errorCode", "open_failed"},
                                  {"schPath", schematic.path},
                                  {"brdPath", board.path},
                                  {"steps", steps},
                                  {"error", fill("{} open failed: {}", {document->kind, first_chars(error, 150)})}})};
    fit_window(context, design.id);
    sleep_secs(1);
  }
  return steps;
}

/// How many parts the board has, as Fusion says.
Json placed_parts(HandlerContext& context, const Document& board) {
  const Json answer = context.addin("board_info", Json::object({{"documentName", board.id}}));
  const Json& data = answer["data"];
  return (data["summary"].is_object() ? data["summary"] : data)["componentCount"];
}

ActivityBanner show_banner(std::size_t parts, const std::string& library, HandlerContext& context) {
  return ActivityBanner(context, fill("Showcase: {} part(s) from {}", {std::to_string(parts), library}),
                        "a schematic and a board from EAGLE source, opened dialog-free",
                        timing_eta_known(context.settings_dir(), "make_test_project"));
}

Json make_showcase(const std::string& path, const Json& args, HandlerContext& context) {
  const LbrElement library = read_library(path);
  const auto [parts, skipped] = find_parts(args, library);
  const std::string name = project_library_name(path);
  const designs::Showcase showcase = designs::showcase_documents(library, name, parts, !args["silkLabels"].is_false());

  const std::string base = document_base(args, name);
  const std::string stem = path_text(context.host().temp_dir() / "zurn-fusion-wrap" / base);
  Document schematic{"schematic", base + "-sch", stem + "-sch.sch"};
  Document board{"board", base + "-brd", stem + "-brd.brd"};
  write_document(schematic, showcase.schematic);
  write_document(board, showcase.board);
  const ActivityBanner banner = show_banner(parts.size(), name, context);
  const Json steps = open_documents(schematic, board, context);
  Json reply = success({{"documentName", board.name},
                        {"documentId", board.id},
                        {"boardDocument", board.name},
                        {"schematicDocument", schematic.name},
                        {"brdDocumentId", board.id},
                        {"schDocumentId", schematic.id},
                        {"libraryPath", path},
                        {"schPath", schematic.path},
                        {"brdPath", board.path},
                        {"parts", parts_json(parts, showcase)},
                        {"partsExpected", parts.size()},
                        {"partsPlaced", placed_parts(context, board)},
                        {"boardMm", Json::object({{"width", showcase.width}, {"height", showcase.height}})},
                        {"steps", steps},
                        {"_hint", fill_names(kShowcaseOpenedHint, {{"{0}", board.name}, {"{1}", schematic.name}})}});
  if (!skipped.empty()) reply.set("skipped", skipped);
  return reply;
}

/// What stays of a run: the answer, and what callers look for first beside it.
Json run_record(const Json& answer) {
  Json record = Json::object({{"kind", "showcase"},
                              {"libraryPath", answer["libraryPath"]},
                              {"stage", answer["success"].is_true() ? "done" : "failed"},
                              {"finishedAt", now_secs()}});
  for (const char* key :
       {"documentName", "documentId", "schematicDocument", "boardDocument", "partsExpected", "partsPlaced", "parts",
        "schPath", "brdPath", "boardMm", "steps", "error", "errorCode", "_hint"})
    if (!answer[key].is_null()) record.set(key, answer[key]);
  record.set("result", answer);
  return record;
}

Json start_in_background(const std::string& path, const Json& args, HandlerContext& context) {
  const std::string run_id = new_import_run_id();
  eagle_import_record_write(context.settings_dir(), run_id,
                            Json::object({{"stage", "started"},
                                          {"program", own_program_mark(context.host())},
                                          {"kind", "showcase"},
                                          {"startedAt", now_secs()},
                                          {"libraryPath", path}}));
  Json waiting = args;
  waiting.set("wait", true);
  waiting.set("_runId", run_id);
  post_to_self(context, "fusion_make_showcase_project", waiting,
               [settings_dir = context.settings_dir(), run_id](const std::optional<Json>& answer) {
                 const Json unposted = plain_failure("the exe could not post the showcase to itself");
                 eagle_import_record_write(settings_dir, run_id, run_record(answer.value_or(unposted)));
               });
  return success({{"started", true},
                  {"runId", run_id},
                  {"statusVerb", "fusion_eagle_import_status"},
                  {"_hint", fill(kStartedHint, {run_id})}});
}

Json handle_make_showcase_project(const Json& args, HandlerContext& context) {
  const std::optional<std::string> path = arg_path(args, "libraryPath");
  if (!path)
    refuse("library_path_required", "libraryPath (.lbr, Windows path on the Fusion machine) is required.",
           "Stage the library on the box first (send_files); a component page's .lbr or the bundle's merged library "
           "both work.");
  std::error_code error;
  const bool can_run = fs::is_regular_file(*path, error);  // else the caller hears at once why not
  return args["wait"].is_true() || !can_run ? make_showcase(*path, args, context)
                                            : start_in_background(*path, args, context);
}

}  // namespace

VerbTable showcase_verbs() {
  return {{.name = "make_showcase_project", .handler = handle_make_showcase_project, .dialogs = DialogCheck::report}};
}
