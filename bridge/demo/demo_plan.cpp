/*
 * Reads the arguments of a call into options and turns these into the ordered steps of a tour,
 * each with an estimate in seconds. One table holds all steps in their usual order, and a
 * condition in each row decides whether the step is taken. The electronics preset then picks from
 * what is left and puts it into an order of its own.
 */
#include "bridge/demo/demo_plan.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "bridge/demo/texts.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/records/timings.h"

namespace {

// The cloud and the generated design exclude each other: a query selects the first, its absence
// the second, so a plan has at most one step that gets a design.
enum class When { always, cold_start, design, cloud_design, generated_design };

struct StepRow {
  const char* id;
  const char* label;
  double typical_seconds;
  When when = When::always;
};

// The order of the rows is the order of the tour. The design steps compare some of these ids as
// text, so a changed id has to be changed there too.
constexpr StepRow kSteps[] = {
    {"launch", "Starting Fusion (cold start)", 120, When::cold_start},
    {"stage", "Staging the sample library", 3},
    {"library", "Opening the electronics library", 35},
    {"symbol", "Symbol: full pinout in the symbol editor", 8},
    {"footprint", "Footprint: pads + layers in the footprint editor", 8},
    {"device", "Component view: symbol + package mapping", 8},
    {"3d-package", "3D chip: minted from the STEP, saved to your hub, bound into the library", 150},
    {"datahub", "Data Hub: your cloud projects through the add-in", 10},
    {"aps", "APS cloud search: ~2s indexed lookups", 8},
    {"mcp", "MCP: Autodesk's own AI server (and its limits)", 10},
    {"open-design", "Opening the cloud electronics design", 150, When::cloud_design},
    {"make-project", "Generating + importing a test project around the sample part", 60, When::generated_design},
    {"schematic", "Schematic view", 12, When::design},
    {"2d-board", "2D board layout", 12, When::design},
    {"3d-board", "3D board", 20, When::design},
    {"exports", "Exporting: STEP + STL (of a dozen formats)", 25, When::design},
};

/// The electronics preset. Its component view comes after the chip, so that it shows the chip too.
constexpr std::array<std::string_view, 12> kDemoStageNames = {"launch",      "stage",      "library",  "symbol",
                                                              "footprint",   "3d-package", "device",   "make-project",
                                                              "open-design", "schematic",  "2d-board", "3d-board"};

bool is_wanted(When when, const DemoOptions& options, bool cold_start) {
  switch (when) {
    case When::always: return true;
    case When::cold_start: return cold_start;
    case When::design: return options.include_design;
    case When::cloud_design: return options.include_design && !options.query.empty();
    case When::generated_design: return options.include_design && options.query.empty();
  }
  // Reached only by a value that is no enumerator. As the switch has no default, a compiler can
  // warn about a new condition that was forgotten.
  return false;
}

std::uint64_t demo_step_estimate(const StepRow& row, const std::filesystem::path& settings_dir) {
  const double seconds = timing_estimate_or(settings_dir, row.id, row.typical_seconds).first;
  // A negative number is raised to 0 before the conversion, which would otherwise make it huge:
  // 7.5 gives 8, and -2 gives 0.
  return static_cast<std::uint64_t>(std::max(0LL, std::llround(seconds)));
}

// Goes by the preset's order and passes over ids that the conditions have ruled out. With Fusion
// running and a query given, "launch" and "make-project" drop out and 10 of the 12 steps remain.
DemoPlan electronics_steps(const DemoPlan& all) {
  DemoPlan plan;
  for (const std::string_view id : kDemoStageNames)
    if (const auto step = std::ranges::find(all, id, &DemoStep::id); step != all.end()) plan.push_back(*step);
  return plan;
}

/// A number is no path.
std::string own_library(const Json& args) {
  // A value of another type is reported as ignored, while a missing one is fine. Backslashes
  // become slashes, so C:\parts\a.lbr is kept as C:/parts/a.lbr.
  const Json& path = args["sampleLbr"];
  if (!path.is_text() && !path.is_null()) ignore_argument("sampleLbr", path);
  return replace_all(path.as_text(), "\\", "/");
}

}  // namespace

DemoOptions demo_options(const Json& args) {
  return {.include_design = flag_arg(args, "includeDesign", true),
          .query = text_arg(args, "query"),
          .own_library = own_library(args),
          .electronics_only = !word_arg(args, "preset", {"electronics"}).empty(),
          .remote = flag_arg(args, "remote"),
          .foreground = flag_arg(args, "foreground"),
          .captions = flag_arg(args, "captions", true)};
}

// The plan is never empty, since "stage" is taken under all options and belongs to the preset too.
// The tour's first record relies on that.
DemoPlan demo_plan(const DemoOptions& options, bool cold_start, const std::filesystem::path& settings_dir) {
  DemoPlan plan;
  for (const StepRow& row : kSteps)
    if (is_wanted(row.when, options, cold_start))
      plan.push_back({row.id, row.label, demo_step_estimate(row, settings_dir)});
  return options.electronics_only ? electronics_steps(plan) : plan;
}

// With the typical seconds of the table, a tour without a query on a running Fusion adds up to
// 369.
std::uint64_t demo_plan_seconds(const DemoPlan& plan) {
  std::uint64_t seconds = 0;
  for (const DemoStep& step : plan) seconds += step.estimate_seconds;
  return seconds;
}

std::optional<std::string> demo_step_caption(std::string_view id) {
  const Texts captions = demo_texts("captions");
  return captions.contains(id) ? std::optional(captions[id].text()) : std::nullopt;
}
