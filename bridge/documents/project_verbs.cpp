// New designs that are written as EAGLE files and opened in Fusion: project_create
// makes an empty one, make_test_project (test_project.cpp) one around a component.

#include <algorithm>
#include <filesystem>

#include "bridge/boards/board_files.h"
#include "bridge/common/board_edge.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/refusal.h"
#include "bridge/common/view_manners.h"
#include "bridge/documents/test_project.h"
#include "bridge/opening/cloud_designs.h"
#include "bridge/opening/local_designs.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "designs/templates.h"
#include "lbr/xml.h"

namespace {

constexpr int kPolls = 10;
constexpr double kBetweenDocuments = 2;
constexpr std::size_t kLongestName = 64;
constexpr const char* kCreatedHint =
    "An empty schematic and board, open in Fusion as a new design. Save it to the cloud with fusion_save_to_cloud "
    "{name, projectName, folderPath}; the EAGLE files stay in project as the source. ";

constexpr const char* kNotLinked =
    ". While the earlier ones are open, Fusion brings nothing from the new schematic onto its board: save them to the "
    "cloud or close them, then post this again";

struct NewProject {
  std::string name;
  std::string folder;
  std::string schematic;
  std::string board;
  long long layers;
  std::string layer_setup;
};

bool is_project_name(std::string_view name) {
  constexpr std::string_view kAllowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789 _.-";
  return name.size() <= kLongestName && name.find_first_not_of(kAllowed) == std::string_view::npos &&
         is_plain_file_name(name);
}

NewProject project_arg(const Json& args) {
  const std::string name(trim(text_arg(args, "name")));
  std::string parent = arg_path(args, "parentDir").value_or("");
  if (name.empty() || parent.empty()) refuse("bad_args", "parentDir and name are required");
  if (!is_project_name(name))
    refuse("bad_args", fill("name: letters, digits, space, _ . - ({} at most)", {std::to_string(kLongestName)}));
  const long long layers = copper_layers_arg(args);
  parent.erase(parent.find_last_not_of('/') + 1);
  const std::string folder = parent + "/" + name;
  const std::string stem = folder + "/" + name;
  return {name, folder, stem + ".sch", stem + ".brd", layers, layer_setup_arg(args)};
}

std::string attribute(std::string_view name, std::string_view value) {
  return fill(R"(<attribute name="{}" value="{}"/>)", {lbr::lbr_escape_attr(name), lbr::lbr_escape_attr(value)});
}

std::string global_attributes(const Json& args) {
  std::string attributes;
  if (arg_str(args, "title")) attributes += attribute("TITLE", text_arg(args, "title"));
  for (const auto& [name, value] : object_arg(args, "textVariables").members())
    attributes += attribute(upper(name), value.is_text() ? value.as_text() : json_text(value));
  return attributes;
}

void refuse_to_replace(const std::string& path) {
  std::error_code error;
  if (std::filesystem::exists(path, error)) refuse("exists", path + " exists", "Pass overwrite:true, or another name.");
}

/// Answers where the files of an earlier design are that lay there.
Json write_project(const NewProject& project, const Json& args) {
  const FileLock lock(project.schematic);
  if (!args["overwrite"].is_true())
    for (const std::string& path : {project.schematic, project.board}) refuse_to_replace(path);
  std::error_code error;
  std::filesystem::create_directories(project.folder, error);
  if (error) refuse("write_failed", fill("{}: {}", {project.folder, error.message()}));
  Json backups = Json::array();
  for (const auto& [path, text] : {std::pair(project.schematic, designs::empty_schematic(global_attributes(args))),
                                   std::pair(project.board, designs::empty_board(project.layer_setup))}) {
    const KeptFile written = write_file_keeping_old(path, text);
    if (!written.problem.empty()) throw Refusal{failure("write_failed", written.problem, {}, {{"backups", backups}})};
    if (written.backup) backups.push_back(*written.backup);
  }
  return backups;
}

struct OpenedProject {
  Json steps = Json::array();  // one for each document
  std::string name;            // in Fusion
  Json board_id;
  Json id;  // of the schematic, which is in front
  Json earlier_copies = Json::array(), warnings = Json::array();
};

OpenedProject open_project(const NewProject& project, const Json& plan, HandlerContext& context) {
  OpenedProject opened;
  Json& steps = opened.steps;
  for (const auto& [kind, path] : {std::pair("board", project.board), std::pair("schematic", project.schematic)}) {
    const LocalDesign design = open_local_design(context, path, kPolls, FileIs::made_anew);
    steps.push_back(fill("{}: {}", {kind, design.id.is_null() ? "not opened" : "opened"}));
    if (design.id.is_null())
      throw Refusal{failure("open_failed", fill("Fusion did not open the {}: {}", {kind, design.error}), {},
                            {{"plan", plan}, {"steps", steps}})};
    opened.name = design.name;
    for (const Json& copy : design.earlier_copies.items()) opened.earlier_copies.push_back(copy);
    for (const Json& warning : design.warnings.items()) opened.warnings.push_back(warning);
    (path == project.board ? opened.board_id : opened.id) = design.id;
    sleep_secs(kBetweenDocuments);
  }
  return opened;
}

/// Whether Fusion keeps its schematic and board in step, and not only the earlier ones.
bool is_linked(HandlerContext& context, const OpenedProject& opened) {
  const Json found = docs_script_call(context, "project_files", Json::object({{"expectDocument", opened.id}}));
  return std::ranges::any_of(found["files"].items(), [](const Json& file) { return file["kind"] == Json("board"); });
}

/// Recorded for the caller, not applied: the rules of a fab are for a board with something on it.
Json recorded_fab(const Json& args) {
  const std::optional<std::string> fab = arg_str(args, {"fab", "fabRules"});
  if (!fab) return {};
  return Json::object({{"recorded", *fab}, {"apply", "fusion_set_design_rules {fab} once the board has content"}});
}

Json handle_project_create(const Json& args, HandlerContext& context) {
  const NewProject project = project_arg(args);
  Json plan = Json::object({{"project", project.folder},
                            {"files", Json::array({project.schematic, project.board})},
                            {"layers", project.layers},
                            {"layerSetup", project.layer_setup}});
  if (args["dryRun"].is_true()) return success({{"mutated", false}, {"plan", plan}});
  plan.set("backups", write_project(project, args));
  const OpenedProject opened = open_project(project, plan, context);
  Json reply = success({{"mutated", true}});
  reply.merge(plan);
  reply.set("steps", opened.steps);
  reply.set("documentName", opened.name);
  reply.set("documentId", opened.id);
  reply.set("fabRules", recorded_fab(args));
  reply.set("_hint", kCreatedHint + how_to_draw_edge(opened.board_id));
  std::string now = fill("name the new schematic by its documentId {}, and its board by {}",
                         {opened.id.as_text(), opened.board_id.as_text()});
  if (!opened.earlier_copies.empty() && !is_linked(context, opened)) now += kNotLinked;
  tell_earlier_copies(opened.earlier_copies, opened.warnings, now, reply);
  return reply;
}

/// A design in the cloud when one is named, else the test project.
Json show_project(const Json& args, HandlerContext& context) {
  const std::string urn(trim(text_arg(args, "urn")));
  const std::string name(trim(arg_str(args, {"query", "fileName"}).value_or("")));
  return urn.empty() && name.empty() ? show_test_project(context) : show_cloud_design(urn, name, context);
}

}  // namespace

VerbTable project_verbs() {
  return {
      {.name = "make_test_project", .handler = make_test_project, .dialogs = DialogCheck::report},
      {.name = "project_create", .handler = handle_project_create, .dialogs = DialogCheck::report},
      {.name = "show_project", .handler = as_a_view<show_project>},
  };
}
