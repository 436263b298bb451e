// The tour's steps on a design: getting one, its three views, and exports. None ends the tour.

#include "bridge/common/design_views.h"
#include "bridge/common/document_names.h"
#include "bridge/common/front_document.h"
#include "bridge/demo/steps.h"
#include "bridge/documents/test_project.h"
#include "bridge/opening/cloud_files.h"
#include "core/base/names.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr double kOpenSeconds = 170, kBetweenLooks = 5;
constexpr std::size_t kErrorChars = 120;

void record_failed(const DemoRun& run, const DemoStep& step, const std::string& why) {
  run.append("failedSteps", step.id);
  run.warn(fill("{}: {}", {step.id, why}));
}

DemoStepEnd without_design(DemoRun& run, const DemoStep& step, const std::string& why) {
  run.state.design_failed = true;
  record_failed(run, step, why);
  run.record({{"designOpenFailed", true}});
  return {};
}

DemoStepEnd with_design(DemoRun& run, const DemoStep& step, const std::string& name) {
  run.state.design = name;
  sleep_secs(3);
  demo_step_screenshot(run, step);
  return {};
}

/// The tour's own library is in front until the design comes, and its name holds words such as "demo".
bool is_design_asked_for(const FrontDocument& front, const std::string& query) {
  return contains(lower(front.name), lower(query)) && !front.is_in_library_editor();
}

const char* view_command(std::string_view step_id) {
  return step_id == "schematic" ? "show_schematic" : step_id == "2d-board" ? "show_2d_board" : "show_3d_board";
}

/// Exports take whatever is in front, and the user may have gone to a design of their own.
/// Empty when that is the tour's 3D board now, or the tour never got to a design; else why it isn't.
std::string bring_3d_board_back(DemoRun& run) {
  if (run.state.design_failed) return "there is no design to export";
  const std::string& design = run.state.design;
  const FrontDocument front = front_document(run.context);
  if (design.empty() || (front.product_type == "DesignProductType" && glob_match(front.name, design))) return {};
  const Json answer =
      activate_electronics_design(run.context, "show_3d_board", Json::object({{"documentName", design}}));
  return answer["success"].is_true() ? "" : demo_error_excerpt(answer, kErrorChars);
}

}  // namespace

DemoStepEnd demo_make_project(DemoRun& run, const DemoStep& step) {
  demo_wait_addin(run.context);
  const Json answer = make_test_project(Json::object({{"libraryPath", run.state.library_path}}), run.context);
  if (!answer["success"].is_true()) return without_design(run, step, demo_error_excerpt(answer, kErrorChars));
  return with_design(run, step, path_text(std::filesystem::path(answer["brdPath"].as_text()).stem()));
}

DemoStepEnd demo_open_design(DemoRun& run, const DemoStep& step) {
  const std::string& query = run.options.query;
  demo_wait_addin(run.context);
  handle_open_cloud_file(Json::object({{"fileName", query}, {"wait", false}}), run.context);
  for (const double deadline = now_secs() + kOpenSeconds; now_secs() < deadline; sleep_secs(kBetweenLooks))
    if (const FrontDocument front = front_document(run.context); is_design_asked_for(front, query))
      return with_design(run, step, front.name);
  return without_design(run, step, fill("{} never became the active document within 170s", {py_str_literal(query)}));
}

DemoStepEnd demo_show_design(DemoRun& run, const DemoStep& step) {
  if (run.state.design_failed) {
    run.append("failedSteps", step.id);
    return {.worked = false};
  }
  if (step.id != "schematic" && run.options.query.empty()) testproject_open(run.context);
  // By its name: the user may have gone to a design of their own since.
  Json args = Json::object();
  if (!run.state.design.empty()) args.set("documentName", run.state.design);
  const Json answer = show_electronics_with_screenshot(run.context, view_command(step.id), args);
  if (!answer["success"].is_true()) {
    record_failed(run, step, demo_error_excerpt(answer, kErrorChars));
    return {};
  }
  sleep_secs(2);
  demo_step_screenshot(run, step);
  return {};
}

DemoStepEnd demo_export_design(DemoRun& run, const DemoStep& step) {
  demo_wait_addin(run.context);
  if (const std::string problem = bring_3d_board_back(run); !problem.empty()) {
    run.warn(fill("{}: {}", {step.id, problem}));
    return {.worked = false};
  }
  const std::string folder = path_text(run.context.host().temp_dir() / "fusion-tour-exports");
  const std::string name = run.state.deviceset.empty() ? "tour" : local_file_name(run.state.deviceset);
  Json formats = Json::array();
  for (const std::string_view extension : {"step", "stl"}) {
    const std::string command = fill("export_{}", {extension});
    const Json answer =
        run.context.addin(command, Json::object({{"outputPath", fill("{}/{}.{}", {folder, name, extension})},
                                                 {"documentName", run.state.design}}));
    if (answer["success"].is_true())
      formats.push_back(upper(extension));
    else
      run.warn(fill("{}: {}", {command, demo_error_excerpt(answer, 80)}));
  }
  if (formats.empty()) return {};
  const Json also = Json::array(
      {"F3D", "GLB", "3MF", "IGES", "SAT", "DXF", "DWG", "OBJ", "FBX", "SKP", "USDZ", "gerbers", "BOM", "CPL"});
  demo_highlight(run, "exports", Json::object({{"formats", formats}, {"dir", folder}, {"also", also}}));
  demo_step_screenshot(run, step);
  return {};
}
