// The tour's steps on a design: getting one, its three views, and exports. None ends the tour.

#include "bridge/common/design_views.h"
#include "bridge/demo/steps.h"
#include "bridge/documents/test_project.h"
#include "bridge/opening/cloud_designs.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

constexpr std::size_t kErrorChars = 120;

// Leaves two traces: the id among the failed steps, and the reason as a warning that starts with
// the id.
void record_failed(const DemoRun& run, const DemoStep& step, const std::string& why) {
  run.append("failedSteps", step.id);
  run.warn(fill("{}: {}", {step.id, why}));
}

// Leaves the state alone. Unless an earlier try got a design, its ids are still null, by which the
// views and the export notice that there is nothing to show.
DemoStepEnd without_design(DemoRun& run, const DemoStep& step, const Json& answer) {
  record_failed(run, step, demo_error_excerpt(answer, kErrorChars));
  run.record({{"designOpenFailed", true}});
  return {};
}

// Keeps the ids for the later steps: two different ones for a generated project, the same one
// twice for a cloud design. Fusion then gets three seconds to draw before the screenshot.
DemoStepEnd with_design(DemoRun& run, const DemoStep& step, const Json& schematic, const Json& board) {
  run.state.schematic = schematic;
  run.state.board = board;
  sleep_secs(3);
  demo_step_screenshot(run, step);
  return {};
}

// Whatever isn't one of the two named ids counts as the 3D board, so a new view needs a line here.
const char* view_command(std::string_view step_id) {
  if (step_id == "schematic") return "show_schematic";
  if (step_id == "2d-board") return "show_2d_board";
  return "show_3d_board";
}

/// Writes the board as STEP and STL; the names of the formats that came out.
Json export_board(DemoRun& run, const std::string& folder) {
  // Without a deviceset the files are tour.step and tour.stl.
  const std::string name = run.state.deviceset.empty() ? "tour" : local_file_name(run.state.deviceset);
  Json formats = Json::array();
  for (const std::string_view extension : {"step", "stl"}) {
    // For "step" this gives the command export_step, a path ending in .step and, if it works, the
    // format STEP. A format that fails leaves a warning, and the other one is still tried.
    const std::string command = fill("export_{}", {extension});
    const std::string path = fill("{}/{}.{}", {folder, name, extension});
    const Json answer =
        run.context.addin(command, Json::object({{"outputPath", path}, {"documentName", run.state.board}}));
    if (answer["success"].is_true())
      formats.push_back(upper(extension));
    else
      run.warn(fill("{}: {}", {command, demo_error_excerpt(answer, 80)}));
  }
  return formats;
}

}  // namespace

// Builds on the library and deviceset that earlier steps left in the state, so it has to come
// after them.
DemoStepEnd demo_make_project(DemoRun& run, const DemoStep& step) {
  demo_wait_addin(run.context);
  const Json answer = make_test_project(
      Json::object({{"libraryPath", run.state.library_path}, {"deviceset", run.state.deviceset}}), run.context);
  if (!answer["success"].is_true()) return without_design(run, step, answer);
  return with_design(run, step, answer["schDocumentId"], answer["brdDocumentId"]);
}

// Planned only when there is a query, so the file name isn't empty here.
DemoStepEnd demo_open_design(DemoRun& run, const DemoStep& step) {
  demo_wait_addin(run.context);
  const Json answer = handle_open_cloud_file(Json::object({{"fileName", run.options.query}}), run.context);
  if (!answer["success"].is_true()) return without_design(run, step, answer);
  const Json& design = answer["data"]["documentId"];
  return with_design(run, step, design, design);
}

// Serves all three views; those other than the schematic go by the board's id. After a cloud
// design both ids are the same until the 2D board has been shown. Then the board has its own id,
// which the 3D view and the export use, while the schematic keeps that of the whole design.
DemoStepEnd demo_show_design(DemoRun& run, const DemoStep& step) {
  const Json& design = step.id == "schematic" ? run.state.schematic : run.state.board;
  // Only the id is noted, without a warning: a failed attempt to get the design has already left
  // one.
  if (design.is_null()) {
    run.append("failedSteps", step.id);
    return {.worked = false};
  }
  const Json answer =
      show_electronics_with_screenshot(run.context, view_command(step.id), Json::object({{"documentName", design}}));
  if (!answer["success"].is_true()) {
    record_failed(run, step, demo_error_excerpt(answer, kErrorChars));
    return {};
  }
  // From now on the board itself is meant, not the cloud design that holds it.
  if (step.id == "2d-board") run.state.board = answer["data"]["documentId"];
  sleep_secs(2);
  demo_step_screenshot(run, step);
  return {};
}

// Failures here become warnings only and don't enter the failed steps.
DemoStepEnd demo_export_design(DemoRun& run, const DemoStep& step) {
  if (run.state.board.is_null()) {
    run.warn(fill("{}: there is no design to export", {step.id}));
    return {.worked = false};
  }
  demo_wait_addin(run.context);
  // The exports are of the 3D board, so it is brought up first. If it doesn't come, no export is
  // tried.
  const Json shown = run.context.addin("show_3d_board", Json::object({{"documentName", run.state.board}}));
  if (!shown["success"].is_true()) {
    run.warn(fill("{}: {}", {step.id, demo_error_excerpt(shown, kErrorChars)}));
    return {.worked = false};
  }
  const std::string folder = path_text(run.context.host().temp_dir() / "fusion-tour-exports");
  const Json formats = export_board(run, folder);
  // Both formats failed and have left their warnings, so there is nothing to highlight.
  if (formats.empty()) return {};
  // These are only named to the audience as further formats; the step itself writes none of them.
  const Json also = Json::array(
      {"F3D", "GLB", "3MF", "IGES", "SAT", "DXF", "DWG", "OBJ", "FBX", "SKP", "USDZ", "gerbers", "BOM", "CPL"});
  demo_highlight(run, "exports", Json::object({{"formats", formats}, {"dir", folder}, {"also", also}}));
  demo_step_screenshot(run, step);
  return {};
}
