/*
 * Turns a caller's JSON arguments into a MintRequest whose fields need no further checks by their
 * reader. The constructor fills the text fields first, refuses empty paths, and only then reads
 * the placement, so a missing path is reported ahead of a bad placement. read_placement gets both
 * of its triples from placement_vec3, which outside callers can use as well.
 */
#include "bridge/packages3d/mint_request.h"

#include <algorithm>
#include <cmath>

#include "bridge/common/refusal.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/packages3d/work_folder.h"
#include "core/base/arguments.h"
#include "core/base/text.h"

namespace {

constexpr const char* kInvalid = "invalid_placement";

// Passes null, 1 and [1, 1, 1]; [1, 1, 2] or a list of two is refused by read_placement.
bool is_authored_size(const Json& scale) {
  const auto is_one = [](const Json& factor) { return factor.as_double() == 1; };
  return scale.is_null() || is_one(scale) ||
         (scale.is_array() && scale.size() == 3 && std::ranges::all_of(scale.items(), is_one));
}

// The result holds only the two triples. The units needn't be kept, since anything but mm and
// degrees is refused here.
Json read_placement(const Json& given) {
  if (given.is_null()) return {};
  if (!given.is_object()) refuse(kInvalid, package_text("placement", "no_object"));
  Json placement = Json::object();
  for (const char* key : {"translation", "rotation"}) placement.set(key, placement_vec3(given, key));
  if (!is_authored_size(given["scale"])) refuse("unsupported_scale", package_text("placement", "scaled"));
  if (const std::string units = text_arg(given, "units", "mm"); units != "mm")
    refuse(kInvalid, fill("placement.units must be mm (got {})", {units}));
  if (const std::string units = text_arg(given, "rotationUnits", "deg"); units != "deg" && units != "degrees")
    refuse(kInvalid, fill("placement.rotationUnits must be deg (got {})", {units}));
  return placement;
}

/// Without apostrophes, and without the extension that `file_name` adds.
std::string read_document_name(const Json& args, const std::string& model) {
  // Without a fileName, "parts/R_4k7.step" gives "R_4k7_3d".
  const std::string given = text_arg(args, "fileName");
  return replace_all(replace_all(given.empty() ? name_before_extension(model) + "_3d" : given, "'", ""), ".f3d", "");
}

}  // namespace

Json placement_vec3(const Json& placement, std::string_view key) {
  const Json& given = placement[key];
  if (given.is_null()) return Json::array({0.0, 0.0, 0.0});
  if (!given.is_array() || given.size() != 3)
    refuse(kInvalid, fill("placement.{} must be an array of three finite numbers", {key}));
  Json numbers = Json::array();
  for (const Json& number : given.items()) {
    // The numbers read so far are as many as this one's index, so a bad second entry is reported
    // as placement.rotation[1].
    if (!number.is_number() || !std::isfinite(number.as_double()))
      refuse(kInvalid, fill("placement.{}[{}] must be a finite number", {key, std::to_string(numbers.size())}));
    numbers.push_back(number.as_double());
  }
  return numbers;
}

// Members are initialized in the order in which the struct declares them. `model` has to stay
// declared before `document_name`, which is derived from it. `orient` is switched off only by an
// explicit false.
MintRequest::MintRequest(const Json& args)
    : library(replace_all(arg_str(args, {"lbrPath", "filePath"}).value_or(""), "\\", "/")),
      model(arg_path(args, "modelPath").value_or("")),
      document_name(read_document_name(args, model)),
      task(sanitize_task_name(text_arg(args, "task", "AI 3D packages"))),
      project_name(trim(text_arg(args, "projectName"))),
      capture_label(text_arg(args, "captureLabel")),
      orient(!args["orient"].is_false()) {
  if (library.empty() || model.empty()) refuse_plainly(package_text("make", "no_paths"));
  placement = read_placement(args["placement"]);
}
