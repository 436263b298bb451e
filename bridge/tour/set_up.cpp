// What happens before the first beat: the desktop is tidied, Fusion's window placed, and the sample library laid out.

#include <filesystem>

#include "bridge/common/leftover_documents.h"
#include "bridge/common/library_edit.h"
#include "bridge/show/sample_files.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour_run.h"
#include "core/desktop/driving.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/desktop/taskbar.h"
#include "core/system/files.h"
#include "version.h"

namespace {

// Reads names and counts from the library file itself, so the record follows whatever file is
// bundled. Names come from the first element found, counts from the whole library.
TourSample describe_sample(const std::string& path) {
  const lbr::LbrElement library = read_library_tree(path);
  // Empty when the library has no such element.
  const auto name_of_first = [&](std::string_view tag) {
    const lbr::LbrElement* element = lbr::lbr_find_deep(library, tag);
    return element ? lbr::lbr_name(*element) : "";
  };
  // Counts one tag at a time, so pads has to add two of them: 20 smd and 4 pad elements give 24.
  const auto count = [&](std::string_view tag) { return lbr::lbr_find_all_deep(library, tag).size(); };
  // The model is looked for beside the library under the same name: part.lbr goes with part.step.
  // An error while looking counts as no model, since this form of exists doesn't throw.
  const std::filesystem::path model = std::filesystem::path(path).replace_extension("step");
  std::error_code ignored;
  return {.library = path,
          .deviceset = name_of_first("deviceset"),
          .package = name_of_first("package"),
          .pins = count("pin"),
          .pads = count("smd") + count("pad"),
          .model = std::filesystem::exists(model, ignored) ? std::optional(path_text(model)) : std::nullopt};
}

// Has to come before stage_window: restoring windows after it could undo the tour's own placement.
void tidy_desktop(TourRun& run) {
  tour_panel_drain(run.tour);
  restore_fusion_windows(run.context, "leftovers");
  taskbar_badge_off(run.context);
  taskbar_progress(run.context, "none");
}

// Without a Fusion window nothing is placed, and the record gets none of the three keys.
void stage_window(TourRun& run) {
  const std::optional<MainWindow> window = find_fusion_window(run.context);
  if (!window) return;
  const Json placement = place_fusion_window(run.context, *window);
  const bool in_front = bring_fusion_to_front(run.context, window->hwnd, "the tour is starting");
  tour_record_set(
      run.tour,
      {{"placed", placement["placed"].is_true()}, {"placedAtStart", placement}, {"foregroundedAtStart", in_front}});
}

/// Empty on success, else what went wrong.
std::string stage_sample(TourRun& run) {
  const std::optional<std::string> path = demo_sample_files(run.context);
  if (!path) return "the bundled sample library is missing from this bridge install";
  run.sample = describe_sample(*path);
  const TourSample& sample = run.sample;
  tour_record_set(run.tour, {{"sample", Json::object({{"lbr", sample.library},
                                                      {"deviceset", sample.deviceset},
                                                      {"package", sample.package},
                                                      {"pins", sample.pins},
                                                      {"pads", sample.pads},
                                                      {"step", sample.model}})}});
  return {};
}

}  // namespace

// Returns what stage_sample says, so only a missing sample library is reported as a failure; a
// missing window or an unknown document list is not.
std::string tour_set_up(TourRun& run) {
  tour_record_set(run.tour, {{"bridgeVersion", kVersion}});
  tidy_desktop(run);
  const std::size_t stale = close_leftovers(run.context).size();
  if (!run.tour.stop_requested) stage_window(run);
  // Counted after the leftovers are closed, so docsBefore doesn't include those. When no list
  // comes back, the count is 0.
  const std::size_t open = list_open_documents(run.context.addin_call()).value_or(Json::Array()).size();
  tour_record_set(run.tour, {{"staleDocsClosed", stale}, {"docsBefore", open}});
  if (!run.design.urn) run.hub_search = hub_search_thread(run.context, run.design.name);
  return stage_sample(run);
}
