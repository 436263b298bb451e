/*
 * Builds the tour's last caption and narration from the run's record rather than from its plan
 * alone. Library and design views count when their step was planned and neither failed nor was
 * skipped, while the cloud services and the exports count by their highlights. Both texts share
 * the same test for design views, so they agree on whether a design was shown.
 */
#include "bridge/demo/closing_words.h"

#include <algorithm>
#include <vector>

#include "bridge/demo/demo_run.h"
#include "bridge/demo/texts.h"
#include "core/base/text.h"

namespace {

// Pairs the id under which the run records something with the words for the audience; the order in
// each table is the order in the caption.
struct Topic {
  const char* step;
  const char* words;
};

constexpr Topic kLibraryViews[] = {{"library", "library"}, {"symbol", "symbol"}, {"footprint", "footprint"}};
constexpr Topic kCloudServices[] = {{"datahub", "Data Hub"}, {"aps", "APS search"}, {"mcp", "MCP"}};
constexpr Topic kDesignViews[] = {{"schematic", "schematic"}, {"2d-board", "2D"}, {"3d-board", "3D"}};

// The plan is checked too, because a step that was never planned is in neither list and would
// otherwise pass as shown.
bool was_shown(const DemoRun& run, std::string_view step) {
  const auto is_among = [&](std::string_view key) {
    const Json steps = run.recorded(key);
    return std::ranges::count(steps.items(), Json(step)) > 0;
  };
  return std::ranges::count(run.plan, step, &DemoStep::id) > 0 && !is_among("failedSteps") && !is_among("skippedSteps");
}

std::vector<std::string> design_views_shown(const DemoRun& run) {
  std::vector<std::string> views;
  for (const Topic& view : kDesignViews)
    if (was_shown(run, view.step)) views.push_back(view.words);
  return views;
}

}  // namespace

std::string demo_closing_caption(const DemoRun& run) {
  const Json highlights = run.recorded("highlights");
  std::vector<std::string> shown;
  for (const Topic& view : kLibraryViews)
    if (was_shown(run, view.step)) shown.push_back(view.words);
  if (run.state.bound) shown.push_back("3D chip");
  // A cloud step that gets no answer ends like one that does, so the lists of failed steps can't
  // tell them apart; its highlight is set only on success.
  for (const Topic& service : kCloudServices)
    if (highlights.contains(service.step)) shown.push_back(service.words);
  if (const std::vector<std::string> views = design_views_shown(run); !views.empty())
    shown.push_back(fill(
        "{} in {}", {run.options.query.empty() ? "a generated project" : "your design", spoken_list(views, " and ")}));
  if (highlights.contains("exports")) shown.push_back("real exports");
  return shown.empty() ? "Tour complete." : fill(demo_text("tour", "complete"), {spoken_list(shown, ", and ")});
}

std::string demo_closing_narration(const DemoRun& run) {
  // Without a query the design was a generated project, which the narration doesn't mention.
  const bool showed_own_design = !run.options.query.empty() && !design_views_shown(run).empty();
  return fill("Fusion tour complete: {} views captured across the electronics library{}.",
              {std::to_string(run.recorded("shots").size()), showed_own_design ? " and the board design" : ""});
}
