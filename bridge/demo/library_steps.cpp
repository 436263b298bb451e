// The tour's steps on the sample part: its library, its three views and its 3D chip.

#include <filesystem>

#include "bridge/common/library_edit.h"
#include "bridge/demo/shots.h"
#include "bridge/demo/steps.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/show/sample_files.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/library_view.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/document_closing.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/error.h"
#include "lbr/listing.h"
#include "os-win/os_host.h"

namespace {

namespace fs = std::filesystem;

// Limits the bind problem quoted in the tour's warning. The record's `bind` entry holds the
// answer's own error uncut.
constexpr std::size_t kProblemChars = 200;

// The overload with an error_code doesn't throw for a path that is missing or can't be examined;
// such a path counts as no file.
bool is_file(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

// Takes its argument by value because replace_extension changes the path in place: "a/part.lbr"
// gives "a/part.step". The result need not exist, so callers test it with is_file.
fs::path model_beside(fs::path library) { return library.replace_extension("step"); }

/// Empty on success, else what went wrong.
std::string copy_over(const fs::path& from, const fs::path& to) {
  // A failed read is reported with the source path; after a good one the result of the write is
  // the answer.
  const FileText file = read_file(from);
  return file ? write_file_copy(to, file.text) : fill("{} can't be read: {}", {path_text(from), file.problem});
}

/// The tour binds a chip into its library and closes it unsaved, so the caller's own is only ever read.
DemoStepEnd stage_own_library(DemoRun& run) {
  const std::string& own = run.options.own_library;
  if (!is_file(own)) return {.error = fill("sampleLbr not found on this machine: {}", {own})};
  // The demo's id is part of the folder, so tours with different ids don't share a working copy.
  const fs::path copy = run.context.host().temp_dir() / "zurn-fusion-wrap" / run.demo_id / "ZurnDemoSample.lbr";
  std::string problem = copy_over(own, copy);
  // The STEP model is optional: without one staging succeeds, and bind_chip reports it later.
  // Testing `problem` first keeps a failed library copy from being overwritten by the result of
  // the second copy.
  if (problem.empty() && is_file(model_beside(own))) problem = copy_over(model_beside(own), model_beside(copy));
  if (!problem.empty()) return {.error = fill("sampleLbr could not be copied: {}", {problem})};

  const std::vector<std::string> devicesets = list_library_file(own).devicesets;
  // From here on the steps open, list and bind this path. The caller's own path survives only in
  // the record, as `sampleLbr`.
  run.state.library_path = path_text(copy);
  // Of several device sets the first is toured. "UNKNOWN" isn't empty, so name_in_view won't fall
  // back to kSampleDeviceset for a library that isn't the bundled one.
  run.state.deviceset = devicesets.empty() ? "UNKNOWN" : devicesets.front();
  run.record({{"sampleLbr", own}, {"deviceset", run.state.deviceset}, {"workingCopy", run.state.library_path}});
  return {};
}

Json open_library(DemoRun& run) {
  return handle_open_lbr(Json::object({{"filePath", run.state.library_path}}), run.context);
}

/// The part's name stands for its symbol or footprint only where it has a single one. Of several, the first is shown.
std::string name_in_view(const DemoRun& run, std::string_view view) {
  const std::string part = run.state.deviceset.empty() ? std::string(kSampleDeviceset) : run.state.deviceset;
  if (view == "dev") return part;
  // With gate_symbols holding "R" -> {"R-US", "R-EU"}, the view "sym" of part "R" gives "R-US". A
  // part that isn't listed, or has an empty list, keeps its own name.
  const lbr::LbrListing library = list_library_file(run.state.library_path);
  const auto& by_part = view == "sym" ? library.gate_symbols : library.device_packages;
  const auto names = by_part.find(part);
  return names == by_part.end() || names->second.empty() ? part : names->second.front();
}

/// The path of the picture that was taken of the chip; nothing without one.
std::optional<std::string> picture_of_chip(const Json& answer) {
  for (const Json& picture : answer["screenshots"].items())
    if (picture["stage"] == Json("after") && picture["path"].is_text()) return picture["path"].as_text();
  return std::nullopt;
}

// Read `problem` only while `bound` is false: after a successful bind it can still hold the
// fallback text "no part was bound".
struct Binding {
  bool bound = false;
  std::string problem = {};  // why it isn't
  bool captured = false;
};

Binding bind_chip(DemoRun& run, const DemoStep& step) {
  const std::string& library = run.state.library_path;
  const std::vector<std::string> packages = list_library_file(library).packages;
  // Both checks come before the wait for the add-in, so a library that can't be bound costs no
  // waiting time.
  if (!is_file(model_beside(library))) return {.problem = "no STEP staged"};
  if (packages.empty()) return {.problem = "the library has no footprint"};

  // The result is dropped on purpose of the flow: if the add-in stays silent, the build is still
  // tried and its answer supplies the problem.
  demo_wait_addin(run.context);
  const Json part = Json::object(
      {{"package", packages.front()}, {"lbrPath", library}, {"modelPath", path_text(model_beside(library))}});
  // Input and output are the same file, so the chip lands in the library that demo_make_chip opens
  // again. Only the first footprint is bound.
  const Json answer = build_library_3d_worker(
      run.context,
      Json::object({{"lbrPath", library}, {"parts", Json::array({part})}, {"outLbrPath", library}, {"capture", true}}),
      {});
  // Success alone isn't enough: an answer with success and 0 parts bound counts as not bound, and
  // leads to the package generator.
  const bool bound = answer["success"].is_true() && answer["partsBound"].as_int() > 0;
  run.record(
      {{"bind", Json::object({{"success", bound}, {"partsBound", answer["partsBound"]}, {"error", answer["error"]}})}});
  // The picture is kept whether or not the bind succeeded; `captured` then spares demo_make_chip a
  // second one.
  const std::optional<std::string> picture = picture_of_chip(answer);
  if (picture) run.append("shots", demo_shot(step.label, *picture));
  return {.bound = bound,
          .problem = text_member(answer, "error", text_member(answer["parts"][0], "error", "no part was bound")),
          .captured = picture.has_value()};
}

void show_package_generator(DemoRun& run, const DemoStep& step) {
  HandlerContext& context = run.context;
  const Json opened = open_library(run);
  // If opening failed, its answer stands in for the missing activation, so the one test below
  // covers both failures.
  const Json entered = opened["success"].is_true()
                           ? require_library_active(context, run.state.library_path, opened["data"]["documentId"])
                           : opened;
  if (!entered["success"].is_true()) {
    // The failure goes into the record instead of a DemoStepEnd, so the tour continues with the
    // next step.
    run.append("failedSteps", step.id);
    return;
  }
  sleep_secs(3);
  const Json design = document_opened_by(context, entered);
  // The picture has to come before the "finish" command, which ends the environment that it is
  // meant to show.
  demo_step_screenshot(run, step);
  in_package_environment(context, generator_of(entered), "finish");
  sleep_secs(2);
  dismiss_blocking_dialogs(Json::object(), context);
  close_unless_work(context, design, context.addin_call());
  sleep_secs(1);
}

}  // namespace

DemoStepEnd demo_stage_library(DemoRun& run, const DemoStep&) {
  // Both branches fill `library_path` and `deviceset`, which the library, view and chip steps
  // read, so this step has to run before them.
  if (!run.options.own_library.empty()) return stage_own_library(run);
  const std::optional<std::string> sample = demo_sample_files(run.context);
  if (!sample) return {.error = "bundled sample library missing from the bridge install"};
  run.state.library_path = *sample;
  run.state.deviceset = kSampleDeviceset;
  run.record({{"sampleLbr", *sample}, {"deviceset", kSampleDeviceset}});
  return {};
}

DemoStepEnd demo_open_library(DemoRun& run, const DemoStep& step) {
  const Json answer = open_library(run);
  // An error in the returned DemoStepEnd ends the whole tour, since the part's views need this
  // library.
  if (!answer["success"].is_true()) return {.error = fill("open_lbr: {}", {text_member(answer, "error", "None")})};
  demo_step_screenshot(run, step);
  return {};
}

DemoStepEnd demo_show_part(DemoRun& run, const DemoStep& step) {
  // The code chosen here goes both to name_in_view, to pick the name, and to show_library_view, so
  // the two must understand the same three codes. An id other than "symbol" or "footprint" gives
  // "dev".
  const char* view = step.id == "symbol" ? "sym" : step.id == "footprint" ? "pac" : "dev";
  const Json answer = show_library_view(run.context, name_in_view(run, view), view, run.state.library_path);
  if (!answer["success"].is_true()) return {.error = text_member(answer, "error", "None")};
  // A view that was shown without a picture still counts as a success; it just adds no shot.
  if (answer["screenshot"].is_text()) run.append("shots", demo_shot(step.label, answer["screenshot"].as_text()));
  return {};
}

DemoStepEnd demo_make_chip(DemoRun& run, const DemoStep& step) {
  const Binding binding = bind_chip(run, step);
  // Kept in the run's state because the step engine later picks the caption of the "3d-board" step
  // by it.
  run.state.bound = binding.bound;
  run.record({{"bound3d", binding.bound}});
  if (!binding.bound) {
    run.warn(fill("3D bind did not complete ({}); showing the package generator instead",
                  {first_chars(binding.problem, kProblemChars)}));
    show_package_generator(run, step);
    return {};
  }
  demo_wait_addin(run.context);
  // The bind wrote to the library file, so it is opened again. A failure here doesn't end the
  // tour.
  open_library(run);
  if (!binding.captured) demo_step_screenshot(run, step);
  return {};
}
