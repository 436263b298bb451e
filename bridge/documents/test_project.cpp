#include "bridge/documents/test_project.h"

#include "bridge/boards/board_files.h"
#include "bridge/opening/local_designs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/desktop/screenshots.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "designs/test_project.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/listing.h"
#include "os-win/os_host.h"
#include "os-win/programs.h"

namespace fs = std::filesystem;
using designs::ProjectPart;
using lbr::LbrElement;

namespace {

constexpr int kPolls = 10;
constexpr double kBetweenDocuments = 2;
constexpr int kReopenPolls = 6;
constexpr std::size_t kLongestName = 40;
constexpr std::string_view kEstimate = "make_test_project";
constexpr std::string_view kSampleResistor = "0603WAF3300T5E";
constexpr const char* kTestProjectOpenedHint =
    "Test project opened as TWO documents (board instantiated with placed parts, schematic as its drawn sheet) "
    "via the dialog-free Document.newDesignFromLocal path. The SCHEMATIC opened last and is active: before "
    "fusion_show_2d_board or fusion_show_3d_board, bring the board to the front with fusion_activate_document "
    "{name: brdDocumentId}. Generated from NOTHING but the component's .lbr - no cloud, no sign-in.";

/// The one that the caller names, else the library's first.
std::string component_meant(const LbrElement& library, const std::string& asked) {
  if (!asked.empty()) return asked;
  const std::vector<std::string> components = lbr::lbr_list_library(library).devicesets;
  if (components.empty()) throw lbr::LbrError::refused("no deviceset found in the library");
  return components.front();
}

/// In a library with one footprint any 3D package is that footprint's, even one that names none.
std::string urn3d(const LbrElement& library, const designs::DevicesetParts& parts) {
  const std::string urn = designs::package_wip_urn(library, lbr::lbr_name(*parts.package));
  if (!urn.empty() || lbr::lbr_find_all_deep(library, "package").size() != 1) return urn;
  for (const LbrElement* package3d : lbr::lbr_find_all_deep(library, "package3d"))
    if (const std::string& any = lbr::lbr_attr_text(package3d->attributes, "wip_urn"); !any.empty()) return any;
  return {};
}

/// The resistor that lies beside the program.
std::optional<LbrElement> sample_resistor_library() {
  const std::string name(kSampleResistor);
  const FileText file = read_file(program_folder() / "resources" / "samples" / (name + ".lbr"));
  if (!file) return std::nullopt;
  try {
    LbrElement library = lbr::lbr_parse_to_read(to_utf8(file.text));
    designs::deviceset_parts(library, name);
    return library;
  } catch (const lbr::LbrError&) {
    return std::nullopt;
  }
}

ProjectPart series_resistor(const std::optional<LbrElement>& sample, const fs::path& settings_dir) {
  if (!sample) {
    const LbrElement& generated = designs::generated_resistor_library();
    return {designs::deviceset_parts(generated, "ZURNR"), generated, "zurndemo", {}};
  }
  const Json urns = read_json_file(settings_dir / "r3d-urn.json").value_or(Json());
  return {designs::deviceset_parts(*sample, std::string(kSampleResistor)), *sample, "zurn-resistor",
          text_member(urns, kSampleResistor)};
}

ActivityBanner show_banner(const std::string& deviceset, HandlerContext& context) {
  return ActivityBanner(context, fill("Generating a test project around {}", {deviceset}),
                        "a schematic and a board from EAGLE source, then Fusion imports both",
                        timing_eta_known(context.settings_dir(), kEstimate));
}

struct Generated {
  std::string deviceset, device, footprint;
  designs::TestProject documents;
};

/// Throws LbrError when the library lacks something.
Generated generate(const std::string& path, const std::string& library_text, const Json& args,
                   HandlerContext& context) {
  const LbrElement library = lbr::lbr_parse_to_read(to_utf8(library_text));
  const std::string deviceset = component_meant(library, text_arg(args, "deviceset"));
  const designs::DevicesetParts parts = designs::deviceset_parts(library, deviceset, arg_str(args, "device"));
  const ProjectPart part{parts, library, project_library_name(path), urn3d(library, parts)};
  std::optional<LbrElement> sample;
  std::optional<ProjectPart> resistor;
  if (args["withResistor"].is_true()) {
    sample = sample_resistor_library();
    resistor.emplace(series_resistor(sample, context.settings_dir()));
  }
  return {deviceset, parts.device, lbr::lbr_name(*parts.package),
          designs::test_project_documents(part, resistor, !args["silkLabels"].is_false())};
}

struct ProjectFile {
  const char* kind;
  std::string path;
  Json id = {};  // of its document, once that is open
};

struct ProjectFiles {
  std::string name;
  ProjectFile schematic, board;
};

ProjectFiles project_files(const std::string& deviceset, HandlerContext& context) {
  const std::string name = "ZURN-TEST-" + first_chars(file_word(deviceset), kLongestName);
  const std::string stem = path_text(context.host().temp_dir() / "zurn-fusion-wrap" / name);
  return {name, {"schematic", stem + ".sch"}, {"board", stem + ".brd"}};
}

std::string add_in_error(const LocalDesign& design, std::size_t length) {
  return design.error.empty() ? "None" : first_chars(design.error, length);
}

/// Opens the board, then the schematic; the failure's answer when one doesn't come up.
std::optional<Json> open_project(ProjectFiles& files, Json& steps, HandlerContext& context) {
  for (ProjectFile* file : {&files.board, &files.schematic}) {
    const LocalDesign design = open_local_design(context, file->path, kPolls, FileIs::made_anew);
    file->id = design.id;
    const bool is_open = !design.id.is_null();
    steps.push_back(fill("{} open: {}", {file->kind, is_open ? "ok" : "FAILED: " + add_in_error(design, 80)}));
    if (!is_open)
      return Json::object({{"success", false},
                           {"schPath", files.schematic.path},
                           {"brdPath", files.board.path},
                           {"error", fill("{} open failed: {}", {file->kind, add_in_error(design, 150)})},
                           {"data", Json::object({{"steps", steps}})}});
    sleep_secs(kBetweenDocuments);
  }
  return std::nullopt;
}

}  // namespace

Json make_test_project(const Json& args, HandlerContext& context) {
  const double started = now_secs();
  const std::optional<std::string> path = arg_path(args, "libraryPath");
  if (!path) {
    Json reply = plain_failure("libraryPath (.lbr, Windows path) required.");
    reply.set("_hint", "Stage the component page's .lbr onto the box first (send_files).");
    return reply;
  }
  const FileText file = read_file(*path);
  if (!file) return plain_failure(fill("could not read {}: {}", {*path, file.problem}));

  Generated project;
  try {
    project = generate(*path, file.text, args, context);
  } catch (const lbr::LbrError& error) {
    return plain_failure(error.what());
  }
  const auto& [deviceset, device, footprint, documents] = project;
  const ActivityBanner banner = show_banner(deviceset, context);
  ProjectFiles files = project_files(deviceset, context);
  std::string problem = write_file(files.schematic.path, documents.schematic);
  if (problem.empty()) problem = write_file(files.board.path, documents.board);
  if (!problem.empty()) return failure("write_failed", problem);
  Json steps = Json::array();
  if (const std::optional<Json> failed = open_project(files, steps, context)) return *failed;

  prefs_set(context.settings_dir(), "testProject",
            Json::object({{"sch", files.schematic.path}, {"brd", files.board.path}, {"docBase", lower(files.name)}}));
  timing_record(context.settings_dir(), kEstimate, now_secs() - started);
  return success({{"documentId", files.board.id},
                  {"schPath", files.schematic.path},
                  {"brdPath", files.board.path},
                  {"schDocumentId", files.schematic.id},
                  {"brdDocumentId", files.board.id},
                  {"deviceset", deviceset},
                  {"device", device},
                  {"footprint", footprint},
                  {"steps", steps},
                  {"circuit", fill(args["withResistor"].is_true() ? "R1 (330) in series with {}; VCC/GND stubs"
                                                                  : "JUST {} on a small board (solo demo layout)",
                                   {deviceset})},
                  {"_hint", kTestProjectOpenedHint}});
}

std::optional<Json> testproject_last(const fs::path& settings_dir) {
  std::optional<Json> project = prefs_get(settings_dir, "testProject");
  return project && (*project)["brd"].is_text() ? project : std::nullopt;
}

Json show_test_project(HandlerContext& context) {
  const std::optional<Json> project = testproject_last(context.settings_dir());
  if (!project)
    return plain_failure("query (cloud design name) or urn required - or run fusion_make_test_project first.");
  const LocalDesign design = open_local_design(context, (*project)["brd"].as_text(), kReopenPolls, FileIs::earlier);
  const bool opened = !design.id.is_null();
  Json reply = Json::object({{"success", opened},
                             {"view", "project"},
                             {"document", (*project)["docBase"]},
                             {"documentId", design.id},
                             {"source", "generated test project"}});
  if (!opened) {
    reply.set("error", "could not activate the test project's board document");
    return reply;
  }
  const Json picture = screenshot_fusion(context);
  const std::optional<std::string> saved = opt_text_member(picture, {"savedTo", "localSafePath"});
  if (picture["success"].is_true() && saved) reply.set("screenshot", *saved);
  return reply;
}
